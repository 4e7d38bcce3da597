/*
 * Checks what the composer's side of the bridge lets through. Two tests hand malformed values
 * straight to the readers and expect a fixed, complete shape back. The third builds a whole bridge
 * on a fake transport and compares what `stageFile` answers with what reached `invoke`.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createBridge } from './bridge.ts';
import { asMailtoDefaultClientState, EMPTY_MAILTO_COMPOSE_SEED, sanitizeMailtoComposePayload } from './compose.ts';

test('a composer is filled with five fields and never with a sender or a header', () => {
  // Names match by exact case, so `Bcc` does not fill `bcc`; the number 7 is no text, and blank
  // addresses fall out.
  const payload = {
    to: ['ada@b.example', 42, null, '', '  ', 'Bob <bob@b.example>'],
    Bcc: ['spy@b.example'],
    from: 'forged@b.example',
    replyTo: 'forged@b.example',
    'In-Reply-To': '<x@b.example>',
    subject: 7,
    body: 'Hello',
  };
  assert.deepEqual(sanitizeMailtoComposePayload(payload), {
    ...EMPTY_MAILTO_COMPOSE_SEED,
    to: ['ada@b.example', 'Bob <bob@b.example>'],
    body: 'Hello',
  });
  for (const garbage of [null, 'mailto:ada@b.example', ['a', 'b']]) {
    assert.deepEqual(sanitizeMailtoComposePayload(garbage), EMPTY_MAILTO_COMPOSE_SEED);
  }
});

test('only a real true says that this is the default mail client', () => {
  const no = { preferred: false, isDefault: false };
  // 'yes' and 1 are truthy, but the reader compares with `=== true`.
  for (const answer of [null, 'yes', 1, [], { preferred: 'yes', isDefault: 1 }]) {
    assert.deepEqual(asMailtoDefaultClientState(answer), no);
  }
  assert.deepEqual(asMailtoDefaultClientState({ preferred: true, isDefault: false, path: '/x' }), {
    preferred: true,
    isDefault: false,
  });
});

test('a file goes to the main process once: by its path where it has one, else by its bytes, and never when it is too large', async () => {
  const reached: unknown[] = [];
  const taken = { picked: [], dropped: [] };
  const { compose } = createBridge({
    platform: 'linux',
    // The comma drops the length that `push` returns and answers with `taken`.
    invoke: async (_channel, file) => (reached.push(file), taken),
    send() {},
    on: () => () => {},
    readSnapshot: () => null,
    pathForFile: ({ name }) => (name === 'dropped.txt' ? '/home/ada/dropped.txt' : ''),
  });
  const file = (name: string, content: string) => new File([content], name, { type: 'text/plain' });
  // An own `size` hides the inherited getter, so an empty file reports 20,971,520 bytes without
  // holding them.
  const large = Object.defineProperty(file('large.txt', ''), 'size', { value: 20 * 1024 * 1024 });
  // Reading fails here, yet `stageFile` must still resolve, with a drop marked `unreadable`.
  const gone = Object.assign(file('gone.txt', 'x'), { arrayBuffer: () => Promise.reject(new Error('gone')) });
  const dropped = (name: string, reason: string) => ({ picked: [], dropped: [{ name, reason }] });

  assert.deepEqual(await compose.stageFile(file('dropped.txt', 'x')), taken);
  assert.deepEqual(await compose.stageFile(file('pasted.txt', 'A')), taken);
  assert.deepEqual(await compose.stageFile(large), dropped('large.txt', 'oversize'));
  assert.deepEqual(await compose.stageFile(gone), dropped('gone.txt', 'unreadable'));
  // Four files were staged but two calls arrived: the large and the unreadable one stopped in the
  // page. Byte 65 is the letter A.
  assert.deepEqual(reached, [
    { name: 'dropped.txt', mime: 'text/plain', path: '/home/ada/dropped.txt' },
    { name: 'pasted.txt', mime: 'text/plain', bytes: new Uint8Array([65]).buffer },
  ]);
});
