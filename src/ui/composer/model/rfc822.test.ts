/*
 * Writes drafts with toRfc822 and reads the messages back with other code. parseRfc822Headers and
 * readOutgoing take a message with the file marks still in it, while PostalMime gets it through
 * `parsed`, which puts the bytes in first. One test builds names, subjects and file names from
 * awkward pieces; the others follow the MIME structure, plain letters, draft ids and unfinished
 * recipients.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import PostalMime from 'postal-mime';
import { test } from 'vitest';
import { readOutgoing } from '../../../../engine/outbound/outgoing.ts';
import { STAGED_FILE_MARKS } from '../../../shared/compose/stagedFiles.ts';
import { neutraliseDialogText } from '../../../shared/sending/dialogText.ts';
import { parseRfc822Headers } from '../../../shared/sending/headerReader.ts';
import type { ComposerDraft } from '../draft.ts';
import { partFileName } from './partHeaders.ts';
import { chipOf } from './recipients.ts';
import { draftMessageIdHeader, toRfc822 } from './rfc822.ts';

/**
 * It has no milliseconds, because a mail date ends at the seconds and the value read back is
 * compared exactly.
 */
const NOW = new Date(2030, 0, 7, 12, 5, 9);
const PDF = Buffer.from('%PDF-1.7');
const sha256 = createHash('sha256').update(PDF).digest('hex');
/**
 * Size and hash are the real ones of PDF, so the file counts as sendable and gets a mark.
 */
const file = (name: string, mime = 'application/pdf') => ({ id: name, name, mime, sizeBytes: PDF.length, sha256 });
const PIXEL = 'iVBORw0KGgo=';

const draft = (more: Partial<ComposerDraft> = {}): ComposerDraft => ({
  draftId: 'compose-1',
  mode: { kind: 'new' },
  to: [chipOf('', 'ann@one.test', 'Ann')],
  cc: [],
  bcc: [],
  subject: 'Hello',
  bodyHtml: '<p>Hello</p>',
  fromAddress: 'me@one.test',
  attachments: [],
  ...more,
});

/** As it leaves, with the files in place of their marks. */
const filled = (message: string) => message.replace(STAGED_FILE_MARKS, PDF.toString('base64'));
const parsed = (message: string) => PostalMime.parse(filled(message));

/** Numbers that look like chance and are the same in every run. */
function createChance(seed: number) {
  let state = seed;
  return (below: number) => {
    // The product can pass 2 ** 53 and be rounded, yet equally in each run. Seed 7 gives
    // 1,282,168,116 as its first state, which `below` = 7 turns into 4; results run from 0 to
    // `below` - 1.
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * below);
  };
}

/**
 * Pieces are joined without a space, so the start of an encoded word may meet its end or a stray
 * quote. Among them are a line break that would begin a Bcc field, a direction override, a lone
 * surrogate and runs too long for one encoded word, which RFC 2047 limits to 75 characters.
 */
const PIECES = [
  ...'Ann Müller , ; : " \\ < > ( ) @ . = ? _ \' % [ ] / 👋🏽 مرحبا =?utf-8?q?x=0D=0ABcc:?= =?UTF-8?B? ?= eve@evil.test'.split(
    ' ',
  ),
  ' ',
  '\r\nBcc: eve@evil.test',
  '\0',
  '\u{7f}',
  '\u{202e}',
  '\u{2028}',
  '\u{d800}',
  'x'.repeat(90),
  '日本語'.repeat(30),
];

