/**
 * The main process's one link to the mail engine: sends commands, matches their answers and hands every event to whoever
 * listens. `lifecycle.ts` looks after the process itself.
 */
import { awaitedRequestId, type ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { isMailboxRebuildingEvent, type SidecarFailure } from '../../engine/notices.ts';
import type { StoreKeySource } from '../secrets/storeKey.ts';
import type { SpawnFn } from './childProcess.ts';
import { createCommandWriter } from './commandFrames.ts';
import { EngineEventFeed, type EngineEventListener } from './eventFeed.ts';
import { parseEvent } from './eventPayload.ts';
import { EngineLifecycle, type EngineLogSink, type EnginePhase } from './lifecycle.ts';
import type { EngineCommandPort } from './ports.ts';
import { correlateAck, PendingRequests, resolveRequestTimeoutMs, settleAck } from './requests.ts';

export type { EngineLogSink, EnginePhase };

/** An engine that dies at once is tried again for about a minute and a half: time for a busy store to become free. */
export const ENGINE_RESTART_POLICY = {
  backoffBaseMs: 500,
  backoffMaxMs: 30_000,
  /** Deaths in a row that are followed by a restart; 0 means all. */
  maxRestarts: 8,
  /** An engine that lived this long begins a new count; 0 means never. */
  healthyUptimeMs: 60_000,
};

const REQUEST_TIMEOUT_MS = 30_000;
const KILL_GRACE_MS = 5000;
const REPLAY_BUFFER_CAP = 256;

export interface EngineSupervisorOptions {
  /** Where the engine's program lies, asked at each start of a process; throws where there is none. */
  binaryPath: () => string;
  dbPath: string;
  spawn: SpawnFn;
  log: EngineLogSink;
  storeKey?: StoreKeySource;
  /** Runs after each start of a process, restarts included. */
  onSpawned?: () => void | Promise<void>;
  /** The engine has moved an unusable store aside: whoever reads it must open the new one. */
  onStoreReplaced?: () => void;
  backoffBaseMs?: number;
  backoffMaxMs?: number;
  maxRestarts?: number;
  healthyUptimeMs?: number;
  requestTimeoutMs?: number;
  /** Longer waits for single commands, in place of the usual table. */
  commandTimeoutMs?: Parameters<typeof resolveRequestTimeoutMs>[2];
  replayBufferCap?: number;
  /** Between the request to end and the forced end. */
  killGraceMs?: number;
  setTimeout?: (callback: () => void, delayMs: number) => unknown;
  clearTimeout?: (timer: unknown) => void;
  now?: () => number;
}

export interface SupervisorStatus {
  phase: EnginePhase;
  /** Also set while a stopped process is still ending. */
  pid: number | undefined;
  /** Deaths in a row. */
  restarts: number;
  totalRestarts: number;
  pendingRequests: number;
  bufferedEvents: number;
}

export class EngineSupervisor implements EngineCommandPort {
  readonly #options: EngineSupervisorOptions;
  readonly #feed: EngineEventFeed;
  readonly #requests: PendingRequests;
  readonly #lifecycle: EngineLifecycle;
  readonly #write = createCommandWriter();
  #lastRequestId = 0;

  constructor(options: EngineSupervisorOptions) {
    this.#options = options;
    const timers = {
      setTimeout: options.setTimeout ?? ((callback: () => void, delayMs: number) => setTimeout(callback, delayMs)),
      clearTimeout: options.clearTimeout ?? ((timer: unknown) => clearTimeout(timer as NodeJS.Timeout)),
    };
    this.#feed = new EngineEventFeed(options.replayBufferCap ?? REPLAY_BUFFER_CAP);
    this.#requests = new PendingRequests(timers);
    this.#lifecycle = new EngineLifecycle(
      {
        ...options,
        ...timers,
        backoffBaseMs: options.backoffBaseMs ?? ENGINE_RESTART_POLICY.backoffBaseMs,
        backoffMaxMs: options.backoffMaxMs ?? ENGINE_RESTART_POLICY.backoffMaxMs,
        maxRestarts: options.maxRestarts ?? ENGINE_RESTART_POLICY.maxRestarts,
        healthyUptimeMs: options.healthyUptimeMs ?? ENGINE_RESTART_POLICY.healthyUptimeMs,
        killGraceMs: options.killGraceMs ?? KILL_GRACE_MS,
        now: options.now ?? (() => Date.now()),
      },
      {
        feed: this.#feed,
        requests: this.#requests,
        onPayload: (payload, from) => this.#dispatch(payload, from),
      },
    );
  }

  /** Starts the engine unless it runs. A stopped one that has not ended yet is waited for. */
  start(): void {
    this.#lifecycle.start();
  }

  /** Ends the engine for now. Its process needs a moment to leave: see `ended`. */
  stop(): void {
    this.#lifecycle.stop();
  }

  /** Resolves once the process that is there now, if any, has gone. */
  ended(): Promise<void> {
    return this.#lifecycle.ended();
  }

  /** Lifts a final failure, so that `start` tries again. */
  reset(): void {
    this.#lifecycle.reset();
  }

  /** The engine cannot be started, and trying again would not help. */
  failSidecar(kind: SidecarFailure, detail: string): void {
    this.#lifecycle.failSidecar(kind, detail);
  }

  killChild(): void {
    this.#lifecycle.killChild();
  }

  status(): SupervisorStatus {
    return {
      ...this.#lifecycle.status(),
      pendingRequests: this.#requests.count,
      bufferedEvents: this.#feed.bufferedCount,
    };
  }

  /** Small numbers: pages draw theirs from a high range of their own. */
  nextRequestId(): number {
    this.#lastRequestId += 1;
    return this.#lastRequestId;
  }

  onEvent(listener: EngineEventListener): () => void {
    return this.#feed.subscribe(listener);
  }

  /** Resolves with the event that answers the command, whatever it says; rejects when none can come. */
  async sendCommand(command: ClientCommand): Promise<EngineEvent> {
    const input = this.#lifecycle.input();
    const stamped = correlateAck(command, () => this.nextRequestId());
    const requestId = awaitedRequestId(stamped);
    if (requestId === undefined) {
      await this.#write(input, stamped);
      return { event: 'task_result', request_id: -1, ok: true, error: null };
    }
    if (this.#requests.has(requestId)) throw new Error(`duplicate request_id ${requestId} in flight`);
    const { requestTimeoutMs = REQUEST_TIMEOUT_MS, commandTimeoutMs } = this.#options;
    // Waiting begins before the write, so that no answer can come too early.
    const answer = this.#requests.wait(requestId, resolveRequestTimeoutMs(stamped, requestTimeoutMs, commandTimeoutMs));
    const fail = (error: unknown) => this.#requests.fail(requestId, error as Error);
    try {
      this.#write(input, stamped)?.catch(fail);
    } catch (error) {
      fail(error);
    }
    return answer;
  }

  async setAppActivity(active: boolean): Promise<void> {
    settleAck(await this.sendCommand({ command: 'set_app_activity', active }));
  }

  async reconnectAccount(accountId: string): Promise<void> {
    settleAck(await this.sendCommand({ command: 'reconnect', account_id: accountId }));
  }

  #dispatch(payload: Uint8Array, { isAlive }: { isAlive: boolean }): void {
    const event = parseEvent(payload);
    if (!event) {
      // The parser's own words would quote the payload, and with it somebody's mail.
      this.#options.log.note(`undecodable event payload dropped: ${payload.length} bytes`);
      return;
    }
    // What a dead engine still had to say does not mean that it lives.
    if (isAlive) this.#feed.retractNotice();
    if (event.event === 'error' && isMailboxRebuildingEvent(event.message)) this.#reportReplacedStore();
    this.#requests.settle(event);
    this.#feed.publish(event);
  }

  #reportReplacedStore(): void {
    try {
      this.#options.onStoreReplaced?.();
    } catch (error) {
      this.#options.log.note(`onStoreReplaced hook threw: ${String(error)}`);
    }
  }
}
