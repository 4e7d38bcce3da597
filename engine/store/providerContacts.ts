/** Takes over what a provider's address book holds now. What the user typed, changed or deleted here stays as it is. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isEmailAddress, originalOf, saveContact, wordsOf } from './contacts.ts';
import { isSameContact, withOwnChanges, type ContactWords } from './ownContactWords.ts';
import type { Sql } from './statements.ts';

type Text = string | null | undefined;

export interface ProviderContact {
  provider_id: string;
  display_name: Text;
  given_name: Text;
  family_name: Text;
  org: Text;
  title: Text;
  emails: string[];
  phones: string[];
}

interface Known {
  contact_id: string;
  source: string;
  is_deleted: number;
  display_name: string | null;
  details_json: string;
}

/** The engine answers nothing during a write. */
const AT_ONCE = 200;
const PREFIX = 'provider:';

/** Step by step, each with whether it has changed anything. Others may write between two of them. */
export async function* saveProviderContacts(
  db: Database,
  sql: Sql,
  accountId: string,
  contacts: ProviderContact[],
): AsyncGenerator<boolean> {
  const given = new Map<string, ProviderContact>();
  for (const contact of contacts) {
    const emails = [...new Set(contact.emails.map((email) => email.trim()))].filter(isEmailAddress);
    // Nobody can write to the others.
    if (emails.length > 0) given.set(PREFIX + contact.provider_id, { ...contact, emails });
  }
  const knownIds = sql(`SELECT contact_id FROM contact WHERE account_id = ? AND source = 'provider' AND is_deleted = 0`)
    .pluck()
    .all(accountId) as string[];
  const gone = knownIds.filter((id) => !given.has(id));
  const steps = gone.map((id) => () => forget(sql, accountId, id));
  for (const [id, contact] of given) steps.push(() => take(sql, accountId, id, contact));
  const takeSome = db.transaction((some: (() => boolean)[]) => {
    const hasChanged = some.map((step) => step()).includes(true);
    if (hasChanged) returnAddresses(sql, accountId);
    return hasChanged;
  });
  for (let start = 0; start < steps.length; start += AT_ONCE) {
    const hasChanged = takeSome(steps.slice(start, start + AT_ONCE));
    await nextTurn();
    yield hasChanged;
  }
}

function take(sql: Sql, accountId: string, id: string, given: ProviderContact): boolean {
  const known = sql('SELECT * FROM contact WHERE account_id = ? AND contact_id = ?').get(accountId, id) as
    | Known
    | undefined;
  const says = wordsOf({ ...given });
  const put = (contact: ContactWords) => {
    const place = { provider_id: given.provider_id, account_id: accountId, contact_id: id, source: 'provider' };
    return saveContact(sql, { ...contact, ...place }, says) === undefined;
  };
  if (!known) return put(says);
  if (known.is_deleted) return false;
  const own = wordsOf({ ...JSON.parse(known.details_json), display_name: known.display_name });
  const original = originalOf(known);
  const earlier = original ?? unknownChanges(own);
  // Mail has told the name that the provider does not know.
  says.display_name ??= earlier.display_name;
  const contact = withOwnChanges(says, earlier, own);
  const isKnown = original && isSameContact(original, says) && isSameContact(own, contact);
  return !(isKnown && known.source === 'provider') && put(contact);
}

/**
 * Earlier versions noted only that a contact was changed here, and from then on took neither its name nor its organisation and
 * addresses from the provider. What it has of them stays, and what it lacks comes.
 */
const unknownChanges = (own: ContactWords): ContactWords => ({ ...own, display_name: null, org: null, emails: [] });

/** What the user has changed stays as his own, and whom he has met in mail stays known from there. */
function forget(sql: Sql, accountId: string, id: string): boolean {
  const row = 'WHERE account_id = ? AND contact_id = ?';
  const own = `UPDATE contact SET source = 'user' ${row} AND details_json ->> 'is_changed_here' IS 1`;
  if (sql(own).run(accountId, id).changes > 0) return true;
  const met = sql(
    `UPDATE contact SET source = 'learned-from-mail', details_json = json_object('emails', json_extract(details_json, '$.emails'))
     ${row} AND sent_count + received_count > 0`,
  ).run(accountId, id);
  if (met.changes > 0) return true;
  sql(`DELETE FROM contact_address ${row}`).run(accountId, id);
  return sql(`DELETE FROM contact ${row}`).run(accountId, id).changes > 0;
}

/** Mail with an address counts for the contact that the user typed, where there is one. */
function returnAddresses(sql: Sql, accountId: string): void {
  sql(
    `INSERT OR REPLACE INTO contact_address (account_id, email, contact_id)
     SELECT account_id, lower(value), contact_id FROM contact, json_each(details_json, '$.emails')
     WHERE account_id = ? AND source = 'user' AND is_deleted = 0`,
  ).run(accountId);
}
