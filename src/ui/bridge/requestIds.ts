/**
 * Numbers a page's own commands to the engine. Every window counts up from a place of its own between 2^52 and 2^53,
 * where the main process, counting from 1, never comes; so no answer can be taken for another's.
 */
export function createRequestIds(random: () => number = Math.random): () => number {
  // Half of the range stays free for counting, so that no id passes the largest exact whole number.
  let last = 2 ** 52 + Math.floor(random() * 2 ** 51);
  return () => ++last;
}

export const nextRequestId = createRequestIds();
