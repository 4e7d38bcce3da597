/*
 * Exercises signature handling from raw markup to the signature that is chosen. A table of inputs
 * goes through the sanitizer twice, and the later tests cover cutting, turning markup into text,
 * lookup and pruning. The last test builds one map and passes it through lookup and pruning, so
 * its expectations depend on which entries normalizing kept.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  EMPTY_SIGNATURE,
  normalizeSignaturesMap,
  pruneSignaturesMap,
  resolveSignatureWithScope,
  sanitizeMailBodyHtml,
  sanitizeSignatureHtml,
  signatureHtmlToText,
} from './signatures.ts';

const LOGO = 'data:image/png;base64,AAAA';
const cases: [name: string, raw: string, kept: string][] = [
  [
    'honest markup',
    '<p><strong>Ada</strong><br><i>Founder</i></p><ul><li><a href="https://a.example/?a=1&amp;b=2">x</a></li></ul>',
    '<p><strong>Ada</strong><br><i>Founder</i></p><ul><li><a href="https://a.example/?a=1&amp;b=2">x</a></li></ul>',
  ],
  ['a logo', `<img src="${LOGO}" alt="logo" onerror=x>`, `<img src="${LOGO}" alt="logo">`],
  ['a page as a picture', '<img src="data:text/html,<script>1</script>">', '<img>'],
  ['a script', '<b>Hi</b><script>alert(1)</script >', '<b>Hi</b>'],
  ['a script put together by its removal', '<scr<script></script>ipt>alert(1)</scr<script></script>ipt>', 'alert(1)'],
  ['a quote that never ends', '<img src=x onerror=alert(1) ">', '&lt;img src=x onerror=alert(1) ">'],
  ['a scheme in pieces', '<a href="java&#115;cript:x()">a</a><a href="jav\u0000ascript:x()">b</a>', '<a>a</a><a>b</a>'],
  [
    'a style that loads',
    '<p style="background:url(https://a.example)">a</p><p style="color:red">b</p>',
    '<p>a</p><p style="color:red">b</p>',
  ],
  ['words', 'a < b & c', 'a &lt; b & c'],
];
for (const [name, raw, kept] of cases) {
  // The second pass takes the first one's output, because stored markup is sanitized again
  // whenever a map is normalized and must not change each time.
  test(`of ${name} the harmless part is left, and stays as it is`, () => {
    const once = sanitizeSignatureHtml(raw);
    assert.deepEqual([once, sanitizeSignatureHtml(once)], [kept, kept]);
  });
}

test('a body keeps its tables, a long signature its last whole tag', () => {
  assert.equal(
    sanitizeMailBodyHtml('<p onclick="x()">Hi</p><script>steal()</script><table><tr><td>1</td></tr></table>'),
    '<p>Hi</p><table><tr><td>1</td></tr></table>',
  );
  // The input is 20,000 times 18, so 360,000 characters. The pattern accepts an end after a
  // complete tag or after the letter, and fails on half a tag.
  assert.match(sanitizeSignatureHtml('<b title="x">a</b>'.repeat(20_000)), /(?:<\/?b[^<>]*>|a)$/);
});

test('a signature reads as text', () => {
  // Two closing tags and three breaks leave four newlines in a row, which shrink to two. The last
  // reference is decoded one level only.
  assert.equal(signatureHtmlToText('<p>A &amp; B</p><div>  x   y </div><br><br><br>&amp;lt;'), 'A & B\nx y\n\n&lt;');
});

test('the closest signature is taken, and names that every object has are none', () => {
  const map = normalizeSignaturesMap({
    default: 'All',
    accounts: { work: { html: '<b>Work</b>' }, empty: '   ', bad: { html: '<script>1</script>' } },
    identities: { 'Ada@A.example': 'Ada' },
  });
  // Blank text and markup that is nothing but a script both end up empty, so neither gets an
  // entry.
  assert.deepEqual(Object.keys(map.accounts), ['work']);
  const scopeOf = (accountId?: string, fromAddress?: string) =>
    resolveSignatureWithScope(map, { ...(accountId && { accountId }), ...(fromAddress && { fromAddress }) }).scope;
  // The third pair names properties that plain objects inherit, so a lookup without an
  // own-property check would find something there.
  assert.deepEqual(
    [scopeOf('work', ' ADA@a.example '), scopeOf('work', 'b@a.example'), scopeOf('constructor', '__proto__')],
    ['identity', 'account', 'default'],
  );
  assert.equal(resolveSignatureWithScope({ ...map, default: EMPTY_SIGNATURE }, {}).scope, 'none');
  // Strict equality on objects demands the very same map, not an equal copy.
  assert.equal(pruneSignaturesMap(map, new Set(['work']), new Set([' ada@A.example'])), map);
});
