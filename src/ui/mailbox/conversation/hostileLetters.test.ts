// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { messageFirstLine } from '../../../data/render/quoteFold.ts';
import { MessageRenderer } from '../../../data/render/messageRenderer.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { markBackgroundImageElements } from '../../message/frameDocument.ts';
import { bindLinkStatusListeners } from './letter.ts';
import { createPreparation } from './preparedMessage.ts';

const renderer = new MessageRenderer(window);
const prepare = (bodyHtml: string) =>
  createPreparation(renderer).body({ references: ['<a@b>'], bodyHtml, bodyText: '' } as unknown as ReaderMessageVM, '');

const LENGTH = 300_000;
const many = (text: string) => text.repeat(LENGTH / text.length);

/** Each would take minutes if it were read anew from each of its places. */
const slow: [name: string, html: string][] = [
  ['an address that never ends', `<p style="background:url(${many(' ')}x(">Hi</p>`],
  ['a style sheet without a rule', `<style>${many('a')}</style>Hi`],
  ['backgrounds in one rule', `<style>p{${many('background:url(https://a.example/);')}}</style>Hi`],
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

test('of a letter that nobody can read the beginning is shown, written-in pictures whole', () => {
  const picture = `<img src="data:image/png;base64,${'A'.repeat(2_000_000)}">`;
  const [whole, cut] = [prepare(`${picture}<p>end</p>`), prepare(`<p>begin</p>${'x'.repeat(1_000_000)}<p>end</p>`)];
  assert.ok(whole.kind === 'html' && !whole.isCut && whole.html.endsWith('<p>end</p>'));
  assert.ok(cut.kind === 'html' && cut.isCut && cut.html.startsWith('<p>begin</p>') && !cut.html.includes('end'));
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
