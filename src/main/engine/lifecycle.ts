/**
 * Starts the mail engine's process, restarts it after a crash with growing waits, and stops for good where a restart
 * cures nothing. Never two processes at once: they would write to one store.
 */
import {
  STORE_KEY_EXIT_CODE,
  STORE_KEY_STDERR_NEEDLE,
  STORE_TOO_NEW_EXIT_CODE,
  STORE_TOO_NEW_STDERR_NEEDLE,
  STORE_UNAVAILABLE_STDERR_NEEDLE,
} from '../../engine/exits.ts';
import { FrameCodecError, FrameDecoder } from '../../engine/frames.ts';
import {
  engineNotice,
  engineStoppedMessage,
  sidecarUnavailableMessage,
  type SidecarFailure,
  storeKeyUnavailableMessage,
  storeTooNewMessage,
  storeUnavailableMessage,
} from '../../engine/notices.ts';
import type { StoreKeySource } from '../secrets/storeKey.ts';
import type { ChildHandle, SpawnFn } from './childProcess.ts';
import { ErrorOutputTail, formatStderrCause, stderrCauseLogLine } from './errorOutput.ts';
import type { EngineEventFeed } from './eventFeed.ts';
import type { PendingRequests, Timers } from './requests.ts';

/**
 * `running` begins as soon as the spawn call returns. `starting` can also mean that a start waits
 * for a stopped process to end, `backoff` that a respawn timer runs, and `failed` lasts until
 * `reset`.
 */
export type EnginePhase = 'stopped' | 'starting' | 'running' | 'backoff' | 'failed';

/** The engine's log file: lines of our own and what the engine prints, both cleaned of secrets there. */
export interface EngineLogSink {
  note(line: string): void;
  write(bytes: Uint8Array): void;
}

export interface LifecycleOptions extends Timers {
  binaryPath(): string;
  dbPath: string;
  spawn: SpawnFn;
  log: EngineLogSink;
  storeKey?: StoreKeySource | undefined;
  onSpawned?: (() => void | Promise<void>) | undefined;
  backoffBaseMs: number;
  backoffMaxMs: number;
  /**
   * Zero or less means no limit.
   */
  maxRestarts: number;
  /**
   * An uptime of at least this resets the restart count; zero turns that off.
   */
  healthyUptimeMs: number;
  killGraceMs: number;
  now(): number;
}

export interface LifecyclePorts {
  feed: EngineEventFeed;
  requests: PendingRequests;
  /** One event as bytes. It may be the last word of a process that is already gone. */
  onPayload(payload: Uint8Array, from: { isAlive: boolean }): void;
}

/**
 * What belongs to one process. Each gets its own decoder and error tail, so half a frame from a
 * dead engine never mixes with its successor's output.
 */
interface Child {
  handle: ChildHandle;
  /** Absent when no process came to be. */
  startedAtMs: number | undefined;
  frames: FrameDecoder;
  errorOutput: ErrorOutputTail;
  /** Set once it was told to end: by `stop`, or because it cannot be trusted any more. */
  leaving?: 'stopped' | 'killed';
  killTimer?: unknown;
  /**
   * Resolved when the process is known to be gone, which is what `ended` waits for.
   */
  gone: PromiseWithResolvers<void>;
}

interface Death {
  exitCode: number | null;
  startedAtMs: number | undefined;
  errorOutput: string;
}

/**
 * Holds at most one child and at most one respawn timer. `#spawn` sets the child, `#onGone` alone
 * clears it, and each unplanned end goes through `#afterDeath`, which either schedules a respawn
 * or gives up.
 */
export class EngineLifecycle {
  readonly #options: LifecycleOptions;
  readonly #ports: LifecyclePorts;
  #phase: EnginePhase = 'stopped';
  /** Kept until the process has ended, also after `stop`. */
  #child: Child | undefined;
  #respawnTimer: unknown;
  /** A restart cures nothing; only `reset` lifts it. */
  #isHopeless = false;
  /**
   * Deaths since the last `reset` or the last healthy run; the total below is never set back.
   */
  #restarts = 0;
  #totalRestarts = 0;

