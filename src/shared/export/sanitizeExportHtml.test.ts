/*
 * Compares the sanitizer's output to the character, so the table fixes what must stay as much as
 * what must go. A second test parses cleaned markup with jsdom, since comparing strings can't show
 * where a real parser would see a tag begin.
 */
import assert from 'node:assert/strict';
import { JSDOM } from 'jsdom';
import { test } from 'vitest';
import { PLACEHOLDER_PIXEL } from '../../data/render/markup.ts';
import { pureSanitizeEmailHtml } from './sanitizeExportHtml.ts';

/**
 * Values are judged with their character references decoded, but harmless ones keep their
 * spelling. In the row with cid, the unquoted onerror value runs on to the closing bracket, so
 * width=5 is part of it and goes too.
 */
const cases: [given: string, safe: string][] = [
  ['<p>1 < 2 <script>x</script\n>ok', '<p>1 < 2 ok'],
  ['<scr<script>ipt>x</script>', '<scr<script>ipt>x'],
  ['<style>unending <b title=a>b', 'unending <b title=a>b'],
  [`<a HREF="java&#115;cript:x()" title='a>b'>`, `<a HREF="#" title='a&gt;b'>`],
  ['<a href=\tvbscript:x onclick=x() ping="//p">', '<a href="#">'],
  [`<img src='https://t/?1' srcset="x 2x" alt="">`, `<img src='${PLACEHOLDER_PIXEL}' alt="">`],
  ['<img src=//t/1 width=5>', `<img src="${PLACEHOLDER_PIXEL}" width=5>`],
  ['<img src="cid:a@b"onerror=x()width=5><br />', '<img src="cid:a@b"><br />'],
  ['<a href="https://example.com/?a=1&amp;b">', '<a href="https://example.com/?a=1&amp;b">'],
  ['<!-- <p title="--><b>', '<b>'],
  ['<a title="unending <img src=x onerror=x()>', '&lt;a title="unending &lt;img src=x onerror=x()>'],
  ['<svg/onload=x()>', '<svg>'],
  ['<td background="https://t/1" title="https://t">', '<td title="https://t">'],
  ['<p style="color:red;background:url(http://t/1)">', '<p style="color:red">'],
  [`<p style='a:"/*";b:u&#114;l&lpar;//t);c:"*/"'>`, '<p style="a:&quot;/*&quot;;c:&quot;*/&quot;">'],
  ['<p style="b:u\\72l(//t)">', '<p>'],
  ['<input type=image\nsrc=ht&Tab;tps://t/1>', '<input type=image>'],
  ['<video poster=//t/1><source src=http&colon;//t/2 srcset=//t/3>', '<video><source>'],
  ['<frameset><frame src=https://t/1>', '<frameset>'],
  [
    '<svg><image href="https://t/1"><set attributeName=href to=//t/2 /><rect fill="url(//t/3#a)">',
    '<svg><image><rect>',
  ],
  ['<form action=https://t/1><button formaction="\\\\t\\1">', '<form><button>'],
  ['<meta http-equiv=refresh content="0;url=//t"><area href=//t/1>', '<area href=//t/1>'],
  [' ', ''],
];
for (const [given, safe] of cases) {
  test(`an exported file has no guard of its own: ${given}`, () => assert.equal(pureSanitizeEmailHtml(given), safe));
}

test('a browser that reads the markup in another way finds nothing alive in it', () => {
  // Parsers read the content of many of these by rules of their own, as plain text in a textarea.
  // Where an entry opens two elements, the part after its last bracket names the inner one, here
  // style or mtext.
  const traps = ['textarea', 'title', 'xmp', 'noscript', 'svg><style', 'math><mtext', 'template', 'select', 'noembed'];
  const evil = '<img src=x onerror=x()><iframe src=x>';
  for (const trap of traps) {
    const name = trap.split('<').at(-1)!;
    // The closing tag hides in a quoted value, an unquoted one and a comment. A parser that is
    // still inside the trap may end the element there and take what follows for live markup.
    for (const hidden of [`<a title="</${name}>${evil}">`, `<a b=</${name}/x="${evil}">`, `<!--</${name}>${evil}-->`]) {
      const { document } = new JSDOM(pureSanitizeEmailHtml(`<${trap}>${hidden}`)).window;
      assert.equal(document.querySelector('[onerror], iframe'), null, trap);
    }
  }
});