test('whatever names, subjects and files are called, the confirmation shows it and the mail goes to whom it shows', async () => {
  const chance = createChance(7);
  const text = () => Array.from({ length: chance(7) }, () => PIECES[chance(PIECES.length)]).join('');
  // Both sides of a comparison pass through this, so control characters and differences in spacing
  // do not count.
  const shown = (value: string) =>
    neutraliseDialogText(value.replace(/\p{Cc}/gu, '').toWellFormed())
      .replace(/\s+/g, ' ')
      .trim();
  for (let round = 0; round < 1500; round++) {
    const names = [text(), text(), text()];
    const people = names.map((name, index) => chipOf('', `person${index}@two.test`, name));
    const subject = text();
    const fileName = text();
    const [to, cc, bcc] = people.map((person) => [person, chipOf('', 'also@büro.test')]);
    const message = toRfc822(
      draft({ to: to!, cc: cc!, bcc: bcc!, subject, fromName: text(), attachments: [file(fileName, text())] }),
    );
    // Lines end in CRLF, hold no CR or LF on its own, and keep to the 998 characters that RFC 5322
    // allows.
    assert.match(message, /^(?:[^\r\n]{0,998}\r\n)+$/);
    const read = parseRfc822Headers(message);
    assert.ok(read.ok, JSON.stringify([names, subject, read]));
    const { headers } = read;
    // A comma or bracket in a name must not add an entry or move one, and the domain büro.test has
    // to leave in its ASCII form.
    assert.deepEqual(
      [headers.to, headers.cc, headers.bcc].map((list) => list.map(({ address, name }) => [address, shown(name)])),
      names.map((name, index) => [
        [`person${index}@two.test`, shown(name)],
        ['also@xn--bro-hoa.test', ''],
      ]),
    );
    assert.equal(shown(headers.subject), shown(subject));
    assert.deepEqual(
      headers.attachments.map(({ filename }) => shown(filename)),
      [shown(partFileName(fileName))],
    );
    const sent = readOutgoing(Buffer.from(message));
    assert.ok(sent.ok);
    // The address `also@` stands in To, Cc and Bcc, yet is listed once.
    assert.deepEqual(sent.outgoing.recipients.toSorted(), [
      'also@xn--bro-hoa.test',
      'person0@two.test',
      'person1@two.test',
      'person2@two.test',
    ]);
    // The full parse runs in 75 of the 1500 rounds, those divisible by 20.
    if (round % 20 > 0) continue;
    const { attachments } = await parsed(message);
    assert.deepEqual(
      attachments.map(({ filename, content }) => [shown(filename!), Buffer.from(content as ArrayBuffer)]),
      [[shown(partFileName(fileName)), PDF]],
    );
  }
});

const PICTURE = { cid: 'quote', mime: 'image/png', sizeBytes: PDF.length, sha256 };

