/** The contacts as a list. Only those in view exist as elements; the keys know all of them. */
import { useVirtualizer } from '@tanstack/react-virtual';
import {
  memo,
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
} from 'react';
import { useAppearance } from '../../appearance.ts';
import { bringIntoView } from '../../mailbox/threadList/steadyRows.ts';
import { defaultAccountLabel } from '../capabilityGate/readGrant.ts';
import type { ContactsDesk } from './contactsDesk.ts';
import {
  contactKey,
  contactPrimaryLabel,
  contactSourceLabel,
  contactsSurface,
  type ContactsListItem,
} from './contactsModel.ts';

/**
 * Draws a virtual listbox in which the list itself keeps the focus and a cursor marks one row. The
 * cursor is held as a contact's key and its index is worked out anew at each drawing, so it stays
 * with its contact when others join. Keys move it over the whole array, while the virtualizer
 * decides which rows exist. Layout effects correct the scroll offset when the cursor's contact
 * shifts or another list arrives, and coming near the end asks the desk for more.
 */
export interface ContactListProps {
  desk: ContactsDesk;
  contacts: readonly ContactsListItem[];
  /** Tells one list from another: each begins at its top. */
  listKey: string;
  hasMore: boolean;
}

/**
 * Each row gets exactly this height as an inline style, so the estimate is the real size and
 * distances can be had by multiplying.
 */
const ROW_HEIGHT_PX = { comfortable: 48, compact: 28 };
const ROWS_AROUND = 5;
const ROWS_BEFORE_END = 50;
const ROWS_A_PAGE = 8;

/** Somebody who stands in several address books is listed once for each of them. */
function isTwin(contact: ContactsListItem, ...neighbours: (ContactsListItem | undefined)[]): boolean {
  // Compares the shown name and the first address. The caller passes just the rows before and
  // after, so twins are noticed only where they stand side by side; at either end of the list one
  // neighbour is undefined.
  const [name, email] = [contactPrimaryLabel(contact), contact.emails[0]];
  return neighbours.some((other) => other && contactPrimaryLabel(other) === name && other.emails[0] === email);
}

/**
 * These give the bare target and may run past either end; the key handler clamps it. From row 3,
 * PageUp gives -5, which becomes 0.
 */
const STEPS: Partial<Record<string, (at: number, last: number) => number>> = {
  ArrowDown: (at) => at + 1,
  ArrowUp: (at) => at - 1,
  PageDown: (at) => at + ROWS_A_PAGE,
  PageUp: (at) => at - ROWS_A_PAGE,
  Home: () => 0,
  End: (_at, last) => last,
};

