/*
 * Feeds hostile mail bodies and plain texts to one shared renderer on a jsdom window and compares
 * the markup, and often the counts, with what is expected. Most HTML bodies are rows of a table
 * that a loop turns into tests: fragments that must be in the result, fragments that must not, and
 * optionally counts and stored addresses. The tests after the loop cover exact output, plain text
 * with its history, and the two address checks that need no renderer. One test patches a prototype
 * of the shared window and has to undo that at its end.
 */
import assert from 'node:assert/strict';
import { JSDOM } from 'jsdom';
import { test } from 'vitest';
import { isAllowedMailHref, isSafeCidDataUri, MessageRenderer, safeCidDataUri } from './messageRenderer.ts';
import type { RenderOptions } from './renderedMessage.ts';

const { window } = new JSDOM('');
/**
 * One instance serves all the tests, because each call starts a new pass and so its counts and
 * stored addresses begin at zero.
 */
const renderer = new MessageRenderer(window);

const PIXEL = 'data:image/png;base64,AAAA';
/**
 * The ampersand matters: in a serialised attribute it becomes "&amp;", so the expected value has
 * to be escaped too.
 */
const HERO = 'https://pictures.example/hero.png?a=1&b=2';
/**
 * Without this flag "style" is a forbidden tag and the block goes with its content, so cases about
 * style sheets have to pass it.
 */
const STYLED: RenderOptions = { allowStyleBlocks: true };

/**
 * Lists left out count as empty, but counts or addresses left out are not compared at all.
 */
interface Case {
  name: string;
  html: string;
  options?: RenderOptions;
  holds?: (string | RegExp)[];
  lacks?: (string | RegExp)[];
  /** Blocked, the part of it that stays blocked, trackers. */
  counts?: [blocked: number, other: number, trackers: number];
  /**
   * In the order they were stored, as the index is the number in "tavren-blocked:0". A blocked
   * picture carries its address in its own attribute instead, so four blocked references can leave
   * only three entries here.
   */
  urls?: string[];
}

/**
 * In the counts, the second number takes in what is neither a tracker nor loadable later. Two
 * imports, an input background and a font make 4, and the paragraph background, which is stored,
 * brings the blocked ones to 5. Four trackers give 4, 0, 4.
 */
