/*
 * Sends generated messages through the parser and checks that isWhole can tell from the parsed
 * texts and the sizes of the files whether a text was cut.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MessageModel } from '../../src/engine/mail.ts';
import { parseMessage } from '../mime/parseMessage.ts';
import { isWhole } from './isWhole.ts';

const LINE = 'the nightly job has run without any fault\r\n';
/**
 * A line has 43 characters with its ending, so this makes 9,460,000.
 */
const long = LINE.repeat(220_000);
const inBase64 = Buffer.from(long).toString('base64').replace(/.{76}/g, '$&\r\n');
const part = (header: string, content: string) => `--b\r\n${header}\r\n\r\n${content}\r\n`;

/**
 * In the longest form one character takes nine bytes: 120,000 lines of 75 bytes are 9,000,000
 * bytes for just 960,000 characters. The last case has a long text file too, but its short letter
 * shows that nothing was cut.
 */
const messages: [name: string, source: string, isWhole: boolean][] = [
  ['a letter', `\r\n${LINE}`, true],
  ['a very long text', `\r\n${long}`, false],
  ['one that nearly has room', `\r\n${long.slice(0, 8_200_000)}`, false],
  ['one in Base64', `Content-Transfer-Encoding: base64\r\n\r\n${inBase64}`, false],
  [
    'one in the longest form',
    `Content-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n${`${'=E4=B8=AD'.repeat(8)}=\r\n`.repeat(120_000)}`,
    false,
  ],
  [
    'a letter with a very long file',
    `Content-Type: multipart/mixed; boundary=b\r\n\r\n${part('', LINE)}${part('Content-Type: text/plain\r\nContent-Disposition: attachment; filename=log.txt', long)}--b--`,
    true,
  ],
];
for (const [name, source, whole] of messages) {
  test(`${name} is ${whole ? 'here' : 'not here as a whole'}`, () => {
    const { body } = parseMessage({ part: 'whole', source: Buffer.from(`From: a@b.example\r\n${source}`) });
    const { text: body_text, html: body_html, attachments, inlineAttachments: inline_attachments } = body!;
    assert.equal(isWhole({ body_text, body_html, attachments, inline_attachments } as MessageModel), whole);
  });
}
