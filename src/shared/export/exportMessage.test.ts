/*
 * Pins how loosely shaped input becomes an export message. A table of single addresses runs first,
 * one test for each row, then one test feeds whole payloads to the parser. Strict deepEqual tells
 * an absent key from one that is undefined, so the expected objects also fix which optional fields
 * are left out.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseAddress, parseExportMessage } from './exportMessage.ts';

const ANN = { email: 'ann@example.com', name: 'Ann' };
/**
 * A blank address is none: the brackets after Ann hold one space, which trims to nothing, so the
 * name is dropped too.
 */
const addresses: [given: unknown, address: object | undefined][] = [
  [' "Ann" <ann@example.com> ', ANN],
  ['ann@example.com', { email: 'ann@example.com' }],
  [{ address: 'ann@example.com ', display_name: ' Ann' }, ANN],
  [{ email: 'ann@example.com', name: ' ' }, { email: 'ann@example.com' }],
  ['Ann < >', undefined],
  [{ email: 7 }, undefined],
  [null, undefined],
];
for (const [given, address] of addresses) {
  test(`an address from ${JSON.stringify(given)}`, () => assert.deepEqual(parseAddress(given), address));
}

test('a message is read from whatever a page sends, or not at all', () => {
  // The last payload has both ids, but the blank one trims to nothing and counts as missing.
  for (const payload of [null, 'x', {}, { accountId: 'a', messageId: ' ' }]) {
    assert.equal(parseExportMessage(payload), undefined);
  }
  // The first two yield no attachment; the third gets its file name from its trimmed id.
  const files = [{ name: 'x' }, null, { id: ' 2 ' }, { attachment_id: '3', name: 'a.txt', content_base64: 'YQ==' }];
  assert.deepEqual(
    parseExportMessage({
      accountId: ' a ',
      messageId: 'm',
      to: ['ann@example.com', 7],
      cc: [''],
      bodyText: ' hi ',
      renderedHtml: '',
      message_id_header: '<1@x>',
      attachments: files,
    }),
    {
      accountId: 'a',
      messageId: 'm',
      subject: null,
      from: { email: '' },
      to: [{ email: 'ann@example.com' }],
      date: '1970-01-01T00:00:00.000Z',
      messageIdHeader: '<1@x>',
      inReplyTo: null,
      bodyHtml: null,
      bodyText: ' hi ',
      renderedHtml: '',
      attachments: [
        { attachmentId: '2', filename: 'attachment-2', mime: 'application/octet-stream' },
        { attachmentId: '3', filename: 'a.txt', mime: 'application/octet-stream', contentBase64: 'YQ==' },
      ],
    },
  );
});
