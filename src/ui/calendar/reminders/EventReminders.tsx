/** Shows reminders as notices of the main window, which lead into the calendar. */
import { useEffect, useEffectEvent } from 'react';
import { withShortLinks } from '../../../data/render/links.ts';
import { addressOf } from '../../accountsHub/accountsHub.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { typedAhead } from '../../composer/typedAhead.ts';
import { asStep } from '../../focus.ts';
import { pageStorage } from '../../storedList.ts';
import { onSignInChange } from '../../tavrenSession/tavrenSession.ts';
import { toasts } from '../../toast/toasts.ts';
import { formatDay, formatEventTime, localDayKey, titleOf, todayKey } from '../calendarModel.ts';
import type { DisplayEvent } from '../types.ts';
import { MINUTE_MS } from '../zoneClock.ts';
import { reminderLead } from './reminderLead.ts';
import { type Reminder, startReminders } from './reminders.ts';

/** It stays until the event has begun, and a little longer for whoever comes back late. */
const STAYS_AFTER_START_MS = 5 * MINUTE_MS;

/** When and where. */
function timeAndPlace(event: DisplayEvent): string {
  const day = localDayKey(event.startTime);
  // The day is left out when it is today by local reckoning: such an event reads "time · place",
  // one tomorrow "day · time · place".
  const when = [...(day === todayKey(Date.now()) ? [] : [formatDay(day)]), formatEventTime(event)];
  return [...when, ...(event.location ? [withShortLinks(event.location)] : [])].join(' · ');
}

interface Notice {
  title: string;
  body: string;
  beginsMs: number;
  open(): void;
}

const textOf = ({ title, body }: Notice) => [title, body].filter(Boolean).join(' · ');

/** In this window, and as new mail is told of where that isn't in front. */
function showNotice(first: Notice, onDone: () => void): Reminder<Notice> {
  let notice = first;
  // Ten minutes before the start this gives 10 + 5 = 15 minutes; for an event that began two
  // minutes ago the difference is cut to 0, and 5 minutes remain.
  const id = toasts.info(textOf(notice), {
    durationMs: Math.max(notice.beginsMs - Date.now(), 0) + STAYS_AFTER_START_MS,
    action: { label: 'Show', run: () => notice.open() },
  });
  // Whatever removes the toast, be it the user or the end of its time, is noticed by its id being
  // gone. Listening ends before onDone, so that it runs only once.
  const stopListening = toasts.subscribe(() => {
    if (toasts.snapshot().some((toast) => toast.id === id)) return;
    stopListening();
    onDone();
  });
  const { notifications } = getBridge() as Partial<ReturnType<typeof getBridge>>;
  notifications
    ?.remind({ title: notice.title, body: notice.body })
    .then((isFollowed) => {
      // False leaves the toast as it is. Otherwise the toast goes, which reaches onDone through
      // the subscription, and the notice opens as last updated.
      if (!isFollowed) return;
      asStep(() => {
        typedAhead.interruptWriting();
        toasts.dismiss(id);
        notice.open();
      });
    })
    .catch(() => {
      // The window has it all the same.
    });
  return {
    update(next) {
      // Show and a followed notification read this variable when they run, so they open the latest
      // event. The duration isn't set anew.
      notice = next;
      toasts.reword(id, textOf(next));
    },
    withdraw() {
      // Without this first, the dismissal would count as the user's own: onDone would mark a moved
      // or deleted event as done.
      stopListening();
      toasts.dismiss(id);
    },
  };
}

function showAs<About>(noticeOf: (about: About) => Notice) {
  return (about: About, onDone: () => void): Reminder<About> => {
    const { update, withdraw } = showNotice(noticeOf(about), onDone);
    return { update: (next) => update(noticeOf(next)), withdraw };
  };
}

export function EventReminders({ onOpen }: { onOpen(event: DisplayEvent): void }) {
  // Reads the newest onOpen, so the effect can run once and the reminders needn't restart when the
  // prop changes.
  const open = useEffectEvent(onOpen);
  useEffect(() => {
    const noticeOf = (event: DisplayEvent): Notice => ({
      title: titleOf(event),
      body: timeAndPlace(event),
      beginsMs: Date.parse(event.startTime),
      open: () => open(event),
    });
    // The list is never empty here: tellOfRest in reminders.ts handles that case before. Its first
    // event gives the start and what Show opens.
    const noticeOfRest = (events: readonly DisplayEvent[]): Notice => ({
      ...noticeOf(events[0]!),
      title: `${events.length} more ${events.length === 1 ? 'event begins' : 'events begin'} soon`,
      body: '',
    });
    const { live, calendar } = getBridge() as Partial<ReturnType<typeof getBridge>>;
    // What startReminders returns becomes the effect's cleanup.
    return startReminders({
      listLocalEvents: calendar?.listLocalEvents,
      listAccounts: calendar?.listAccounts,
      askServers: calendar?.askServers,
      platformCalendar: live?.platformCalendar,
      addressOf,
      onSignInChange,
      lead: reminderLead,
      storage: pageStorage(),
      isPointedAt: () => document.querySelector('.tavren-toasts:hover') !== null,
      remind: showAs(noticeOf),
      remindOfRest: showAs(noticeOfRest),
    });
  }, []);
  return null;
}
