/**
 * The mail engine: `tavren-mail-engined --db <path>`. The same file started as a thread parses messages, reads the files of
 * events, or copies the store's log. The threads load no more than they need, because everything would cost each of them its
 * memory again.
 */
import { isMainThread, workerData } from 'node:worker_threads';

const script = new URL(import.meta.url);
if (isMainThread) void import('./process.ts').then(({ runEngine }) => runEngine(script));
else if (workerData === 'event files') {
  void import('./calendars/eventFilesThread.ts').then(({ serveEventFiles }) => serveEventFiles());
} else if (workerData) void import('./store/checkpoints.ts').then(({ runCheckpoint }) => runCheckpoint(workerData));
else void import('./mime/parsers.ts').then(({ serveParsing }) => serveParsing());
