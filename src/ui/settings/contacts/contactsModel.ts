/** What the contacts section knows of contacts: how they are named, ordered, found, entered and changed. */
import type { ContactRow } from '../../../../bridge/contacts.ts';
import { foldedWords, isMachine } from '../../../engine/contactWords.ts';
import { isValidRecipientAddress } from '../../../shared/compose/recipientAddress.ts';

export type ContactsListItem = ContactRow;

/** Holds what the user enters here and no provider's account has. */
export const LOCAL_ADDRESS_BOOK_ID = 'local-address-book';

/** Somebody in recent mail. */
export interface MailParticipant {
  name: string | null;
  email: string;
  /** The mailbox that the mail came to. */
  accountId?: string;
}

export const contactsSurface = {
  searchLabel: 'Search contacts',
  listLabel: 'Contacts',
  addLabel: 'Add contact',
  backfillLabel: 'Add people from mail',
  localOnlyNote: 'Edits stay on this device. They are never written to your provider’s address book.',
  editingUnavailableNote: 'Editing contacts is not available yet',
  backfillUnavailable: 'Recent mail can’t be looked through here, so nobody was added.',
  sources: { provider: 'Address book', 'learned-from-mail': 'Learned from mail', user: 'Local' },
} as const;

export const contactSourceLabel = (source: string): string =>
  contactsSurface.sources[source as keyof typeof contactsSurface.sources] ??
  contactsSurface.sources['learned-from-mail'];

/** Names come from anywhere, and some have line breaks. */
const oneLine = (text: string | null | undefined): string => text?.replace(/\s+/g, ' ').trim() ?? '';

export function contactPrimaryLabel({ display_name, given_name, family_name, emails, org }: ContactsListItem): string {
  const fullName = oneLine(`${given_name ?? ''} ${family_name ?? ''}`);
  return oneLine(display_name) || fullName || emails[0] || oneLine(org) || 'No name';
}

export const contactsMatchAnnouncement = (count: number): string => {
  if (count === 0) return 'No contacts match';
  return count === 1 ? '1 contact matches' : `${count} contacts match`;
};

/** The same person may be known to two mailboxes, under the same id. */
export const contactKey = ({ account_id, contact_id }: ContactsListItem): string =>
  JSON.stringify([account_id ?? LOCAL_ADDRESS_BOOK_ID, contact_id]);

export function filterContacts(list: readonly ContactsListItem[], text: string): readonly ContactsListItem[] {
  const wanted = foldedWords([text]).trim();
  if (!wanted) return list;
  return list.filter((contact) =>
    [contactPrimaryLabel(contact), contact.display_name, contact.org, ...contact.emails].some((each) =>
      foldedWords([each]).includes(wanted),
    ),
  );
}

const orderOf = ({ display_name, given_name, family_name, org, emails }: ContactsListItem) =>
  foldedWords([display_name, given_name, family_name, org, ...emails]);

/** In the order of their names, as the engine lists them. */
export function rankContacts(list: readonly ContactsListItem[]): ContactsListItem[] {
  const keyed = list.map((contact) => ({ contact, order: orderOf(contact) }));
  keyed.sort((a, b) => (a.order < b.order ? -1 : +(a.order > b.order)));
  return keyed.map(({ contact }) => contact);
}

export type ContactChange =
  | { type: 'upsert'; contact: ContactsListItem }
  /** Without an account the contact is meant wherever it is kept. */
  | { type: 'delete'; contactId: string; accountId?: string | undefined };

export function reduceContactsLocal(list: readonly ContactsListItem[], change: ContactChange): ContactsListItem[] {
  if (change.type === 'delete') {
    const { contactId, accountId } = change;
    return list.filter(
      ({ contact_id, account_id }) =>
        contact_id !== contactId || (accountId !== undefined && account_id !== undefined && account_id !== accountId),
    );
  }
  const key = contactKey(change.contact);
  if (!list.some((contact) => contactKey(contact) === key)) return [change.contact, ...list];
  return list.map((contact) => (contactKey(contact) === key ? change.contact : contact));
}

export interface ContactFields {
  displayName: string;
  /** One address, or several with blanks, commas or line breaks between them. */
  email: string;
  org: string;
}

export const fieldsOfContact = (contact: ContactsListItem | null): ContactFields => ({
  displayName: oneLine(contact?.display_name),
  email: contact?.emails.join('\n') ?? '',
  org: oneLine(contact?.org),
});

const addressesIn = (text: string) => [...new Set(text.split(/[\s,;]+/).filter(Boolean))];

/** What the contact has already may stay, whatever it looks like. */
export const wrongAddressIn = (text: string, known: readonly string[] = []): string | undefined =>
  addressesIn(text).find((address) => !known.includes(address) && !isValidRecipientAddress(address));

export function buildUserContact(
  { contactId, displayName, email, org }: ContactFields & { contactId?: string | undefined },
  known: readonly string[] = [],
): ContactsListItem | null {
  const emails = addressesIn(email);
  if (emails.length === 0 || wrongAddressIn(email, known) !== undefined) return null;
  return {
    contact_id: contactId ?? `user:${crypto.randomUUID()}`,
    display_name: oneLine(displayName) || null,
    given_name: null,
    family_name: null,
    org: oneLine(org) || null,
    title: null,
    photo_url: null,
    emails,
    phones: [],
    source: 'user',
  };
}

/** The people of the mail who are no contacts yet, each once. */
export function backfillContactsFromMail(
  contacts: readonly ContactsListItem[],
  participants: readonly MailParticipant[],
  now: number,
): { added: ContactsListItem[] } {
  const known = new Set(contacts.flatMap(({ emails }) => emails.map((email) => email.toLowerCase())));
  const added: ContactsListItem[] = [];
  for (const { name, email, accountId } of participants) {
    const address = email.trim().toLowerCase();
    if (known.has(address) || isMachine(address)) continue;
    // The id under which the engine learns the same person.
    const contact = buildUserContact({
      contactId: `mail:${address}`,
      displayName: name ?? '',
      email: address,
      org: '',
    });
    if (!contact) continue;
    known.add(address);
    added.push({
      ...contact,
      source: 'learned-from-mail',
      last_interaction_ms: now,
      ...(accountId !== undefined && { account_id: accountId }),
    });
  }
  return { added };
}

/**
 * Puts together what was typed here and what was saved elsewhere since. `clash` tells of what both have changed; there the
 * typed text stays.
 */
export function mergeEdits(
  before: ContactFields,
  typed: ContactFields,
  now: ContactFields,
): { fields: ContactFields; clash: string | null } {
  const clashes: string[] = [];
  const merged = (field: 'displayName' | 'org', name: string) => {
    if (typed[field] === before[field]) return now[field];
    if (now[field] !== before[field] && now[field] !== typed[field]) {
      clashes.push(now[field] ? `its ${name} is now “${now[field]}”` : `its ${name} is gone`);
    }
    return typed[field];
  };
  const [had, wanted, has] = [before, typed, now].map(({ email }) => addressesIn(email)) as [
    string[],
    string[],
    string[],
  ];
  const removed = new Set(had.filter((address) => !wanted.includes(address)));
  const added = wanted.filter((address) => !had.includes(address));
  const emails = new Set([...has.filter((address) => !removed.has(address)), ...added]);
  return {
    fields: {
      displayName: merged('displayName', 'name'),
      email: [...emails].join('\n'),
      org: merged('org', 'organisation'),
    },
    clash: clashes.length > 0 ? clashes.join(', ') : null,
  };
}
