/*
 * Feeds untidy payloads to the parser and checks the letter or the refusal that comes out.
 * Unusable fields fall back or vanish, but one bad file refuses the whole letter.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MAX_ATTACHMENT_B64_BYTES } from '../../shared/compose/stagedFiles.ts';
import { parsePlatformSendRequest } from './platformSend.ts';

test('a send through the cloud carries every file or none, and nothing unknown', () => {
  const file = { filename: ' a.txt ', mimeType: ' ', base64: 'AAAA' };
  const sent = {
    accountId: 'platform:7',
    from: ' ann@one.test ',
    to: ['bob@two.test', 7],
    subject: 'Hi',
    html: null,
    attachments: [file],
    idempotencyKey: ' ',
    operationId: 'op',
    bcc2: ['eve@x.test'],
  };
  // The 7 is dropped from `to`, and the null `html`, the blank key and the unknown `bcc2` leave no
  // trace.
  assert.deepEqual(parsePlatformSendRequest(sent), {
    ok: true,
    sendRequest: {
      accountId: 'platform:7',
      from: 'ann@one.test',
      to: ['bob@two.test'],
      cc: [],
      bcc: [],
      references: [],
      subject: 'Hi',
      attachments: [{ filename: 'a.txt', mimeType: 'application/octet-stream', base64: 'AAAA' }],
    },
    operationId: 'op',
    intentToken: '',
  });
  const large = { ...file, filename: 'large', base64: 'A'.repeat(MAX_ATTACHMENT_B64_BYTES + 1) };
  // Malformed files are listed first, because the size budget is planned afterwards over the rest.
  // The good file does not save the letter.
  const refused = parsePlatformSendRequest({ ...sent, attachments: [file, null, { filename: 'empty' }, large] });
  assert.deepEqual(!refused.ok && refused.excluded, [
    { filename: '', reason: 'malformed' },
    { filename: 'empty', reason: 'malformed' },
    { filename: 'large', reason: 'over_single_cap' },
  ]);
  assert.match(refused.ok ? '' : refused.reason, /^attachments_rejected:.*"empty","large"/);
  // A payload that is no object reads as an empty letter, not as a refusal.
  assert.ok(parsePlatformSendRequest(undefined).ok);
});
