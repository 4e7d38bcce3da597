/**
 * Keeps the main process's warnings and errors. The file gets only their category and error names, because console
 * text can carry whole messages that no pattern recognises; the full text stays in memory until the process ends.
 */
import { inspect } from 'node:util';
import { ConsoleRingBuffer } from './consoleBuffer.ts';
import type { ConsoleLine } from './consoleBuffer.ts';
import { EngineLog } from './engineLog.ts';

const CATEGORY = /^\[tavren-mail\](?:\[[a-z0-9-]{1,32}\]){0,4}/i;
const PLAIN_NAME = /^[a-z][a-z0-9]{0,40}$/i;

const errorNameOf = ({ name }: Error) => (PLAIN_NAME.test(name) ? name : 'Error');

type Level = 'warn' | 'error';

function summaryOf(level: Level, args: unknown[]): string {
  const [first] = args;
  const category = (typeof first === 'string' && CATEGORY.exec(first)?.[0]) || '[main]';
  const errorNames = args.filter((argument) => argument instanceof Error).map(errorNameOf);
  return [level.toUpperCase(), category, errorNames.join(','), '[details omitted]'].filter(Boolean).join(' ');
}

/** Hears every warning and error beside the console. Returns what puts the console back as it was. */
function listenToConsole(hear: (level: Level, args: unknown[]) => void): () => void {
  const { warn, error } = console;
  for (const [level, show] of Object.entries({ warn, error }) as [Level, typeof warn][]) {
    console[level] = (...args: unknown[]) => {
      show.apply(console, args);
      hear(level, args);
    };
  }
  return () => void Object.assign(console, { warn, error });
}

/** Straight to standard error: through the console a full disk would report itself for ever. */
function reportWriteFailure(error: unknown): void {
  try {
    const name = error instanceof Error ? error.name : 'unknown error';
    process.stderr.write(`[tavren-mail][main-log] write failed: ${name}\n`);
  } catch {
    // Nobody is left to tell.
  }
}

/** Returns what puts the console back as it was and writes what is still held. */
export function installMainLog(dir: string): () => void {
  const log = new EngineLog({ dir, fileName: 'main.log', onError: reportWriteFailure });
  const stopListening = listenToConsole((level, args) => log.note(summaryOf(level, args)));
  return () => {
    stopListening();
    log.flush();
  };
}

let tee: ConsoleRingBuffer | undefined;

/** The newest warnings and errors in full, oldest first. */
export const readMainLogTee = (count: number): ConsoleLine[] => tee?.tail(count) ?? [];

/** Once per process; a second call does nothing. */
export function installMainLogTee(): void {
  if (tee) return;
  const ring = new ConsoleRingBuffer();
  tee = ring;
  listenToConsole((level, args) => {
    try {
      const message = args.map((argument) => (typeof argument === 'string' ? argument : inspect(argument))).join(' ');
      ring.push({ ts: Date.now(), level: level === 'warn' ? 2 : 3, message });
    } catch {
      // An argument that cannot be shown must not fail the code that logs it.
    }
  });
}

/** Both, from the start of the program until its end. */
export function createMainLog(dir: string) {
  let stop = () => {};
  return {
    start(): void {
      installMainLogTee();
      stop = installMainLog(dir);
    },
    stop: (): void => stop(),
  };
}
