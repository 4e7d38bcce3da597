/** The address book: looked through, entered and changed. What it shows is the engine's, and follows it. */
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore, type KeyboardEvent } from 'react';
import { getBridge, type TavrenBridge } from '../../bridge/bridge.ts';
import { Button } from '../../design/Button.tsx';
import { ReadFailure } from '../../design/EmptyState.tsx';
import { FeedbackLine } from '../../design/FeedbackLine.tsx';
import { VisuallyHidden } from '../../design/VisuallyHidden.tsx';
import { claimFocus, leaveFocus, moveFocus, type FocusClaim } from '../../focus.ts';
import { ProviderCapabilityPanel } from '../capabilityGate/ProviderCapabilityPanel.tsx';
import { ContactDetail } from './ContactDetail.tsx';
import { ContactForm } from './ContactForm.tsx';
import { ContactList } from './ContactList.tsx';
import { createContactsDesk, type ContactsDesk, type ContactsState } from './contactsDesk.ts';
import { contactsMatchAnnouncement, contactsSurface } from './contactsModel.ts';
import { contactsEditCapability, createBridgeContactsPort, type ContactsPort } from './contactsPort.ts';

/**
 * Ties the address book together: a desk made once for each mounted section holds the state, and
 * its view decides whether the list, a contact or the form is drawn. Typing goes to the desk, and
 * the snapshot that follows feeds the list. The section stays mounted through all three views,
 * which is why the search text is held here and is still there on the way back. The default port
 * is made once for the module and shared by sections that are given no other.
 */
const bridgePort = createBridgeContactsPort();

export function ContactsSection({ port = bridgePort }: { port?: ContactsPort }) {
  // The initialiser runs once, so a `port` that changes later does not reach the desk. A bridge
  // without `live` passes undefined, and the desk then gets no engine events.
  const [desk] = useState(() => {
    const { live }: { live?: Partial<TavrenBridge['live']> } = getBridge();
    return createContactsDesk(port, live?.onEngineEvent);
  });
  const state = useSyncExternalStore(desk.subscribe, desk.snapshot);
  const [text, setText] = useState('');
  // Whatever `open` returns serves React as the clean-up, so the arrow must go on returning it.
  useEffect(() => desk.open(), [desk]);

  const { view, feedback, isBusy } = state;
  const sectionRef = useRef<HTMLDivElement>(null);
  const lastView = useRef(view);
  useLayoutEffect(() => {
    // Only the step from a contact or the form back to the list counts; the first drawing and a
    // new search leave the focus alone. If there is no list to go to, the search field takes it.
    // `preventScroll` keeps the focus from disturbing the restored place.
    const isBack = lastView.current.kind !== 'list' && view.kind === 'list';
    lastView.current = view;
    // What had the focus is gone, so the keyboard goes on in the list.
    const find = (selector: string) => sectionRef.current?.querySelector<HTMLElement>(selector);
    if (isBack) leaveFocus(null, find('[role=listbox]') ?? find('input'), { preventScroll: true });
  }, [view]);

  const { allowed: canEdit, note } = contactsEditCapability(port);
  // All hooks have to stand above these early returns, or their number would differ from view to
  // view.
  if (view.kind === 'detail') return <ContactDetail {...{ desk, view, feedback, isBusy, canEdit }} />;
  if (view.kind === 'form') return <ContactForm {...{ desk, feedback, isBusy }} base={view.base} />;
  return (
    <div ref={sectionRef} className="contacts">
      <SearchBar {...{ desk, text, canEdit, isBusy }} onType={setText} />
      <FeedbackLine feedback={feedback} />
      <ContactsFound {...{ desk, state }} />
      <p className="tavren-field-note">{note}</p>
      <ProviderCapabilityPanel capability="contacts" />
    </div>
  );
}

interface SearchBarProps {
  desk: ContactsDesk;
  text: string;
  canEdit: boolean;
  isBusy: boolean;
  onType(text: string): void;
}

