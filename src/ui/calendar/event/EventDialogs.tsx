/** What opens over the calendar for an event: its details, the composer, and the question before it is deleted. */
import { useEffect, useSyncExternalStore } from 'react';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { isWritable } from '../calendarData.ts';
import type { CalendarLooks } from '../calendarLooks.ts';
import { titleOf } from '../calendarModel.ts';
import { listedAccounts, type CalendarStore } from '../calendarStore.ts';
import { EventComposer, NO_CALENDAR } from './EventComposer.tsx';
import { EventDetail } from './EventDetail.tsx';
import { useEventDesk } from './useEventDesk.ts';
import './event.css';

export function EventDialogs({ store, looks }: { store: CalendarStore; looks: CalendarLooks }) {
  const { desk, composer, deleting, busy, fault } = useEventDesk(store);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const writable = listedAccounts(state).filter(isWritable);
  /** It was begun before anybody knew. */
  const isHomeless = state.accounts.kind === 'listed' && writable.length === 0;
  useEffect(() => desk.attend(), [desk]);
  const remove = () => deleting && void desk.remove(deleting);
  return (
    <>
      <EventDetail store={store} looks={looks} />
      {composer && (
        <EventComposer
          key={composer.initial.eventId}
          mode={composer.mode}
          initial={composer.initial}
          written={composer.written}
          accounts={writable}
          busy={busy === 'composer'}
          fault={fault?.place === 'composer' ? fault.text : isHomeless ? NO_CALENDAR.reason : null}
          onSave={(accepted) => void desk.save(accepted)}
          onCancel={desk.closeComposer}
        />
      )}
      {deleting && (
        <Dialog
          title={`Delete “${titleOf(deleting)}”?`}
          description={`This cannot be undone from Tavren.${deleting.repeats ? ' The other meetings of its series stay.' : ''}`}
          width="narrow"
          isAlert
          onClose={desk.keep}
          actions={
            <>
              <Button onClick={desk.keep}>Cancel</Button>
              <Button look="danger" onClick={remove}>
                Delete
              </Button>
            </>
          }
        />
      )}
    </>
  );
}
