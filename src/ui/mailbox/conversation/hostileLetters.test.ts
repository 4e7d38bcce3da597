// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import { messageFirstLine } from '../../../data/render/quoteFold.ts';
import { MessageRenderer } from '../../../data/render/messageRenderer.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { markBackgroundImageElements } from '../../message/frameDocument.ts';
import { bindLinkStatusListeners } from './letter.ts';
import { partsOf } from './longText.ts';
import { createPreparation } from './preparedMessage.ts';
import { createSurvivedLetters } from './survivedLetters.ts';

const renderer = new MessageRenderer(window);
const prepare = (bodyHtml: string, times?: number) => {
  const message = { references: ['<a@b>'], bodyHtml, bodyText: '' } as unknown as ReaderMessageVM;
  return createPreparation(renderer).body(message, '', times);
};

const LENGTH = 300_000;
const many = (text: string) => text.repeat(LENGTH / text.length);

/** Each would take minutes if it were read anew from each of its places. */
const slow: [name: string, html: string][] = [
  ['an address that never ends', `<p style="background:url(${many(' ')}x(">Hi</p>`],
  ['a style sheet without a rule', `<style>${many('a')}</style>Hi`],
  ['backgrounds in one rule', `<style>p{${many('background:url(https://a.example/);')}}</style>Hi`],
  ['styles that never begin', `Hi${many('<style ')}`],
  ['backgrounds without a colour', `<p style="${many('background :')}">Hi</p>`],
  ['blank lines', `Hi --${many('\n')}Sent:`],
  ['short signatures', `Hi${many('<i class="gmail_signature">x</i>')}`],
  ['a size without an end', `<img src="https://a.example/" style="width:a${many(' ')}b">Hi`],
];
for (const [name, html] of slow) {
  test(`${name}: the letter is read once`, () => {
    const body = prepare(html);
    assert.ok(body.kind === 'html' && body.html.includes('Hi'));
    const styles = Array.from(body.html.matchAll(/<style>([^]*?)<\/style>/g), ([, textContent]) => ({ textContent }));
    markBackgroundImageElements({ querySelectorAll: () => styles } as unknown as HTMLElement);
  });
}
test('tags that never end: the summary is read once', () => {
  for (const tag of ['<style ', '<head>', '<p ']) messageFirstLine({ bodyText: null, bodyHtml: many(tag) });
});

test('of a letter that nobody can read the beginning is shown, written-in pictures whole, and more on demand', () => {
  const picture = `<img src="data:image/png;base64,${'A'.repeat(2_000_000)}">`;
  const long = `<p>begin</p>${'x'.repeat(1_000_000)}<p>end</p>`;
  const [whole, cut] = [prepare(`${picture}<p>end</p>`), prepare(long)];
  assert.ok(whole.kind === 'html' && !whole.isCut && whole.html.endsWith('<p>end</p>'));
  assert.ok(cut.kind === 'html' && cut.isCut && cut.html.startsWith('<p>begin</p>') && !cut.html.includes('end'));
  const asked = prepare(long, 2);
  assert.ok(asked.kind === 'html' && !asked.isCut && asked.html.endsWith('<p>end</p>'));
});

test('an endless paragraph is drawn in blocks, with every character', () => {
  const clean = (html: string) => renderer.render(html, { allowStyleBlocks: true }).html;
  const endless: [name: string, html: string, options?: { isTouched: false }][] = [
    ['one word', `<p>${'a\u05d0'.repeat(50_000)}</p>`],
    ['no markup', '\u{1f600}'.repeat(50_000)],
    ['many elements', `<p>begin <i>${'\u6f22\u5b57<b>\u304b\u306a</b>'.repeat(6000)}</i></p>`],
    ['lines', `<div>${`${'a '.repeat(40)}<br>`.repeat(1000)}</div>`],
    ['paragraphs', `<font>${`<p>${'a '.repeat(5000)}</p>`.repeat(10)}</font>`, { isTouched: false }],
    [
      'no paragraph',
      `<style>${'p{top:0}'.repeat(5000)}</style><textarea>${'a '.repeat(20_000)}</textarea>`,
      { isTouched: false },
    ],
    [
      'blanks in a table',
      `<table><tbody>${' '.repeat(30_000)}<tr><td>a</td></tr></tbody></table>`,
      { isTouched: false },
    ],
  ];
  for (const [name, html, { isTouched } = { isTouched: true }] of endless) {
    const drawn = clean(html);
    const [place, whole] = [document.createElement('div'), document.createElement('div')];
    [place.innerHTML, whole.innerHTML] = [drawn, html];
    assert.ok(place.textContent === whole.textContent, name);
    assert.equal(drawn !== html, isTouched, name);
    // What was sent and comes back as a draft is broken up already.
    assert.ok(clean(drawn) === drawn, name);
    for (const block of place.querySelectorAll('span')) {
      if (block.querySelector('span')) continue;
      assert.ok(block.textContent.length <= 10_000 && block.textContent.isWellFormed(), name);
    }
  }
});

test('an endless line is drawn in parts, each with its links whole', () => {
  const line = `${'a '.repeat(30_000)}<a title="b c">d</a> `.repeat(3);
  const parts = partsOf(line);
  assert.ok(parts.length > 3 && parts.every((part) => part.length < 70_000 && !/<[^>]*$/.test(part)));
  assert.equal(parts.join(' '), line);

  for (const word of ['<a title="b c">d</a>(', 'a\u05d0', '&amp;', '\u{1f600}']) {
    const endless = word.repeat(200_000 / word.length);
    const ofWord = partsOf(endless);
    assert.ok(ofWord.every((part) => part.length < 70_000 && !/<[^>]*$|&\w*$/.test(part) && part.isWellFormed()));
    assert.equal(ofWord.join(''), endless);
  }
});

test('a letter that stopped the window is remembered by the next page, until somebody wants it whole', () => {
  const page = createSurvivedLetters();
  page.draw('painted')();
  const end = page.draw('heavy');
  for (let start = 0; start < 2; start++) assert.ok(createSurvivedLetters().hasStopped('heavy'));
  assert.ok(!createSurvivedLetters().hasStopped('painted'));
  vi.useFakeTimers();
  createSurvivedLetters().allow('heavy');
  assert.ok(createSurvivedLetters().hasStopped('heavy'), 'the page may stop once more');
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  assert.ok(!createSurvivedLetters().hasStopped('heavy'));
  end();
  page.draw('left by a quit');
  window.dispatchEvent(new Event('pagehide'));
  page.draw('drawn while the program ends');
  const next = createSurvivedLetters();
  for (const name of ['left by a quit', 'drawn while the program ends']) assert.ok(!next.hasStopped(name));
});

test('every kind of link says where it leads', () => {
  const place = document.createElement('div');
  place.innerHTML =
    '<a href="https://a.example/">x</a><map><area href="https://b.example/"></map><svg><a xlink:href="https://c.example/"><text>d.example</text></a></svg><a>none</a>';
  const told: (string | null)[] = [];
  const end = bindLinkStatusListeners(place, (line) => told.push(line));
  for (const target of place.querySelectorAll('a, area, text')) {
    target.dispatchEvent(new MouseEvent('mouseover', { bubbles: true }));
  }
  end();
  const drawn = 'https://c.example/ ⚠ link text does not match destination';
  assert.deepEqual(told, ['https://a.example/', 'https://b.example/', drawn, drawn]);
});
