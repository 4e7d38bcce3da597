/*
 * Checks the two rankers on small inputs: fusion by exact ids and scores, word ranking by the
 * order of ids it gives for four short texts. Expected scores are written as the formula's
 * fractions and compared without tolerance.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { reciprocalRankFusion } from './reciprocalRankFusion.ts';
import { buildTfIdfVectors, rankByTfIdfCosine } from './tfIdf.ts';

/**
 * Each place adds 1 / (60 + place). "shared" is second in one list and first in the other, so 1/62
 * + 1/61 puts it above "onlyA" with 1/61 alone.
 */
const fusions: [name: string, lists: string[][], fused: [id: string, score: number][]][] = [
  [
    'one ranking keeps its order',
    [['b', 'a'], []],
    [
      ['b', 1 / 61],
      ['a', 1 / 62],
    ],
  ],
  [
    'what two rankings hold comes first',
    [
      ['onlyA', 'shared', 'tailA'],
      ['shared', 'onlyB'],
    ],
    [
      ['shared', 1 / 62 + 1 / 61],
      ['onlyA', 1 / 61],
      ['onlyB', 1 / 62],
      ['tailA', 1 / 63],
    ],
  ],
  [
    'equal scores stand in the order of their ids',
    [['b'], ['a']],
    [
      ['a', 1 / 61],
      ['b', 1 / 61],
    ],
  ],
  [
    'an id that a ranking holds twice counts once',
    [['a', 'a', 'b']],
    [
      ['a', 1 / 61],
      ['b', 1 / 62],
    ],
  ],
];

for (const [name, lists, fused] of fusions) {
  test(name, () => {
    const ranked = reciprocalRankFusion(lists).map(({ id, score }) => [id, score]);
    assert.deepEqual(ranked, fused);
  });
}

const LETTERS = {
  news: 'Weekly newsletter',
  late: 'Invoice 7 is OVERDUE: payment due',
  receipt: 'invoice receipt',
  tokyo: '東京の会議について',
};
const docs = Object.entries(LETTERS).map(([id, text]) => ({ id, text }));

/**
 * An empty string expects no hits at all, not hits with a score of zero.
 */
const queries: [query: string, ids: string][] = [
  ['newsletter weekly', 'news'],
  ['overdue Invoice payment', 'late receipt'],
  ['invoice, invoice: unknown', 'receipt late'],
  ['会議 東京', 'tokyo'],
  ['lunch', ''],
  ['?!', ''],
];

for (const [query, ids] of queries) {
  test(`"${query}" ranks "${ids}"`, () => {
    const ranked = rankByTfIdfCosine(query, docs).map(({ id }) => id);
    assert.equal(ranked.join(' '), ids);
  });
}

test('a word counts the more, the fewer texts have it', () => {
  // The first three texts leave out the Japanese one. "newsletter" is in one of three, giving
  // ln(4/2) + 1, and "invoice" in two, giving ln(4/3) + 1.
  const { idf } = buildTfIdfVectors(docs.slice(0, 3));
  assert.equal(idf.get('newsletter'), Math.log(2) + 1);
  assert.equal(idf.get('invoice'), Math.log(4 / 3) + 1);
  assert.deepEqual(rankByTfIdfCosine('x', []), []);
});
