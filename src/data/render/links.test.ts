/*
 * Checks what a reader is told about links and senders. Tables of input and expected output run
 * through `inspectLink` and `honestName`; the other tests cover decoded host names, links made in
 * plain text, and the verdicts read from an authentication header.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { inspectLink, linkifyPlaintext } from './links.ts';
import { punycodeDecodeLabel } from './punycode.ts';
import { honestName, parseAuthenticationResults } from './senderSignals.ts';

/**
 * Warnings are seen through the status line, which adds a phrase for each. A parent domain in the
 * text is no mismatch, and neither is a file name such as report.pdf. The last address is over 300
 * characters, so its user name is cut to 40 and the real host stays in view.
 */
const lines: [href: string, text: string, statusLine: string][] = [
  ['', '', '(no link)'],
  ['not a url', '', 'not a url'],
  ['mailto:a@b.example', 'bank.example', 'mailto:a@b.example'],
  ['//a.example/x', 'a.example', '//a.example/x'],
  [
    'https://bank.example@evil.example/',
    'bank.example',
    'https://bank.example@evil.example/ ⚠ URL hides the real host behind userinfo (user@host) ⚠ link text does not match destination',
  ],
  [
    'https://xn--mnchen-3ya.example/',
    '',
    'https://xn--mnchen-3ya.example/ (IDN: münchen.example · punycode: xn--mnchen-3ya.example)',
  ],
  ['https://shop.bank.example/', 'Visit bank.example now', 'https://shop.bank.example/'],
  ['https://a.example/report', 'report.pdf', 'https://a.example/report'],
  ['https://a.example/', 'Click here. Now', 'https://a.example/'],
  ['https://a.example/\u202emoc.knab', '', 'https://a.example/%E2%80%AEmoc.knab'],
  [
    `https://${'a'.repeat(400)}@evil.example/x`,
    '',
    `https://${'a'.repeat(40)}…@evil.example/x… ⚠ URL hides the real host behind userinfo (user@host)`,
  ],
];
for (const [href, text, statusLine] of lines) {
  test(`a link to "${href.slice(0, 60)}" called "${text}" is shown as it is`, () => {
    assert.equal(inspectLink(href, text).statusLine, statusLine);
  });
}

test('international names are read, and stay as they are where that fails', () => {
  // The second name looks Latin but decodes to Cyrillic letters. The last two cannot be decoded
  // and come back unchanged.
  assert.deepEqual(['xn--mnchen-3ya', 'xn--80ak6aa92e', 'xn--99999999', 'xn--'].map(punycodeDecodeLabel), [
    'münchen',
    'аррӏе',
    'xn--99999999',
    'xn--',
  ]);
});

test('whole web addresses in a text become links, and nothing else becomes markup', () => {
  // Both values go in as they are, so a caller has to pass them escaped already.
  const link = (href: string, label = href) =>
    `<a href="${href}" target="_blank" rel="noopener noreferrer">${label}</a>`;
  assert.equal(
    linkifyPlaintext('a < b\nhttps://a.example/b. www.c.example, d@e.example "x"'),
    `a &lt; b\n${link('https://a.example/b')}. www.c.example, d@e.example &quot;x&quot;`,
  );
  // At 46 characters the address is short enough to show whole; its tracking parameters alone cut
  // the label down to the path. The link itself keeps them.
  assert.equal(
    linkifyPlaintext('http://a.example/p?utm_source=x&utm_campaign=y'),
    link('http://a.example/p?utm_source=x&amp;utm_campaign=y', 'http://a.example/p…'),
  );
});

/**
 * An empty `shown` means that the name was refused for holding an address other than the sender's.
 * Case makes no difference, a full-width @ counts as one, and naming the true address first does
 * not excuse a second.
 */
const senders: [name: string, email: string, shown: string][] = [
  ['Hanna Boss', 'x@evil.example', 'Hanna Boss'],
  ['Boss@work.example', 'boss@work.example', 'Boss@work.example'],
  ['boss@work.example', 'x@evil.example', ''],
  ['boss\uff20work.example', 'x@evil.example', ''],
  ['Hanna Boss <boss@work.example>', 'x@evil.example', ''],
  ['x@evil.example boss@work.example', 'x@evil.example', ''],
  ["'anna@work.example' via Team", 'team@list.example', "'anna@work.example' via Team"],
  ['me@home.example', 'platform:7', 'me@home.example'],
];

test('nobody is called by the address of somebody else', () => {
  const shown = senders.map(([name, email]) => honestName({ display_name: name, email }));
  assert.deepEqual(
    shown,
    senders.map(([, , name]) => name),
  );
});

test('verdicts come from the header alone', () => {
  // The verdicts are compared by position, so the parsed object has to list its properties in the
  // order spf, dkim, dmarc.
  const read = (header: string | null) => Object.values(parseAuthenticationResults(header));
  assert.deepEqual(read('mx; spf=softfail (host does not designate); dkim=pass; dmarc=fail'), [
    'softfail',
    'pass',
    'fail',
  ]);
  assert.deepEqual(read('mx; SPF=Pass; Dkim=FAIL; DMARC=Softfail'), ['pass', 'fail', 'softfail']);
  // A header that makes no sense may not throw, and gives the same answer as none at all.
  assert.deepEqual(read('{{{{ not a real header ;;; spf==== ;;'), ['unknown', 'unknown', 'unknown']);
  assert.deepEqual(read(null), ['unknown', 'unknown', 'unknown']);
});
