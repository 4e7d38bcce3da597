/*
 * Feeds small pieces of marked markup to the remote image functions and compares the strings and
 * lists that come back. Most tests build their tags with one helper, and the first and the fourth
 * share one letter and its list of background addresses. No test changes what they share, so their
 * order does not matter. The last part is a table: each row becomes a test of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  applyRemoteResolutions,
  collectBlockedSrcs,
  collectRemoteRefs,
  countTrackerImages,
  renderBlockedImagePlaceholders,
  withoutTrackers,
  type BlockedImageState,
} from './remoteImages.ts';

const PICTURE = 'data:image/png;base64,AAAA';
/**
 * What goes into `more` stands before the real mark, so a look-alike in there is met first. The
 * source goes in as written, with `&amp;` still encoded.
 */
const blocked = (source: string, more = '') =>
  `<img src="data:image/gif;base64,R0" ${more} data-tavren-blocked-src="${source}">`;
/**
 * One picture twice, one tracker, one inline picture and three backgrounds. The numbers 0, 1 and 2
 * are positions in `URLS`.
 */
const BODY =
  blocked('//a.example/hero.png?u=1&amp;v=2', 'alt="a > b" width="600" height="300"') +
  blocked('//a.example/hero.png?u=1&amp;v=2') +
  blocked('https://a.example/pixel', 'data-tavren-tracker="1"') +
  '<img src="cid:x"><table data-tavren-blocked-bg="0"><tr><td style="background:url(tavren-blocked:1)">x</td></tr></table>' +
  '<p style="background:url(tavren-blocked:2)">y</p>';
const URLS = ['https://b.example/bg', 'https://c.example/cell', 'https://d.example/other'];

test('what may be loaded is listed once, without trackers', () => {
  // The first list keeps the source as written, because tags are matched by it. The second is for
  // asking: `&amp;` is decoded and `//` gets `https:`.
  assert.deepEqual(collectBlockedSrcs(BODY), ['//a.example/hero.png?u=1&amp;v=2']);
  assert.deepEqual(collectRemoteRefs(BODY, URLS), ['https://a.example/hero.png?u=1&v=2', ...URLS]);
  assert.equal(countTrackerImages(BODY), 1);
});

test('quoted mail takes no tracker along, but every picture', () => {
  // Two of these are one pixel wide and still stay, since neither `cid:` nor `data:` reaches a
  // remote host.
  const pictures =
    '<img src="https://a.example/hero.png" alt="1 > 0" width="600"><img src="cid:x" width="1"><img src="data:," width="1">';
  const trackers =
    '<img src="https://a.example/o.gif?u=9" width="1" height="1"><img src="//a.example/p" style="display:none">';
  assert.equal(withoutTrackers(`<p>${trackers}</p>${pictures}`), `<p></p>${pictures}`);
});

test('what a sender writes into an attribute is none of its own', () => {
  const posed = blocked('https://a.example/spy', `alt=" data-tavren-tracker=0 src=x " data-tavren-tracker="1"`);
  const named = blocked('https://a.example/b', `alt=" src=x data-tavren-blocked-src=https://c.example/ "`);
  // The whole tag becomes the value of a title, so it has to be read as text and left alone.
  const held = `<p title="${named.replaceAll('"', "'")}">x</p>`;
  assert.deepEqual(collectBlockedSrcs(posed + named + held), ['https://a.example/b']);
  const shown = applyRemoteResolutions(named + held, new Map([['https://a.example/b', PICTURE]]), []);
  assert.equal(shown, named.replace('data:image/gif;base64,R0', PICTURE) + held);
});

test('pictures come into their places, and nothing but pictures', () => {
  // The tracker has an answer here too, yet must not be shown. The last answer closes its `url(`
  // and names another address, so it has to end as `none`.
  const resolved = new Map([
    ['https://a.example/hero.png?u=1&v=2', PICTURE],
    ['https://a.example/pixel', PICTURE],
    [URLS[0]!, PICTURE],
    [URLS[1]!, PICTURE],
    [URLS[2]!, `${PICTURE}),url(https://e.example/x`],
  ]);
  const shown = applyRemoteResolutions(BODY, resolved, URLS);
  assert.equal(shown.match(/<img src="data:image\/png/g)?.length, 2);
  assert.match(shown, /background="data:image\/png;base64,AAAA"/);
  assert.match(shown, /background:url\(data:image\/png;base64,AAAA\)/);
  assert.match(shown, /<p style="background:none">/);
  assert.doesNotMatch(shown, /tavren-blocked:|e\.example/);
});

/**
 * Null in the last place means that the tag comes back unchanged.
 */
const boxes: [name: string, tag: string, state: BlockedImageState, box: RegExp | null][] = [
  [
    'its own words',
    blocked('x', 'alt="This  week’s deals"'),
    'blocked',
    /aria-label="Blocked image: This week’s deals" title="This week’s deals">/,
  ],
  [
    'what went wrong',
    blocked('x'),
    'failed',
    /data-tavren-ph="failed" role="img" aria-label="Image couldn’t load" title="Couldn’t load · Image"/,
  ],
  [
    'its place',
    blocked('x', 'style="width:600px;height:300px"'),
    'loading',
    /style="width:600px;aspect-ratio:600\/300"/,
  ],
  [
    'half its width at most',
    blocked('x', 'width=600'),
    'blocked',
    /style="width:600px;aspect-ratio:2\/1;max-height:200px"/,
  ],
  ['no words where they do not fit', blocked('x', 'width="40" height="40"'), 'blocked', /data-tavren-ph-compact="1"/],
  ['nothing when it is there', blocked('x'), 'resolved', null],
  ['nothing for a line', blocked('x', 'height="1"'), 'blocked', null],
  [
    'an inline picture that is on its way',
    '<img src="x" data-tavren-cid-ph="loading">',
    'blocked',
    /title="Loading · Inline image"/,
  ],
];
for (const [name, tag, state, box] of boxes) {
  test(`a missing picture shows ${name}`, () => {
    // The inline picture has its state in its own mark, so it shows "Loading" although this
    // function says "blocked".
    const drawn = renderBlockedImagePlaceholders(tag, { state: () => state });
    if (box) assert.match(drawn, box);
    else assert.equal(drawn, tag);
  });
}
