/*
 * Feeds raw mail text to buildSendEnvelope and compares the result with values written out by hand
 * or hashed here. The first message packs a folded header, encoded words, a nested multipart and a
 * base64 file into one text. The second is a bare letter whose body merely mentions a file name.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'vitest';
import { buildSendEnvelope } from './sendEnvelope.ts';

const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest('hex');

test('names everybody and each file as they really left', async () => {
  const pdf = Buffer.from('%PDF-1.7');
  // The body line repeats both boundaries in mid-line, so a reader that looks for them anywhere
  // but at the start of a line would split the text wrongly.
  const message = [
    'From: "Lovelace, Ada" <ada@quay.example>',
    'To: "Byron, Bo" <bo@quay.example>,',
    ' cy@quay.example',
    'Cc: =?UTF-8?Q?Zo=C3=AB?= <zoe@quay.example>',
    'Subject: =?UTF-8?Q?Caf=C3=A9?=',
    'Message-ID: <1@quay.example>',
    'Date: Mon, 07 Jan 2030 12:00:00 +0000',
    'Content-Type: multipart/mixed; boundary="edge"',
    '',
    '--edge',
    'Content-Type: multipart/alternative; boundary="inner"',
    '',
    '--inner',
    'Content-Type: text/plain',
    '',
    'A line with --edge in it, and --inner-- too.',
    '--inner--',
    '--edge',
    'Content-Type: application/pdf; name="offer.pdf"',
    'Content-Disposition: attachment; filename="=?UTF-8?Q?Angeb=C3=B6t=2Epdf?=";',
    " filename*=UTF-8''Angeb%C3%B6t.pdf",
    'Content-Transfer-Encoding: base64',
    '',
    pdf.toString('base64'),
    '--edge--',
    '',
  ].join('\r\n');
  // The message is pure ASCII, so its length in characters equals its bytes. The file counts 8,
  // the bytes of %PDF-1.7 once base64 is undone, and its name comes from the disposition, not from
  // the "offer.pdf" of the content type.
  assert.deepEqual(await buildSendEnvelope(message), {
    from: 'ada@quay.example',
    to: ['bo@quay.example', 'cy@quay.example'],
    cc: ['zoe@quay.example'],
    bcc: [],
    subject: 'Café',
    messageId: '<1@quay.example>',
    date: 'Mon, 07 Jan 2030 12:00:00 +0000',
    sizeBytes: message.length,
    sha256: sha256(message),
    attachments: [{ name: 'Angeböt.pdf', contentType: 'application/pdf', sizeBytes: 8, sha256: sha256(pdf) }],
  });
});

test('a letter without files has none', async () => {
  const { attachments, to } = await buildSendEnvelope('To: bo@quay.example\n\nSee offer.pdf\n');
  assert.deepEqual([to, attachments], [['bo@quay.example'], []]);
});
