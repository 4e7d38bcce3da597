/** One measured figure beside the limit that it must keep. */
export interface Figure {
  name: string;
  value: number;
  unit: 'ms' | 's' | 'MB' | 'x' | 'requests';
  limit: number;
  ok: boolean;
}

export function figure(name: string, value: number, unit: Figure['unit'], limit: number): Figure {
  // A value equal to the limit passes. NaN fails, since any comparison with it is false.
  return { name, value, unit, limit, ok: value <= limit };
}

export function percentile(values: number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  // Of 100 values a share of 0.95 takes index 95, the 96th. The minimum keeps a share of 1 inside
  // the array; no values give NaN.
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export async function timed(work: () => unknown): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}
