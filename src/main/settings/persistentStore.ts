/**
 * The shared settings file: one flat JSON object for every small thing that outlives the process. It also holds mail
 * that waits to be sent, hence the owner-only mode and the care with a file that cannot be read.
 */
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';

export interface PersistentStore {
  /** The stored value, or `fallback` when there is none. Readers validate what they get. */
  get(key: string, fallback: unknown): unknown;
  /** Stores any JSON value; throws, with nothing changed, when it could not be written. */
  set(key: string, value: unknown): void;
  /** Takes the key out of the file; throws, with nothing changed, when it could not be written. */
  delete(key: string): void;
}

export type SettingsFileState = { kind: 'ready' } | { kind: 'unreadable'; reason: string };

export interface SettingsFile extends PersistentStore {
  readonly path: string;
  /** While 'unreadable', the file stays as it is and nothing that is set outlives the process. */
  state(): SettingsFileState;
}

/** The name is older than most of what the file holds. Changing it would orphan everyone's settings. */
export const PERSISTENT_STORE_OPTIONS = { name: 'tavren-mail-appearance', configFileMode: 0o600 } as const;

/** Values are kept as JSON text: a reader gets its own copy, and a write serialises only what changed. */
export class MemoryStore implements PersistentStore {
  readonly #texts: Map<string, string>;
  readonly #save: (texts: ReadonlyMap<string, string>) => void;

  constructor(texts = new Map<string, string>(), save: (texts: ReadonlyMap<string, string>) => void = () => {}) {
    this.#texts = texts;
    this.#save = save;
  }

  get(key: string, fallback: unknown): unknown {
    const text = this.#texts.get(key);
    return text === undefined ? fallback : JSON.parse(text);
  }

  set(key: string, value: unknown): void {
    const text = JSON.stringify(value) as string | undefined;
    if (text === undefined) throw new TypeError(`settings key ${key}: not a JSON value`);
    this.#change(key, text);
  }

  delete(key: string): void {
    this.#change(key, undefined);
  }

  #change(key: string, text: string | undefined): void {
    const before = this.#texts.get(key);
    if (text === before) return;
    this.#put(key, text);
    try {
      this.#save(this.#texts);
    } catch (error) {
      this.#put(key, before);
      throw error;
    }
  }

  #put(key: string, text: string | undefined): void {
    if (text === undefined) this.#texts.delete(key);
    else this.#texts.set(key, text);
  }
}

export function buildPersistentStore(folder: string): SettingsFile {
  const path = join(folder, `${PERSISTENT_STORE_OPTIONS.name}.json`);
  const mode = PERSISTENT_STORE_OPTIONS.configFileMode;
  const save = (texts: ReadonlyMap<string, string>) => writeFileAtomicallySync(path, documentOf(texts), { mode });
  const open = (): [MemoryStore, SettingsFileState] => {
    try {
      return [new MemoryStore(readTexts(path), save), { kind: 'ready' }];
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      return [new MemoryStore(), { kind: 'unreadable', reason }];
    }
  };
  const [store, state] = open();
  if (state.kind === 'ready') tightenMode(path, mode);
  return {
    path,
    get: (key, fallback) => store.get(key, fallback),
    set: (key, value) => store.set(key, value),
    delete: (key) => store.delete(key),
    state: () => state,
  };
}

function readTexts(path: string): Map<string, string> {
  let content: string;
  try {
    content = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
    throw error;
  }
  const parsed = JSON.parse(content) as unknown;
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) {
    throw new Error('the settings file holds no JSON object');
  }
  return new Map(Object.entries(parsed).map(([key, value]) => [key, JSON.stringify(value)]));
}

const documentOf = (texts: ReadonlyMap<string, string>) =>
  `{\n${Array.from(texts, ([key, text]) => `  ${JSON.stringify(key)}: ${text}`).join(',\n')}\n}\n`;

/** For files written before the mode was set. Without the right to change it the file still works. */
function tightenMode(path: string, mode: number): void {
  try {
    chmodSync(path, mode);
  } catch {
    // No file yet, or one of another owner.
  }
}
