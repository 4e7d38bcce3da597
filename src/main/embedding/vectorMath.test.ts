/*
 * Checks how vectors are compared, normalized and stored, on inputs small enough to work out by
 * hand. The ranking tests look at order and omission together, because both ranking functions drop
 * a score that is not above zero. The byte tests fix the stored form at four bytes per value,
 * least significant first.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  cosineDense,
  float32ToLeBytes,
  l2NormalizeInPlace,
  leBytesToFloat32,
  rankByDenseCosine,
  rankSums,
} from './vectorMath.ts';

const vector = (...values: number[]) => Float32Array.from(values);

test('what points the same way ranks first, equals by their id, and what has nothing in common not at all', () => {
  const docs = [
    { id: 'across', vector: vector(0, 1) },
    { id: 'b', vector: vector(1, 1) },
    { id: 'near', vector: vector(0.9, 0.1) },
    { id: 'a', vector: vector(1, 1) },
    { id: 'opposite', vector: vector(-1, 0) },
    { id: 'longer', vector: vector(1, 0, 0) },
    { id: 'nowhere', vector: vector(0, 0) },
  ];
  // 'near' scores 0.9 / √0.82, about 0.99, while 'a' and 'b' tie at 1 / √2, about 0.71, so the id
  // decides. 'longer' scores 0 because its length differs from the query's.
  const ranked = rankByDenseCosine(vector(1, 0), docs);
  assert.deepEqual(
    ranked.map(({ id }) => id),
    ['near', 'a', 'b'],
  );
  assert.deepEqual(rankByDenseCosine(vector(), docs), []);
  assert.equal(cosineDense(vector(), vector()), 0);
  assert.ok(Math.abs(cosineDense(vector(3, 4), vector(4, 3)) - 24 / 25) < 1e-9);
});

test('a conversation lies where its messages do, all together', () => {
  const rows = (
    [
      ['both', 1, 0],
      ['both', 0, 1],
      ['away', -1, 0],
      ['one', 1, 0],
    ] as const
  ).map(([id, ...values]) => [id, float32ToLeBytes(vector(...values))] as const);
  // The last row has 12 bytes where the query needs 8, so it adds nothing and 'one' keeps the sum
  // (1, 0). The result follows the rows, not the scores: 71 comes before 100.
  const ranked = rankSums(vector(1, 0), [...rows, ['one', float32ToLeBytes(vector(9, 9, 9))]]);
  assert.deepEqual(
    ranked.map(({ id, score }) => [id, Math.round(score * 100)]),
    [
      ['both', 71],
      ['one', 100],
    ],
  );
});

test('a vector gets length 1, and one without a direction stays as it is', () => {
  const [long, none] = [vector(3, 4), vector(0, 0)];
  l2NormalizeInPlace(long);
  l2NormalizeInPlace(none);
  assert.deepEqual([...long, ...none], [Math.fround(0.6), Math.fround(0.8), 0, 0]);
});

test('stored bytes are the same on every machine, may begin anywhere, and stay with whoever read them', () => {
  assert.deepEqual([...float32ToLeBytes(vector(1, -2))], [0, 0, 0x80, 0x3f, 0, 0, 0, 0xc0]);
  // The leading 9 puts the vector at offset 1, where a Float32Array view could not begin.
  const shared = Uint8Array.from([9, ...float32ToLeBytes(vector(1.5, -0.25))]);
  const read = leBytesToFloat32(shared.subarray(1));
  shared.fill(0);
  assert.deepEqual(read, vector(1.5, -0.25));
  assert.throws(() => leBytesToFloat32(new Uint8Array(7)), /7 bytes/);
});
