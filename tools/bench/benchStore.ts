/** One generated store for all measurements of a run; filling it takes half a minute. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseReader } from '../../src/data/store/databaseReader.ts';
import { generateStore, type GeneratedStore } from '../generatedStore.ts';
import { keyringFor } from '../storeWriter.ts';

const KEY_HEX = 'ab'.repeat(32);

export const benchReaderOptions = { keyring: keyringFor(KEY_HEX) };

let generated: (GeneratedStore & { path: string }) | undefined;

/** It goes with the process. */
export function benchStore(): GeneratedStore & { path: string } {
  if (generated) return generated;
  const folder = mkdtempSync(join(tmpdir(), 'tavren-bench-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'store.sqlite');
  generated = { ...generateStore(path, KEY_HEX), path };
  return generated;
}

export const openBenchReader = (path = benchStore().path) => new DatabaseReader(path, benchReaderOptions);
