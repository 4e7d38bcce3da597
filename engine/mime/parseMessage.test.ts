/*
 * Builds messages as strings or bytes, reads them with `parseMessage` and compares what comes out,
 * for broken and oversized input as well as for ordinary mail. Two tables, `hostile` and `faults`,
 * each feed a loop that makes one test of an entry: the first checks that something readable comes
 * out within a limit of processor time, the second the exact text, HTML and files. The tests below
 * them build their own messages for part numbers, previews, character sets, references and
 * addresses. They share only constants and small builders, so their order does not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseMessage } from './parseMessage.ts';

/**
 * Latin-1 makes one byte of each character, so a string can spell out raw bytes up to 0xff.
 * Characters beyond that would be lost, which is why tests that need them pass a Buffer in UTF-8.
 */
const parse = (source: string | Buffer) =>
  parseMessage({ part: 'whole', source: Buffer.isBuffer(source) ? source : Buffer.from(source, 'latin1') });

/**
 * The empty line that ends a header is missing here on purpose: each source adds more fields or
 * that line itself. There is no Date either, on which the check for a null `dateMs` relies.
 */
const HEAD = 'From: Ann <ann@far.example>\r\nSubject: Plans\r\n';
/**
 * Each level starts right behind the delimiter of the level above it. With 2000 of them,
 * `splitParts` opens 50 and takes the next as a leaf, which `fill` turns into plain text, so the
 * innermost words are still found.
 */
const nested = (depth: number) =>
  Array.from({ length: depth }, (_, n) => `Content-Type: multipart/mixed; boundary=b${n}\r\n\r\n--b${n}\r\n`).join('');

/**
 * A case without `subject` expects none. Several sizes lie beyond a limit of the reader: a million
 * fields against 5000, 20,000 parts against 5000. The source that stops at `Content-Ty` has no
 * colon there, so `readHeader` ends the header before it, and the line end in its pattern is the
 * one that `splitParts` appends.
 */
const hostile: { name: string; source: string | Buffer; subject?: string; text: RegExp }[] = [
  { name: 'nothing at all', source: '', text: /^$/ },
  { name: 'no header', source: '\r\n\r\njust text', text: /just text/ },
  { name: 'ends within its header', source: `${HEAD}Content-Ty`, subject: 'Plans', text: /^Content-Ty\n$/ },
  {
    name: 'ends within an attachment',
    source: `${HEAD}Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nhello\r\n--b\r\nContent-Type: image/png\r\nContent-Transfer-Encoding: base64\r\n\r\nAAAA`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'an endless header',
    source: `${HEAD}X-Long: ${'y'.repeat(5_000_000)}\r\n\r\nhello`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'a million header lines',
    source: `${HEAD}${'X: y\r\n'.repeat(1_000_000)}\r\nhello`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'an unknown character set',
    source: `${HEAD}Content-Type: text/plain; charset=klingon\r\n\r\nhello`,
    subject: 'Plans',
    text: /hello/,
  },
  { name: 'thousands of nested parts', source: `${HEAD}${nested(2000)}\r\nhello`, subject: 'Plans', text: /hello/ },
  {
    name: 'thousands of parts side by side',
    source: `${HEAD}Content-Type: multipart/mixed; boundary=b\r\n\r\n${'--b\r\n\r\nhello\r\n'.repeat(20_000)}`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'a page of heads that nothing closes',
    source: `${HEAD}Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\nhello\r\n--b\r\nContent-Type: text/html\r\n\r\n${'<head>'.repeat(200_000)}`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'thousands of pictures for a text that names thousands',
    source: `${HEAD}Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nhello\r\n--b\r\nContent-Type: text/html\r\n\r\n${`${'cid:aaaaaaaaaaaa'.repeat(50)}\r\n`.repeat(1500)}${'--b\r\nContent-Type: image/png\r\nContent-ID: <aaaaaaaaaaaaaaaab>\r\n\r\nx\r\n'.repeat(5000)}`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'a date that no calendar has',
    source: `${HEAD}Date: Mon, 1 Jan 90000 00:00:00 +0000\r\n\r\nhello`,
    subject: 'Plans',
    text: /hello/,
  },
  {
    name: 'bytes that are no UTF-8',
    source: Buffer.concat([Buffer.from(`${HEAD}\r\nhello `), Buffer.from([0xff, 0xfe, 0xc0])]),
    subject: 'Plans',
    text: /hello/,
  },
  { name: 'NUL characters', source: `From: a@b\r\nSubject: Pl\0ans\r\n\r\nhe\0llo`, subject: 'Plans', text: /hello/ },
];

