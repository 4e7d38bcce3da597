/** A bar for each event that is half written, as letters have them below the mail. */
import { useRef, useSyncExternalStore } from 'react';
import { IconButton } from '../../design/Button.tsx';
import { useFocusHeir } from '../../design/focusHeir.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import type { CalendarStore } from '../calendarStore.ts';
import { eventDeskOf, type EventDesk, type OpenComposer } from './eventDesk.ts';
import { nameOfBegun, waitingEvents } from './waitingEvents.ts';

/**
 * The list comes from the shared `waitingEvents`, not from the store, which serves to find the
 * desk that acts on a row. With nothing waiting, no empty list stays in the page.
 */
export function WaitingEvents({ store }: { store: CalendarStore }) {
  const waiting = useSyncExternalStore(waitingEvents.subscribe, waitingEvents.snapshot);
  if (waiting.length === 0) return null;
  return (
    <ul className="waiting-events" aria-label="Unsaved events">
      {waiting.map((event) => (
        <WaitingEvent
          key={`${event.initial.accountId} ${event.initial.eventId}`}
          event={event}
          desk={eventDeskOf(store)}
        />
      ))}
    </ul>
  );
}

/**
 * One row with two ways out: its wide button hands the composer object back to the desk to go on
 * with, the small one hands it over to be discarded.
 */
function WaitingEvent({ event, desk }: { event: OpenComposer; desk: EventDesk }) {
  const ref = useRef<HTMLLIElement>(null);
  // The selector also names the calendar body, because the whole list goes with its last row and
  // leaves no button there to match.
  useFocusHeir(ref, '.waiting-events button, .calendar-body');
  return (
    <li ref={ref}>
      <button type="button" aria-expanded={false} onClick={() => desk.goOnWith(event)}>
        <TavrenIcon name="calendar-add" />
        <strong>{event.mode === 'edit' ? 'Edit event' : 'New event'}</strong>
        <span dir="auto">{nameOfBegun(event)}</span>
        <small>Not saved</small>
      </button>
      <IconButton icon="close" label="Discard event" onClick={() => desk.discard(event)} />
    </li>
  );
}
