/** Compares vectors, and gives them the form in which they are stored. */

const BYTES_PER_VALUE = 4;

/** 1 for the same direction, 0 for vectors that have nothing in common or can't be compared. */
export function cosineDense(a: Float32Array, b: Float32Array): number {
  if (a.length !== b.length) return 0;
  let product = 0;
  let squaresOfA = 0;
  let squaresOfB = 0;
  for (let index = 0; index < a.length; index++) {
    const valueOfA = a[index]!;
    const valueOfB = b[index]!;
    product += valueOfA * valueOfB;
    squaresOfA += valueOfA * valueOfA;
    squaresOfB += valueOfB * valueOfB;
  }
  return squaresOfA > 0 && squaresOfB > 0 ? product / Math.sqrt(squaresOfA * squaresOfB) : 0;
}

export function l2NormalizeInPlace(vector: Float32Array): void {
  const squares = vector.reduce((sum, value) => sum + value * value, 0);
  if (!(squares > 0)) return;
  const length = Math.sqrt(squares);
  for (let index = 0; index < vector.length; index++) vector[index]! /= length;
}

/** The best first. Leaves out whatever does not point the query's way at all. */
export function rankByDenseCosine(
  query: Float32Array,
  docs: readonly { id: string; vector: Float32Array }[],
): { id: string; score: number }[] {
  return docs
    .map(({ id, vector }) => ({ id, score: cosineDense(query, vector) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || (a.id < b.id ? -1 : a.id > b.id ? 1 : 0));
}

/**
 * Compares conversations by the sums of their messages' vectors, whose rows follow each other. Thousands are compared for one
 * search, and what each leaves behind in memory would hold up the program when it is cleared away.
 */
export function rankSums(
  query: Float32Array,
  rows: readonly (readonly [id: string, vector: Uint8Array])[],
): { id: string; score: number }[] {
  const ranked: { id: string; score: number }[] = [];
  const sum = new Float32Array(query.length);
  for (const [index, [id, { buffer, byteOffset, byteLength }]] of rows.entries()) {
    if (byteLength === query.length * BYTES_PER_VALUE) {
      const view = new DataView(buffer, byteOffset, byteLength);
      for (let at = 0; at < sum.length; at++) sum[at]! += view.getFloat32(at * BYTES_PER_VALUE, true);
    }
    if (rows[index + 1]?.[0] === id) continue;
    const score = cosineDense(query, sum);
    if (score > 0) ranked.push({ id, score });
    sum.fill(0);
  }
  return ranked;
}

/** Least significant byte first, on every machine. */
export function float32ToLeBytes(vector: Float32Array): Uint8Array {
  const bytes = new Uint8Array(vector.length * BYTES_PER_VALUE);
  const view = new DataView(bytes.buffer);
  for (let index = 0; index < vector.length; index++) {
    view.setFloat32(index * BYTES_PER_VALUE, vector[index]!, true);
  }
  return bytes;
}

/** In memory of its own: what a database hands out may be written over. */
export function leBytesToFloat32(bytes: Uint8Array): Float32Array {
  if (bytes.length % BYTES_PER_VALUE !== 0) {
    throw new Error(`a vector can't have ${bytes.length} bytes: each value takes ${BYTES_PER_VALUE}`);
  }
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const vector = new Float32Array(bytes.length / BYTES_PER_VALUE);
  for (let index = 0; index < vector.length; index++) {
    vector[index] = view.getFloat32(index * BYTES_PER_VALUE, true);
  }
  return vector;
}
