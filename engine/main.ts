/** The mail engine: `tavren-mail-engined --db <path>`. Started as a thread, the same file only parses messages. */
import { isMainThread } from 'node:worker_threads';
import { serveParsing } from './mime/parsers.ts';

const script = new URL(import.meta.url);
// The threads need none of the rest, and it would cost each of them its memory.
if (isMainThread) void import('./process.ts').then(({ runEngine }) => runEngine(script));
else serveParsing();
