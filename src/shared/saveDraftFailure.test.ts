/*
 * Sorts sample error texts into two groups, refused for good and worth another try, and expects a
 * single class for each group.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { classifySaveDraftFailure } from './saveDraftFailure.ts';

test('only what a provider has refused for good is not tried again', () => {
  const refusal = (answer: string) => `save failed: Provider rejected the request: ${answer}`;
  const final = ['Gmail HTTP 400 too many recipients', 'Graph HTTP 413', 'graph http 403: no'].map(refusal);
  const passing = [
    ...['Graph HTTP 500', 'Graph HTTP 408', 'Gmail HTTP 429', 'Gmail HTTP 4000'].map(refusal),
    'network error: Graph rate-limited (429)',
    'pre_transport: the send record could not be recorded durably',
    '',
    undefined,
  ];
  // As a set, the results shrink to one member; a single text classed otherwise would add a
  // second.
  assert.deepEqual(new Set(final.map(classifySaveDraftFailure)), new Set(['provider_refused']));
  // "HTTP 4000" must not pass for a 400.
  assert.deepEqual(new Set(passing.map(classifySaveDraftFailure)), new Set(['pre_transport']));
});
