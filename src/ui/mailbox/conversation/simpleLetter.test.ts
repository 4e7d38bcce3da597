/*
 * Compares the verdicts of `isSimpleLetter` with the table itself, so that a failure shows each
 * letter that was judged differently.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { isSimpleLetter } from './simpleLetter.ts';

/**
 * Words in the text, as in the first letter, must not count as style. The escaped `dis\70lay`
 * spells a property that a plain search for names would miss, so a backslash alone is enough to
 * refuse.
 */
const letters: [html: string, isSimple: boolean][] = [
  ['<p>Note: the grid; flex it.</p>', true],
  [
    '<table style="width: 600px; font-family: &quot;Helvetica Neue&quot;, Arial"><tr><td style="border-top:1px">x</td></tr></table>',
    true,
  ],
  ['<style>@media (max-width:600px){a:hover{color:red;display:block !important}}</style><p>x</p>', true],
  ['<p style="display:grid">x</p>', false],
  ['<style>p{color:red}.a{display: inline-flex}</style>', false],
  ['<p style="color:red;text-wrap:balance">x</p>', false],
  ['<p style="position:absolute;position-try-fallbacks:flip-block">x</p>', false],
  ['<p style="position:absolute;position-area:top">x</p>', false],
  ['<p style="dis\\70lay:grid">x</p>', false],
  ['<p style="--a:grid;display:var(--a)">x</p>', false],
  ['<math><mi>x</mi></math>', false],
];

test('only letters of known forms count as simple', () => {
  assert.deepEqual(
    letters.map(([html]) => [html, isSimpleLetter(html)]),
    letters,
  );
});
