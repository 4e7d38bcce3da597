import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseMessage } from './parseMessage.ts';

const parse = (source: string | Buffer) =>
  parseMessage({ part: 'whole', source: Buffer.isBuffer(source) ? source : Buffer.from(source, 'latin1') });

const HEAD = 'From: Ann <ann@far.example>\r\nSubject: Plans\r\n';
const nested = (depth: number) =>
  Array.from({ length: depth }, (_, n) => `Content-Type: multipart/mixed; boundary=b${n}\r\n\r\n--b${n}\r\n`).join('');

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
  test(`reads what can be read: ${name}`, async () => {
    const startMs = performance.now();
    const message = await parse(source);
    assert.equal(message.subject ?? undefined, subject);
    assert.match(message.body!.text!, text);
    assert.equal(message.dateMs, null);
    assert.ok(!JSON.stringify(message).includes('\\u0000'));
    assert.ok(performance.now() - startMs < 3000);
  });
}

test('numbers attachments as the server does, and tells them from pictures within the text', async () => {
  const part = (type: string, more = '') => `Content-Type: ${type}\r\n${more}\r\nabc\r\n`;
  const { body } = await parse(
    `${HEAD}Content-Type: multipart/mixed; boundary=o\r\n\r\n--o\r\nContent-Type: multipart/related; boundary=i\r\n\r\n` +
      `--i\r\nContent-Type: text/html\r\n\r\n<img src="cid:pic"><p>Hi</p>\r\n--i\r\n${part('image/png', 'Content-ID: <pic>\r\n')}--i--\r\n` +
      `--o\r\n${part('application/pdf; name="=?utf-8?q?f=C3=BCr.pdf?="', 'Content-Disposition: attachment\r\n')}` +
      `--o\r\n${part('message/rfc822')}--o--\r\n`,
  );
  const brief = (list: typeof body extends null ? never : { attachment_id: string; filename: string }[]) =>
    list.map(({ attachment_id, filename }) => `${attachment_id} ${filename}`);
  assert.deepEqual(
    [brief(body!.inlineAttachments), brief(body!.attachments)],
    [['1.2 attachment'], ['2 für.pdf', '3 message.eml']],
  );
});

test('previews show what the sender wrote, without quotes, addresses of pages and invisible filling', async () => {
  const previews = await Promise.all(
    [
      '\r\n> you wrote this\r\n\r\nSure, see https://far.example/very/long?x=1 tonight\r\n',
      'Content-Type: text/html\r\n\r\n<head><title>x</title><style>p{}</style></head><p>Sale &amp; more&zwnj;&#847;&nbsp;</p><script>a<b</script>',
      'Content-Type: text/html\r\n\r\n1 < 2 <b title=">">and</b> 3<!-- hidden -->',
    ].map(async (rest) => (await parse(HEAD + rest)).body!.snippet),
  );
  assert.deepEqual(previews, ['Sure, see tonight', 'Sale & more', '1 < 2 and 3']);
});
