/** Makes one ranking of several whose scores can't be compared: only the places count. */

export interface Ranked {
  id: string;
  score: number;
}

/** The higher, the less the first places stand out. */
const RRF_K = 60;

const byText = new Intl.Collator().compare;

/** Equal scores in the order of their ids, so that a search answers the same each time. */
export const bestFirst = (a: Ranked, b: Ranked) => b.score - a.score || byText(a.id, b.id);

export function reciprocalRankFusion(lists: readonly (readonly string[])[], k = RRF_K): Ranked[] {
  const scores = new Map<string, number>();
  for (const list of lists) {
    let rank = 0;
    for (const id of new Set(list)) scores.set(id, (scores.get(id) ?? 0) + 1 / (k + ++rank));
  }
  return Array.from(scores, ([id, score]) => ({ id, score })).sort(bestFirst);
}
