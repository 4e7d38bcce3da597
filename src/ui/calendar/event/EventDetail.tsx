/** All that is known of one event, beside its place in the calendar, and what can be done with it. */
import { Popover } from 'radix-ui';
import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type CSSProperties,
  type ReactNode,
} from 'react';
import type { CalendarWriteAccount } from '../../../../bridge/calendar.ts';
import type { CalendarResponse } from '../../../../bridge/sending.ts';
import { isOwnAddress } from '../../../shared/calendarOwner.ts';
import { Button, IconButton } from '../../design/Button.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { useLastPress } from '../../design/lastPress.ts';
import { moveFocus } from '../../focus.ts';
import type { IconName } from '../../graphics/names.ts';
import { TavrenIcon } from '../../graphics/TavrenIcon.tsx';
import { ownGuest } from '../calendarData.ts';
import type { CalendarLooks } from '../calendarLooks.ts';
import { clockSpanOf, dayKeyAt, formatDay, formatEventTime, sameEvent, titleOf } from '../calendarModel.ts';
import { listedAccounts, type CalendarStore } from '../calendarStore.ts';
import type { DisplayAttendee, DisplayEvent } from '../types.ts';
import { DAY_MS } from '../zoneClock.ts';
import { isEvent } from './eventDesk.ts';
import { LinkedText, type LinkedTextProps } from './LinkedText.tsx';
import { useEventDesk } from './useEventDesk.ts';

/** Of the details, with the gap before them. */
const WIDTH_PX = 344;
/** Notices stand at the foot of the window. */
const ROOM_AROUND = { top: 12, right: 12, bottom: 64, left: 12 };

/**
 * The order is that of the buttons. The response is what gets sent, and the status is what a
 * guest's entry is compared with, in capitals.
 */
const ANSWERS: [response: CalendarResponse, label: string, status: string][] = [
  ['accept', 'Accept', 'ACCEPTED'],
  ['tentative', 'Tentative', 'TENTATIVE'],
  ['decline', 'Decline', 'DECLINED'],
];
/**
 * A status that is not among the three answers has no entry, so nothing is shown beside that
 * guest.
 */
const ANSWER_WORDS = new Map(ANSWERS.map(([, , status]) => [status, status.toLowerCase()]));

/** Such as "Friday 10 October 2025, 10:00–11:30". */
function whenText(event: DisplayEvent, zone: string): string {
  const time = formatEventTime(event, zone);
  const span = clockSpanOf(event, zone);
  // Without a span there are no days to name, so the formatted time stands alone.
  if (!span) return time;
  const { fromMs, untilMs } = span;
  const first = formatDay(dayKeyAt(fromMs));
  // The end is exclusive. Whole days from the 11th until midnight of the 14th end on the 13th, and
  // a single whole day has the same first and last.
  const last = formatDay(dayKeyAt(untilMs - 1));
  if (event.isAllDay && first !== last) return `${first} – ${last}`;
  // The time of what lasts a day or longer tells its days too.
  return event.isAllDay || untilMs - fromMs < DAY_MS ? `${first}, ${time}` : time;
}

/** Of several days it is the one that was chosen. Null for an event of another period. */
function placeOfSelected(before: HTMLElement | null): HTMLElement | null {
  // The piece that was chosen stays the anchor across renders for as long as it is in the document
  // and still marked as selected.
  if (before?.isConnected && before.closest('[data-selected]')) return before;
  // An event can be drawn in several pieces. The one that holds the focus wins over the first in
  // the document.
  const chosen = document.activeElement?.closest<HTMLElement>('.calendar [data-selected]');
  const place = chosen ?? document.querySelector<HTMLElement>('.calendar [data-selected]');
  // A line of the agenda is as wide as the calendar.
  const name = place?.matches('.agenda-event') ? place.querySelector('strong') : null;
  // For a line of the agenda this is its title, which still lies inside the selected element and
  // so passes the check above next time.
  return name ?? place;
}

/** What the details stand beside: of a wide event no more than leaves them room among the days. */
const anchorAt = (place: HTMLElement) => ({
  contextElement: place,
  // Measured anew at each call, so scrolling and resizing are taken into account.
  getBoundingClientRect(): DOMRect {
    const whole = place.getBoundingClientRect();
    const days = place.closest('.calendar-main')?.getBoundingClientRect() ?? whole;
    // The furthest right that the anchor may end with the details still fitting. In a window 1280
    // wide that is 1280 − 12 − 344 = 924.
    const lastStart = innerWidth - ROOM_AROUND.right - WIDTH_PX;
    // Room on either side is enough: to the right within the window, or to the left without
    // leaving the days.
    const hasRoom = whole.right <= lastStart || whole.left - WIDTH_PX >= days.left;
    if (hasRoom) return whole;
    // An event from 300 to 1200, with days beginning at 200, fits on neither side. It is cut to a
    // width of 924 − 300 = 624, and the details cover its right part. The lower bound of 0 keeps
    // an event that starts beyond that point from getting a negative width.
    return new DOMRect(whole.x, whole.y, Math.max(lastStart - whole.x, 0), whole.height);
  },
});

