/** An engine for tests that does only what the test says, with everything that a supervisor would notice. */
import { EventEmitter } from 'node:events';
import type { EngineEvent } from '../../engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../../engine/frames.ts';
import type { ChildHandle } from './childProcess.ts';
import { EngineSupervisor, type EngineSupervisorOptions } from './supervisor.ts';

/**
 * Counts up for all fakes together, so a replaced engine has a new pid.
 */
let lastPid = 1000;

export class FakeChild extends EventEmitter implements ChildHandle {
  readonly pid: number | undefined;
  readonly stdout = new EventEmitter();
  readonly stderr = new EventEmitter();
  readonly signals: string[] = [];
  readonly #written = new FrameDecoder();
  readonly stdin = {
    // Calls `done` at once, so whatever waits for the write has happened when `write` returns.
    write: (bytes: Uint8Array, done?: () => void) => {
      this.#written.push(bytes);
      done?.();
    },
  };

  constructor({ hasProcess = true } = {}) {
    super();
    // Without a process the pid stays undefined, as with a Node child that could not be spawned.
    if (hasProcess) this.pid = ++lastPid;
  }

  /**
   * Only records the signal. The fake lives on until the test calls `exit`, which lets a test play
   * an engine that ignores SIGTERM.
   */
  kill(signal: string): boolean {
    this.signals.push(signal);
    return true;
  }

  /** What was written since the last look. */
  received(): unknown[] {
    return this.#written.drainFrames().map((payload) => JSON.parse(String(payload)));
  }

  say(event: EngineEvent): void {
    this.stdout.emit('data', encodeJsonFrame(event));
  }

  /**
   * The last words go out before the exit, so the supervisor has them when it judges the death. A
   * null code stands for an end by signal.
   */
  exit(code: number | null, lastWords = ''): void {
    if (lastWords) this.stderr.emit('data', Buffer.from(lastWords));
    this.emit('exit', code, code === null ? 'SIGTERM' : null);
  }
}

/**
 * Given options are spread last and replace the defaults, `spawn` included; then `children` stays
 * empty.
 */
export function superviseFakes(options: Partial<EngineSupervisorOptions> = {}) {
  const children: FakeChild[] = [];
  const notes: string[] = [];
  const supervisor = new EngineSupervisor({
    binaryPath: () => '/opt/engine',
    dbPath: '/data/mail.sqlite',
    log: { note: (line) => notes.push(line), write: () => {} },
    spawn: () => {
      const child = new FakeChild();
      children.push(child);
      return child;
    },
    backoffBaseMs: 100,
    backoffMaxMs: 5000,
    ...options,
  });
  /** What a window would be told. */
  const heard: EngineEvent[] = [];
  const latest = () => {
    const child = children.at(-1);
    if (!child) throw new Error('no engine was started');
    return child;
  };
  // Nothing is heard until `listen` is called, so a test can also subscribe late. It returns the
  // function that ends the subscription.
  return { supervisor, children, notes, heard, latest, listen: () => supervisor.onEvent((event) => heard.push(event)) };
}
