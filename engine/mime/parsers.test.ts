import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createParsers } from './parsers.ts';

/** A thread that dies at one message, as the real one might at something that nobody has thought of. */
const FRAGILE = `import { parentPort } from 'node:worker_threads';
  import { parseAll } from '${import.meta.resolve('./parsers.ts')}';
  parentPort.on('message', async (messages) => {
    if (messages.some(({ source }) => Buffer.from(source).includes('poison'))) process.exit(1);
    parentPort.postMessage(await parseAll(messages));
  });`;

test('a message that kills its parser is kept by its outline, and the others as they are', async () => {
  const parsers = createParsers(new URL(`data:text/javascript,${encodeURIComponent(FRAGILE)}`));
  const letter = (text: string) => ({
    part: 'whole' as const,
    source: Buffer.from(`From: Ann <ann@far.example>\r\nSubject: Plans\r\n\r\n${text}`),
  });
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
