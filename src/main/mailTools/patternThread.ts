/** Looks for a pattern of an agent's on a thread of its own: some patterns take hours over an ordinary letter. */
import { Worker } from 'node:worker_threads';

const LONGEST_MS = 1000;
const MEMORY = { maxOldGenerationSizeMb: 64 };

const FIND = `
  const { parentPort, workerData: { source, texts } } = require('node:worker_threads');
  const pattern = new RegExp(source);
  let found = null;
  for (let at = 0; at < texts.length && !found; at++) {
    const match = pattern.exec(texts[at]);
    const code = match && (match.length > 1 ? match[1] : match[0]);
    if (code) found = { at, code };
  }
  parentPort.postMessage(found);
`;

export interface FoundCode {
  /** In which of the texts. */
  at: number;
  code: string;
}

/** The first group of the first match, or all of it where the pattern has no group. */
export function findOnThread(source: string, texts: readonly string[]): Promise<FoundCode | null | 'too_slow'> {
  const worker = new Worker(FIND, { eval: true, workerData: { source, texts }, resourceLimits: MEMORY });
  let timer: NodeJS.Timeout | undefined;
  const found = new Promise<FoundCode | null | 'too_slow'>((resolve) => {
    // How long a thread takes to start is not the pattern's fault.
    worker.once('online', () => (timer = setTimeout(() => resolve('too_slow'), LONGEST_MS)));
    worker.once('message', resolve);
    // It needs more memory than any sensible pattern does.
    worker.once('error', () => resolve('too_slow'));
  });
  return found.finally(() => {
    clearTimeout(timer);
    void worker.terminate();
  });
}
