/*
 * Sends stored messages through `parseExportMessage` and `reconstructEml`, then reads the result
 * back with postal-mime, so that most checks concern what a mail reader sees and not the exact
 * wording of the file. The raw text is looked at only for what a parser hides: the marker on a
 * file without bytes, the closing boundary and the length of lines.
 */
import assert from 'node:assert/strict';
import PostalMime from 'postal-mime';
import { test } from 'vitest';
import { parseExportMessage } from '../../shared/export/exportMessage.ts';
import { reconstructEml } from './eml.ts';

/**
 * Defaults come first, so a test can replace them. No character of the id `<!>` survives the
 * filter for boundaries, which makes the seed fall back to `export`; the check on the closing
 * boundary relies on that.
 */
const emlOf = (message: object) =>
  reconstructEml(parseExportMessage({ accountId: 'a', messageId: '<!>', date: '2030-01-07T12:00:00Z', ...message })!);

test('a message that is put together again reads as it did', async () => {
  const eml = emlOf({
    subject: ' Größe\r\nBcc: x@example.com',
    from: { email: 'ann@example.com', name: 'Lee, Ann' },
    to: ['Zoë <zoe@example.com>', 'bob@example.com'],
    bcc: ['secret@example.com'],
    messageIdHeader: '<1@x>\r\nX: y',
    bodyText: 'Hi there',
    bodyHtml: '<p onclick="x()">Hi <b>there</b></p>',
    attachments: [
      { id: '1', name: 'dir/"plän".pdf', mime: 'application/pdf', contentBase64: btoa('%PDF') },
      { id: '2', name: 'lost.eml', mime: 'message/rfc822' },
    ],
  });
  const { subject, from, to, bcc, date, text, html, attachments } = await PostalMime.parse(eml);
  assert.deepEqual(
    { subject, from, to, bcc, date, text: text?.trim(), html: html?.trim() },
    {
      subject: 'GrößeBcc: x@example.com',
      from: { address: 'ann@example.com', name: 'Lee, Ann' },
      to: [
        { address: 'zoe@example.com', name: 'Zoë' },
        { address: 'bob@example.com', name: '' },
      ],
      bcc: [{ address: 'secret@example.com', name: '' }],
      date: '2030-01-07T12:00:00.000Z',
      text: 'Hi there',
      html: '<p>Hi <b>there</b></p>',
    },
  );
  // The folder is dropped from the first name and its quotes become underscores. The second file
  // has no bytes, so its content is the notice, and its type comes back as a plain octet stream.
  assert.deepEqual(
    attachments.map(({ filename, mimeType, content }) => [
      filename,
      mimeType,
      Buffer.from(content as never).toString(),
    ]),
    [
      ['_plän_.pdf', 'application/pdf', '%PDF'],
      ['lost.eml', 'application/octet-stream', '[attachment unavailable: bytes could not be fetched]'],
    ],
  );
  assert.match(eml, /^X-Tavren-Attachment-Unavailable: true\r\n\r\n\[/m);
  assert.ok(eml.endsWith('\r\n--tn-mixed-export--\r\n'));
});

test('text and markup stand in for each other, and no line is longer than servers take', async () => {
  const fromText = await PostalMime.parse(emlOf({ bodyText: 'a < b', subject: ' ' }));
  assert.deepEqual([fromText.subject, fromText.html?.trim()], ['(no subject)', '<pre>a &lt; b</pre>']);
  const long = emlOf({
    subject: 'x'.repeat(3000),
    messageIdHeader: `<${'1'.repeat(2000)}@x>`,
    to: Array.from({ length: 200 }, (_, index) => `${index}@example.com`),
    bodyHtml: '<ul><li>one</ul>',
  });
  // Counted in bytes and without the line break, as the limit in `eml.ts` is. The next check shows
  // that keeping to it loses nothing: all 3000 characters and 200 recipients come back.
  assert.ok(long.split('\r\n').every((line) => Buffer.byteLength(line) <= 998));
  const read = await PostalMime.parse(long);
  assert.deepEqual([read.subject?.length, read.to?.length, read.text?.trim()], [3000, 200, '* one']);
});
