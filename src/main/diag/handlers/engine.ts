/** Shows the mail engine, starts it anew, and asks it what changes nothing. */
import { readFileSync } from 'node:fs';
import { isNonEmptyText, isObject } from '../../../../bridge/values.ts';
import type { ClientCommand } from '../../../engine/commands.ts';
import { failureText } from '../../../shared/failureText.ts';
import { isAbsentError } from '../../secrets/storeRead.ts';
import type { DiagContext, DiagHandler } from '../diagContext.ts';
import { json, sendError } from '../router.ts';
import { forwardToEngine, WHILE_ERASING } from './engineAnswer.ts';
import { bodyFields, tailOf } from './requestBody.ts';
import { forbiddenConfig } from './testAccounts.ts';

/** `fetch_thread` brings the texts of a conversation here, and changes nothing where they lie. */
export const READ_ALLOWLIST = [
  'list_accounts',
  'list_threads',
  'fetch_thread',
  'fetch_message',
  'search',
  'get_settings',
  'test_account',
  'reconnect',
] as const;
type ReadCommand = (typeof READ_ALLOWLIST)[number];

/**
 * A verb listed here is refused as 'command_blocked'; one that is on neither list is refused as
 * 'command_not_allowed'. Both are a 403, so this list picks the wording, and READ_ALLOWLIST
 * decides what goes through.
 */
export const BLOCKED: readonly string[] = [
  'execute_task',
  'add_account',
  'remove_account',
  'provide_token',
  'set_push_relay_credential',
  'start_cloud_push',
  'stop_cloud_push',
  'cloud_push_lifecycle',
];

/**
 * Cap for `?tail=` of the log route: 9000 gives 5000 lines and 20 gives 20, while a missing, zero
 * or negative value gives the default of `tailOf`.
 */
const MAX_TAIL = 5000;

/**
 * Thrown by the field readers below; the command route puts its message into a 400, so the text
 * has to make sense to the caller.
 */
class BadCommand extends Error {}

type Fields = Record<string, unknown>;

function text(fields: Fields, key: string): string {
  const value = fields[key];
  if (isNonEmptyText(value)) return value;
  throw new BadCommand(`field '${key}' must be a non-empty string`);
}

/**
 * Nothing is converted: "50" in quotes is refused, and so is 1e999, which JSON parsing turns into
 * Infinity.
 */
function number(fields: Fields, key: string): number {
  const value = fields[key];
  if (Number.isFinite(value)) return value as number;
  throw new BadCommand(`field '${key}' must be a finite number`);
}

/**
 * A missing key counts as null. An empty string passes as it is, unlike in `text`.
 */
function textOrNull(fields: Fields, key: string): string | null {
  const value = fields[key] ?? null;
  if (value === null || typeof value === 'string') return value;
  throw new BadCommand(`field '${key}' must be a string or null`);
}

function configOf(fields: Fields): object {
  const { config } = fields;
  if (!isObject(config)) throw new BadCommand("field 'config' (AccountConfig) is required for test_account");
  const fault = forbiddenConfig(config);
  if (fault) throw new BadCommand(fault);
  return config;
}

/**
 * The Record type makes the compiler ask for an entry here when a verb joins READ_ALLOWLIST. Each
 * entry builds a new object from the fields it names, so a stray member of the body, such as `foo`
 * beside `query`, doesn't reach the engine.
 */
const FIELDS: Record<ReadCommand, (fields: Fields) => object> = {
  list_accounts: () => ({}),
  list_threads: (fields) => ({
    account_id: text(fields, 'account_id'),
    folder: textOrNull(fields, 'folder'),
    limit: number(fields, 'limit'),
    offset: number(fields, 'offset'),
  }),
  fetch_thread: (fields) => ({ thread_id: text(fields, 'thread_id') }),
  fetch_message: (fields) => ({ message_id: text(fields, 'message_id') }),
  search: (fields) => ({ account_id: text(fields, 'account_id'), query: text(fields, 'query') }),
  get_settings: (fields) => ({ account_id: text(fields, 'account_id') }),
  test_account: (fields) => ({ config: configOf(fields) }),
  reconnect: (fields) => ({ account_id: text(fields, 'account_id') }),
};