test('words, pictures and files reach another program as they were', async () => {
  // The data picture becomes a part of its own. "odd name" holds a space, fails PLAIN_CONTENT_ID
  // and gets an id beginning with `tn-kept-2`, as the second inline part. "deleted" is not shown
  // in the markup and gets no part. Passing `undefined` keeps the default sanitizer while the time
  // is fixed.
  const message = toRfc822(
    draft({
      subject: 'Grüße aus Köln',
      fromName: 'Jörg, der Erste',
      bodyHtml: `<p style="text-align:center"><u>Schöne</u> Grüße</p><script>x()</script><img src="data:image/png;base64,${PIXEL}"><img src="cid:quote"><img src="cid:odd name">`,
      inlineParts: [PICTURE, { ...PICTURE, cid: 'odd name', filename: 'ö.png' }, { ...PICTURE, cid: 'deleted' }],
      attachments: [
        file('Übersicht.pdf'),
        file('letter.eml', 'message/rfc822'),
        { ...file('missing.pdf'), sha256: '' },
      ],
      mode: {
        kind: 'reply',
        toAll: false,
        accountId: 'a',
        source: {
          messageId: 'm',
          subject: '',
          from: '',
          date: '',
          bodyHtml: '',
          rfcMessageId: 'p@x',
          rfcReferences: ['<r@x>'],
        },
      },
    }),
    undefined,
    NOW,
  );
  // Outermost first: `mixed` joins the files to the letter, `related` joins the pictures to its
  // text, and `alternative` holds the plain and the HTML form.
  assert.deepEqual(message.match(/(?<=^Content-Type: )multipart\/\w+/gm), [
    'multipart/mixed',
    'multipart/related',
    'multipart/alternative',
  ]);
  const letter = await parsed(message);
  assert.deepEqual(
    [letter.subject, letter.from?.name, letter.inReplyTo, letter.references, Date.parse(letter.date!)],
    ['Grüße aus Köln', 'Jörg, der Erste', '<p@x>', '<r@x> <p@x>', NOW.getTime()],
  );
  assert.match(letter.text!, /^Schöne Grüße\s*$/);
  // Ids are taken from the markup, so the comparison below proves that each reference meets the
  // Content-ID of its own part.
  const shown = Array.from(letter.html!.matchAll(/src="cid:([^"]+)"/g), ([, cid]) => `<${cid}>`);
  assert.ok(
    /<u>Schöne<\/u>/.test(letter.html!) &&
      /text-align:\s?center/.test(letter.html!) &&
      !/script|data:/.test(letter.html!),
  );
  const bytes = (content: unknown) => Buffer.from(content as ArrayBuffer).toString('latin1');
  // The data picture comes first because it is taken out before the inline parts are added. The
  // attached letter leaves as application/octet-stream, and missing.pdf is absent.
  assert.deepEqual(
    letter.attachments.map(({ contentId, filename, mimeType, content }) => [
      contentId ?? filename,
      mimeType,
      bytes(content),
    ]),
    [
      [shown[0], 'image/png', Buffer.from(PIXEL, 'base64').toString('latin1')],
      [shown[1], 'image/png', '%PDF-1.7'],
      [shown[2], 'image/png', '%PDF-1.7'],
      ['Übersicht.pdf', 'application/pdf', '%PDF-1.7'],
      ['letter.eml', 'application/octet-stream', '%PDF-1.7'],
    ],
  );
});

test('a letter of plain text leaves as plain text alone', async () => {
  const message = toRfc822(
    draft({
      bodyFormat: 'plain',
      bodyHtml: `<p>Two&nbsp; words</p><script>x()</script><img src="data:image/png;base64,${PIXEL}">`,
    }),
  );
  assert.match(message, /^Content-Type: text\/plain; charset=utf-8\r\n/m);
  assert.doesNotMatch(message, /multipart|html|Content-ID/);
  const { text } = await parsed(message);
  // The non-breaking space turns into an ordinary one beside the space that follows it, hence two.
  assert.equal(text?.trim(), 'Two  words');
});

test('every saved copy names its draft, and an unfinished recipient is kept without reaching anybody', async () => {
  assert.equal(draftMessageIdHeader('d.1', 'Me <me@one.test>'), '<tavren-draft-id.d.1@one.test>');
  // isEngineDraftId refuses this id, so a generated one takes its place and only the sender's
  // domain is kept.
  assert.match(draftMessageIdHeader('not an id', 'me@one.test'), /^<[\w-]{36}@one\.test>$/);
  // The comma must not split this chip into two recipients when it is saved.
  const half = chipOf('bob, eve@evil', 'bob, eve@evil');
  const message = toRfc822(
    draft({ to: [half, chipOf('', 'ann@one.test')], fromAddress: 'me@one.test\r\nBcc: eve@evil.test' }),
  );
  // Without its line break the rest stays within the From line and begins no Bcc field.
  assert.match(message, /^From: me@one\.testBcc: eve@evil\.test\r\n/);
  const { to, bcc } = await parsed(message);
  // The valid recipient moves to the front although it was added second; the unfinished one
  // follows as a name with no address.
  assert.deepEqual(
    [to, bcc],
    [
      [
        { address: 'ann@one.test', name: '' },
        { address: '', name: half.raw },
      ],
      undefined,
    ],
  );
  assert.equal(parseRfc822Headers(message).ok, false);
});