for (const { name, source, subject, text } of hostile) {
  test(`reads what can be read: ${name}`, () => {
    // Counts the time of this thread alone, so that tests running beside this one do not make it
    // fail.
    const before = process.threadCpuUsage();
    const message = parse(source);
    // A missing subject is null in the message but undefined in the table, and strict equality
    // tells them apart.
    assert.equal(message.subject ?? undefined, subject);
    assert.match(message.body!.text!, text);
    assert.equal(message.dateMs, null);
    // JSON writes a NUL as this escape, so one search covers the strings at every depth of the
    // message.
    assert.ok(!JSON.stringify(message).includes('\\u0000'));
    const { user, system } = process.threadCpuUsage(before);
    // In microseconds: three seconds for parsing and the checks above.
    assert.ok(user + system < 3_000_000);
  });
}

test('numbers attachments as the server does, and tells them from pictures within the text', () => {
  // `more` has to bring its own line end, because the line break behind it makes the empty line
  // that ends the header.
  const part = (type: string, more = '') => `Content-Type: ${type}\r\n${more}\r\nabc\r\n`;
  // The picture is named as `pic%401` and calls itself `<Pic@1>`: escapes and capitals must not
  // keep the two apart. The enclosed message claims to be inline, but no text refers to it, so it
  // belongs among the attachments.
  const { body } = parse(
    `${HEAD}Content-Type: multipart/mixed; boundary=o\r\n\r\n--o\r\nContent-Type: multipart/related; boundary=i\r\n\r\n` +
      `--i\r\nContent-Type: text/html\r\n\r\n<img src="cid:pic%401"><p>Hi</p>\r\n--i\r\n${part('image/png', 'Content-ID: <Pic@1>\r\n')}--i--\r\n` +
      `--o\r\n${part('application/pdf; name="=?utf-8?q?f=C3=BCr.pdf?="', 'Content-Disposition: attachment\r\n')}` +
      `--o\r\n${part('message/rfc822', 'Content-Disposition: inline\r\nContent-ID: <nowhere>\r\n')}` +
      `--o\r\n${part(`text/csv; name="${'long '.repeat(60)}.csv"`, 'Content-Disposition: attachment\r\n')}--o--\r\n`,
  );
  const brief = (list: typeof body extends null ? never : { attachment_id: string; filename: string }[]) =>
    list.map(({ attachment_id, filename }) => `${attachment_id} ${filename}`);
  // The last name has 60 × 5 + 4 = 304 characters; 251 of them and the four of `.csv` make the 255
  // that are kept.
  assert.deepEqual(
    [brief(body!.inlineAttachments), brief(body!.attachments)],
    // However long its name, its end says what it is.
    [['1.2 attachment'], ['2 für.pdf', '3 message.eml', `4 ${'long '.repeat(60).slice(0, 251)}.csv`]],
  );
});

test('previews show what the sender wrote, without quotes, addresses of pages and invisible filling', () => {
  // The entities in the second message decode to nothing, to an invisible joiner and to a space.
  // In the third, a "<" before a space is text, and the ">" in the quoted title does not end its
  // tag.
  const previews = [
    '\r\n> you wrote this\r\n\r\nSure, see https://far.example/very/long?x=1 tonight\r\n',
    'Content-Type: text/html\r\n\r\n<head><title>x</title><style>p{}</style></head><p>Sale &amp; more&zwnj;&#847;&nbsp;</p><script>a<b</script>',
    'Content-Type: text/html\r\n\r\n1 < 2 <b title=">">and</b> 3<!-- hidden -->',
  ].map((rest) => parse(HEAD + rest).body!.snippet);
  assert.deepEqual(previews, ['Sure, see tonight', 'Sale & more', '1 < 2 and 3']);
});

