/*
 * Checks the command writer end to end by feeding its bytes into a frame decoder and comparing the
 * decoded commands with what was sent. One test sends a draft of about 27 million characters and
 * looks at content, order and event loop turns. The other sends a draft too long for a frame and
 * checks that the next command still arrives.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ClientCommand } from '../../engine/commands.ts';
import { FrameDecoder, MAX_FRAME_LEN } from '../../engine/frames.ts';
import { LongText } from '../../engine/longText.ts';
import { buildSaveDraftTask, executeTaskCommand } from '../../engine/tasks.ts';
import { createCommandWriter } from './commandFrames.ts';

/**
 * Each line is 76 characters plus a line end, so one piece has 78 * 2048 = 159744 characters.
 */
const FILE = `${'QUJD'.repeat(19)}\r\n`.repeat(2048);

function setUp() {
  const decoder = new FrameDecoder();
  const input = { write: (bytes: Uint8Array) => decoder.push(bytes) };
  const write = createCommandWriter();
  return {
    write: (command: ClientCommand) => write(input, command),
    received: () => decoder.drainFrames().map((payload) => JSON.parse(String(payload)) as ClientCommand),
  };
}

const save = (pieces: string[]) => executeTaskCommand('acc:a', 1, buildSaveDraftTask('d', new LongText(pieces)));
const later: ClientCommand = { command: 'list_accounts', request_id: 2 };

test('a long letter arrives as one text, what follows comes after it, and others get their turn meanwhile', async () => {
  const { write, received } = setUp();
  const pieces = [
    'Subject: "Grüße"\t\\ 😀\r\n\r\n',
    ...Array.from({ length: 170 }, () => FILE),
    'QUI=',
    '--b--\u2028\n',
    '',
  ];
  let turns = 0;
  let isWritten = false;
  // Counts on only when the event loop gets a turn, so a writer that never paused could not push
  // it past one.
  const count = () => {
    turns++;
    if (!isWritten) setImmediate(count);
  };
  setImmediate(count);
  const written = write(save(pieces));
  const next = write(later);
  assert.deepEqual(received(), []);
  await written;
  await next;
  isWritten = true;
  assert.ok(turns > 1, `${turns} turns`);
  assert.deepEqual(received(), [executeTaskCommand('acc:a', 1, buildSaveDraftTask('d', pieces.join(''))), later]);
  // Nothing is waited for any more.
  assert.equal(write(later), undefined);
  assert.deepEqual(received(), [later]);
});

test('a letter that no frame can hold fails alone', async () => {
  const { write, received } = setUp();
  // The pieces reach the limit unescaped, and each escaped line end adds two bytes.
  const tooLong = write(save(Array.from({ length: Math.ceil(MAX_FRAME_LEN / FILE.length) }, () => FILE)));
  const next = write(later);
  await assert.rejects(tooLong!, /MAX_FRAME_LEN/);
  await next;
  assert.deepEqual(received(), [later]);
});
