/** The address book: what the user typed, and people learned from mail. Whom the user writes to comes first. */
import { mailboxAddressOf } from '../../src/engine/accounts.ts';
import type { ContactWire } from '../../src/engine/commands.ts';
import { foldedWords, isMachine } from '../../src/engine/contactWords.ts';
import type { EmailAddress } from '../../src/engine/mail.ts';
import type { ParsedMessage } from '../mime/parseMessage.ts';
import { recipientName } from '../../src/data/render/senderSignals.ts';
import { isSameContact, type ContactWords } from './ownContactWords.ts';
import type { Sql } from './statements.ts';

/** Who met whom in the messages of one transaction. */
export interface Encounter {
  person: EmailAddress;
  kind: 'sent' | 'received';
  atMs: number;
}

const EMAIL = /^[^\s@<>(),;:"]+@[^\s@<>(),;:"]+$/;
export const isEmailAddress = (text: string) => EMAIL.test(text);
/** Mail to a crowd says little about whom the user knows. */
const MAX_RECIPIENTS = 30;

/** The people that a message shows the user to know. */
export function encounters(accountId: string, folder: string, message: ParsedMessage, atMs: number): Encounter[] {
  if (['spam', 'trash', 'drafts'].includes(folder)) return [];
  const own = mailboxAddressOf(accountId);
  const isSent = folder === 'sent' || message.from.email.toLowerCase() === own;
  const isBulk = message.listId !== null || message.listUnsubscribe !== null;
  const people = isSent ? [...message.to, ...message.cc, ...message.bcc] : isBulk ? [] : [message.from];
  if (people.length > MAX_RECIPIENTS) return [];
  return people
    .filter(({ email }) => EMAIL.test(email) && !isMachine(email) && email.toLowerCase() !== own)
    .map((person) => ({ person, kind: isSent ? 'sent' : 'received', atMs }));
}

export function learnContacts(sql: Sql, accountId: string, met: Encounter[]): void {
  for (const { person, kind, atMs } of met) {
    const email = person.email.toLowerCase();
    const name = recipientName(person) || null;
    const known = sql('SELECT contact_id FROM contact_address WHERE account_id = ? AND email = ?').get(
      accountId,
      email,
    ) as { contact_id: string } | undefined;
    const contactId = known?.contact_id ?? `mail:${email}`;
    if (!known) {
      sql('INSERT INTO contact_address (account_id, email, contact_id) VALUES (?, ?, ?)').run(
        accountId,
        email,
        contactId,
      );
    }
    sql(
      `INSERT INTO contact (account_id, contact_id, source, sent_count, received_count, last_interaction_ms,
         display_name, words, details_json)
       VALUES (?, ?, 'learned-from-mail', ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET sent_count = sent_count + excluded.sent_count,
         received_count = received_count + excluded.received_count,
         last_interaction_ms = max(last_interaction_ms, excluded.last_interaction_ms),
         words = CASE WHEN display_name IS NULL AND excluded.display_name IS NOT NULL
           THEN excluded.words || words ELSE words END,
         display_name = coalesce(display_name, excluded.display_name)`,
    ).run(
      accountId,
      contactId,
      +(kind === 'sent'),
      +(kind === 'received'),
      atMs,
      name,
      foldedWords([name, email]),
      JSON.stringify({ emails: [email] }),
    );
  }
}

interface ContactRow {
  account_id: string;
  contact_id: string;
  source: string;
  sent_count: number;
  received_count: number;
  last_interaction_ms: number;
  display_name: string | null;
  details_json: string;
}

/** Whom one wrote often to years ago comes after those of these months. */
const RECENT_MS = 90 * 24 * 60 * 60 * 1000;

export interface ContactChoice {
  offset?: number;
  by_name?: boolean;
  contact_id?: string;
}

const BEST_FIRST = `sent_count > 0 OR source <> 'learned-from-mail' DESC, last_interaction_ms > @recentMs DESC,
  3 * sent_count + received_count DESC, last_interaction_ms DESC, words`;

