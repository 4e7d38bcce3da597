/**
 * The mail engine's life as a process. Frames come on the standard input, the store key first;
 * events leave on the standard output; why it cannot go on stands on the error output and in the exit code.
 */
import { dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import type { ClientCommand } from '../src/engine/commands.ts';
import {
  STORE_KEY_EXIT_CODE,
  STORE_KEY_STDERR_NEEDLE,
  STORE_TOO_NEW_EXIT_CODE,
  STORE_TOO_NEW_STDERR_NEEDLE,
  STORE_UNAVAILABLE_STDERR_NEEDLE,
} from '../src/engine/exits.ts';
import type { LetterName } from '../src/engine/events.ts';
import { encodeJsonFrame, FrameDecoder } from '../src/engine/frames.ts';
import { engineNotice, MAIL_STORE_REBUILDING_NEEDLE, offlineQueueDamagedMessage } from '../src/engine/notices.ts';
import { QUEUE_FILE } from '../src/engine/storeFiles.ts';
import { createEventFiles } from './calendars/eventFiles.ts';
import { systemClock, type Clock } from './system/clock.ts';
import { createEngine, type RunningEngine } from './engine.ts';
import { createParsers } from './mime/parsers.ts';
import { openQueueDatabase } from './outbound/queueDatabase.ts';
import { startCheckpoints } from './store/checkpoints.ts';
import { watchForDamage } from './store/damage.ts';
import { isDamage, openStore, StoreRefused, suspectDamage } from './store/storeFile.ts';
import { writeAllSurvivors } from './survivors.ts';

/** Shorter than the main process waits before it ends the engine by force. */
const FAREWELL_MS = 1500;

const queuePath = (storePath: string) => join(dirname(storePath), QUEUE_FILE);

/** `script` is the program itself, for the threads that it starts. */
export function runEngine(script: URL, clock = systemClock): void {
  const { values } = parseArgs({ options: { db: { type: 'string' }, survivors: { type: 'boolean' } } });
  const path = values.db;
  if (!path) return leave(2, 'usage: tavren-mail-engined --db <path> [--survivors]');
  if (values.survivors) return void prepareErase(path);

  const decoder = new FrameDecoder();
  let engine: RunningEngine | undefined;

  process.stdin.on('data', (chunk: Buffer) => {
    try {
      decoder.push(chunk);
      for (const payload of decoder.drainFrames()) {
        if (engine) void engine.execute(JSON.parse(payload.toString('utf8')) as ClientCommand);
        else engine = start(path, takeKey(payload), script, clock);
      }
    } catch (error) {
      leave(1, describe('unreadable input', error));
    }
  });

  let isLeaving = false;
  const end = () => {
    if (isLeaving) return;
    isLeaving = true;
    setTimeout(() => process.exit(0), FAREWELL_MS);
    void Promise.resolve(engine?.stop()).finally(() => process.exit(0));
  };
  process.stdin.on('end', end).on('error', end);
  process.stdout.on('error', end);
  process.on('SIGTERM', end).on('SIGINT', end);
  process.on('uncaughtException', (error: Error & { code?: unknown }) => {
    // It also meets what runs by itself, such as the copying of the log. It passes, and nothing is half-written.
    if (error.code === 'SQLITE_FULL') console.error('the disk is full');
    else if (isDamage(error)) leaveDamaged(path);
    else leave(1, describe('uncaught error', error));
  });
}

/** Runs instead of the engine. After the key comes a list of the letters that are open. */
async function prepareErase(path: string): Promise<void> {
  try {
    const decoder = new FrameDecoder();
    const frames: Buffer[] = [];
    for await (const chunk of process.stdin) {
      decoder.push(chunk as Buffer);
      frames.push(...decoder.drainFrames());
      if (frames.length > 1) break;
    }
    const [key, letters] = frames as [Buffer, Buffer];
    const keyHex = takeKey(key);
    const open = JSON.parse(letters.toString('utf8')) as LetterName[];
    opened(() => writeAllSurvivors(path, queuePath(path), keyHex, open));
    process.exit(0);
  } catch (error) {
    leave(1, describe('what survives an erase could not be written', error));
  }
}

/** The buffer that held the key is cleared. */
function takeKey(payload: Buffer): string {
  try {
    const { store_key: key } = JSON.parse(payload.toString('utf8')) as { store_key?: unknown };
    if (typeof key === 'string' && /^[0-9a-f]{64}$/i.test(key)) return key;
  } catch {
    // No JSON is no key either.
  } finally {
    payload.fill(0);
  }
  return leave(STORE_KEY_EXIT_CODE, `${STORE_KEY_STDERR_NEEDLE}: the first frame holds no key`);
}

function start(path: string, keyHex: string, script: URL, clock: Clock): RunningEngine {
  const { db, isReplacement } = opened(() => openStore(path, keyHex));
  const send = (event: object) => void process.stdout.write(encodeJsonFrame(event));
  if (isReplacement) {
    const text = `The mail stored on this computer could not be read and was moved aside. ${MAIL_STORE_REBUILDING_NEEDLE}…`;
    send(engineNotice(text));
  }
  try {
    const hadMailboxes = isReplacement || db.prepare('SELECT 1 FROM mailbox LIMIT 1').get() !== undefined;
    const queue = opened(() => openQueueDatabase(queuePath(path), keyHex, hadMailboxes));
    if (queue.isReplacement) send(engineNotice(offlineQueueDamagedMessage(queue.isSaved)));
    for (const file of [db, queue.db]) watchForDamage(file, () => leaveDamaged(path));
    return createEngine({
      database: db,
      queue: queue.db,
      parsers: createParsers(script),
      eventFiles: createEventFiles(script),
      checkpoints: startCheckpoints(db, keyHex, script),
      send,
      log: (line) => console.error(`[${new Date().toISOString()}] ${line}`),
      clock,
      hasLostDrafts: !queue.isSaved,
      onDamage: () => leaveDamaged(path),
    });
  } catch (error) {
    if (isDamage(error)) leaveDamaged(path);
    const isFromDatabase = String((error as { code?: unknown }).code).startsWith('SQLITE_');
    return leave(1, describe(isFromDatabase ? STORE_UNAVAILABLE_STDERR_NEEDLE : 'failed start', error));
  }
}

/** Nobody can tell from the error which of the two files it was. */
function leaveDamaged(path: string): never {
  suspectDamage(path);
  suspectDamage(queuePath(path));
  return leave(1, 'the mail on this computer is damaged; the next start examines it');
}

function opened<File>(open: () => File): File {
  try {
    return open();
  } catch (error) {
    if (!(error instanceof StoreRefused)) throw error;
    switch (error.reason) {
      case 'key_refused':
        return leave(STORE_KEY_EXIT_CODE, `${STORE_KEY_STDERR_NEEDLE}: it does not open the store`);
      case 'too_new':
        return leave(STORE_TOO_NEW_EXIT_CODE, `the store was written by a ${STORE_TOO_NEW_STDERR_NEEDLE}`);
      case 'unavailable':
        return leave(1, `${STORE_UNAVAILABLE_STDERR_NEEDLE} ${error.message}`);
    }
  }
}

function leave(code: number, line: string): never {
  console.error(line);
  process.exit(code);
}

/** Where it happened, but not the message: that may quote mail or an address. */
function describe(what: string, error: unknown): string {
  const { name = 'Error', code = '', message = '', stack = '' } = (error ?? {}) as Partial<Error> & { code?: unknown };
  const places = stack
    .replace(message, '')
    .split('\n')
    .filter((line) => /^\s+at /.test(line));
  return [`${what}: ${name} ${String(code)}`.trim(), ...places.slice(0, 8)].join('\n');
}
