/** Reads and changes the engine's address book for pages. One that cannot be read is never an empty one. */
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import { CONTACT_SOURCES, type ContactRow, type ContactsListResult } from '../../../bridge/contacts.ts';
import { isOneOf } from '../../../bridge/values.ts';
import type { Command, ContactWire } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { failureText } from '../../shared/failureText.ts';
import {
  anyNumber,
  filledText,
  lenientObject,
  listOf,
  nameOrNull,
  perhaps,
  present,
  table,
  trimmedName,
} from '../channels/schemas.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

/**
 * A longer prefix is cut to this length and still searched for, not refused.
 */
const MAX_PREFIX_CHARS = 200;
const DEFAULT_LIMIT = 500;
const MAX_LIMIT = 2000;

type ContactsCommand = Command<'query_contacts' | 'upsert_contact' | 'delete_contact'>;
export type DispatchContacts = (command: ContactsCommand) => Promise<EngineEvent>;

/**
 * A field of the wrong type falls back alone and leaves the others in force: a limit of "ten"
 * becomes 500. An offset of 0 is not positive, so it falls away like a missing one, as does a
 * by_name of false.
 */
const QUERY = lenientObject({
  prefix: z.string().catch(''),
  limit: z.number().catch(DEFAULT_LIMIT),
  offset: z.int().positive().optional().catch(undefined),
  by_name: z.literal(true).optional().catch(undefined),
  contact_id: filledText.optional().catch(undefined),
});

const refuse = (reason: string): ContactsListResult => ({ ok: false, reason });

export function installLiveContactsHandler(
  channels: Channels,
  engine: Pick<EngineCommandPort, 'sendCommand' | 'nextRequestId'>,
): void {
  const dispatch: DispatchContacts = (command) => engine.sendCommand(command);
  channels.handle(IPC.contacts, (_event, request) =>
    answerLiveContacts(dispatch, () => engine.nextRequestId(), request),
  );
}

/**
 * Only the two changing commands go to the mutation. A missing or misspelt command is answered as
 * a query, so a malformed request can read the book but not alter it.
 */
export function answerLiveContacts(
  dispatch: DispatchContacts,
  nextRequestId: () => number,
  request: unknown,
): Promise<ContactsListResult> {
  const isChange = isOneOf(['upsert_contact', 'delete_contact'], table.parse(request)['command']);
  return (isChange ? mutateLiveContact : queryLiveContacts)(dispatch, nextRequestId, request);
}

export async function queryLiveContacts(
  dispatch: DispatchContacts,
  nextRequestId: () => number,
  request: unknown,
): Promise<ContactsListResult> {
  const { prefix, limit, ...rest } = QUERY.parse(request);
  try {
    // The limit is truncated first and then held between 1 and 2000: 0.5 becomes 0 and then 1, 2.9
    // becomes 2, 5000 becomes 2000.
    const answer = await dispatch({
      command: 'query_contacts',
      request_id: nextRequestId(),
      prefix: prefix.slice(0, MAX_PREFIX_CHARS),
      limit: Math.min(Math.max(Math.trunc(limit), 1), MAX_LIMIT),
      ...present(rest),
    });
    // Without this check a reply of another kind would pass for an address book without contacts.
    if (answer.event !== 'contacts' || !Array.isArray(answer.contacts)) return refuse('bad_engine_reply');
    // A row that its schema rejects becomes null and is dropped alone, so one bad contact doesn't
    // cost the page the others.
    return { ok: true, contacts: answer.contacts.map(mapContactRow).filter((row) => row !== null) };
  } catch {
    return refuse('engine_error');
  }
}

export async function mutateLiveContact(
  dispatch: DispatchContacts,
  nextRequestId: () => number,
  request: unknown,
): Promise<ContactsListResult> {
  // The engine is asked only after the whole change has passed its schema, and what is sent on is
  // the parsed copy, not the page's object.
  const change = CHANGE.safeParse(request).data;
  if (!change) return refuse('invalid_contact');
  try {
    const answer = await dispatch({ ...change, request_id: nextRequestId() });
    if (answer.event !== 'task_result') return refuse('bad_engine_reply');
    // The empty list means only that the change was accepted. A page that wants the new state has
    // to query again.
    return answer.ok ? { ok: true, contacts: [] } : refuse(failureText(answer.error, 'engine_error'));
  } catch {
    return refuse('engine_error');
  }
}

const filledOrNull = filledText.nullable().catch(null);
const numberOrZero = z.number().catch(0);
const texts = listOf(z.string());

/**
 * Spread into both schemas below, so that a contact's names are judged alike when read and when
 * written.
 */
const NAMES = {
  display_name: nameOrNull,
  given_name: nameOrNull,
  family_name: nameOrNull,
  org: nameOrNull,
  title: nameOrNull,
  photo_url: filledOrNull,
};

/**
 * Reading is more lenient than writing: a row without a usable source counts as learned from mail,
 * while an upsert whose source is not in CONTACT_SOURCES is refused as a whole.
 */
const ROW = z
  .object({
    contact_id: filledText,
    account_id: perhaps(filledText),
    ...NAMES,
    emails: texts,
    phones: perhaps(z.array(z.unknown()).pipe(texts)),
    source: filledText.catch('learned-from-mail'),
    interaction_count: perhaps(anyNumber),
    last_interaction_ms: perhaps(anyNumber),
  })
  .transform(present);

export const mapContactRow = (contact: unknown): ContactRow | null => ROW.safeParse(contact).data ?? null;

/** Known fields alone, so that nothing unjudged reaches the engine. */
const CONTACT = z.object({
  contact_id: trimmedName,
  account_id: trimmedName,
  source: z.enum(CONTACT_SOURCES),
  emails: texts,
  phones: texts,
  ...NAMES,
  provider_id: filledOrNull,
  etag: filledOrNull,
  interaction_count: numberOrZero,
  last_interaction_ms: numberOrZero,
  updated_at_ms: numberOrZero,
});

export const parseContactWire = (value: unknown): ContactWire | null => CONTACT.safeParse(value).data ?? null;

/**
 * The command picks the schema. A deletion needs both the account's id and the contact's, and
 * either one missing makes the request an invalid contact.
 */
const CHANGE = z.discriminatedUnion('command', [
  z.object({ command: z.literal('upsert_contact'), contact: CONTACT }),
  z.object({ command: z.literal('delete_contact'), account_id: trimmedName, contact_id: trimmedName }),
]);
