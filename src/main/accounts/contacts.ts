/** Reads and changes the engine's address book for pages. One that cannot be read is never an empty one. */
import { IPC } from '../../../bridge/channels.ts';
import { CONTACT_SOURCES, type ContactRow, type ContactsListResult } from '../../../bridge/contacts.ts';
import { fieldsOf, isFilledText, isOneOf, isRecord, textsOf } from '../../../bridge/values.ts';
import type { Command, ContactWire } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

const MAX_PREFIX_CHARS = 200;
const DEFAULT_LIMIT = 500;
const MAX_LIMIT = 2000;

type ContactsCommand = Command<'query_contacts' | 'upsert_contact' | 'delete_contact'>;
export type DispatchContacts = (command: ContactsCommand) => Promise<EngineEvent>;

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

export function answerLiveContacts(
  dispatch: DispatchContacts,
  nextRequestId: () => number,
  request: unknown,
): Promise<ContactsListResult> {
  const isChange = isOneOf(['upsert_contact', 'delete_contact'], fieldsOf(request)['command']);
  return (isChange ? mutateLiveContact : queryLiveContacts)(dispatch, nextRequestId, request);
}

export async function queryLiveContacts(
  dispatch: DispatchContacts,
  nextRequestId: () => number,
  request: unknown,
): Promise<ContactsListResult> {
  const { prefix, limit } = fieldsOf(request);
  try {
    const answer = await dispatch({
      command: 'query_contacts',
      request_id: nextRequestId(),
      prefix: typeof prefix === 'string' ? prefix.slice(0, MAX_PREFIX_CHARS) : '',
      limit: isFinite(limit) ? Math.min(Math.max(Math.trunc(limit), 1), MAX_LIMIT) : DEFAULT_LIMIT,
    });
    if (answer.event !== 'contacts' || !Array.isArray(answer.contacts)) return refuse('bad_engine_reply');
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
  const command = parseChange(fieldsOf(request), nextRequestId());
  if (!command) return refuse('invalid_contact');
  try {
    const answer = await dispatch(command);
    if (answer.event !== 'task_result') return refuse('bad_engine_reply');
    return answer.ok ? { ok: true, contacts: [] } : refuse(failureText(answer.error, 'engine_error'));
  } catch {
    return refuse('engine_error');
  }
}

function parseChange(
  { command, contact: raw, account_id, contact_id }: Record<string, unknown>,
  request_id: number,
): ContactsCommand | null {
  if (command === 'upsert_contact') {
    const contact = parseContactWire(raw);
    return contact && { command, request_id, contact };
  }
  const [accountId, contactId] = [trimmed(account_id), trimmed(contact_id)];
  if (!accountId || !contactId) return null;
  return { command: 'delete_contact', request_id, account_id: accountId, contact_id: contactId };
}

export function mapContactRow(contact: unknown): ContactRow | null {
  const fields = fieldsOf(contact);
  const contactId = textOrNull(fields['contact_id']);
  if (contactId === null) return null;
  const accountId = textOrNull(fields['account_id']);
  const { phones, interaction_count, last_interaction_ms } = fields;
  return {
    contact_id: contactId,
    ...(accountId === null ? {} : { account_id: accountId }),
    ...namesOf(fields),
    emails: textsOf(fields['emails']),
    ...(Array.isArray(phones) ? { phones: textsOf(phones) } : {}),
    source: textOrNull(fields['source']) ?? 'learned-from-mail',
    ...(typeof interaction_count === 'number' ? { interaction_count } : {}),
    ...(typeof last_interaction_ms === 'number' ? { last_interaction_ms } : {}),
  };
}

/** Takes known fields alone, so that nothing unjudged reaches the engine. */
export function parseContactWire(value: unknown): ContactWire | null {
  if (!isRecord(value)) return null;
  const contactId = trimmed(value['contact_id']);
  const accountId = trimmed(value['account_id']);
  const { source } = value;
  if (!contactId || !accountId || !isOneOf(CONTACT_SOURCES, source)) return null;
  return {
    contact_id: contactId,
    account_id: accountId,
    source,
    emails: textsOf(value['emails']),
    phones: textsOf(value['phones']),
    ...namesOf(value),
    provider_id: textOrNull(value['provider_id']),
    etag: textOrNull(value['etag']),
    interaction_count: numberOrZero(value['interaction_count']),
    last_interaction_ms: numberOrZero(value['last_interaction_ms']),
    updated_at_ms: numberOrZero(value['updated_at_ms']),
  };
}

const namesOf = (fields: Record<string, unknown>) => ({
  display_name: textOrNull(fields['display_name']),
  given_name: textOrNull(fields['given_name']),
  family_name: textOrNull(fields['family_name']),
  org: textOrNull(fields['org']),
  title: textOrNull(fields['title']),
  photo_url: textOrNull(fields['photo_url']),
});

const textOrNull = (value: unknown) => (isFilledText(value) ? value : null);
const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const isFinite = (value: unknown): value is number => Number.isFinite(value);
const numberOrZero = (value: unknown) => (isFinite(value) ? value : 0);