const isRead = (verb: string): verb is ReadCommand => (READ_ALLOWLIST as readonly string[]).includes(verb);

/** Throws for a field that breaks its rule. */
export function buildReadCommand(verb: ReadCommand, fields: Fields, requestId: () => number): ClientCommand {
  // The fields are checked before `requestId()` is called, so a refused command uses up no number.
  const rest = FIELDS[verb](fields);
  // The number belongs to the question: without it the supervisor would answer for the engine.
  return { command: verb, request_id: requestId(), ...rest } as ClientCommand;
}

/**
 * Reads the whole file at once and keeps its end. A final newline leaves an empty last piece,
 * which is dropped first: "a\nb\n" with a count of 1 gives ["b"]. A log that isn't there yet gives
 * no lines. The count must be at least 1, because `slice(-0)` would return everything.
 */
function lastLines(path: string, count: number): string[] {
  try {
    const lines = readFileSync(path, 'utf8').split('\n');
    if (lines.at(-1) === '') lines.pop();
    return lines.slice(-count);
  } catch (error) {
    if (isAbsentError(error)) return [];
    throw error;
  }
}

const statusOf = ({ status }: DiagContext) => {
  // JSON has no undefined, so null keeps `totalRestarts` visible in the answer.
  const { phase, pid, restarts, totalRestarts = null, pendingRequests, bufferedEvents } = status();
  return { phase, pid, restarts, totalRestarts, pendingRequests, bufferedEvents };
};

export const registerEngine: DiagHandler = (router, context) => {
  router.add('GET', '/engine/status', (_request, response) => json(response, 200, statusOf(context)));

  router.add('GET', '/engine/log', (_request, response, { query }) => {
    const path = context.engineLogPath;
    const tail = tailOf(query.get('tail'), MAX_TAIL);
    try {
      // `lastLines` is synchronous and runs before `json` is entered, so a failed read reaches the
      // catch while no header has been written.
      return json(response, 200, { path, tail, lines: lastLines(path, tail) });
    } catch (error) {
      return sendError(response, 500, 'log_read_failed', failureText(error, 'the log could not be read'));
    }
  });

  router.add('POST', '/engine/restart', async (_request, response) => {
    if (context.isErasing()) return sendError(response, 409, 'erase_in_progress', WHILE_ERASING);
    // Has to be read before the await; afterwards the status describes the engine as the restart
    // has left it.
    const { phase: phaseBefore } = context.status();
    await context.engineRestart();
    const { phase: phaseAfter, restarts, totalRestarts } = statusOf(context);
    return json(response, 200, { ok: true, phaseBefore, phaseAfter, restarts, totalRestarts });
  });

  router.add('POST', '/engine/command', async (_request, response, { body }) => {
    // Broken JSON throws here, outside the try below. JSON that isn't a record becomes {} and ends
    // as a missing `command`.
    const fields = bodyFields(body);
    const { command: verb } = fields;
    if (!isNonEmptyText(verb)) return sendError(response, 400, 'bad_request', 'missing string `command`');
    if (BLOCKED.includes(verb)) {
      const message = `'${verb}' is a write/mint command and is never dispatched by the diagnostic plane`;
      return sendError(response, 403, 'command_blocked', message);
    }
    if (!isRead(verb)) {
      return sendError(response, 403, 'command_not_allowed', `'${verb}' is not on the DCP read allowlist`);
    }
    let command: ClientCommand;
    try {
      command = buildReadCommand(verb, fields, context.engineRequestId);
    } catch (error) {
      return sendError(response, 400, 'bad_command', (error as Error).message);
    }
    // Outside the try on purpose of status: a failing engine is answered with 502 in there, and a
    // bad field with 400 above.
    return forwardToEngine(context, response, command);
  });
};
