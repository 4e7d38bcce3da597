import { useAccounts } from '../accountsHub/accountsHub.ts';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import type { CalendarState } from './calendarStore.ts';
import { isSavedOnly } from './calendarWords.ts';

/** Whether the events on this computer are all that is to be had, though its user counts on calendars in the cloud. */
export function useWithoutCloud(state: CalendarState): boolean {
  const { sessionLapse } = useTavrenSession();
  const { accounts } = useAccounts();
  // After a start its mailboxes are there before anybody has told that the session is over. A sign-out takes them along.
  const countsOnCloud = sessionLapse !== null || accounts.some(({ source }) => source === 'platform');
  return isSavedOnly(state, countsOnCloud);
}
