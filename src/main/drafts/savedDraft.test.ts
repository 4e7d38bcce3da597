/*
 * Hands raw messages to readDraft and compares the letter, or the error, that comes back. The
 * files go to a stage made up here, which returns a file's content in place of its digest, so an
 * assertion on sha256 is one on the very bytes. Messages are written as strings in which each
 * character stands for one byte. draftIn insists on a letter, while errorOf wants the text of the
 * refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { readDraft } from './savedDraft.ts';

const NOON = Date.UTC(2030, 0, 7, 12);
/**
 * Holds a byte above 127 and both kinds of line end, so decoding it as text or changing its line
 * ends would show.
 */
const PNG = Buffer.from('\u0089PNG\r\n\u001a\n picture', 'latin1');
/**
 * The values run through 0 to 250 before they repeat. As 251 fits no power of two, a block that is
 * lost or swapped would show.
 */
const LARGE = Buffer.from(Array.from({ length: 400_000 }, (_, index) => (index * 7) % 251));
/**
 * Breaks the text after 76 characters, as mail does. The lookahead spares the end: 57 bytes make
 * exactly 76 characters and get no line break.
 */
const inBase64 = (content: string | Buffer) =>
  Buffer.from(content)
    .toString('base64')
    .replace(/.{76}(?!$)/g, '$&\r\n');

/** In the place of each file's digest stands its content. */
async function read(message: string, { ended = [] as string[], isDiskFull = false } = {}) {
  return readDraft('acc:a', Buffer.from(message, 'latin1'), {
    files: {
      async stage(fileName, mimeType, bytes) {
        // A full disk is tested for first, so it also decides the reason for an empty file.
        if (bytes.length === 0 || isDiskFull) return { ok: false, reason: isDiskFull ? 'unreadable' : 'empty' };
        const sha256 = Buffer.from(bytes).toString('latin1');
        return { ok: true, file: { fileName, mimeType, sizeBytes: bytes.length, sha256 } };
      },
    },
    hasEnded: (draftId) => ended.includes(draftId),
    now: () => NOON,
  });
}
const draftIn = async (message: string, options?: Parameters<typeof read>[1]): Promise<ComposerDraftSnapshot> => {
  const answer = await read(message, options);
  assert.ok(answer.ok);
  return answer.draft;
};
const errorOf = async (message: string, options?: Parameters<typeof read>[1]) => {
  const answer = await read(message, options);
  // A message that was read after all gives a word that none of the expected patterns match.
  return answer.ok ? 'none' : answer.error;
};

/**
 * Mixed holds related, which holds alternative, with words in nearly every header that need
 * decoding. References is folded over two lines. The replace at the end gives each line CRLF, and
 * its optional \r keeps those from inBase64 from being doubled.
 */
const OWN = `From: =?UTF-8?Q?Ada_M=C3=BCller?= <ada@x.example>
To: =?UTF-8?B?SsO8cmdlbiwgQsO8cm8=?= <juergen@x.example>, =?UTF-8?Q?bob?=
Cc: "Doe, \\"J\\"" <j@x.example>
Bcc: quiet@x.example
Subject: =?UTF-8?Q?Gr=C3=BC=C3=9Fe?=
Message-ID: <tavren-draft-id.compose-1+a:b@x.example>
In-Reply-To: <2@x.example>
References: <1@x.example>
 <2@x.example>
MIME-Version: 1.0
Content-Type: multipart/mixed; boundary="=_m"

--=_m
Content-Type: multipart/related; boundary="=_r"

--=_r
Content-Type: multipart/alternative; boundary="=_a"

--=_a
Content-Type: text/plain; charset=utf-8
Content-Transfer-Encoding: base64

${inBase64('Grüße')}
--=_a
Content-Type: text/html; charset=utf-8
Content-Transfer-Encoding: base64

${inBase64(`<p onclick="x()">Grüße</p><img src="cid:kite@tavren-mail">${'<p>words</p>'.repeat(3000)}`)}
--=_a--
--=_r
Content-Type: image/png
Content-ID: <kite@tavren-mail>
Content-Transfer-Encoding: base64
Content-Disposition: inline; filename="kite.png"

${inBase64(PNG)}
--=_r--
--=_m
Content-Type: application/pdf
Content-Transfer-Encoding: base64
Content-Disposition: attachment; filename="=?UTF-8?Q?Geb=C3=BChr.pdf?="; filename*=UTF-8''Geb%C3%BChr.pdf

${inBase64(LARGE)}
--=_m
Content-Type: text/plain
Content-Transfer-Encoding: base64
Content-Disposition: attachment; filename=notes.txt

${inBase64('notes')}
--=_m--
`.replace(/\r?\n/g, '\r\n');

