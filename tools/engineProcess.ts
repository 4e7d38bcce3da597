/** The mail engine alone, spoken to directly: for the benchmark and for tests of the engine as a program. */
import { spawn, type ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { ClientCommand } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../src/engine/frames.ts';
import { root } from './steps.ts';

export class EngineProcess {
  readonly #child: ChildProcess;
  readonly #listeners = new Set<(event: EngineEvent) => void>();

  constructor(path: string, keyHex = randomBytes(32).toString('hex')) {
    const program = join(root, 'engine', 'target', 'release', 'tavren-mail-engined');
    this.#child = spawn(program, ['--db', path], { stdio: ['pipe', 'pipe', 'inherit'] });
    this.#child.stdin!.write(encodeJsonFrame({ store_key: keyHex }));
    const decoder = new FrameDecoder();
    this.#child.stdout!.on('data', (chunk: Buffer) => {
      decoder.push(chunk);
      for (const frame of decoder.drainFrames()) {
        const event = JSON.parse(frame.toString()) as EngineEvent;
        for (const listener of this.#listeners) listener(event);
      }
    });
  }

  get pid(): number {
    return this.#child.pid!;
  }

  /** Resolves with the first event that fits; events before the call are not looked at. */
  until(fits: (event: EngineEvent) => boolean, withinMs = 30_000): Promise<EngineEvent> {
    return new Promise((done, fail) => {
      const timer = setTimeout(() => {
        this.#listeners.delete(look);
        fail(new Error(`the engine did not say what was waited for within ${withinMs} ms`));
      }, withinMs);
      const look = (event: EngineEvent) => {
        if (!fits(event)) return;
        clearTimeout(timer);
        this.#listeners.delete(look);
        done(event);
      };
      this.#listeners.add(look);
    });
  }

  ask(command: ClientCommand & { request_id?: number }): Promise<EngineEvent> {
    const answer = this.until((event) => 'request_id' in event && event.request_id === command.request_id);
    this.#child.stdin!.write(encodeJsonFrame(command));
    return answer;
  }

  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (this.#child.exitCode !== null || this.#child.signalCode !== null) return;
    const ended = new Promise((done) => this.#child.once('exit', done));
    this.#child.kill(signal);
    await ended;
  }
}
