/*
 * Sends messages through the parser thread while that thread is made to die, hang or stall at
 * chosen words, and checks that an answer still comes back for each message. The thread's program
 * is a string that calls the real `parseAll`, started from a data URL. The display name tells the
 * two kinds of result apart: a full parse yields 'Ann', an outline yields null.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createParsers } from './parsers.ts';

/** A thread that fails at some messages, as the real one might at something that nobody has thought of. */
const FRAGILE = `import { parentPort } from 'node:worker_threads';
  import { parseAll } from '${import.meta.resolve('./parsers.ts')}';
  parentPort.on('message', async (messages) => {
    const has = (word) => messages.some(({ source }) => Buffer.from(source).includes(word));
    if (has('poison')) process.exit(1);
    while (has('riddle'));
    if (has('busy computer')) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2500);
    parentPort.postMessage(await parseAll(messages));
  });`;
const script = new URL(`data:text/javascript,${encodeURIComponent(FRAGILE)}`);

const letter = (text: string) => ({
  part: 'whole' as const,
  source: Buffer.from(`From: Ann <ann@far.example>\r\nSubject: Plans\r\n\r\n${text}`),
});

test('a message that kills its parser is kept by its outline, and the others as they are', async () => {
  const parsers = createParsers(script);
  const parsed = await parsers.parse(['one', 'poison', 'three'].map(letter));
  await parsers.stop();
  assert.deepEqual(
    parsed.map(({ subject, from, body }) => [subject, from.display_name, from.email, body?.text?.trim()]),
    [
      ['Plans', 'Ann', 'ann@far.example', 'one'],
      ['Plans', null, 'ann@far.example', 'poison'],
      ['Plans', 'Ann', 'ann@far.example', 'three'],
    ],
  );
});

test('a message is given up when it keeps its parser working, and not when the computer has no time for it', async () => {
  const parsers = createParsers(script, 1500);
  // 'riddle' spins without end, 'busy computer' sleeps 2500 ms without using the processor. Both
  // outlast the 1500 ms of patience, yet only the first may end as an outline, so elapsed time
  // alone must not decide.
  const parsed = await Promise.all(['busy computer', 'riddle', 'three'].map((text) => parsers.parse([letter(text)])));
  await parsers.stop();
  assert.deepEqual(
    parsed.map(([message]) => message!.from.display_name),
    ['Ann', null, 'Ann'],
  );
});
