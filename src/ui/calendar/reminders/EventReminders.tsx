/** Shows reminders as notices of the main window, which lead into the calendar. */
import { useEffect, useEffectEvent } from 'react';
import { addressOf } from '../../accountsHub/accountsHub.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { pageStorage } from '../../storedList.ts';
import { onSignInChange } from '../../tavrenSession/tavrenSession.ts';
import { toasts } from '../../toast/toasts.ts';
import { formatDay, formatEventTime, localDayKey, titleOf, todayKey } from '../calendarModel.ts';
import type { DisplayEvent } from '../types.ts';
import { MINUTE_MS } from '../zoneClock.ts';
import { reminderLead } from './reminderLead.ts';
import { startReminders } from './reminders.ts';

/** It stays until the event has begun, and a little longer for whoever comes back late. */
const STAYS_AFTER_START_MS = 5 * MINUTE_MS;

/** What, when and where. */
function reminderText(event: DisplayEvent, now: number): string {
  const day = localDayKey(event.startTime);
  const when = [...(day === todayKey(now) ? [] : [formatDay(day)]), formatEventTime(event)];
  return [titleOf(event), ...when, ...(event.location ? [event.location] : [])].join(' · ');
}

export function EventReminders({ onOpen }: { onOpen(event: DisplayEvent): void }) {
  const open = useEffectEvent(onOpen);
  useEffect(() => {
    const { live, calendar } = getBridge() as Partial<ReturnType<typeof getBridge>>;
    return startReminders({
      listLocalEvents: calendar?.listLocalEvents,
      listAccounts: calendar?.listAccounts,
      platformCalendar: live?.platformCalendar,
      addressOf,
      onSignInChange,
      lead: reminderLead,
      storage: pageStorage(),
      remind(event) {
        const now = Date.now();
        toasts.info(reminderText(event, now), {
          durationMs: Math.max(Date.parse(event.startTime) - now, 0) + STAYS_AFTER_START_MS,
          action: { label: 'Show', run: () => open(event) },
        });
      },
    });
  }, []);
  return null;
}