test('a saved letter comes back as it was, with its people, files, pictures and place', async () => {
  const { bodyHtml, ...draft } = await draftIn(OWN);
  // The decoded name Jürgen, Büro contains a comma and so comes back in quotes, or it would read
  // as two people. Files are numbered in the order of the message: the picture was the first, so
  // the attachments begin at saved-2. savedAt equals serverSavedAt because the server has this
  // very version.
  assert.deepEqual(draft, {
    draftId: 'compose-1+a:b',
    accountId: 'acc:a',
    to: ['"Jürgen, Büro" <juergen@x.example>', 'bob'],
    cc: ['"Doe, \\"J\\"" <j@x.example>'],
    bcc: ['quiet@x.example'],
    subject: 'Grüße',
    fromAddress: 'ada@x.example',
    attachments: [
      {
        id: 'saved-2',
        name: 'Gebühr.pdf',
        mime: 'application/pdf',
        sizeBytes: 400_000,
        sha256: LARGE.toString('latin1'),
      },
      { id: 'saved-3', name: 'notes.txt', mime: 'text/plain', sizeBytes: 5, sha256: 'notes' },
    ],
    inlineParts: [
      {
        cid: 'kite@tavren-mail',
        mime: 'image/png',
        sizeBytes: PNG.length,
        sha256: PNG.toString('latin1'),
        filename: 'kite.png',
      },
    ],
    inReplyTo: '<2@x.example>',
    references: ['<1@x.example>', '<2@x.example>'],
    savedAt: NOON,
    serverSavedAt: NOON,
    revision: 0,
    writerId: 'saved',
  });
  // Checked apart from the rest because of its length. The pattern counts the 3000 paragraphs, so
  // a body cut short would fail.
  assert.match(bodyHtml, /^<p onclick="x\(\)">Grüße<\/p><img src="cid:kite@tavren-mail">(<p>words<\/p>){3000}\s*$/);
});

test('a letter that was sent or thrown away lends its name to no new one', async () => {
  // The same message as above, but its id has ended. A fresh id is made, as pages are refused a
  // hold on an ended one.
  const { draftId } = await draftIn(OWN, { ended: ['compose-1+a:b'] });
  assert.match(draftId, /^compose-[\da-f-]{36}$/);
});

test('a letter of plain text stays one, whoever wrote it', async () => {
  // Bare line feeds, an id with a space that cannot be taken over, a group without members and a
  // body in iso-8859-1.
  const foreign = `From: Ada <ada@x.example>\nTo: undisclosed-recipients:;\nMessage-ID: <tavren-draft-id.a b@x>\nContent-Type: text/plain; charset=iso-8859-1\n\nGr\u00fc\u00dfe <b>\n  und mehr\n`;
  const { draftId, bodyHtml, bodyFormat, to, subject, references } = await draftIn(foreign);
  assert.match(draftId, /^compose-[\da-f-]{36}$/);
  // The <b> was typed as text and is escaped. The line break becomes <br>, and the indentation
  // stays visible.
  assert.match(bodyHtml, /^<!----><p>Grüße &lt;b&gt;<br>(&nbsp;| )+und mehr/);
  assert.deepEqual([bodyFormat, to, subject, references], ['plain', [], '', undefined]);
});