/**
 * Shows whichever event the store has selected and stays mounted without one. Closing means
 * selecting null, after which the next render draws nothing.
 */
export function EventDetail({ store, looks }: { store: CalendarStore; looks: CalendarLooks }) {
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const { desk, deleting } = useEventDesk(store);
  const placeRef = useRef<HTMLElement>(null);
  // What the popover is placed against. It is replaced only when the place changes.
  const anchorRef = useRef<ReturnType<typeof anchorAt>>(null);
  // An empty element that serves as the anchor when the selected event is drawn nowhere in the
  // calendar.
  const elsewhereRef = useRef<HTMLElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  /** Whose details the keyboard has been told of. */
  const toldRef = useRef<DisplayEvent | null>(null);
  const { selected: event, zone } = state;
  const [linkStatus, setLinkStatus] = useState<string | null>(null);
  // Without a dependency list, because any render may have replaced or removed the element that
  // the details stand beside.
  useLayoutEffect(() => {
    if (!event) return;
    const place = placeOfSelected(placeRef.current);
    // What nobody has clicked, such as an event that was just saved, may lie at an hour that is out of sight.
    const isClicked = place?.closest('[data-selected]')?.contains(document.activeElement);
    // Scrolls only when the place is a new one, or each render would undo the user's own
    // scrolling. The optional call is for environments such as jsdom, which lack the method.
    if (place !== placeRef.current && !isClicked) place?.scrollIntoView?.({ block: 'center' });
    // The spare element is drawn whenever there is an event, and refs are set before layout
    // effects run, so it exists here. Having no selected element around it, it is given up as soon
    // as the event appears in the calendar.
    const next = place ?? elsewhereRef.current!;
    if (next !== placeRef.current) anchorRef.current = anchorAt(next);
    placeRef.current = next;
  });
  // Called when the popover opens and again after each render, since going from one event to
  // another leaves the popover open and fires no opening. The remembered event limits it to once
  // for each selection. Without content nothing is remembered, so a later call can still do it.
  const takeFocus = () => {
    const content = contentRef.current;
    if (!event || !content || (toldRef.current && sameEvent(toldRef.current, event))) return;
    toldRef.current = event;
    // Whoever has saved it goes on in the calendar.
    if (!desk.beginDetails(event)) moveFocus(content);
  };
  useEffect(() => {
    // Forgetting the event on closing lets the same one take the focus when it is opened again.
    if (event) takeFocus();
    else toldRef.current = null;
  });
  // Stands after the hooks, which must run in the same order whether or not an event is selected.
  if (!event) return null;

  // Undefined when the event belongs to none of the listed accounts. Such an event gets neither
  // the edit and delete buttons nor the answers.
  const account = listedAccounts(state).find(({ accountId }) => accountId === event.localAccountId);
  const title = titleOf(event);
  return (
    <Popover.Root open onOpenChange={() => store.select(null)}>
      <span ref={elsewhereRef} className="event-elsewhere" />
      <Popover.Anchor virtualRef={anchorRef} />
      {linkStatus && (
        <p className="link-status" data-tavren-security="link-destination">
          {linkStatus}
        </p>
      )}
      <Popover.Portal>
        <Popover.Content
          ref={contentRef}
          className="event-detail"
          aria-label={`Event detail: ${title}`}
          style={{ '--account-color': looks(event.account).color } as CSSProperties}
          side="right"
          sideOffset={8}
          collisionPadding={ROOM_AROUND}
          tabIndex={-1}
          onOpenAutoFocus={(opening) => {
            // Keeps the popover from placing the focus itself, which would also take it from
            // someone who has just saved the event.
            opening.preventDefault();
            takeFocus();
          }}
          // The calendar gives it back to the event.
          onCloseAutoFocus={(closing) => closing.preventDefault()}
          onFocusOutside={(leaving) => leaving.preventDefault()}
          onEscapeKeyDown={(key) => deleting && key.preventDefault()}
          onPointerDownOutside={(press) => {
            // A press in a dialog, on a toast or on the selected event itself leaves the details
            // open. Other presses outside close them through onOpenChange.
            const target = press.target as Element;
            if (target.closest('.tavren-scrim, .tavren-toasts, [data-selected]')) press.preventDefault();
          }}
        >
          <div className="event-head">
            <h3>{title}</h3>
            {account && !account.readOnlyProvider && !event.isReadOnly && (
              <>
                <IconButton icon="edit" label="Edit" onClick={() => desk.openEdit(event)} />
                <IconButton icon="trash" label="Delete" onClick={() => desk.askToDelete(event)} />
              </>
            )}
            <IconButton icon="close" label="Close" hasTooltip={false} onClick={() => store.select(null)} />
          </div>
          <p className="event-time">{whenText(event, zone)}</p>
          <Facts event={event} calendar={looks(event.account).label} account={account} onLinkStatus={setLinkStatus} />
          <Answers key={`${event.account} ${event.eventId}`} {...{ store, event, account }} />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * A fragment, so that term and description become direct children of the list. The name is there
 * for screen readers, and a fact without an icon gets an empty element in its place.
 */
function Fact({ icon, name, children }: { icon?: IconName; name: string; children: ReactNode }) {
  return (
    <>
      <dt>
        {icon ? <TavrenIcon name={icon} /> : <i aria-hidden="true" />}
        <span className="tavren-visually-hidden">{name}</span>
      </dt>
      <dd>{children}</dd>
    </>
  );
}

interface FactsProps extends Pick<LinkedTextProps, 'onLinkStatus'> {
  event: DisplayEvent;
  /** By its name. */
  calendar: string;
  account: CalendarWriteAccount | undefined;
}

function Facts({ event, calendar, account, onLinkStatus }: FactsProps) {
  const { location, organizer, attendees, attendeeCount, notes, repeats } = event;
  // Addresses are compared without regard to case. Without an organizer nobody matches, and all
  // attendees are listed as guests.
  const host = attendees.find(({ email }) => email.toLowerCase() === organizer?.toLowerCase());
  // The host already has the organizer's line and would otherwise appear twice.
  const guests = attendees.filter((guest) => guest !== host);
  // The count can exceed the list: with 40 counted and 25 listed, the last line reads "and 15
  // more".
  const unlisted = attendeeCount - attendees.length;
  return (
    <dl>
      {location && (
        <Fact icon="location" name="Location">
          <LinkedText text={location} onLinkStatus={onLinkStatus} />
        </Fact>
      )}
      {repeats && (
        <Fact icon="repeat" name="Series">
          One meeting of a series
        </Fact>
      )}
      <Fact name="Calendar">{calendar}</Fact>
      {(organizer || attendees.length > 0) && (
        <Fact icon="attendees" name="Organizer and attendees">
          <ul>
            {organizer && (
              <li title={organizer}>
                <span>
                  {host?.name ?? organizer} <small>Organizer</small>
                </span>
              </li>
            )}
            {guests.map((guest) => (
              <Guest key={guest.email} {...guest} />
            ))}
            {unlisted > 0 && <li>and {unlisted} more</li>}
          </ul>
          {attendees.length > 0 && account?.sendsInvitations === false && (
            <p className="tavren-field-note">This calendar’s server sends no invitations.</p>
          )}
        </Fact>
      )}
      {notes && (
        <Fact icon="align-start" name="Notes">
          <p className="event-notes">
            <LinkedText text={notes} onLinkStatus={onLinkStatus} />
          </p>
        </Fact>
      )}
    </dl>
  );
}

function Guest({ name, email, status }: DisplayAttendee) {
  // A missing status becomes an empty string, which matches no answer.
  const answer = ANSWER_WORDS.get(status?.toUpperCase() ?? '');
  return (
    <li>
      <span>
        {name || email} {name && <small>{email}</small>}
      </span>
      {answer && <small>{answer}</small>}
    </li>
  );
}

interface AnswersProps {
  store: CalendarStore;
  event: DisplayEvent;
  account: CalendarWriteAccount | undefined;
}

/** For an event that somebody else has called. */
function Answers({ store, event, account }: AnswersProps) {
  // The desk's fault may concern something else, so it is shown here only when its place is this
  // very event.
  const { desk, fault } = useEventDesk(store);
  const { organizer, isReadOnly, repeats } = event;
  const isAtFault = fault !== null && isEvent(fault.place) && sameEvent(fault.place, event);
  const own = account && ownGuest(event, account);
  // Undefined until the user's own entry holds one of the three answers; then no button appears
  // pressed.
  const given = ANSWERS.find(([, , status]) => own?.status?.toUpperCase() === status)?.[0];
  // The pressed look follows the answer in the event, not the click. While an answer is under way
  // only the button last shown is marked disabled, so another can still be chosen. The key given
  // to this component starts it afresh for another event, so a press does not carry over.
  const answer = useLastPress(given, (response) => response && desk.answer(event, response));
  // Where nobody is said to call it, whoever is among its guests has been invited all the same.
  const isInvited = organizer ? !!account && !isOwnAddress(account, organizer) : !!own;
  // The fault stands outside the group of buttons, so it also appears on an event that takes no
  // answer, for instance one's own.
  return (
    <>
      {isInvited && !account?.readOnlyProvider && !isReadOnly && (
        <footer role="group" aria-label="Your answer">
          {ANSWERS.map(([response, label]) => (
            <Button
              key={response}
              icon={response === given ? 'accept' : undefined}
              aria-pressed={response === given}
              aria-disabled={(answer.isBusy ? response === answer.shown : desk.isBeingChanged(event)) || undefined}
              onClick={() => answer.press(response)}
            >
              {label}
            </Button>
          ))}
          {repeats && <p className="tavren-field-note">Your answer holds for the whole series.</p>}
        </footer>
      )}
      {isAtFault && <FeedbackLine feedback={{ isFault: true, text: fault.text }} />}
    </>
  );
}
