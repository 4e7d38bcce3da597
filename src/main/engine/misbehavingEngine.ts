/**
 * A real process for tests: it speaks frames like the mail engine and does what the `fetch_message` command names.
 * Like an engine it needs the key first, takes a moment to leave its store, and must be alone there.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { STORE_KEY_EXIT_CODE } from '../../engine/exits.ts';
import { encodeJsonFrame, FrameDecoder } from '../../engine/frames.ts';

const LEAVING_MS = 150;

const storePath = process.argv[3] ?? '';
const lock = `${storePath}.lock`;
if (existsSync(lock) && isAlive(Number(readFileSync(lock, 'utf8')))) writeFileSync(`${storePath}.shared`, '');
writeFileSync(lock, String(process.pid));
process.on('exit', () => rmSync(lock, { force: true }));

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

let staysAnyway = false;
process.on('SIGTERM', () => {
  if (!staysAnyway) setTimeout(() => process.exit(0), LEAVING_MS);
});

const say = (event: EngineEvent) => process.stdout.write(encodeJsonFrame(event));

function obey(command: ClientCommand): void {
  if (command.command !== 'fetch_message') return;
  switch (command.message_id) {
    case 'crash':
      process.stderr.write('store unavailable (busy): database is locked\n');
      process.exit(7);
      break;
    case 'babble':
      process.stdout.write('Segmentation fault\n');
      break;
    case 'stay':
      staysAnyway = true;
      break;
    default:
  }
  say({ event: 'message_result', request_id: command.request_id, message: null });
}

const frames = new FrameDecoder();
let hasKey = false;
process.stdin.on('data', (chunk: Buffer) => {
  frames.push(chunk);
  for (const payload of frames.drainFrames()) {
    const value = JSON.parse(String(payload)) as ClientCommand | { store_key: string };
    if ('command' in value) {
      if (!hasKey) process.exit(STORE_KEY_EXIT_CODE);
      obey(value);
    } else {
      hasKey = true;
    }
  }
});
process.stdin.on('end', () => process.exit(0));
