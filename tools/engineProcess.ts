/** The mail engine alone, spoken to directly: for the benchmark and for tests of the engine as a program. */
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { ClientCommand } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../src/engine/frames.ts';
import { responseRequestId } from '../src/main/engine/requests.ts';
import { root } from './steps.ts';

const SOURCES = [process.execPath, join(root, 'engine', 'main.ts')];
const BUILT = [join(root, 'engine', 'target', 'release', 'tavren-mail-engined')];

export interface EngineProcessOptions {
  keyHex?: string;
  /** Runs what users get instead of the sources. */
  isBuilt?: boolean;
}

/** A command without its number. */
type Unnumbered<Any> = Any extends { command: string } ? Omit<Any, 'request_id'> : never;

interface Waiter {
  hear(event: EngineEvent): void;
  end(error?: Error): void;
}

export class EngineProcess {
  /** Everything that it has said. */
  readonly events: EngineEvent[] = [];
  readonly ended: Promise<{ code: number | null; errorOutput: string }>;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #waiters = new Set<Waiter>();
  #lastId = 0;

  constructor(storePath: string, { keyHex = 'ab'.repeat(32), isBuilt = false }: EngineProcessOptions = {}) {
    const [program, ...args] = isBuilt ? BUILT : SOURCES;
    this.#child = spawn(program!, [...args, '--db', storePath]);
    let errorOutput = '';
    this.#child.stderr.on('data', (chunk) => (errorOutput += String(chunk)));
    this.#child.stdin.on('error', () => {});
    const decoder = new FrameDecoder();
    this.#child.stdout.on('data', (chunk: Buffer) => {
      decoder.push(chunk);
      for (const payload of decoder.drainFrames()) this.#hear(JSON.parse(String(payload)) as EngineEvent);
    });
    this.ended = once(this.#child, 'close').then(([code]: (number | null)[]) => {
      // One that was killed owes nobody an answer.
      const error = code === null ? undefined : new Error(`the engine ended (${code}): ${errorOutput}`);
      for (const waiter of this.#waiters) waiter.end(error);
      return { code: code ?? null, errorOutput };
    });
    this.#child.stdin.write(encodeJsonFrame({ store_key: keyHex }));
  }

  get pid(): number {
    return this.#child.pid!;
  }

  /** Resolves with the first event that fits; events before the call are not looked at. */
  until(fits: (event: EngineEvent) => boolean, withinMs = 90_000): Promise<EngineEvent> {
    return new Promise((resolve, reject) => {
      const forget = () => {
        clearTimeout(timer);
        this.#waiters.delete(waiter);
      };
      const waiter: Waiter = {
        hear(event) {
          if (!fits(event)) return;
          forget();
          resolve(event);
        },
        end(error) {
          forget();
          if (error) reject(error);
        },
      };
      const tooLate = new Error(`the engine did not say what was waited for within ${withinMs} ms`);
      const timer = setTimeout(() => waiter.end(tooLate), withinMs);
      this.#waiters.add(waiter);
    });
  }

  /** Resolves with the answer, whatever it says. */
  ask(command: Unnumbered<ClientCommand>): Promise<EngineEvent> {
    if (!this.#child.stdin.writable) return Promise.reject(new Error('the engine has ended'));
    const id = ++this.#lastId;
    const answer = this.until((event) => responseRequestId(event) === id);
    this.#child.stdin.write(encodeJsonFrame({ ...command, request_id: id }));
    return answer;
  }

  /** Ends it by the closing of its input, or by a signal. */
  async stop(signal?: NodeJS.Signals): Promise<void> {
    if (signal) this.#child.kill(signal);
    else this.#child.stdin.end();
    await this.ended;
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }

  #hear(event: EngineEvent): void {
    this.events.push(event);
    for (const waiter of this.#waiters) waiter.hear(event);
  }
}
