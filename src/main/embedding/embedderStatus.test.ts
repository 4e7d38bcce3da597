/*
 * Drives the status of the model and of the index through failure and recovery, then checks which
 * load errors count as a missing library. The status and the flags of the log belong to the
 * imported module and nothing here resets them, so the first test needs them untouched and its
 * steps in this order.
 */
import assert from 'node:assert/strict';
import { afterAll, test, vi } from 'vitest';
import {
  clearMiniLmIndexDegraded,
  getMiniLmEmbedderStatus,
  getMiniLmLastLoadError,
  isMissingOnnxRuntimePackage,
  logEmbedderIndexFailureOnce,
  markEmbedderModelUnavailable,
  markEmbedderReady,
} from './embedderStatus.ts';

const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
afterAll(() => warn.mockRestore());
const withCode = (message: string, code: string) => Object.assign(new Error(message), { code });

test('the model and the index fail and recover apart from each other, and the log tells each kind once', () => {
  // The code SQLITE_BUSY outranks the fallback class given here, so storage_locked is expected and
  // not storage_read.
  logEmbedderIndexFailureOnce(withCode('database is locked', 'SQLITE_BUSY'), 'storage_read');
  assert.deepEqual(getMiniLmEmbedderStatus(), {
    model: 'unloaded',
    index: 'index_degraded',
    lastIndexErrorClass: 'storage_locked',
  });
  markEmbedderModelUnavailable(new Error('no such file'));
  markEmbedderModelUnavailable(new Error('not a model'));
  logEmbedderIndexFailureOnce('out of memory', 'inference');
  assert.equal(getMiniLmLastLoadError(), 'not a model');
  assert.deepEqual(getMiniLmEmbedderStatus(), {
    model: 'model_unavailable',
    index: 'index_degraded',
    lastIndexErrorClass: 'inference',
  });
  clearMiniLmIndexDegraded();
  assert.equal(getMiniLmEmbedderStatus().model, 'model_unavailable');
  markEmbedderReady();
  assert.equal(getMiniLmLastLoadError(), undefined);
  assert.deepEqual(getMiniLmEmbedderStatus(), { model: 'ready', index: 'ok', lastIndexErrorClass: undefined });
  // Two failures of each kind were reported, yet each kind has one line, with its first message:
  // 'not a model' and 'out of memory' are absent.
  assert.deepEqual(
    warn.mock.calls.map(([line]) => line as string),
    [
      '[tavren-mail] MiniLM index degraded (status=index_degraded, class=storage_locked) — model status untouched (unloaded): database is locked',
      '[tavren-mail] MiniLM embedder unavailable (status=model_unavailable, load failed) — semantic lane uses TF-IDF only: no such file',
    ],
  );
});

test('tells a missing library from one that fails', () => {
  const errors = [
    withCode("Cannot find package 'onnxruntime-node' imported from here", 'ERR_MODULE_NOT_FOUND'),
    withCode("Cannot find module '../bin/darwin/x64/binding.node'", 'MODULE_NOT_FOUND'),
    "Cannot find module\n'onnxruntime-node'",
    withCode('no such file: vocab.txt', 'ENOENT'),
    new Error("Cannot find module 'another'"),
  ];
  // The second is matched by its code alone, as its text does not name the library. The third is a
  // bare string, matched by its text across the line break.
  assert.deepEqual(errors.map(isMissingOnnxRuntimePackage), [true, true, true, false, false]);
});
