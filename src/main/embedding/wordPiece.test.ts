/*
 * Checks the tokenizer against reference texts with known numbers, then against unusual input, and
 * last against a tiny vocabulary written out in the test. The first two parts use the bundled
 * vocabulary, so the constants below hold for that file alone.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { resolveBundledMiniLmModelDir } from './modelFiles.ts';
import { createMiniLmTokenizerFromVocab } from './wordPiece.ts';

const resources = join(import.meta.dirname, '..', '..', '..', 'resources');
const vocabulary = readFileSync(join(resolveBundledMiniLmModelDir(resources), 'vocab.txt'), 'utf8');
const config = { doLowerCase: true, tokenizeChineseChars: true };
const idsOf = (text: string) => createMiniLmTokenizerFromVocab(vocabulary, config).encode(text).inputIds;
const UNKNOWN = 100;
const BEGIN = 101;
const END = 102;
const THE = 1996;

test('each text becomes the numbers that the model was trained with', () => {
  const references = JSON.parse(readFileSync(join(import.meta.dirname, 'referenceTexts.json'), 'utf8')) as {
    text: string;
    ids: number[];
  }[];
  for (const { text, ids } of references) assert.deepEqual(idsOf(text), ids, text);
});

/**
 * The ids leave out the marks at both ends, which the loop below adds. That is why 300 words give
 * 254 numbers: 256 less the two marks. Length is counted in characters, so 101 characters of two
 * units each are too many because of the 101, not the 202.
 */
const odd: [what: string, text: string, ids: number[]][] = [
  ['nothing', ' \n ', []],
  ['more words than the model takes', 'the '.repeat(300), Array<number>(254).fill(THE)],
  ['a word that is just short enough', `the ${'1'.repeat(100)}`, [THE, ...idsOf('1'.repeat(100)).slice(1, -1)]],
  ['a word that is too long, in characters of two units each', `the ${'𐍈'.repeat(101)} the`, [THE, UNKNOWN, THE]],
  ['10 MB of one word', 'a'.repeat(1e7), [UNKNOWN]],
  ['accents that need more room than letters', `t${'\u0301'.repeat(500)}he`, [THE]],
  ['a word with a part that nobody knows', 'the☃the', [UNKNOWN]],
  ['half a character', 'the \ud83d the', [THE, THE]],
  ['the mark that ends a text', 'the [SEP] the', idsOf('the [ sep ] the').slice(1, -1)],
];

for (const [what, text, ids] of odd) {
  test(`reads ${what}`, () => assert.deepEqual(idsOf(text), [BEGIN, ...ids, END]));
}

test('a vocabulary counts every line, and the first of two that are alike', () => {
  // Counted from zero, the empty line is 3, the first 'The' 4 and '學生' 7. Case is kept here, so
  // 'the' is not found and becomes 0.
  const { encode } = createMiniLmTokenizerFromVocab('[UNK]\r\n[CLS]\n[SEP]\n\nThe\nThe\n學\n學生\n', {
    doLowerCase: false,
    tokenizeChineseChars: false,
  });
  const mask = { tokenTypeIds: [0, 0, 0, 0, 0], attentionMask: [1, 1, 1, 1, 1] };
  assert.deepEqual(encode('The 學生 the'), { inputIds: [1, 4, 7, 0, 2], ...mask });
  // [CLS] is missing here, and one missing mark is enough to be refused.
  assert.throws(() => createMiniLmTokenizerFromVocab('[UNK]\n[SEP]\nthe', config), /missing \[UNK\]\/\[CLS\]\/\[SEP\]/);
});
