/**
 * Turns texts into vectors with the model that ships with the application. It is loaded only when somebody asks for it, and a
 * model that can't be loaded is a status, never an error.
 */
import { SYSTEM_TIMERS } from '../pace/timers.ts';
import { markEmbedderModelUnavailable, markEmbedderReady } from './embedderStatus.ts';
import { createInference, InferenceKilled, InferenceStopped, type Inference } from './inferenceProcess.ts';
import { MINILM_DIMS, MINILM_MODEL_ID, modelDirOf } from './modelFiles.ts';
import type { Embedder } from './types.ts';
import { MOST_READ_CHARS } from './wordPiece.ts';

export interface EmbedderOptions {
  /** Holds the model where `localModelPath` is not given. */
  cacheDir: string;
  localModelPath?: string;
  modelId?: string;
  /** No model is ever fetched. */
  allowRemoteModels?: false;
}

/** Undefined when the load has failed, `cancelled` when it has not begun. */
export type WarmupOutcome = Embedder | 'cancelled' | undefined;

/** The window is shown first. */
const MINILM_WARMUP_DELAY_MS = 1500;

const inferences = new Set<Inference>();
let embedderWarmMemo: { key: string; load: Promise<Embedder | undefined> } | undefined;

/** Undefined when the model can't be loaded; the status says why. */
export async function createMiniLmEmbedder(options: EmbedderOptions): Promise<Embedder | undefined> {
  const { cacheDir, localModelPath = cacheDir, modelId = MINILM_MODEL_ID } = options;
  const inference = createInference(modelDirOf(localModelPath, modelId));
  inferences.add(inference);
  try {
    await inference.embed([]);
  } catch (error) {
    inference.stop();
    inferences.delete(inference);
    const isStopped = error instanceof InferenceStopped;
    // The model itself has not failed, so the next warm-up tries again.
    if (isStopped || error instanceof InferenceKilled) embedderWarmMemo = undefined;
    if (!isStopped) markEmbedderModelUnavailable(error);
    return undefined;
  }
  markEmbedderReady();
  return {
    modelVersion: modelId,
    dims: MINILM_DIMS,
    embed: (texts) => inference.embed(texts.map((text) => text.trim().slice(0, MOST_READ_CHARS))),
  };
}

/** Ends the model's process at once, also in the middle of a text. The next text starts another. */
export function stopMiniLmEmbedder(): void {
  for (const inference of inferences) inference.stop();
}

/** Loads the model once for all who ask with the same options, and does not try again what has failed. */
export function warmMiniLmEmbedder(options: EmbedderOptions): Promise<Embedder | undefined> {
  const key = JSON.stringify([options.cacheDir, options.localModelPath, options.modelId]);
  if (embedderWarmMemo?.key !== key) embedderWarmMemo = { key, load: createMiniLmEmbedder(options) };
  return embedderWarmMemo.load;
}

export function scheduleMiniLmWarmup(
  options: EmbedderOptions,
  delayMs = MINILM_WARMUP_DELAY_MS,
  scheduler = SYSTEM_TIMERS,
) {
  const { promise, resolve } = Promise.withResolvers<WarmupOutcome>();
  let isCancelled = false;
  const begin = () => {
    if (!isCancelled) resolve(warmMiniLmEmbedder(options));
  };
  const timer = scheduler.setTimer(begin, Math.max(0, delayMs));
  return {
    promise,
    /** A load that has begun goes on. */
    cancel(): void {
      isCancelled = true;
      scheduler.clearTimer(timer);
      resolve('cancelled');
    },
  };
}