/** Contacts that the same mail would not bring again as they are. */
export const IS_MORE_THAN_LEARNED = `(source <> 'learned-from-mail' OR details_json ->> 'is_changed_here' IS 1)`;

/** What the user typed in a mailbox of the cloud waits for it, and is nobody else's meanwhile. */
const IS_HERE = `(account_id NOT LIKE 'platform:%' OR account_id IN (SELECT account_id FROM served_by))`;

/** Each mailbox learns from its own mail, but to the reader a person is one, and none beside a contact of the same address. */
const ONCE_EACH = `
  AND (${IS_MORE_THAN_LEARNED} OR contact_id NOT IN (
    SELECT 'mail:' || email FROM contact_address JOIN contact USING (account_id, contact_id)
    WHERE is_deleted = 0 AND ${IS_MORE_THAN_LEARNED} AND ${IS_HERE}))
  GROUP BY contact_id, CASE WHEN ${IS_MORE_THAN_LEARNED} THEN account_id END`;

/**
 * Best first, for whoever begins to type a name; or the address book in the order of its names, where the text may also
 * stand within a word, as a domain does. An empty text gives all of it.
 */
export function queryContacts(
  sql: Sql,
  prefix: string,
  limit: number,
  { offset = 0, by_name: isByName, contact_id: contactId }: ContactChoice = {},
  nowMs = Date.now(),
): ContactWire[] {
  const folded = foldedWords([prefix]);
  const wanted = (isByName ? folded.trim() : folded).replace(/[\\%_]/g, '\\$&');
  const rows = sql(
    `SELECT *${isByName ? ', min(account_id)' : ''} FROM contact WHERE is_deleted = 0 AND words LIKE '%' || @wanted || '%' ESCAPE '\\'
       AND ${IS_HERE}
       ${contactId === undefined ? '' : 'AND contact_id = @contactId'}
       ${isByName ? ONCE_EACH : ''}
     ORDER BY ${isByName ? 'words' : BEST_FIRST}, account_id, contact_id LIMIT @limit OFFSET @offset`,
  ).all({
    wanted,
    limit,
    offset,
    ...(contactId !== undefined && { contactId }),
    ...(!isByName && { recentMs: nowMs - RECENT_MS }),
  }) as ContactRow[];
  return rows.map((row) => {
    const details = JSON.parse(row.details_json) as { emails: string[] };
    return Object.assign(details, {
      contact_id: row.contact_id,
      account_id: row.account_id,
      source: row.source,
      email: details.emails[0] ?? '',
      display_name: row.display_name,
      interaction_count: row.sent_count + row.received_count,
      last_interaction_ms: row.last_interaction_ms,
    });
  });
}

const textOrNull = (value: unknown) => (typeof value === 'string' && value.trim() ? value : null);
const texts = (value: unknown) => (Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []);

const isCovered = ({ details_json }: ContactRow, emails: string[]) => {
  const covered = new Set(emails.map((email) => email.toLowerCase()));
  return (JSON.parse(details_json) as { emails: string[] }).emails.every((email) => covered.has(email.toLowerCase()));
};

/** What a row holds beside its columns. */
export interface ContactDetails extends Omit<ContactWords, 'display_name'> {
  provider_id?: string;
  etag?: string;
  /** Of somebody whom others describe too, the user has changed something. */
  is_changed_here?: true;
  /** Beside that mark, unless an earlier version has set it. */
  provider_says?: ContactWords;
}

export const wordsOf = (contact: Record<string, unknown>): ContactWords => ({
  display_name: textOrNull(contact.display_name),
  given_name: textOrNull(contact.given_name),
  family_name: textOrNull(contact.family_name),
  org: textOrNull(contact.org),
  title: textOrNull(contact.title),
  emails: [...new Set(texts(contact.emails).map((email) => email.trim()))].filter(Boolean),
  phones: texts(contact.phones),
});

/** What was said of a contact before the user changed it; nothing where that is not known. */
export function originalOf(row: { display_name: string | null; details_json: string }): ContactWords | undefined {
  const details = JSON.parse(row.details_json) as ContactDetails;
  return details.is_changed_here ? details.provider_says : wordsOf({ ...details, display_name: row.display_name });
}

