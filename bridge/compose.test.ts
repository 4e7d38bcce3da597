import assert from 'node:assert/strict';
import { test } from 'vitest';
import { asMailtoDefaultClientState, EMPTY_MAILTO_COMPOSE_SEED, sanitizeMailtoComposePayload } from './compose.ts';

test('a composer is filled with five fields and never with a sender or a header', () => {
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
  for (const answer of [null, 'yes', 1, [], { preferred: 'yes', isDefault: 1 }]) {
    assert.deepEqual(asMailtoDefaultClientState(answer), no);
  }
  assert.deepEqual(asMailtoDefaultClientState({ preferred: true, isDefault: false, path: '/x' }), {
    preferred: true,
    isDefault: false,
  });
});
