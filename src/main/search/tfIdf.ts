/**
 * Ranks short texts by the words that they share with a query. A word counts the more, the fewer texts have it. It needs no
 * index and no model, so it is what search by meaning falls back on.
 */
import { bestFirst, type Ranked } from './reciprocalRankFusion.ts';

type SparseVector = Map<string, number>;

export interface TextDocument {
  id: string;
  text: string;
}

// Chinese is written without spaces, and most of its letters are words.
const WORD = /\p{Script=Han}|[[\p{L}\p{M}\p{N}]--\p{Script=Han}]+/gv;

const tokenizeBagOfWords = (text: string): string[] => text.toLowerCase().match(WORD) ?? [];

function termCounts(text: string): Map<string, number> {
  const counts = new Map<string, number>();
  for (const word of tokenizeBagOfWords(text)) counts.set(word, (counts.get(word) ?? 0) + 1);
  return counts;
}

/**
 * Of each word its share in the text, times the weight that it has among all texts. The counts themselves become the vector:
 * with a new map for each text a search takes twice as long.
 */
function weigh(counts: Map<string, number>, idf: ReadonlyMap<string, number>): SparseVector {
  let total = 0;
  for (const count of counts.values()) total += count;
  for (const [word, count] of counts) {
    const weight = idf.get(word);
    if (weight === undefined) counts.delete(word);
    else counts.set(word, (count / total) * weight);
  }
  return counts;
}

export function buildTfIdfVectors(docs: readonly TextDocument[]): {
  idf: Map<string, number>;
  vectors: { id: string; vector: SparseVector }[];
} {
  const counted = docs.map(({ id, text }) => ({ id, counts: termCounts(text) }));
  const idf = new Map<string, number>();
  for (const { counts } of counted) for (const word of counts.keys()) idf.set(word, (idf.get(word) ?? 0) + 1);
  for (const [word, holders] of idf) idf.set(word, Math.log((docs.length + 1) / (holders + 1)) + 1);
  return { idf, vectors: counted.map(({ id, counts }) => ({ id, vector: weigh(counts, idf) })) };
}

/** Words that no text has are left out. */
export const queryTfIdfVector = (query: string, idf: ReadonlyMap<string, number>): SparseVector =>
  weigh(termCounts(query), idf);

export function cosineSparse(a: SparseVector, b: SparseVector): number {
  const lengths = lengthOf(a) * lengthOf(b);
  if (lengths === 0) return 0;
  let product = 0;
  for (const [word, weight] of a) product += weight * (b.get(word) ?? 0);
  return product / lengths;
}

function lengthOf(vector: SparseVector): number {
  let squares = 0;
  for (const weight of vector.values()) squares += weight * weight;
  return Math.sqrt(squares);
}

/** Leaves out texts that share no word with the query. */
export function rankByTfIdfCosine(query: string, docs: readonly TextDocument[]): Ranked[] {
  const { idf, vectors } = buildTfIdfVectors(docs);
  const wanted = queryTfIdfVector(query, idf);
  return vectors
    .map(({ id, vector }) => ({ id, score: cosineSparse(wanted, vector) }))
    .filter(({ score }) => score > 0)
    .sort(bestFirst);
}