/** Answers with the reason for a refusal, which the user reads. A provider's contact comes with what the provider says. */
export function saveContact(
  sql: Sql,
  contact: Record<string, unknown>,
  providerSays?: ContactWords,
): string | undefined {
  const accountId = textOrNull(contact.account_id);
  const contactId = textOrNull(contact.contact_id);
  if (!accountId || !contactId) return 'A contact needs an account and an id.';
  const { display_name: name, ...words } = wordsOf(contact);
  const { emails } = words;
  if (!emails.length || !emails.every((email) => EMAIL.test(email))) return 'Enter a valid email address.';
  const before = sql('SELECT display_name, details_json FROM contact WHERE account_id = ? AND contact_id = ?').get(
    accountId,
    contactId,
  ) as Pick<ContactRow, 'display_name' | 'details_json'> | undefined;
  const known = JSON.parse(before?.details_json ?? '{}') as Partial<ContactDetails>;
  const source = textOrNull(contact.source) ?? 'user';
  const original = providerSays ?? (before && originalOf(before));
  const isChangedHere = original ? !isSameContact(original, { display_name: name, ...words }) : known.is_changed_here;
  const details = {
    ...words,
    photo_url: textOrNull(contact.photo_url),
    // Pages never see by what the provider knows it, and must not take that away.
    provider_id: textOrNull(contact.provider_id) ?? known.provider_id ?? null,
    etag: textOrNull(contact.etag) ?? known.etag ?? null,
    ...(isChangedHere && { is_changed_here: true, ...(source === 'provider' && { provider_says: original }) }),
  };
  // What mail has taught about these addresses goes to the contact that now has them.
  let sent = 0;
  let received = 0;
  let lastMs = 0;
  for (const email of emails.map((address) => address.toLowerCase())) {
    const learned = sql(
      `SELECT contact.* FROM contact_address JOIN contact USING (account_id, contact_id)
       WHERE account_id = ? AND email = ? AND contact_id <> ? AND NOT ${IS_MORE_THAN_LEARNED}`,
    ).get(accountId, email, contactId) as ContactRow | undefined;
    // One that has been given further addresses stays for their sake.
    if (!learned || !isCovered(learned, emails)) continue;
    sent += learned.sent_count;
    received += learned.received_count;
    lastMs = Math.max(lastMs, learned.last_interaction_ms);
    sql('DELETE FROM contact WHERE account_id = ? AND contact_id = ?').run(accountId, learned.contact_id);
  }
  sql('DELETE FROM contact_address WHERE account_id = ? AND contact_id = ?').run(accountId, contactId);
  for (const email of emails) {
    sql('INSERT OR REPLACE INTO contact_address (account_id, email, contact_id) VALUES (?, ?, ?)').run(
      accountId,
      email.toLowerCase(),
      contactId,
    );
  }
  sql(
    `INSERT INTO contact (account_id, contact_id, source, sent_count, received_count, last_interaction_ms,
       display_name, words, details_json)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET source = excluded.source, is_deleted = 0,
       sent_count = sent_count + excluded.sent_count, received_count = received_count + excluded.received_count,
       last_interaction_ms = max(last_interaction_ms, excluded.last_interaction_ms),
       display_name = excluded.display_name, words = excluded.words, details_json = excluded.details_json`,
  ).run(
    accountId,
    contactId,
    source,
    sent,
    received,
    lastMs,
    name,
    foldedWords([name, words.given_name, words.family_name, words.org, ...emails]),
    JSON.stringify(details),
  );
  return undefined;
}

/** The row stays as a mark, so that the next message does not bring the contact back, in whichever mailbox. */
export function deleteContact(sql: Sql, accountId: string, contactId: string): boolean {
  const { changes } = sql('UPDATE contact SET is_deleted = 1 WHERE account_id = ? AND contact_id = ?').run(
    accountId,
    contactId,
  );
  sql(`UPDATE contact SET is_deleted = 1 WHERE contact_id = ? AND NOT ${IS_MORE_THAN_LEARNED}`).run(contactId);
  return changes > 0;
}
