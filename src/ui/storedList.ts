/** Short lists that this device keeps for its window. A storage that fails costs the memory, and nothing else. */

export type ListStorage = Pick<Storage, 'getItem' | 'setItem'> & Partial<Pick<Storage, 'removeItem'>>;

/** A page may have none. */
export function pageStorage(): ListStorage | undefined {
  try {
    return globalThis.localStorage;
  } catch {
    return undefined;
  }
}

export function readText(key: string, storage: ListStorage | undefined): string | null {
  try {
    return storage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

export function writeText(key: string, text: string, storage: ListStorage | undefined): void {
  try {
    storage?.setItem(key, text);
  } catch {
    // Full or refused: the choice lasts until the window closes.
  }
}

export function readList(key: string, storage: ListStorage | undefined): string[] {
  try {
    const stored = JSON.parse(readText(key, storage) ?? '[]') as unknown;
    return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : [];
  } catch {
    return [];
  }
}

export const writeList = (key: string, entries: readonly string[], storage: ListStorage | undefined): void =>
  writeText(key, JSON.stringify(entries), storage);

export function clearList(key: string, storage: ListStorage | undefined): void {
  if (!storage?.removeItem) return writeList(key, [], storage);
  try {
    storage.removeItem(key);
  } catch {
    // It is read again at the next start.
  }
}

/** What is stored under a name and an account, with or without a folder. */
function keysOfAccount(accountId: string, storage: ListStorage | undefined): string[] {
  return Object.keys(storage ?? {}).filter((key) => {
    const [, owner = ''] = /^tavren\.classic\.\w+\.(.+)$/s.exec(key) ?? [];
    return owner === accountId || owner.startsWith(`${accountId}::`);
  });
}

export function clearAccount(accountId: string, storage: ListStorage | undefined): void {
  for (const key of keysOfAccount(accountId, storage)) clearList(key, storage);
}

/** The mailboxes of the cloud of which anything is stored. */
export function cloudAccountsIn(storage: ListStorage | undefined): string[] {
  const texts = Object.keys(storage ?? {}).map((key) => `${key} ${readText(key, storage)}`);
  return [...new Set(texts.flatMap((text) => text.match(/\bplatform:\d+/g) ?? []))];
}

/** The mailbox goes on as another account, which keeps what it has itself. */
export function copyAccount(from: string, to: string, storage: ListStorage | undefined): void {
  for (const key of keysOfAccount(from, storage)) {
    const copy = key.replace(from, () => to);
    if (readText(copy, storage) === null) writeText(copy, readText(key, storage) ?? '', storage);
  }
}

/** In or out; a list that grows too long forgets its oldest entries. */
export function toggled(entries: readonly string[], entry: string, most: number): string[] {
  if (!entry) return [...entries];
  return entries.includes(entry) ? entries.filter((one) => one !== entry) : [...entries, entry].slice(-most);
}

/** Rows that fulfil the condition come first; else nothing changes its place. */
export function firstThose<Row>(rows: readonly Row[], isFirst: (row: Row) => boolean): Row[] {
  return [...rows.filter(isFirst), ...rows.filter((row) => !isFirst(row))];
}