  constructor(options: LifecycleOptions, ports: LifecyclePorts) {
    this.#options = options;
    this.#ports = ports;
  }

  status() {
    return {
      phase: this.#phase,
      pid: this.#child?.handle.pid,
      restarts: this.#restarts,
      totalRestarts: this.#totalRestarts,
    };
  }

  /**
   * Safe to call repeatedly: with a child or a pending respawn it starts nothing, and it does not
   * shorten a running wait.
   */
  start(): void {
    if (this.#isHopeless) {
      this.#phase = 'failed';
    } else if (this.#child) {
      // A stopped process may still be closing the store. Its end starts the next one.
      this.#phase = this.#child.leaving === 'stopped' ? 'starting' : 'running';
    } else if (this.#respawnTimer === undefined) {
      this.#spawn();
    }
  }

  /**
   * With a living child the open requests fail only when it has ended, since it may still answer
   * until then. The phase is `stopped` at once, which also takes back a start that was waiting for
   * the old process.
   */
  stop(): void {
    this.#phase = 'stopped';
    this.#cancelRespawn();
    if (this.#child) this.#terminate(this.#child, 'stopped');
    else this.#ports.requests.failAll('engine stopped');
  }

  async ended(): Promise<void> {
    await this.#child?.gone.promise;
  }

  /**
   * Clears the count and the final failure but starts nothing; that takes a call of `start`.
   */
  reset(): void {
    this.#restarts = 0;
    this.#isHopeless = false;
    this.#ports.feed.retractNotice();
    if (this.#phase === 'failed') this.#phase = 'stopped';
  }

  killChild(): void {
    if (this.#child) this.#terminate(this.#child, 'killed');
  }

  failSidecar(kind: SidecarFailure, detail: string): void {
    this.#giveUp('engine sidecar unavailable', sidecarUnavailableMessage(kind, detail));
  }

  /** The way to the engine; throws while there is none. */
  input(): NonNullable<ChildHandle['stdin']> {
    if (this.#phase === 'stopped' || this.#phase === 'failed') {
      throw new Error(`engine not running (phase=${this.#phase})`);
    }
    // A child that was told to end gets no more commands, even while its pipe is still open.
    const stdin = this.#child?.leaving ? undefined : this.#child?.handle.stdin;
    if (!stdin) throw new Error('engine stdin unavailable — child not ready');
    return stdin;
  }

  /**
   * Everything that can fail without a process comes first: the path, then the key. Both are final
   * failures, while a failed spawn counts as a death and is tried again.
   */
  #spawn(): void {
    const { storeKey, spawn, dbPath, log, now, onSpawned } = this.#options;
    let binaryPath: string;
    try {
      binaryPath = this.#options.binaryPath();
    } catch (error) {
      return this.failSidecar('missing', (error as Error).message);
    }
    let keyFrame: Uint8Array | undefined;
    if (storeKey) {
      const loaded = storeKey.load();
      if (!loaded.ok) return this.#failStoreKey(loaded.message);
      try {
        keyFrame = storeKey.bootstrapFrame();
      } catch {
        return this.#failStoreKey(storeKeyUnavailableMessage('keychain-unavailable'));
      }
    }

    this.#phase = 'starting';
    let handle: ChildHandle;
    try {
      handle = spawn(binaryPath, ['--db', dbPath]);
    } catch (error) {
      // No process will read the key, so its bytes are cleared here.
      keyFrame?.fill(0);
      log.note(`spawn failed: ${String(error)}`);
      return this.#afterDeath({ exitCode: null, startedAtMs: undefined, errorOutput: '' });
    }
    const child: Child = {
      handle,
      startedAtMs: handle.pid === undefined ? undefined : now(),
      frames: new FrameDecoder(),
      errorOutput: new ErrorOutputTail(),
      gone: Promise.withResolvers(),
    };
    // Set before the listeners are attached, because `#onGone` and `#read` compare against it to
    // tell the current child from an old one.
    this.#child = child;
    this.#phase = 'running';
    log.note(`engined started pid=${handle.pid ?? '?'} db=${dbPath}`);
    this.#listen(child);
    // The key must be written before anything else reaches the input. The hook, which may send
    // commands, therefore waits for a microtask.
    if (keyFrame) this.#handOverKey(child, keyFrame);
    if (onSpawned && handle.pid !== undefined) queueMicrotask(() => void this.#runSpawnHook(child, onSpawned));
  }

  async #runSpawnHook(child: Child, onSpawned: () => void | Promise<void>): Promise<void> {
    // The child may have gone before the microtask ran.
    if (this.#child !== child) return;
    try {
      await onSpawned();
    } catch (error) {
      this.#options.log.note(`onSpawned hook threw: ${String(error)}`);
    }
  }

  #handOverKey(child: Child, keyFrame: Uint8Array): void {
    const { stdin } = child.handle;
    if (stdin) {
      // The stream may hold on to the buffer until the write is done, so it is cleared only in the
      // callback.
      stdin.write(keyFrame, () => keyFrame.fill(0));
      return;
    }
    keyFrame.fill(0);
    this.#options.log.note('engined has no stdin pipe — cannot hand it the store key');
    // Not marked as leaving, so its exit is handled like a crash, with the usual wait and budget.
    child.handle.kill('SIGKILL');
  }

  #listen(child: Child): void {
    const { log } = this.#options;
    const { handle } = child;
    handle.stdout?.on('data', (chunk) => this.#read(child, chunk));
    handle.stderr?.on('data', (chunk) => {
      log.write(chunk);
      child.errorOutput.push(chunk);
    });
    handle.on('error', (error) => {
      // With a pid the error concerns a living process, and its exit will be reported separately.
      // Without one this may be the only report, so it counts as the end.
      if (handle.pid !== undefined) {
        log.note(`child error (child still live, pid=${handle.pid}): ${error.message}`);
        return;
      }
      this.#onGone(child, null, `engined failed to spawn: ${error.message}`);
    });
    handle.once('exit', (code, signal) =>
      this.#onGone(child, code, `engined exited code=${code ?? 'null'} signal=${signal ?? 'null'}`),
    );
  }

  #read(child: Child, chunk: Uint8Array): void {
    child.frames.push(chunk);
    try {
      // One chunk may hold several frames or only part of one; the loop runs until no whole frame
      // is left.
      for (let payload = child.frames.nextFrame(); payload; payload = child.frames.nextFrame()) {
        this.#ports.onPayload(payload, { isAlive: this.#child === child });
      }
    } catch (error) {
      if (!(error instanceof FrameCodecError)) throw error;
      this.#options.log.note(`stdout frame corruption (${error.reason.kind}) — killing child for clean respawn`);
      // After a broken frame the start of the next one is unknown, so only a new process gives a
      // readable stream again. An old child's leftovers must not hit its successor.
      if (this.#child === child) this.#terminate(child, 'killed');
    }
  }

  #terminate(child: Child, why: 'stopped' | 'killed'): void {
    // `stopped` is never replaced by `killed`: otherwise a stop that was asked for would count as
    // a crash and bring a restart.
    if (child.leaving !== 'stopped') child.leaving = why;
    const wasSent = child.handle.kill('SIGTERM');
    // A second call keeps the first timer, so repeated stops do not put off the SIGKILL.
    if (!wasSent || child.killTimer !== undefined) return;
    child.killTimer = this.#options.setTimeout(() => {
      if (this.#child === child) child.handle.kill('SIGKILL');
    }, this.#options.killGraceMs);
  }

  #onGone(child: Child, exitCode: number | null, note: string): void {
    // A process that never came to be may report both an error and an exit.
    if (this.#child !== child) return;
    // Cleared before anything below runs, since `#spawn` may set the next child in this same call.
    this.#child = undefined;
    if (child.killTimer !== undefined) this.#options.clearTimeout(child.killTimer);
    this.#options.log.note(note);
    child.gone.resolve();
    if (child.leaving === 'stopped') {
      this.#ports.requests.failAll('engine stopped');
      // `start` was called after `stop` and has been waiting for this moment. No wait and no
      // count, as this was no crash.
      if (this.#phase === 'starting') this.#spawn();
      return;
    }
    this.#ports.requests.failPatient();
    this.#afterDeath({ exitCode, startedAtMs: child.startedAtMs, errorOutput: child.errorOutput.end() });
  }

  #afterDeath({ exitCode, startedAtMs, errorOutput }: Death): void {
    const { log, healthyUptimeMs, maxRestarts, now } = this.#options;
    const { feed } = this.#ports;
    // Once given up, a later death neither counts nor brings a restart.
    if (this.#isHopeless) return;

    // Either sign is enough. These two causes are checked before the budget because another start
    // would meet the same key or the same store.
    if (exitCode === STORE_KEY_EXIT_CODE || errorOutput.includes(STORE_KEY_STDERR_NEEDLE)) {
      this.#countDeath();
      return this.#failStoreKey(storeKeyUnavailableMessage('key-rejected'));
    }
    if (exitCode === STORE_TOO_NEW_EXIT_CODE || errorOutput.includes(STORE_TOO_NEW_STDERR_NEEDLE)) {
      this.#countDeath();
      log.note('store schema is newer than this engine — not restarting');
      return this.#giveUp('engine failed: store schema too new', storeTooNewMessage());
    }
    const cause = formatStderrCause(errorOutput);
    if (errorOutput.includes(STORE_UNAVAILABLE_STDERR_NEEDLE)) {
      feed.publish(engineNotice(storeUnavailableMessage(cause ?? 'transient store error')));
      log.note(`store-unavailable detail: ${stderrCauseLogLine(errorOutput)}`);
    }

    // A process that never came to be has no uptime and so never resets the count.
    const uptimeMs = startedAtMs === undefined ? 0 : now() - startedAtMs;
    if (healthyUptimeMs > 0 && uptimeMs >= healthyUptimeMs && this.#restarts > 0) {
      log.note(
        `engine ran ${uptimeMs}ms (≥ healthy ${healthyUptimeMs}ms) — restart budget reset (was ${this.#restarts})`,
      );
      this.#restarts = 0;
    }
    this.#countDeath();
    // The count includes this death: with a budget of 2, deaths one and two are followed by a
    // restart and the third gives up, after 2 restarts.
    if (maxRestarts > 0 && this.#restarts > maxRestarts) {
      log.note(`gave up after ${this.#restarts - 1} restarts`);
      const notice =
        startedAtMs === undefined
          ? sidecarUnavailableMessage('unrunnable', cause ?? '')
          : engineStoppedMessage(this.#restarts);
      const lastError = cause ? ` Last engine error: ${cause}` : '';
      return this.#giveUp('engine failed: max restarts exceeded', notice + lastError);
    }
    this.#scheduleRespawn();
  }

  #countDeath(): void {
    this.#restarts += 1;
    this.#totalRestarts += 1;
  }

  #scheduleRespawn(): void {
    const { backoffBaseMs, backoffMaxMs, log, setTimeout } = this.#options;
    // The death has been counted already, so the first wait is the base itself. With 100 and a
    // maximum of 5000 the waits are 100, 200, 400 and so on; the seventh would be 6400 and is cut
    // to 5000.
    const delayMs = Math.min(backoffBaseMs * 2 ** (this.#restarts - 1), backoffMaxMs);
    this.#phase = 'backoff';
    log.note(`respawn #${this.#restarts} in ${delayMs}ms`);
    this.#respawnTimer = setTimeout(() => {
      // `start` takes a set timer for a pending respawn, so leaving it set would block later
      // starts.
      this.#respawnTimer = undefined;
      this.#spawn();
    }, delayMs);
  }

  #cancelRespawn(): void {
    if (this.#respawnTimer !== undefined) this.#options.clearTimeout(this.#respawnTimer);
    this.#respawnTimer = undefined;
  }

  #failStoreKey(message: string): void {
    this.#giveUp('engine store key unavailable', message);
  }

  /**
   * The one way into `failed`. The timer is cancelled first, so no respawn can follow, and the
   * notice stays in the feed for those who subscribe later.
   */
  #giveUp(reason: string, notice: string): void {
    this.#cancelRespawn();
    this.#isHopeless = true;
    this.#phase = 'failed';
    this.#options.log.note(notice);
    this.#ports.requests.failAll(reason);
    this.#ports.feed.setNotice(notice);
  }
}
