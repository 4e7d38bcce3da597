/** Matches the engine's answers to the commands that wait for them. */
import { awaitedRequestId, type ClientCommand, type CommandName } from '../../engine/commands.ts';
import type { EngineEvent, ReplyEvent, ReplyName } from '../../engine/events.ts';
import { isLongTask } from '../../engine/tasks.ts';
import { unexpectedAnswer } from './ports.ts';

/**
 * Commands whose work has a documented limit above the usual one. A row changes how long every caller of that command
 * waits. Without a row, an answer missing from the list below shows as a short wait and not as a frozen window.
 */
export const COMMAND_REQUEST_TIMEOUT_MS: RequestTimeouts = {
  // A large letter takes long over a slow line, and a full folder on a slow server.
  long_task: 2 * 60 * 60 * 1000,
  resolve_send_submission: 2 * 60 * 60 * 1000,
  // The user signs in meanwhile. Whoever waits hears at once that the engine has died.
  begin_standalone_oauth: 10 * 60 * 1000,
  // Another change to one of the two accounts may have to end first. Whoever asks has a limit of their own.
  rekey_account: 3 * 60 * 1000,
};

const PATIENT_MS = 10 * 60 * 1000;

/** Most tasks are answered soon, whatever the server does. */
export type RequestTimeouts = { [Name in CommandName | 'long_task']?: number };

// Events outside this list may carry a request's number (progress, for example) and still never settle it.
const ANSWERS: Record<ReplyName, true> = {
  task_result: true,
  accounts: true,
  account_probe_result: true,
  thread_headers: true,
  messages: true,
  message_result: true,
  search_results: true,
  local_search_results: true,
  evidence_results: true,
  message_timeline_result: true,
  raw_message_result: true,
  attachment_result: true,
  attachment_index_page: true,
  settings: true,
  rules: true,
  rule_result: true,
  local_rules: true,
  out_of_office: true,
  label_catalog: true,
  snoozed: true,
  offline_ops: true,
  only_here: true,
  scheduled_send: true,
  scheduled_sends: true,
  resend_preview: true,
  contacts: true,
  calendar_accounts: true,
  calendar_events: true,
  calendar_event_result: true,
  store_write_probe: true,
};

const isAnswer = (event: EngineEvent): event is ReplyEvent => Object.hasOwn(ANSWERS, event.event);

/** The request that an event answers, if it answers one. */
export function responseRequestId(event: EngineEvent): number | undefined {
  return isAnswer(event) && typeof event.request_id === 'number' ? event.request_id : undefined;
}

/** Numbers the commands whose senders may leave that out, so that they wait for the engine's own verdict. */
export function correlateAck(command: ClientCommand, mint: () => number): ClientCommand {
  switch (command.command) {
    case 'wake_account':
    case 'reconnect':
    case 'set_app_activity':
      return command.request_id === undefined ? { ...command, request_id: mint() } : command;
    default:
      return command;
  }
}

export const expectsResponse = (command: ClientCommand) => awaitedRequestId(command) !== undefined;

export function resolveRequestTimeoutMs(
  command: ClientCommand,
  configuredMs: number,
  table: RequestTimeouts = COMMAND_REQUEST_TIMEOUT_MS,
): number {
  const isLong = 'task' in command && isLongTask(command.task);
  const rowMs = table[isLong ? 'long_task' : command.command];
  if (rowMs === undefined) return configuredMs;
  return Number.isFinite(configuredMs) ? Math.max(configuredMs, rowMs) : rowMs;
}

/** Turns the answer to a command that only needs a yes into nothing, or into a throw with the engine's words. */
export function settleAck(event: EngineEvent): void {
  switch (event.event) {
    case 'task_result':
      if (!event.ok) throw new Error(event.error?.trim() ? event.error : 'engine rejected the command');
      return;
    case 'error':
      throw new Error(event.message);
    default:
      throw new Error(unexpectedAnswer(event));
  }
}

export interface Timers {
  setTimeout(callback: () => void, delayMs: number): unknown;
  clearTimeout(timer: unknown): void;
}

interface Waiter {
  timeoutMs: number;
  resolve(event: EngineEvent): void;
  reject(error: Error): void;
  timer: unknown;
}

/** Why a request fails whose engine has ended: it does nothing more. */
export class EngineDied extends Error {
  constructor() {
    super('engine died');
  }
}

export class PendingRequests {
  readonly #waiters = new Map<number, Waiter>();
  readonly #timers: Timers;

  constructor(timers: Timers) {
    this.#timers = timers;
  }

  get count(): number {
    return this.#waiters.size;
  }

  has(requestId: number): boolean {
    return this.#waiters.has(requestId);
  }

  wait(requestId: number, timeoutMs: number): Promise<EngineEvent> {
    return new Promise((resolve, reject) => {
      const timer = this.#timers.setTimeout(
        () => this.fail(requestId, new Error(`request ${requestId} timed out after ${timeoutMs}ms`)),
        timeoutMs,
      );
      this.#waiters.set(requestId, { timeoutMs, resolve, reject, timer });
    });
  }

  settle(event: EngineEvent): void {
    const requestId = responseRequestId(event);
    if (requestId !== undefined) this.#take(requestId)?.resolve(event);
  }

  fail(requestId: number, error: Error): void {
    this.#take(requestId)?.reject(error);
  }

  failAll(reason: string): void {
    for (const requestId of this.#waiters.keys()) this.fail(requestId, new Error(reason));
  }

  /** After the engine's death: the rest soon runs out of time, but whoever waits for a long task would do so for hours. */
  failPatient(): void {
    for (const [requestId, { timeoutMs }] of this.#waiters) {
      if (timeoutMs >= PATIENT_MS) this.fail(requestId, new EngineDied());
    }
  }

  #take(requestId: number): Waiter | undefined {
    const waiter = this.#waiters.get(requestId);
    if (!waiter) return undefined;
    this.#waiters.delete(requestId);
    this.#timers.clearTimeout(waiter.timer);
    return waiter;
  }
}