/**
 * A whole message as a part of another. Its own base64 must stay encoded, since it is kept as one
 * file.
 */
const WITHIN = `Subject: inner\r\nContent-Type: application/zip\r\nContent-Transfer-Encoding: base64\r\n\r\n${inBase64(LARGE)}`;
/**
 * The \r that ends a line makes a CRLF together with the line break of the template.
 */
const HOSTILE = `Subject: x\r\nContent-Type: multipart/mixed; boundary=b\r\n
--b\r\nContent-Type: text/html\r\n\r\n<img src="cid:a%22b&amp;c"><img src='CID:Logo@x'><img src="cid:gone">\r
--b\r\nContent-Type: image/png\r\nContent-ID: <a"b&c>\r\nContent-Transfer-Encoding: base64\r\n\r\n${inBase64(PNG)}\r
--b\r\nContent-Type: image/gif\r\nContent-ID: <logo@x>\r\n\r\nGIF89a\r
--b\r\nContent-Type: a/b/c"\r\nContent-Disposition: attachment; filename="../../etc/pass\\"wd\u0007"\r\n\r\nroot\r
--b\r\nContent-Type: message/rfc822\r\n\r\n${WITHIN}\r
--b\r\nContent-Disposition: attachment; filename=empty.txt\r\n\r\n\r
--b--\r\n`;

test('what strangers wrote about files is made harmless, and no byte of a file is lost', async () => {
  const { bodyHtml, attachments, inlineParts } = await draftIn(HOSTILE);
  // The first id holds a quote and an ampersand, so part and text both get a new name. CID:Logo@x
  // finds logo@x despite its capitals, and a picture without a part keeps its reference.
  assert.equal(bodyHtml.trim(), `<img src="cid:saved-1@tavren-mail"><img src='cid:logo@x'><img src="cid:gone">`);
  assert.deepEqual(
    inlineParts.map(({ cid, mime, sha256 }) => [cid, mime, sha256.trim()]),
    [
      ['saved-1@tavren-mail', 'image/png', PNG.toString('latin1')],
      ['logo@x', 'image/gif', 'GIF89a'],
    ],
  );
  // Slashes become underscores, the control character goes, and a type that is none becomes the
  // general one. The nameless message is the fourth file, hence attachment-4. The empty file is
  // left out without an error, as it has no byte to lose.
  assert.deepEqual(
    attachments.map(({ name, mime }) => [name, mime]),
    [
      ['.._.._etc_pass"wd', 'application/octet-stream'],
      ['attachment-4', 'message/rfc822'],
    ],
  );
  assert.equal(attachments[1]!.sha256.trimEnd(), WITHIN);
});

const part = (text: string) => `--b\r\nContent-Type: text/html\r\n\r\n${text}\r\n--b--\r\n`;
/**
 * Each would look like an empty or shortened letter if it were let through, and saving that again
 * could replace the real one.
 */
const UNREADABLE: [what: string, message: string, error: RegExp][] = [
  ['a text that never came', 'Subject: x\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n', /not there/],
  ['too long a text', `Content-Type: multipart/mixed; boundary=b\r\n\r\n${part('x'.repeat(34e6))}`, /too long/],
  [
    'parts without end',
    `Content-Type: multipart/mixed; boundary=b\r\n\r\n${'--b\r\n\r\n'.repeat(20_000)}`,
    /cannot be read/,
  ],
];

test('what cannot be read is never an empty letter, and no file is left out', async () => {
  for (const [what, message, error] of UNREADABLE) assert.match(await errorOf(message), error, what);
  // The picture is the first file to be staged, so the error names it.
  assert.match(await errorOf(OWN, { isDiskFull: true }), /kite\.png cannot be kept/);
  // The counterpart to the first case above: without a multipart, a missing body is simply an
  // empty letter.
  assert.equal((await draftIn('Subject: only a subject\r\n\r\n')).subject, 'only a subject');
});
