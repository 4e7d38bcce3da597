/** What the calendar says of its sources. */
import { cloudFailureKind } from '../../engine/failures.ts';
import { timeAgo, type CalendarSyncs } from '../accountsHub/calendarSyncs.ts';
import { isWritable } from './calendarData.ts';
import { isUnavailable, listedAccounts, type CalendarState } from './calendarStore.ts';

export const isSignedOut = (reason: string): boolean => reason === 'no_jwt' || reason === 'not_live';

export function calendarErrorCopy(reason: string): string {
  if (isSignedOut(reason)) return 'Sign in to Tavren to see your connected calendars.';
  if (reason === 'http_403') return 'Your Tavren plan does not include the calendar.';
  if (cloudFailureKind(reason) === 'offline')
    return 'The calendar is online-only, and Tavren can’t be reached right now.';
  if (reason === 'bad_response') return 'Your calendar couldn’t load. Nothing in it has changed.';
  return 'Your calendar can’t be shown right now. Nothing in it has changed.';
}

/**
 * Events on this computer stand in for the cloud's, which can't be read. Whoever never signed in, or has signed out, misses
 * nothing there; whoever has a session that ended by itself does.
 */
export const isSavedOnly = ({ load }: Pick<CalendarState, 'load'>): boolean =>
  load.kind === 'loaded' &&
  load.cloud?.ok === false &&
  load.local !== null &&
  (load.cloud.isMissed || !isSignedOut(load.cloud.reason));

/** Only a new sign-in brings the cloud's calendars back. */
export const isSignInMissed = ({ load }: Pick<CalendarState, 'load'>): boolean =>
  load.kind === 'loaded' && load.cloud?.ok === false && load.cloud.isMissed === true;

/** As old as the calendar that was heard of the longest ago. */
export function savedEventsNote(syncs: CalendarSyncs, now: number): string {
  const known = [...syncs.values()].flatMap(({ lastOkMs }) => lastOkMs ?? []);
  const age = known.length > 0 ? `last synced ${timeAgo(Math.min(...known), now)}` : 'last sync time unknown';
  return `Cloud calendar unavailable — showing saved events — ${age}`;
}

/** A read that stopped before its end says so: days without events could have some. */
export const isCut = ({ load }: Pick<CalendarState, 'load'>): boolean =>
  load.kind === 'loaded' &&
  load.isDone &&
  (load.local?.isWhole === false || (load.cloud?.ok && !load.cloud.isWhole) === true);

const VIEW_ONLY = 'Calendars from your accounts are view-only here.';

export function statusLine(state: CalendarState, canWrite: boolean, isWithoutCloud: boolean): string {
  if (isWithoutCloud) return 'Saved on this device · cloud calendar unreachable';
  if (isUnavailable(state)) return 'Writes stay off until the calendar loads';
  if (!canWrite) return 'Your cloud calendars · online-only · platform read-only';
  if (state.accounts.kind === 'failed') return `${VIEW_ONLY} Couldn’t load local calendars (retry below).`;
  if (state.accounts.kind === 'loading') return VIEW_ONLY;
  const accounts = listedAccounts(state);
  if (accounts.some(isWritable)) return `${VIEW_ONLY} You can add events to your CalDAV calendars.`;
  if (accounts.length > 0) return `${VIEW_ONLY} To add events, enable local CalDAV writes below.`;
  return `${VIEW_ONLY} To add events, connect a calendar you can edit — add a local CalDAV calendar in Settings → Accounts.`;
}
