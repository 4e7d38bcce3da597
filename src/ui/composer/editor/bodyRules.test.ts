/*
 * Checks, without any editor, what may get into a letter: alignments, colours, pictures and links.
 * Each test runs a table of inputs through one of the pure rule functions and compares the
 * answers. Refusals are checked by their wording too, since that is what the user reads.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MAX_ATTACHMENT_B64_BYTES } from '../../../shared/compose/stagedFiles.ts';
import { canonicalTextAlign, canonicalTextColour, refuseInlineImage } from './bodyRules.ts';
import { readLinkValue } from './linkValue.ts';

test('only two alignments and the palette’s colours get into a letter', () => {
  assert.deepEqual(['left', 'justify', '', 'center', 'right'].map(canonicalTextAlign), [
    null,
    null,
    null,
    'center',
    'right',
  ]);
  // Colours are compared as hex: 220, 38, 38 becomes DC, 26, 26 and is found. 380 becomes 17C,
  // which makes seven digits, so nothing matches.
  const colours = ['#7c3aed', 'rgb(220, 38, 38)', 'rgb(220,38,380)', '#ff00ff', '', 'url(x)'];
  assert.deepEqual(colours.map(canonicalTextColour), ['#7C3AED', '#DC2626', null, null, null, null]);
});

test('pictures of the letter itself are taken, others refused with the reason', () => {
  const png = 'data:image/png;base64,';
  // Only what follows the "base64," prefix counts towards the size, so exactly the maximum passes
  // and one character more is refused.
  const cases: [src: string, refusal: RegExp | null][] = [
    [`${png}AAAA`, null],
    [png + 'A'.repeat(MAX_ATTACHMENT_B64_BYTES), null],
    [png + 'A'.repeat(MAX_ATTACHMENT_B64_BYTES + 1), /^“logo” .*too large/],
    ['https://a.example/pixel.gif', /PNG, JPEG/],
    ['data:image/svg+xml;base64,AAAA', /PNG, JPEG/],
    ['data:text/html;base64,AAAA', /PNG, JPEG/],
  ];
  for (const [src, refusal] of cases) {
    const answer = refuseInlineImage(src, 'logo');
    if (refusal) assert.match(answer ?? '', refusal);
    else assert.equal(answer, null);
  }
});

const ONLY = 'Only web (http:// or https://) and email (mailto:) links can be added.';
const UNKNOWN = `That doesn’t look like a web or email address. ${ONLY}`;
/**
 * A row with neither address nor refusal expects the answer "none", as for blank input.
 */
const LINKS: [typed: string, href: string | null, refusal?: string][] = [
  ['  ', null],
  ['HTTPS://a.example/x?y=1', 'HTTPS://a.example/x?y=1'],
  ['mailto:ada@a.example', 'mailto:ada@a.example'],
  [' ada@a.example ', 'mailto:ada@a.example'],
  ['a.example/x@y', 'https://a.example/x@y'],
  ['a.example/a b', null, 'A link can’t contain spaces.'],
  ['https://', null, ONLY],
  ['mailto:a@b@c.example', null, ONLY],
  ['javascript:alert(1)', null, ONLY],
  ['javascript:x@a.example', null, ONLY],
  ['file:///etc/passwd', null, ONLY],
  ['ada@host', null, UNKNOWN],
  ['word', null, UNKNOWN],
];

for (const [typed, href, message] of LINKS) {
  test(`a link typed as "${typed}"`, () => {
    const expected = message ? { kind: 'refused', message } : href ? { kind: 'link', href } : { kind: 'none' };
    assert.deepEqual(readLinkValue(typed), expected);
  });
}