export const ContactList = memo(function ContactList({ desk, contacts, listKey, hasMore }: ContactListProps) {
  const listRef = useRef<HTMLDivElement>(null);
  const idPrefix = useId();
  const rowHeight = ROW_HEIGHT_PX[useAppearance().appearance.density];
  // Read at mounting only: a place noted later must not move a list that is already on screen.
  const [place] = useState(desk.listPlace);
  const [cursorKey, setCursorKey] = useState(place.key);
  // A key that is null or no longer in the list gives -1 and so falls back to the first row.
  const cursorAt = Math.max(
    0,
    contacts.findIndex((contact) => contactKey(contact) === cursorKey),
  );

  // oxlint-disable-next-line react/incompatible-library -- the list itself draws at every change; its rows do not
  const virtualizer = useVirtualizer({
    count: contacts.length,
    getScrollElement: () => listRef.current,
    estimateSize: () => rowHeight,
    overscan: ROWS_AROUND,
    initialRect: { width: 0, height: window.innerHeight },
    initialOffset: place.scrollTop,
    // Keyed by contact instead of index, so a row keeps its element when others are put in before
    // it.
    getItemKey: (index) => contactKey(contacts[index]!),
  });
  // The virtualizer remembers row sizes, so a change of density has to make it forget them.
  useEffect(() => virtualizer.measure(), [virtualizer, rowHeight]);

  // Contacts that join above it must not push the one under the cursor away.
  const cursor = useRef({ key: cursorKey, at: cursorAt });
  // The same key at another index means that the list moved, not the user. If the cursor's contact
  // goes from 10 to 13 in rows of 48 pixels, the list scrolls 144 further and the contact stays
  // where it was on screen. With a null key the first row is a mere fallback, and nothing is
  // corrected.
  useLayoutEffect(() => {
    const before = cursor.current;
    cursor.current = { key: cursorKey, at: cursorAt };
    const isPushed = cursorKey !== null && before.key === cursorKey && before.at !== cursorAt;
    if (isPushed) virtualizer.scrollToOffset((virtualizer.scrollOffset ?? 0) + (cursorAt - before.at) * rowHeight);
  }, [virtualizer, cursorKey, cursorAt, rowHeight]);

  const shownKey = useRef(listKey);
  // Does nothing at mounting, since the ref starts with the same key, and so the restored offset
  // survives. Standing after the shift above, it has the last word when both would scroll.
  useLayoutEffect(() => {
    if (shownKey.current === listKey) return;
    shownKey.current = listKey;
    setCursorKey(null);
    virtualizer.scrollToOffset(0);
  }, [virtualizer, listKey]);
  const showCursor = useEffectEvent(() => {
    if (cursorKey !== null) bringIntoView(virtualizer, cursorAt, rowHeight);
  });
  // A contact that was just entered may stand elsewhere than where the list was left.
  useEffect(() => showCursor(), []);

  // With 200 contacts this holds once the range ends at row 150 or later. A list of 50 or fewer is
  // near its end from the start.
  const isNearEnd = (virtualizer.range?.endIndex ?? 0) >= contacts.length - ROWS_BEFORE_END;
  // `contacts` is a dependency so that a batch which still leaves the view near the end leads to
  // the next request.
  useEffect(() => {
    if (isNearEnd && hasMore) void desk.showMore();
  }, [desk, isNearEnd, hasMore, contacts]);

  // Keeps its identity while the desk is the same, or every memoised row would be drawn again at
  // each scroll. The scroll offset goes along because the list is unmounted while a contact is
  // open.
  const open = useCallback(
    (contact: ContactsListItem) => desk.openContact(contact, listRef.current?.scrollTop ?? 0),
    [desk],
  );
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const step = STEPS[event.key];
    if (step) {
      // Needs at least one contact: with none the index would be -1. `ContactsFound` draws the
      // list only when there is one.
      const next = Math.min(Math.max(step(cursorAt, contacts.length - 1), 0), contacts.length - 1);
      setCursorKey(contactKey(contacts[next]!));
      bringIntoView(virtualizer, next, rowHeight);
    } else if (event.key === 'Enter' || event.key === ' ') open(contacts[cursorAt]!);
    else return;
    // Reached only by keys handled above; otherwise the arrows and the space bar would scroll the
    // list as well.
    event.preventDefault();
  };

  // The cursor's row may be scrolled out of these. Then no active descendant is named, as its id
  // would point to nothing.
  const shown = virtualizer.getVirtualItems();
  return (
    <div
      ref={listRef}
      className="contacts-list"
      role="listbox"
      aria-label={contactsSurface.listLabel}
      aria-activedescendant={shown.some(({ index }) => index === cursorAt) ? `${idPrefix}${cursorAt}` : undefined}
      tabIndex={0}
      onKeyDown={onKeyDown}
    >
      <div aria-hidden="true" style={{ height: virtualizer.getTotalSize() }} />
      {shown.map(({ index, start, key }) => (
        <ContactRow
          key={key}
          id={`${idPrefix}${index}`}
          contact={contacts[index]!}
          isTwin={isTwin(contacts[index]!, contacts[index - 1], contacts[index + 1])}
          offsetPx={start}
          heightPx={rowHeight}
          position={index + 1}
          count={hasMore ? -1 : contacts.length}
          hasCursor={index === cursorAt}
          onOpen={open}
        />
      ))}
    </div>
  );
});

interface ContactRowProps {
  id: string;
  contact: ContactsListItem;
  /** Only its mailbox tells it from its neighbour. */
  isTwin: boolean;
  /** From the top of the list. */
  offsetPx: number;
  heightPx: number;
  position: number;
  /**
   * The length of the whole list, or -1 while more can be loaded, which in ARIA means that the
   * total is unknown.
   */
  count: number;
  hasCursor: boolean;
  onOpen(contact: ContactsListItem): void;
}

const ContactRow = memo(function ContactRow(props: ContactRowProps) {
  const { id, contact, isTwin: hasTwin, offsetPx, heightPx, position, count, hasCursor, onOpen } = props;
  const name = contactPrimaryLabel(contact);
  const [first, ...others] = contact.emails;
  // Three addresses read as the first “and 2 more”. For a contact whose label is its only address,
  // the second line is left out below.
  const address = others.length > 0 ? `${first} and ${others.length} more` : first;
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the list has the keys and the focus
    <div
      id={id}
      className={hasCursor ? 'contacts-row cursor' : 'contacts-row'}
      role="option"
      aria-selected={hasCursor}
      aria-posinset={position}
      aria-setsize={count}
      style={{ height: heightPx, transform: `translateY(${offsetPx}px)` }}
      onClick={() => onOpen(contact)}
    >
      <span className="tavren-row-text">
        <bdi className="tavren-row-title">{name}</bdi>
        {address !== name && <span className="tavren-row-detail">{address}</span>}
      </span>
      <span className="contacts-source">
        {contactSourceLabel(contact.source)}
        {hasTwin && contact.account_id?.startsWith('acc:') && ` · ${defaultAccountLabel(contact.account_id)}`}
      </span>
    </div>
  );
});
