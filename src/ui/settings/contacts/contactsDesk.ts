/** The contacts section's state: what is listed, what is open, and what has become of a change. */
import type { EngineEvent } from '../../../engine/events.ts';
import { createStore } from '../../createStore.ts';
import type { Feedback } from '../../design/FeedbackLine.tsx';
import { stayIn } from '../../place.ts';
import { toasts } from '../../toast/toasts.ts';
import { shownFailure } from '../../shownFailure.ts';
import {
  backfillContactsFromMail,
  buildUserContact,
  contactKey,
  contactsSurface,
  fieldsOfContact,
  filterContacts,
  LOCAL_ADDRESS_BOOK_ID,
  mergeEdits,
  rankContacts,
  reduceContactsLocal,
  type ContactChange,
  type ContactFields,
  type ContactsListItem,
} from './contactsModel.ts';
import {
  CONTACTS_PAGE,
  contactsEditCapability,
  LARGEST_CONTACTS_PAGE,
  type ContactsPort,
  type ContactWriteResult,
} from './contactsPort.ts';
import { createContactsRefreshCoalescer } from './refreshCoalescer.ts';

export const SEARCH_AFTER_MS = 160;

export type ContactsView =
  | { kind: 'list' }
  | { kind: 'detail'; contact: ContactsListItem; isAskingToDelete: boolean }
  /** `base` is the contact as it stood when its change began; null for a new one. */
  | { kind: 'form'; base: ContactsListItem | null };

export interface ContactsState {
  contacts: readonly ContactsListItem[];
  /** What `contacts` were looked for with; null until they were read. */
  term: string | null;
  hasMore: boolean;
  isUnreadable: boolean;
  view: ContactsView;
  /** What came of the last change. */
  feedback: Feedback | null;
  isBusy: boolean;
}

export type ContactsDesk = ReturnType<typeof createContactsDesk>;
export type SubscribeToEngine = (listener: (event: EngineEvent) => void) => () => void;

/** Where the list was left, for the way back. */
export interface ListPlace {
  /** The contact that was last open. */
  key: string | null;
  scrollTop: number;
}

const LIST: ContactsView = { kind: 'list' };
const NOT_SAVED = 'Could not save this contact.';