test('a preview ends behind a whole character, and keeps what joins one', () => {
  // Both hold joiners that `INVISIBLE` has to spare: between pictures in the first, between
  // letters in the second.
  const [family, word] = ['👨‍👩‍👧‍👦', 'می‌خواهم'];
  const source = `${HEAD}Content-Type: text/plain; charset=utf-8\r\n\r\n${word} ${family.repeat(40)}`;
  const { snippet } = parse(Buffer.from(source)).body!;
  // Takes off the word, the space and the ellipsis, then divides by the 11 UTF-16 units of a
  // family. A cut within a family gives a fraction, which `repeat` rounds down, so the comparison
  // below fails.
  const shown = (snippet.length - word.length - 2) / family.length;
  assert.ok(shown > 10);
  assert.equal(snippet, `${word} ${family.repeat(shown)}…`);
});

interface Fault {
  name: string;
  /**
   * What follows `HEAD`: more header fields, or the empty line at once.
   */
  source: string;
  text: string;
  html?: string;
  /**
   * Each as id, name and decoded size, as in `2 list.txt 3`.
   */
  attachments?: string[];
}

/**
 * A part without header fields must begin with an empty line. The line break behind each part
 * belongs to the next delimiter and does not count towards its size.
 */
const multipart = (type: string, ...parts: string[]) =>
  `Content-Type: multipart/${type}; boundary=b\r\n\r\n${parts.map((part) => `--b\r\n${part}\r\n`).join('')}--b--\r\n`;

/**
 * A named boundary that brings no parts leaves the whole body as text, even its closing line. If
 * the named one does not occur, `findDelimiter` looks for a line with dashes followed by a content
 * field. In the file within the text, "#" is character 35, and 35 − 32 gives the three bytes
 * expected.
 */
const faults: Fault[] = [
  {
    name: 'a boundary that never occurs',
    source: 'Content-Type: multipart/mixed; boundary=b\r\n\r\nhello\r\n',
    text: 'hello',
  },
  {
    name: 'a boundary that only ends',
    source: 'Content-Type: multipart/mixed; boundary=b\r\n\r\nhello\r\n--b--\r\n',
    text: 'hello\n--b--',
  },
  {
    name: 'another boundary than the one that is named',
    source: `Content-Type: multipart/mixed; boundary=x\r\n${multipart('mixed', 'Content-Type: text/plain\r\n\r\nhello').split('\r\n').slice(1).join('\r\n')}`,
    text: 'hello',
  },
  { name: 'a type without its second half', source: 'Content-Type: text\r\n\r\nhello', text: 'hello' },
  {
    name: 'a text file that is marked as inline',
    source: multipart(
      'mixed',
      '\r\nhello',
      'Content-Type: text/plain; name=list.txt\r\nContent-Disposition: inline\r\n\r\none',
    ),
    text: 'hello',
    attachments: ['2 list.txt 3'],
  },
  {
    name: 'a footer behind an encoded text',
    source: 'Content-Transfer-Encoding: base64\r\n\r\naGVsbG8K\r\n_______\r\nThe kite list\r\n',
    text: 'hello\n\n_______\nThe kite list',
  },
  {
    name: 'a file that is written into the text',
    source: '\r\nhello\r\n\r\nbegin 644 cat.txt\r\n#0V%T\r\n`\r\nend\r\nbye\r\n',
    text: 'hello\n\nbye',
    attachments: ['1~1 cat.txt 3'],
  },
  {
    name: 'a footer beside an HTML letter',
    source: multipart('mixed', 'Content-Type: text/html\r\n\r\n<p>hello</p>', '\r\na < b'),
    text: 'hello\na < b',
    html: '<p>hello</p>\n<div>a &lt; b</div>',
  },
];