function SearchBar({ desk, text, canEdit, isBusy, onType }: SearchBarProps) {
  // The field shows the text as typed at once, whatever time the desk takes to find anything.
  const search = (next: string) => {
    onType(next);
    desk.search(next);
  };
  /** Keys pressed before the list shows what was typed: the first leads there, and Enter then opens. */
  const pressed = useRef<{ key: string; focus: FocusClaim }[]>([]);
  // The first press starts the wait and later ones only join the queue. Typing “zoe”, ArrowDown
  // and Enter at once gives two presses: the list gets the focus and its first contact opens. A
  // lone Enter merely leads to the list.
  const goToList = async (field: HTMLInputElement, key: string) => {
    if (pressed.current.push({ key, focus: claimFocus() }) > 1) return;
    await desk.catchUp();
    // Emptied before anything can return, so that the next press starts a wait of its own. The
    // queue holds at least the press that began this one, so the last entry exists.
    const presses = pressed.current.splice(0);
    const { focus } = presses.at(-1)!;
    // Whoever types on is still looking for somebody.
    if (!focus.holds()) return;
    focus.fulfil(() => moveFocus(field.closest('.contacts')?.querySelector<HTMLElement>('[role=listbox]')));
    // Read from the desk after the wait, because the contacts drawn when the key was pressed may
    // belong to the earlier search.
    const [first] = desk.snapshot().contacts;
    if (presses[1]?.key === 'Enter' && first) desk.openContact(first, 0);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === 'Escape') search('');
    if (event.key !== 'ArrowDown' && event.key !== 'Enter') return;
    // Keeps ArrowDown and Enter from having their usual effect in the field, as both now lead to
    // the list.
    event.preventDefault();
    void goToList(event.currentTarget, event.key);
  };
  return (
    <div className="contacts-bar">
      <input
        type="search"
        className="tavren-input"
        aria-label={contactsSurface.searchLabel}
        placeholder={contactsSurface.searchLabel}
        autoComplete="off"
        spellCheck={false}
        value={text}
        data-closes-first={text ? '' : undefined}
        onChange={(event) => search(event.target.value)}
        onKeyDown={onKeyDown}
      />
      {canEdit && (
        <>
          <Button icon="add" onClick={() => desk.goTo({ kind: 'form', base: null })}>
            {contactsSurface.addLabel}
          </Button>
          <Button look="quiet" isBusy={isBusy} onClick={() => void desk.addFromMail()}>
            {contactsSurface.backfillLabel}
          </Button>
        </>
      )}
    </div>
  );
}

/**
 * With no contacts, `term` tells three cases apart: null marks the place as busy and says nothing,
 * an empty string means an empty address book, and any other text a search without a match. A
 * failed reading comes before all of them, so it is not taken for an empty book.
 */
function ContactsFound({ desk, state }: { desk: ContactsDesk; state: ContactsState }) {
  const { contacts, term, hasMore, isUnreadable } = state;
  if (isUnreadable) return <ReadFailure what="your contacts" onRetry={() => void desk.load()} />;
  // While more can be loaded, the number at hand is only a lower bound and is worded as such.
  const announcement = hasMore
    ? `More than ${contacts.length} contacts match`
    : contactsMatchAnnouncement(contacts.length);
  return (
    <>
      {contacts.length > 0 ? (
        <ContactList {...{ desk, contacts, hasMore }} listKey={term ?? ''} />
      ) : (
        <div className="contacts-none" aria-busy={term === null || undefined}>
          {term === '' && <p>Nobody is in your address book yet. People you write with join it by themselves.</p>}
          {term && <p>{`${contactsMatchAnnouncement(0)} “${term}”.`}</p>}
        </div>
      )}
      <span role="status">{term && <VisuallyHidden>{announcement}</VisuallyHidden>}</span>
    </>
  );
}
