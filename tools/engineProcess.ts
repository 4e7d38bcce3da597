/** The mail engine alone, spoken to directly: for the benchmark and for tests of the engine as a program. */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { ClientCommand } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../src/engine/frames.ts';
import { responseRequestId } from '../src/main/engine/requests.ts';
import { root } from './steps.ts';
import { until } from './until.ts';

const SOURCES = [process.execPath, join(root, 'tools', 'trialEngine.ts')];
const BUILT = [join(root, 'engine', 'target', 'release', 'tavren-mail-engined')];

export interface EngineProcessOptions {
  keyHex?: string;
  /** Runs what users get instead of the sources. */
  isBuilt?: boolean;
  /** Goes before its command line, with an environment of its own: see `tools/providers/`. */
  among?: { command: string[]; environment: NodeJS.ProcessEnv };
}

/** Short beside every rest of the engine, so that between two of them servers have time to answer. */
const A_WHILE_MS = 1000;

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
  readonly #child: ChildProcess & { stdin: Writable; stdout: Readable; stderr: Readable };
  readonly #waiters = new Set<Waiter>();
  #lastId = 0;

  constructor(storePath: string, { keyHex = 'ab'.repeat(32), isBuilt = false, among }: EngineProcessOptions = {}) {
    const [program, ...args] = [...(among?.command ?? []), ...(isBuilt ? BUILT : SOURCES)];
    // Tests start it hundreds of times, and most of a start goes into the compiling of the sources.
    const base = among?.environment ?? process.env;
    const env = isBuilt ? base : { ...base, NODE_COMPILE_CACHE: join(tmpdir(), 'compiled-engine') };
    // The last one is for the clock.
    const stdio = ['pipe', 'pipe', 'pipe', ...(isBuilt ? [] : ['ipc' as const])] as ['pipe', 'pipe', 'pipe'];
    this.#child = spawn(program!, [...args, '--db', storePath], { stdio, env });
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

  /** How it ended where it is to refuse its store. Fails as soon as it answers instead: it would run for good. */
  async refusal(): Promise<{ code: number | null; errorOutput: string }> {
    const answer = this.ask({ command: 'list_accounts' }).then(
      () => {
        this.kill();
        throw new Error('the engine runs with a store that it should have refused');
      },
      (error: unknown) => {
        if (this.#child.exitCode === null) throw error;
        return this.ended;
      },
    );
    return Promise.race([this.ended, answer]);
  }

  /** What is not answered, with the number that it answers itself. */
  tell(command: ClientCommand): void {
    if (this.#child.stdin.writable) this.#child.stdin.write(encodeJsonFrame(command));
  }

  /** Puts its clock forward: what rests meanwhile has had its rest, and a command that follows finds it so. */
  async pass(ms: number): Promise<void> {
    const passed = once(this.#child, 'message');
    this.#child.send(ms, () => {});
    await Promise.race([passed, this.ended]);
  }

  /** Waits for what the engine does once it has rested, without the wait for that. */
  async afterRests(what: string, isSo: () => unknown): Promise<void> {
    await until(what, async () => (await isSo()) || (await this.pass(A_WHILE_MS)));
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
