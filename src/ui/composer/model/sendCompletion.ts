/** Remembers which letters this window has sent, so that composer and outbox never both send one. Ids only, and not for long. */

export const MAX_TRACKED_IDS = 200;

/** Keeps the order in which they came. */
const completedIds = new Set<string>();

const idOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** Under every id by which another place may know the letter. */
export function markSendCompleted(...ids: readonly (string | null | undefined)[]): void {
  for (const id of ids.map(idOf)) if (id) completedIds.add(id);
  for (const oldest of completedIds) {
    if (completedIds.size <= MAX_TRACKED_IDS) break;
    completedIds.delete(oldest);
  }
}

/** Nothing is taken for sent without its id. */
export const wasSendCompleted = (id: string | null | undefined): boolean => completedIds.has(idOf(id));

export const resetSendCompletionRegistry = (): void => completedIds.clear();
