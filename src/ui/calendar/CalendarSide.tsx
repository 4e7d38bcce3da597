/** What can be written to, how times are shown, and whether all is up to date. */
import { memo, type RefObject } from 'react';
import type { CalendarSyncs } from '../accountsHub/calendarSyncs.ts';
import { Select } from '../design/Field.tsx';
import type { CalendarLooks } from './calendarLooks.ts';
import type { CalendarState, CalendarStore } from './calendarStore.ts';
import { CalendarSyncBadge } from './CalendarSyncBadge.tsx';
import { NewEventButton } from './event/NewEventButton.tsx';
import { WriteAccess } from './event/WriteAccess.tsx';
import { ReminderChoice } from './reminders/ReminderChoice.tsx';
import { zoneOptions } from './zoneOptions.ts';

export interface CalendarSideProps {
  ref: RefObject<HTMLElement | null>;
  id: string;
  store: CalendarStore;
  state: CalendarState;
  looks: CalendarLooks;
  /**
   * Gives pairs of account id and snapshot when spread; each pair becomes one badge, and with none
   * the list stays empty.
   */
  syncs: CalendarSyncs;
}

/**
 * `store.setZone` is handed on as it is. An arrow function around it would be new at each drawing,
 * and the memo on `ZoneChoice` would then never hold.
 */
export function CalendarSide({ ref, id, store, state, looks, syncs }: CalendarSideProps) {
  return (
    <aside ref={ref} id={id} className="calendar-side" aria-label="Calendars">
      <NewEventButton store={store} className="compose-button" />
      <WriteAccess store={store} looks={looks} />
      <div className="calendar-choices">
        <ZoneChoice zone={state.zone} onChange={store.setZone} />
        <ReminderChoice />
      </div>
      <div className="sync-badges">
        {[...syncs].map(([accountId, snapshot]) => (
          <CalendarSyncBadge key={accountId} label={looks(accountId).label} snapshot={snapshot} />
        ))}
      </div>
    </aside>
  );
}

/** Drawn for itself, because there are hundreds of zones. */
const ZoneChoice = memo(function ZoneChoice({ zone, onChange }: { zone: string; onChange(zone: string): void }) {
  // `zoneOptions()` is called in here and not by the parent, so that the list is asked for only
  // when the zone or the handler has changed, not each time a sync snapshot redraws the side.
  return <Select label="Time zone" value={zone} options={zoneOptions()} onChange={onChange} />;
});
