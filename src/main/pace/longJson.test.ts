/*
 * Joins the streamed pieces and checks that they parse to what JSON.stringify gives, undefined
 * fields dropped.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { jsonInPieces } from './longJson.ts';

test('the pieces mean what the record holds, wherever they end', async () => {
  // 360,000 UTF-16 units; the x in `shifted` moves each surrogate pair by one, so a cut at a fixed
  // length lands differently.
  const long = '"\\\n😀é'.repeat(60_000);
  for (const record of [
    {},
    { none: undefined },
    { a: null, none: undefined, long, shifted: `x${long}`, b: [{ c: 1 }] },
  ]) {
    const pieces: string[] = [];
    for await (const piece of jsonInPieces(record)) pieces.push(piece);
    assert.deepEqual(JSON.parse(pieces.join('')), JSON.parse(JSON.stringify(record)));
  }
});
