/** What opens over the calendar for an event: its details, the composer, and the question before it is deleted. */
import { useEffect, useLayoutEffect, useSyncExternalStore } from 'react';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import { isOwnAddress } from '../../../shared/calendarOwner.ts';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { leaveFocus } from '../../focus.ts';
import { isWritable } from '../calendarData.ts';
import type { CalendarLooks } from '../calendarLooks.ts';
import { titleOf } from '../calendarModel.ts';
import { listedAccounts, type CalendarStore } from '../calendarStore.ts';
import type { DisplayEvent } from '../types.ts';
import { EventComposer, NO_CALENDAR } from './EventComposer.tsx';
import { EventDetail } from './EventDetail.tsx';
import { useEventDesk } from './useEventDesk.ts';
import './event.css';

/**
 * Builds the sentences that follow the fixed warning in the delete question. The two conditions
 * are independent: a repeating meeting with invitations yields both sentences, a single event
 * without guests yields an empty list, and the warning then stands alone.
 */
function consequencesOf(event: DisplayEvent, accounts: readonly CalendarWriteAccount[]): string[] {
  const { organizer, attendees, repeats, localAccountId } = event;
  const account = accounts.find(({ accountId }) => accountId === localAccountId);
  // All three must hold before a message is promised. An account that is not in the list leaves
  // `account` undefined and the answer false. As a constant, the result also narrows `account` for
  // the call below.
  const isTold = account?.sendsInvitations === true && organizer !== null && attendees.length > 0;
  return [
    ...(repeats ? ['The other meetings of its series stay.'] : []),
    ...(isTold ? [`Its ${isOwnAddress(account, organizer) ? 'guests' : 'organizer'} will be told.`] : []),
  ];
}

/**
 * Draws what the desk holds at the moment. The composer is keyed by its event id, so turning to
 * another event mounts a fresh one instead of carrying over the state of the last.
 */
export function EventDialogs({ store, looks }: { store: CalendarStore; looks: CalendarLooks }) {
  const { desk, composer, deleting, busy, fault } = useEventDesk(store);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  // The composer offers these accounts alone, while the delete question looks through the whole
  // list, since an account without write access must still be found there.
  const writable = listedAccounts(state).filter(isWritable);
  /** It was begun before anybody knew. */
  const isHomeless = state.accounts.kind === 'listed' && writable.length === 0;
  // What `attend` returns becomes the cleanup of the effect, so it runs when the desk changes or
  // the dialogs go.
  useEffect(() => desk.attend(), [desk]);
  // Reduced to a boolean so that the effect below follows opening and closing. With the composer
  // object as its dependency, a swap of one composer for another would move the focus too.
  const isWriting = composer !== null;
  useLayoutEffect(() => {
    if (!isWriting) return undefined;
    // What has opened the composer may be gone, such as a notice.
    return () => leaveFocus(null, document.querySelector<HTMLElement>('.calendar-body'));
  }, [isWriting]);
  const remove = () => deleting && void desk.remove(deleting);
  // Both `busy` and `fault.place` are compared with the composer by identity, so trouble with
  // another event does not show in this one. Its own fault goes before the lack of a writable
  // calendar.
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
          busy={busy.includes(composer)}
          fault={fault?.place === composer ? fault.text : isHomeless ? NO_CALENDAR.reason : null}
          onSave={(accepted) => void desk.save(accepted)}
          onCancel={desk.closeComposer}
          onLeave={desk.setAside}
        />
      )}
      {deleting && (
        <Dialog
          title={`Delete “${titleOf(deleting)}”?`}
          description={['This cannot be undone from Tavren.', ...consequencesOf(deleting, listedAccounts(state))].join(
            ' ',
          )}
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
