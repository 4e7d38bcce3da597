/** Where the contacts section reads and writes: the engine's address book, over the bridge, unless it is given another. */
import type { ContactsListResult, ContactsRequest } from '../../../../bridge/contacts.ts';
import { getBridge, type TavrenBridge } from '../../bridge/bridge.ts';
import { isPlatformAccountId } from '../../mailbox/accountLoad.ts';
import {
  contactsSurface,
  LOCAL_ADDRESS_BOOK_ID,
  type ContactsListItem,
  type MailParticipant,
} from './contactsModel.ts';

export interface ContactsQuery {
  prefix: string;
  /** How many of them are known already. */
  offset?: number;
  limit?: number;
}

export interface ContactWriteResult {
  ok: boolean;
  /** For the user to read. */
  error?: string;
}

export interface ContactsPort {
  /** Rejects when the address book can't be read. */
  query(query: ContactsQuery): Promise<readonly ContactsListItem[]>;
  /** The contact as it stands now; null when there is none any more. */
  read?(contact: ContactsListItem): Promise<ContactsListItem | null>;
  save?(contact: ContactsListItem): Promise<ContactWriteResult>;
  delete?(contact: ContactsListItem): Promise<ContactWriteResult>;
  mailParticipants?(): Promise<readonly MailParticipant[]>;
}

/** As many as one query answers with, unless there are no more or other limits are named. */
export const CONTACTS_PAGE = 100;
/** More at once would keep the main process from its other work. */
export const LARGEST_CONTACTS_PAGE = 500;

/** How many conversations of a folder count as recent mail. */
const RECENT_CONVERSATIONS = 200;

export function contactsEditCapability(port: ContactsPort | undefined) {
  const allowed = port?.save !== undefined && port.delete !== undefined;
  return { allowed, note: allowed ? contactsSurface.localOnlyNote : contactsSurface.editingUnavailableNote };
}

/** Codes of the main process, which say nothing to a reader. */
const CODES = new Set(['bad_engine_reply', 'engine_error', 'invalid_contact']);

const asWriteResult = (answer: ContactsListResult): ContactWriteResult =>
  answer.ok || CODES.has(answer.reason) ? { ok: answer.ok } : { ok: false, error: answer.reason };

export function createBridgeContactsPort(bridge: () => TavrenBridge = getBridge): Required<ContactsPort> {
  async function rows(request: ContactsRequest): Promise<ContactsListItem[]> {
    const answer = await bridge().live.contacts(request);
    if (!answer.ok) throw new Error(asWriteResult(answer).error);
    return answer.contacts;
  }
  const change = async (request: ContactsRequest) => asWriteResult(await bridge().live.contacts(request));
  const accountOf = ({ account_id }: ContactsListItem) => account_id ?? LOCAL_ADDRESS_BOOK_ID;
  return {
    query: (query) => rows({ limit: CONTACTS_PAGE, ...query, by_name: true }),
    async read(contact) {
      const found = await rows({ contact_id: contact.contact_id });
      const isSame = (row: ContactsListItem) =>
        row.contact_id === contact.contact_id && accountOf(row) === accountOf(contact);
      return found.find(isSame) ?? null;
    },
    save: (contact) => change({ command: 'upsert_contact', contact: { ...contact, account_id: accountOf(contact) } }),
    delete: (contact) =>
      change({ command: 'delete_contact', account_id: accountOf(contact), contact_id: contact.contact_id }),
    mailParticipants: () => recentPeople(bridge()),
  };
}

/** Whom the user has lately written with, the user left out. */
async function recentPeople({ accounts, live }: TavrenBridge): Promise<MailParticipant[]> {
  const listed = await accounts.list();
  if (listed.engineRead === 'failed') throw new Error();
  const own = new Set(listed.accounts.map(({ email }) => email.toLowerCase()));
  const people: MailParticipant[] = [];
  for (const { account_id: accountId } of listed.accounts) {
    if (isPlatformAccountId(accountId)) continue;
    for (const folder of ['sent', 'inbox']) {
      const threads = await live.listThreads({ accountId, folder, limit: RECENT_CONVERSATIONS, offset: 0 });
      for (const { display_name: name, email } of threads.flatMap(({ participants }) => participants)) {
        if (!own.has(email.toLowerCase())) people.push({ name, email, accountId });
      }
    }
  }
  return people;
}