const cases: Case[] = [
  {
    name: 'nothing runs',
    html: '<p onclick=x()>Hi</p><img src=x onerror=alert(1)><script>steal()</script><svg><a xlink:href="javascript:x()"><text>a</text></a></svg>',
    holds: ['<p>Hi</p>'],
    lacks: [/on\w+=/, 'script', 'alert(', 'steal'],
    counts: [1, 1, 0],
  },
  {
    name: 'inline pictures stay, also as backgrounds',
    html: `<img src="cid:a@b"><img src="${PIXEL}"><table background="${PIXEL}"><tr><td style="background:url(${PIXEL})">x</td></tr></table>`,
    holds: ['cid:a@b', `<img src="${PIXEL}">`, `background="${PIXEL}"`, `url(${PIXEL})`],
    counts: [0, 0, 0],
  },
  {
    name: 'references to this computer go without a trace',
    html: '<img src="/local.gif"><img src="../x/y.png"><img src="file:///etc/passwd">',
    lacks: ['local.gif', 'y.png', 'passwd', 'data-tavren-blocked-src'],
    counts: [2, 2, 0],
  },
  {
    name: 'remote pictures and backgrounds can be loaded later',
    html: `<style>.hero{background:url("https://a.example/a.png") no-repeat}</style><img src="${HERO}" width="600" alt="Hero">
      <table background="//b.example/b.png"><tr><td style="background-image:url('https://c.example/c.png')">x</td></tr></table>`,
    options: STYLED,
    holds: [
      '.hero{background:url(tavren-blocked:0) no-repeat}',
      `data-tavren-blocked-src="${HERO.replace('&', '&amp;')}"`,
      'data-tavren-blocked-bg="1"',
      'url(tavren-blocked:2)',
      'alt="Hero"',
    ],
    lacks: ['a.example', 'b.example', 'c.example', / background=/, / src="https/],
    counts: [4, 0, 0],
    urls: ['https://a.example/a.png', '//b.example/b.png', 'https://c.example/c.png'],
  },
  {
    name: 'trackers are marked and never offered',
    html: `<img src="https://x.example/1.png" width="1" height="1"><div style="display:none"><p><img src="https://x.example/2.png"></p></div>
      <img src="https://x.example/a/pixel.gif"><p style="background:url(https://e.mltrk.io/x)">`,
    lacks: ['mltrk'],
    counts: [4, 0, 4],
    urls: [],
  },
  {
    name: 'styles that fetch something else lose just that',
    html: `<style>@import url(https://a.example/a.css);@import 'https://a.example/b.css';
      input[value^="a"]{background:url(https://a.example/v)} @font-face{src:url(https://a.example/f)}
      .ok{background:url(${PIXEL});width:90%\\9}</style>
      <p style='a:"/*";background:url(https://a.example/q);b:"*/"'>x</p>`,
    options: STYLED,
    holds: [`.ok{background:url(${PIXEL});width:90%\\9}`],
    lacks: ['@import', 'a.example'],
    counts: [5, 4, 0],
  },
  {
    name: 'a fetch behind an escape takes its styles along',
    html: '<style>@\\69mport "https://a.example/a.css"; .a{color:red}</style><p style="background:\\75 rl(https://a.example/b)">x</p>',
    options: STYLED,
    holds: ['<p>x</p>'],
    lacks: ['color:red', 'a.example'],
    counts: [2, 2, 0],
  },
  {
    name: 'styles in an old comment and the look of the page are kept',
    html: `<html dir="RTL"><head><style><!-- .a{color:red} --></style></head><body bgcolor="#000000" text=white background="https://a.example/bg.png"><p>x</p></body></html>`,
    options: STYLED,
    holds: ['.a{color:red}', 'direction:RTL;background-color:#000000;color:white', 'url(tavren-blocked:0)'],
    counts: [1, 0, 0],
    urls: ['https://a.example/bg.png'],
  },
  {
    name: 'no style block without a frame of its own',
    html: '<style>body{display:none}</style><p>x</p>',
    holds: ['<p>x</p>'],
    lacks: ['style'],
  },
  {
    name: 'a sender cannot pose as the reader',
    html: `<img src="${PIXEL}" data-tavren-blocked-src="https://a.example/a" class="tavren-img-ph mine"><p title="url(tavren-blocked:0)">url(tavren&#45;blocked:1)</p>`,
    holds: ['class="mine"', 'url(0)', 'url(1)'],
    lacks: ['tavren-', 'a.example'],
    counts: [0, 0, 0],
  },
  {
    name: 'links say where they lead and open elsewhere',
    html: `<a href="https://a.example/#section" target="_self" rel="opener" title="Your bank">a</a><a target=pixel>b</a>
      <a href="#frag" target="_blank">c</a><a href="javascript:x()">d</a><map><area href="//b.example" target=_top></map>`,
    holds: [
      '<a href="https://a.example/#section" rel="noopener noreferrer" title="https://a.example/#section" target="_blank">a</a>',
      '<a target="_blank" rel="noopener noreferrer">b</a>',
      '<a href="#frag" title="#frag">c</a>',
      '>d</a>',
    ],
    lacks: ['_self', '_top', 'Your bank', 'javascript'],
  },
  {
    name: 'what would hold up a browser for minutes is left out, the rest of its look stays',
    html: `<div style="color:red;column-count:9"><p style="filter:blur(9px);box-shadow:0 0 1px red">x</p></div><b style="text-wrap:balance">w</b>
      <form style="columns:9"><input name="style"></form><p style="text-shadow:${'0 0 9px red,'.repeat(9)}0 0 9px red">y</p>
      <svg><defs><pattern id="a"><path fill="url(#a)"></path></pattern></defs><path stroke-dasharray="0.01"></path></svg><marquee>z</marquee>e${'\u{301}'.repeat(99)}
      <table><tr><td colspan="2">a</td>${'<td colspan="1000" rowspan="65534">b</td>'.repeat(2)}</tr></table>`,
    holds: ['color: red', 'box-shadow', 'x</p>', 'y</p>', 'z', `e${'\u{301}'.repeat(30)}\n`, 'colspan="2"'],
    lacks: ['column', 'dasharray', 'balance', 'blur', 'text-shadow', 'pattern', 'marquee', 'rowspan'],
  },
  {
    name: 'styles that lie in each other so deeply that a browser dies are left out',
    html: `<style>${'a{(}/*}*/"}"'.repeat(60)}</style><style>${'.b{color:rgb(1,2,3)}'.repeat(200)}</style><p style="width:${'calc('.repeat(200)}">x</p>`,
    options: STYLED,
    holds: ['.b{color', 'x</p>'],
    lacks: ['a{(', 'calc'],
  },
  {
    name: "the user's own mail keeps its pictures",
    html: '<table background="https://a.example/a"><tr><td style="background:url(https://a.example/b)"><img src="https://a.example/c"></td></tr></table>',
    options: { allowRemoteImages: true },
    holds: ['background="https://a.example/a"', 'url(https://a.example/b)', 'src="https://a.example/c"'],
    counts: [0, 0, 0],
  },
];

for (const { name, html, options, holds = [], lacks = [], counts, urls } of cases) {
  test(name, () => {
    const rendered = renderer.render(html, options);
    // A string is looked for literally. The patterns carry no "g" flag, so testing one leaves no
    // position behind for the next test.
    const has = (wanted: string | RegExp) =>
      typeof wanted === 'string' ? rendered.html.includes(wanted) : wanted.test(rendered.html);
    // Both lists are compared at once, so a failure names every fragment that is missing or left
    // over, with the whole markup as its message.
    assert.deepEqual(
      { missing: holds.filter((one) => !has(one)), left: lacks.filter(has) },
      { missing: [], left: [] },
      rendered.html,
    );
    if (counts) {
      assert.deepEqual([rendered.blockedRemoteCount, rendered.blockedOtherRemoteCount, rendered.trackerCount], counts);
    }
    // An empty list is truthy, so a case with no addresses to offer is checked as well.
    if (urls) assert.deepEqual(rendered.remoteRefUrls, urls);
  });
}

// The body itself has depth 1, so 199 of the 300 divs fit within the limit of 200. Deeper links
// and paragraphs are unwrapped to their words. The picture and the script are exempt from
// unwrapping, so that the sanitiser still strips the one and removes the other whole instead of
// leaving its code as text.
test('of what nests too deeply the clean content stays', () => {
  const deep = '<img src=x onerror=a()><a href="javascript:b()" onclick=c()>x</a><script>d()</script><p>y</p>';
  const { html } = renderer.render(`${'<div>'.repeat(300)}${deep}${'</div>'.repeat(300)}<p>z</p>`);
  assert.equal(html, `${'<div>'.repeat(199)}<img>xy${'</div>'.repeat(199)}<p>z</p>`);
});

test('a form that answers with its fields instead of its own name is taken out', () => {
  // So does a browser.
  Object.defineProperty(window.HTMLFormElement.prototype, 'nodeName', {
    configurable: true,
    // The getter hides the one inherited from Node, and a form without such a field still answers
    // "FORM".
    get(this: Element) {
      return this.querySelector('[name=nodeName]') ?? 'FORM';
    },
  });
  // As a string the field reads "[object …", which exempts the form from flattening and leaves it
  // to the sanitiser. The report then falls back to "form", because the name is no string.
  const { html, removed } = renderer.render('<form><input name="nodeName"></form><p>Hi</p>');
  assert.deepEqual([html, removed], ['<p>Hi</p>', ['element: form']]);
  // Deleting it uncovers the inherited getter again.
  Reflect.deleteProperty(window.HTMLFormElement.prototype, 'nodeName');
});

test('a plain text becomes links and words, its history apart', () => {
  const { fresh, quoted, hasQuote } = renderer.renderText(
    'See https://a.example/x?utm_source=y&b=1, in < 24h. <script>steal()</script>\n\nOn Friday Ada wrote:\n> old\n> > older',
  );
  assert.equal(hasQuote, true);
  // The link keeps the whole query while its words are shortened, the comma stays outside, and the
  // script is shown as escaped words, not removed.
  assert.match(
    fresh,
    /<a href="https:\/\/a\.example\/x\?utm_source=y&amp;b=1" [^>]*target="_blank"[^>]*>https:\/\/a\.example\/x…<\/a>, in &lt; 24h\. &lt;script&gt;/,
  );
  // The marks go at every depth, since the history opens with a line ending in "wrote:" and each
  // line after it is marked.
  assert.match(quoted, /^On Friday Ada wrote:\nold\nolder$/);
});

test('in a plain text ">" stays, except before the lines of a history that says whose they are', () => {
  // "Yes." carries no mark, so this is no pure history, and the marks are needed to tell question
  // from answer.
  const answers = 'On Friday Ada wrote:\n> Does it fit?\nYes.\n> > And the bolts?\n> 5 mm: reject';
  const shown = answers.replaceAll('>', '&gt;');
  assert.equal(renderer.renderPlainPart(answers).markup, shown);
  assert.equal(renderer.renderPlainHistory(answers).markup, shown);
  // Without a line that names the writer, even a text with a mark on its only line keeps it.
  assert.equal(renderer.renderPlainHistory('> 5 mm: reject').markup, '&gt; 5 mm: reject');
});

test('only plain pictures become inline data', () => {
  // The type is normalised to "image/jpeg". Data must be base64 with at least one character, so a
  // quote or nothing at all gives null.
  assert.deepEqual(
    [
      ['image/jpg', 'abcd'],
      ['image/svg+xml', 'abcd'],
      ['image/png" onload="x', 'abcd'],
      ['image/png', 'a"b'],
      ['image/png', ''],
    ].map(([mime, data]) => safeCidDataUri(mime!, data!)),
    ['data:image/jpeg;base64,abcd', null, null, null, null],
  );
  // A drawn picture passes only when percent-encoded; a raw "<" is refused.
  assert.deepEqual(
    [
      'data:image/png;base64,AAAA',
      'data:image/svg+xml;utf8,%3Csvg%3E',
      'data:image/svg+xml;utf8,<svg>',
      'javascript:x',
    ].map(isSafeCidDataUri),
    [true, true, false, false],
  );
  // An address without a scheme has no base to resolve against and fails to parse, whereas one
  // starting with "//" is read as https. Spaces are trimmed first, and parsing lowers the case of
  // the scheme.
  assert.deepEqual(
    ['#', ' //a.example ', 'MAILTO:a@b.example', '/abs', '?q', 'data:text/html,x', 'vbscript:x', ''].map(
      isAllowedMailHref,
    ),
    [true, true, true, false, false, false, false, false],
  );
});
