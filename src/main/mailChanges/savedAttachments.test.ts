/*
 * Checks how a message is cut into decoded leaves, and how the digests claimed for a draft are
 * held against them. The messages are put together by hand from small buffers, and the claims are
 * hashed from those same buffers. The first test reads leaves alone; the second sends whole tasks
 * through the check, first those that pass, then those that are refused.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'vitest';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import { leafPartBytes } from './leafParts.ts';
import { assertSaveDraftAttachmentIntegrity } from './savedAttachments.ts';

const FILES = { 'a.pdf': Buffer.from('%PDF-1.7 harbour dues\n'), 'b.png': Buffer.from([0x89, 0x50, 0, 0xff, 0x0a]) };
/**
 * Lays traps for a reader of parts: a quoted name that holds "boundary=no" ahead of the real
 * boundary, capitals, text before the first mark and after the last, and blanks behind the closing
 * one. The "=" that ends "Gr=C3=BC=" is a soft line break, so the text reads "Grüsse".
 */
const draftWith = (...files: Buffer[]) =>
  [
    'Subject: dues',
    'Content-Type: multipart/mixed;',
    ' name="a; boundary=no"; BOUNDARY="=_(1)"',
    '',
    'not a part',
    '--=_(1)',
    'Content-Type: text/plain; charset=utf-8',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    'Gr=C3=BC=',
    'sse',
    ...files.flatMap((file) => ['--=_(1)', 'Content-Transfer-Encoding: BASE64', '', file.toString('base64')]),
    '--=_(1)--  ',
    'after',
  ].join('\r\n');
const claim = (name: keyof typeof FILES) => ({
  name,
  sha256: createHash('sha256').update(FILES[name]).digest('hex'),
});
const check = (task: object) =>
  assertSaveDraftAttachmentIntegrity({
    command: 'execute_task',
    request_id: 1,
    account_id: 'a',
    task,
  } as ExecuteTaskCommand);

// A bare "\n" within a part of a multipart is expected as "\r\n", while a message without parts
// keeps its own. A head without a body still gives one empty leaf, and a part that no boundary
// closes is left out.
test('a message is read to the bytes of its texts and files, wherever they lie in it', () => {
  const { 'a.pdf': pdf, 'b.png': png } = FILES;
  const nested = `Content-Type: multipart/mixed; boundary=out\n\n--out\n${draftWith(png).replaceAll('\r\n', '\n')}\n--out\nX: y\n\none\ntwo\n--out--`;
  const cases: [rfc822: string, leaves: (string | Buffer)[]][] = [
    [draftWith(pdf, png), ['Grüsse', pdf, png]],
    [nested, ['Grüsse', png, 'one\r\ntwo']],
    ['Subject: plain\n\none\ntwo', ['one\ntwo']],
    ['Subject: all head', ['']],
    ['Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nwhole\r\n--b\r\n\r\ncut off', ['whole']],
  ];
  for (const [rfc822, leaves] of cases) {
    assert.deepEqual(
      leafPartBytes(rfc822).map((leaf) => Buffer.from(leaf).toString('latin1')),
      leaves.map((leaf) => Buffer.from(leaf).toString('latin1')),
    );
  }
});

test('a draft is saved only with the very files that were attached', async () => {
  const { 'a.pdf': pdf, 'b.png': png } = FILES;
  const both = draftWith(pdf, png);
  const save = { op: 'save_draft', draft_id: 'd', rfc822: both };
  // The claims stand in another order than the files, which must not matter. A save goes on
  // without its claims, even an empty list; another task keeps the field untouched, whatever it
  // holds.
  const passes: [task: object, forwarded: object][] = [
    [{ ...save, staged_attachments: [claim('b.png'), claim('a.pdf')] }, save],
    [{ ...save, staged_attachments: [] }, save],
    [save, save],
    [
      { op: 'archive', message_id: 'm', staged_attachments: 1 },
      { op: 'archive', message_id: 'm', staged_attachments: 1 },
    ],
  ];
  for (const [task, forwarded] of passes) {
    const answer = await check(task);
    assert.deepEqual(answer.ok && answer.command.task, forwarded);
  }
  const notAttached = (names: string) =>
    `the draft's bytes for ${names} are not the bytes that were attached; not saved`;
  const malformed = 'staged_attachments entries must be {name, sha256 (64 lowercase hex)}';
  // In the second case the draft holds a.pdf once: the first claim uses up its digest, the second
  // finds none left, and b.png is claimed under a digest that no leaf has, so both names are
  // reported.
  const refusals: [task: object, reason: string][] = [
    [{ ...save, rfc822: draftWith(png), staged_attachments: [claim('a.pdf')] }, notAttached('"a.pdf"')],
    [
      { ...save, staged_attachments: [claim('a.pdf'), claim('a.pdf'), { ...claim('b.png'), sha256: '0'.repeat(64) }] },
      notAttached('"a.pdf", "b.png"'),
    ],
    [{ ...save, staged_attachments: {} }, 'staged_attachments must be a list'],
    [{ ...save, staged_attachments: [{ ...claim('a.pdf'), sha256: 'A'.repeat(64) }] }, malformed],
    [{ ...save, staged_attachments: [null] }, malformed],
    [
      { op: 'save_draft', staged_attachments: [claim('a.pdf')] },
      'save_draft has no rfc822 to check staged attachments against',
    ],
  ];
  for (const [task, reason] of refusals) {
    assert.deepEqual(await check(task), {
      ok: false,
      accepted: false,
      rejection: { code: 'malformed_task', message: `attachment_integrity: ${reason}` },
    });
  }
});
