/**
 * What reading a store gave. A store that cannot be read is never taken for an empty one: whoever did so would write the
 * empty view back over everything that it still holds.
 */

export type UnreadableCode = 'io' | 'not-json' | 'bad-envelope' | 'wrong-version' | 'undecryptable' | 'bad-body';

export type StoreRead<Value> =
  /** There is no store yet, or all of it was read. */
  | { status: 'absent' | 'ok'; value: Value }
  /** `value` holds what could be saved. */
  | { status: 'degraded'; code: 'records-dropped'; reason: string; value: Value }
  | { status: 'unreadable'; code: UnreadableCode; reason: string; value: Value };

export type WritableRead<Value> = Extract<StoreRead<Value>, { status: 'absent' | 'ok' }>;

export function isWritable<Value>(read: StoreRead<Value>): read is WritableRead<Value> {
  return read.status === 'absent' || read.status === 'ok';
}

/** Any other failure to open a file means that there may be one. */
export function isAbsentError(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT';
}

/** For a list in the shared settings file. `read` gives an empty list for a key that was never written. */
export function classifyPersistedArray(read: () => unknown): StoreRead<unknown[]> {
  let value: unknown;
  try {
    value = read();
  } catch (error) {
    const reason = (error instanceof Error && error.message) || 'backing store read failed';
    return { status: 'unreadable', code: 'io', reason, value: [] };
  }
  if (Array.isArray(value)) return { status: 'ok', value };
  const reason = `persisted value is ${typeof value}, not an array`;
  return { status: 'unreadable', code: 'bad-body', reason, value: [] };
}
