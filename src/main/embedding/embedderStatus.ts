/**
 * How the search by meaning is, on two axes that never touch each other: whether the model could be loaded, and whether the
 * index of vectors can be read and filled. One status for each process. The log tells the first failure of each kind only.
 */
const MODEL_LIBRARY = 'onnxruntime-node';

export type MiniLmModelStatus = 'unloaded' | 'ready' | 'model_unavailable';
export type MiniLmIndexErrorClass = 'storage_read' | 'storage_locked' | 'inference' | 'unknown';

/** Reported as it is to whoever asks for the program's health, so it gets no further field. */
export interface MiniLmStatusSnapshot {
  model: MiniLmModelStatus;
  index: 'ok' | 'index_degraded';
  lastIndexErrorClass: MiniLmIndexErrorClass | undefined;
}

const status: MiniLmStatusSnapshot = { model: 'unloaded', index: 'ok', lastIndexErrorClass: undefined };
let lastLoadError: string | undefined;
let lastIndexError: string | undefined;
let isLoadFailureLogged = false;
let isIndexFailureLogged = false;

export const getMiniLmEmbedderStatus = (): MiniLmStatusSnapshot => ({ ...status });

/** Why the last load failed, until one succeeds. */
export const getMiniLmLastLoadError = (): string | undefined => lastLoadError;

/** Why the last batch failed, until one succeeds. */
export const getMiniLmLastIndexError = (): string | undefined => lastIndexError;

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
const codeOf = (error: unknown) => (error instanceof Error && 'code' in error ? String(error.code) : '');

/** Also true where the library is there without machine code for this computer. */
export const isMissingOnnxRuntimePackage = (error: unknown): boolean =>
  /^(?:ERR_)?MODULE_NOT_FOUND$/.test(codeOf(error)) ||
  new RegExp(`cannot find (?:package|module).*${MODEL_LIBRARY}`, 'is').test(messageOf(error));

export function markEmbedderReady(): void {
  status.model = 'ready';
  lastLoadError = undefined;
}

export function markEmbedderModelUnavailable(error: unknown): void {
  status.model = 'model_unavailable';
  lastLoadError = messageOf(error);
  if (isLoadFailureLogged) return;
  isLoadFailureLogged = true;
  const why = isMissingOnnxRuntimePackage(error) ? 'package not installed' : 'load failed';
  console.warn(
    `[tavren-mail] MiniLM embedder unavailable (status=model_unavailable, ${why}) — semantic lane uses TF-IDF only: ${lastLoadError}`,
  );
}

function classifyMiniLmIndexError(error: unknown, fallbackClass: MiniLmIndexErrorClass): MiniLmIndexErrorClass {
  const isLocked = /^SQLITE_(?:BUSY|LOCKED)/.test(codeOf(error)) || /database.* is locked/i.test(messageOf(error));
  return isLocked ? 'storage_locked' : fallbackClass;
}

/** Only the indexer calls this and the next: it alone knows how the index is. */
export function logEmbedderIndexFailureOnce(error: unknown, fallbackClass: MiniLmIndexErrorClass = 'unknown'): void {
  status.index = 'index_degraded';
  status.lastIndexErrorClass = classifyMiniLmIndexError(error, fallbackClass);
  lastIndexError = messageOf(error);
  if (isIndexFailureLogged) return;
  isIndexFailureLogged = true;
  console.warn(
    `[tavren-mail] MiniLM index degraded (status=index_degraded, class=${status.lastIndexErrorClass}) — model status untouched (${status.model}): ${lastIndexError}`,
  );
}

export function clearMiniLmIndexDegraded(): void {
  status.index = 'ok';
  status.lastIndexErrorClass = undefined;
  lastIndexError = undefined;
}
