/** The engine as the main process runs it, from its sources, for tests. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { ClientCommand } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../src/engine/frames.ts';

/**
 * Resolved against this module, so the folder in which the tests are started does not matter.
 */
const PROGRAM = new URL('main.ts', import.meta.url).pathname;

/** A command without its number. */
type Unnumbered<Any> = Any extends { command: string } ? Omit<Any, 'request_id'> : never;

export type TestProcess = ReturnType<typeof startTestProcess>;

export function startTestProcess(folder: string, keyHex = 'ab'.repeat(32)) {
  // Commands go in by stdin and events come out by stdout, while the error output appears among
  // that of the tests.
  const child = spawn(process.execPath, [PROGRAM, '--db', join(folder, 'mail.sqlite')], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  /** Everything that it has said. */
  const events: EngineEvent[] = [];
  // By request number. Entries stay after the answer, and resolving a promise again does nothing.
  const waiting = new Map<number, (event: EngineEvent) => void>();
  const decoder = new FrameDecoder();
  let lastId = 0;
  // Writing to a process that has ended raises an error here, which without a listener would be
  // thrown in the test.
  child.stdin.on('error', () => {});
  child.stdout.on('data', (chunk: Buffer) => {
    decoder.push(chunk);
    // One chunk may complete several frames or none.
    for (const payload of decoder.drainFrames()) {
      const event = JSON.parse(payload.toString()) as EngineEvent;
      events.push(event);
      // Progress carries the number of its request too, but does not answer it. Numbers start at
      // 1, so -1 finds nobody.
      if ('request_id' in event && !event.event.endsWith('_progress')) waiting.get(event.request_id ?? -1)?.(event);
    }
  });
  // The key is the first frame, ahead of any command.
  child.stdin.write(encodeJsonFrame({ store_key: keyHex }));
  return {
    events,
    /** Resolves with the answer, whatever it says. */
    ask(command: Unnumbered<ClientCommand>): Promise<EngineEvent> {
      const id = ++lastId;
      child.stdin.write(encodeJsonFrame({ ...command, request_id: id }));
      return new Promise((resolve) => waiting.set(id, resolve));
    },
    /** Ends it as the application does. */
    async stop(): Promise<void> {
      // Once it has ended, `exit` does not come again, and waiting for it would never finish.
      if (child.exitCode !== null || child.signalCode !== null) return;
      child.stdin.end();
      await once(child, 'exit');
    },
  };
}
