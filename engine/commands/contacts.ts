/** The address book's commands. */
import { deleteContact, queryContacts, saveContact } from '../store/contacts.ts';
import { createSql } from '../store/statements.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandFamily, Engine } from '../types.ts';

export function createContactsFamily({ database, emit }: Engine): CommandFamily {
  const sql = createSql(database);
  // Ends both writing commands in the same way: an undefined error means that something changed,
  // so listeners are told before the result is returned. With an error nothing is emitted.
  const verdict = (request_id: number, account_id: string, error: string | undefined) => {
    if (error === undefined) emit({ event: 'contacts_changed', account_id });
    return taskResult(request_id, error);
  };
  return {
    handlers: {
      // Whatever the command carries beside these three fields goes to the query as its choice.
      query_contacts: ({ request_id, prefix, limit, ...choice }) => ({
        event: 'contacts',
        request_id,
        contacts: queryContacts(sql, prefix, limit, choice),
      }),
      // It reads before it writes: begun as a reader it would be refused whenever another thread has just written.
      upsert_contact: ({ request_id, contact }) =>
        verdict(request_id, contact.account_id, database.transaction(() => saveContact(sql, contact)).immediate()),
      delete_contact({ request_id, account_id, contact_id }) {
        // False when there was no such contact. The caller then gets the error text, and no change
        // is announced.
        const isKnown = deleteContact(sql, account_id, contact_id);
        return verdict(request_id, account_id, isKnown ? undefined : 'This contact no longer exists.');
      },
    },
  };
}