// The defaults are expectations too: a case that lists no HTML or files fails if some appear.
for (const { name, source, text, html = '', attachments = [] } of faults) {
  test(`shows all that was written, and files beside it: ${name}`, () => {
    const body = parse(HEAD + source).body!;
    const files = body.attachments.map((file) => `${file.attachment_id} ${file.filename} ${file.size_bytes}`);
    assert.deepEqual([(body.text ?? '').trim(), body.html ?? '', files], [text, html, attachments]);
  });
}

test('a header without an encoding is read in the character set of its text', () => {
  // Only the part within names the character set, so `charsetOf` has to search below the root
  // before the raw bytes of the header can be read.
  const letter = (charset: string, subject: number[], name: number[]) => {
    const { subject: read, from } = parse(
      Buffer.concat([
        Buffer.from('Subject: '),
        Buffer.from(subject),
        Buffer.from('\r\nFrom: "'),
        Buffer.from(name),
        Buffer.from(
          `" <a@far.example>\r\n${multipart('mixed', `Content-Type: text/plain; charset=${charset}\r\n\r\n`)}`,
        ),
      ]),
    );
    return [read, from.display_name, from.email];
  };
  const koi8 = [0xf0, 0xd2, 0xc9, 0xd7, 0xc5, 0xd4];
  assert.deepEqual(letter('koi8-r', koi8, koi8), ['Привет', 'Привет', 'a@far.example']);
  const gb2312 = [0xc4, 0xe3, 0xba, 0xc3];
  assert.deepEqual(letter('gb2312', gb2312, gb2312), ['你好', '你好', 'a@far.example']);
  // The second byte is an ASCII "H", so the pair must be decoded together.
  const cantonese = [0xfb, 0x48];
  assert.equal(letter('big5-hkscs', cantonese, cantonese)[0], '嘅');
  // The first byte lies below 0xa1, where the plain Korean standard has no characters; only its
  // Windows extension holds this syllable.
  const korean = [0x94, 0xee];
  assert.equal(letter('ks_c_5601-1987', korean, korean)[0], '뷁');
  // Bytes that are valid UTF-8 are read as such, even when the text names another character set.
  const utf8 = [...Buffer.from('Grüße')];
  assert.deepEqual(letter('koi8-r', utf8, utf8), ['Grüße', 'Grüße', 'a@far.example']);
});

test('only a Message-ID joins messages, not the address of the person who is answered', () => {
  const follows = (field: string) => parse(`${HEAD}To: Bo <bo@far.example>\r\nIn-Reply-To: ${field}\r\n\r\n`).follows;
  // Bo is a recipient, so his address is dropped wherever it stands. Cy is not, but an address
  // without digits beside words is doubtful and goes to `mayFollow` instead.
  const fields = [
    '<1a@far.example>',
    '1a@far.example',
    'Message of Monday from Bo <bo@far.example> <1a@far.example>',
    '<bo@far.example>',
    'bo@far.example',
    'Your message of Mon <cy@far.example>',
  ];
  const id = ['<1a@far.example>'];
  assert.deepEqual(fields.map(follows), [id, id, id, [], [], []]);
});

test('no address reads as that of somebody else', () => {
  // The sign in it reverses what follows on the screen, so that the address seems to end in
  // another domain.
  const address = '<a\u{202e}moc.knab@far.example>';
  const { from, to } = parse(Buffer.from(`From: ${address}\r\nTo: "Ann" ${address}\r\n\r\n`));
  // The sign is replaced, not removed, so the address stays visibly odd, with and without a
  // display name.
  assert.deepEqual(
    [from, ...to].map(({ email }) => email),
    Array(2).fill('a\u{fffd}moc.knab@far.example'),
  );
});