export function createContactsDesk(port: ContactsPort, onEngineEvent: SubscribeToEngine | undefined) {
  const { snapshot, subscribe, set } = createStore<ContactsState>({
    contacts: [],
    term: null,
    hasMore: false,
    isUnreadable: false,
    view: LIST,
    feedback: null,
    isBusy: false,
  });
  const update = (part: Partial<ContactsState>) => set({ ...snapshot(), ...part });
  const fail = (text: string) => {
    update({ feedback: { isFault: true, text }, isBusy: false });
    // Whoever has left the contacts meanwhile hears of it too.
    if (!isOpen) toasts.danger(text, { durationMs: 15_000 });
  };

  /** A contact that is read anew while it is open is no other place. */
  function currentPlace(): unknown {
    const { view } = snapshot();
    return view.kind === 'detail' ? contactKey(view.contact) : view;
  }

  let place: ListPlace = { key: null, scrollTop: 0 };
  const detailOf = (contact: ContactsListItem): ContactsView => {
    place = { ...place, key: contactKey(contact) };
    return { kind: 'detail', contact, isAskingToDelete: false };
  };

  /** Was just saved, and may stand far below what is listed: the next reading goes on until it has it. */
  let soughtKey: string | null = null;

  let wantedTerm = '';
  let typing: ReturnType<typeof setTimeout> | undefined;
  let isOpen = false;
  /** Counts the readings; only the latest is shown. */
  let lastReading = 0;
  let isReading = false;
  /** The section's own changes with the reading that was the latest then: that one may not know of them. */
  const ownChanges = new Map<string, { change: ContactChange; reading: number }>();

  /** At least as many as `count`, if there are so many. */
  async function readContacts(prefix: string, count: number, known: readonly ContactsListItem[] = []) {
    const found = new Map(known.map((contact) => [contactKey(contact), contact]));
    for (let offset = known.length; ;) {
      const limit = Math.min(Math.max(count - offset, CONTACTS_PAGE), LARGEST_CONTACTS_PAGE);
      const page = await port.query({ prefix, ...(offset > 0 && { offset }), ...(limit > CONTACTS_PAGE && { limit }) });
      const sizeBefore = found.size;
      for (const contact of page) if (contact.contact_id) found.set(contactKey(contact), contact);
      offset += page.length;
      const hasMore = page.length === limit && found.size > sizeBefore;
      const isEnough = found.size >= count && (soughtKey === null || found.has(soughtKey));
      if (!hasMore || isEnough) return { contacts: [...found.values()], hasMore };
    }
  }

  async function load(): Promise<void> {
    const reading = ++lastReading;
    const term = wantedTerm;
    // Whoever has scrolled far down stays there.
    const count = term === snapshot().term ? snapshot().contacts.length : 0;
    isReading = true;
    try {
      const { contacts, hasMore } = await readContacts(term, count);
      if (reading !== lastReading || !isOpen) return;
      soughtKey = null;
      show(withOwnChanges(contacts, term, reading), term, hasMore);
    } catch {
      if (reading === lastReading && isOpen) update({ isUnreadable: true });
    } finally {
      if (reading === lastReading) isReading = false;
    }
  }

  function withOwnChanges(read: ContactsListItem[], term: string, reading: number): ContactsListItem[] {
    let contacts = read;
    for (const [key, own] of ownChanges) {
      if (own.reading < reading) ownChanges.delete(key);
      else contacts = withChange(contacts, own.change, term);
    }
    return contacts;
  }

  /** What does not match the search is not put into its answer. */
  function withChange(contacts: readonly ContactsListItem[], change: ContactChange, term: string): ContactsListItem[] {
    const isShown = change.type === 'delete' || filterContacts([change.contact], term).length > 0;
    return isShown ? rankContacts(reduceContactsLocal(contacts, change)) : [...contacts];
  }

  function show(contacts: ContactsListItem[], term: string, hasMore: boolean): void {
    const { view } = snapshot();
    const key = view.kind === 'detail' && contactKey(view.contact);
    const contact = key && contacts.find((each) => contactKey(each) === key);
    update({
      contacts,
      term,
      hasMore,
      isUnreadable: false,
      ...(contact && view.kind === 'detail' && { view: { ...view, contact } }),
    });
  }

  function keep(key: string, change: ContactChange): void {
    ownChanges.set(key, { change, reading: lastReading });
    const { contacts, term } = snapshot();
    update({ contacts: withChange(contacts, change, term ?? '') });
  }

  /** Whether it was done; if not, the user reads why. */
  async function write(work: () => Promise<ContactWriteResult>, otherwise: string): Promise<boolean> {
    const { ok, error } = await work().catch((): ContactWriteResult => ({ ok: false }));
    if (!ok) fail(error?.trim() || otherwise);
    return ok;
  }

  const refresh = () => (isOpen ? load() : undefined);
  const loadSoon = () => {
    clearTimeout(typing);
    typing = setTimeout(() => void load(), SEARCH_AFTER_MS);
  };

  return {
    snapshot,
    subscribe,
    load,
    /** Ends with the function that it returns. */
    open(): () => void {
      isOpen = true;
      const changes = createContactsRefreshCoalescer({ run: refresh });
      const stopListening = onEngineEvent?.(({ event }) => {
        // An engine that was down and speaks again can be asked again.
        if (event === 'contacts_changed' || snapshot().isUnreadable) changes.notify();
      });
      void load();
      loadSoon();
      return () => {
        isOpen = false;
        clearTimeout(typing);
        changes.dispose();
        stopListening?.();
      };
    },
    search(text: string): void {
      wantedTerm = text.trim();
      if (snapshot().feedback) update({ feedback: null });
      loadSoon();
    },
    /** Ends when the list shows what was typed last: whoever goes on to it must not open somebody else. */
    async catchUp(): Promise<void> {
      if (snapshot().term === wantedTerm) return;
      clearTimeout(typing);
      await load();
    },
    async showMore(): Promise<void> {
      const { contacts, term, hasMore } = snapshot();
      if (!hasMore || isReading || term === null || term !== wantedTerm) return;
      const reading = ++lastReading;
      isReading = true;
      try {
        // Whoever goes far down goes on faster.
        const more = await readContacts(term, 2 * contacts.length, contacts);
        if (reading === lastReading && isOpen) {
          show(withOwnChanges(more.contacts, term, reading), term, more.hasMore);
        }
      } catch {
        // The end of the list asks again when it is next reached.
      } finally {
        if (reading === lastReading) isReading = false;
      }
    },

    listPlace: () => place,
    openContact(contact: ContactsListItem, scrollTop: number): void {
      place = { ...place, scrollTop };
      update({ view: detailOf(contact), feedback: null });
    },
    goTo(view: ContactsView): void {
      update({ view, feedback: null });
    },

    /** Null once it is saved. Else what the form holds from now on: it takes over what was saved elsewhere meanwhile. */
    async save(typed: ContactFields): Promise<ContactFields | null> {
      const { view, isBusy } = snapshot();
      if (view.kind !== 'form' || isBusy || !contactsEditCapability(port).allowed) return typed;
      const refuse = (text: string, fields = typed) => {
        fail(text);
        return fields;
      };
      const isValid = buildUserContact(typed, view.base?.emails) !== null;
      if (!isValid) return refuse('Enter a valid email address.');
      update({ isBusy: true, feedback: null });
      const isStillThere = stayIn(currentPlace);

      let { base } = view;
      let fields = typed;
      if (base && port.read) {
        const current = await port.read(base).catch(() => undefined);
        if (current === undefined) return refuse(NOT_SAVED);
        // One that was deleted meanwhile comes back.
        if (current) {
          const merged = mergeEdits(fieldsOfContact(base), typed, fieldsOfContact(current));
          base = current;
          fields = merged.fields;
          if (merged.clash) {
            if (!isStillThere()) return refuse(NOT_SAVED, fields);
            update({ view: { kind: 'form', base } });
            const text = `This contact was changed meanwhile: ${merged.clash}. Save again to put yours in its place.`;
            return refuse(text, fields);
          }
        }
      }
      const built = buildUserContact({ ...fields, contactId: base?.contact_id }, [
        ...(base?.emails ?? []),
        ...(view.base?.emails ?? []),
      ]);
      if (!built) return refuse('Enter a valid email address.', fields);
      const { display_name, emails, org } = built;
      const contact = {
        ...(base ? { ...base, display_name, emails, org } : built),
        account_id: base?.account_id ?? LOCAL_ADDRESS_BOOK_ID,
      };
      if (!(await write(() => port.save!(contact), NOT_SAVED))) {
        if (isStillThere()) update({ view: { kind: 'form', base } });
        return fields;
      }
      keep(contactKey(contact), { type: 'upsert', contact });
      update({ ...(isStillThere() && { view: detailOf(contact) }), isBusy: false });
      soughtKey = contactKey(contact);
      void load();
      return null;
    },

    async delete(contact: ContactsListItem): Promise<void> {
      if (snapshot().isBusy || !contactsEditCapability(port).allowed) return;
      update({ isBusy: true, feedback: null });
      const isStillThere = stayIn(currentPlace);
      if (!(await write(() => port.delete!(contact), 'Could not delete this contact.'))) return;
      const { contact_id: contactId, account_id: accountId } = contact;
      const { contacts } = snapshot();
      const at = contacts.findIndex((each) => contactKey(each) === contactKey(contact));
      const neighbour = contacts[at + 1] ?? contacts[at - 1];
      place = { ...place, key: neighbour ? contactKey(neighbour) : null };
      keep(contactKey(contact), { type: 'delete', contactId, accountId });
      update({ ...(isStillThere() && { view: LIST }), isBusy: false });
    },

    async addFromMail(): Promise<void> {
      if (snapshot().isBusy) return;
      if (!port.mailParticipants) return fail(contactsSurface.backfillUnavailable);
      if (!contactsEditCapability(port).allowed) return fail(contactsSurface.editingUnavailableNote);
      update({ isBusy: true, feedback: null });
      let added: ContactsListItem[];
      try {
        const participants = await port.mailParticipants();
        // All of them: what is listed may be a search, or the beginning.
        const { contacts } = await readContacts('', Infinity);
        added = backfillContactsFromMail(contacts, participants, Date.now()).added;
      } catch (error) {
        return fail(shownFailure(error, 'Could not read mail to add contacts.'));
      }
      for (const person of added) {
        const contact = { ...person, account_id: person.account_id ?? LOCAL_ADDRESS_BOOK_ID };
        if (!(await write(() => port.save!(contact), 'Could not save a contact from mail.'))) return;
        keep(contactKey(contact), { type: 'upsert', contact });
      }
      const people = added.length === 1 ? '1 person' : `${added.length} people`;
      const text = added.length === 0 ? 'No new people were in that mail.' : `Added ${people} from your recent mail.`;
      update({ feedback: { isFault: false, text }, isBusy: false });
    },
  };
}
