/** The encrypted databases of a profile, opened with the key that the profile itself keeps. */
import { join } from 'node:path';
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { StoreKeyring } from '../src/data/store/storeConnection.ts';
import { StoreKeyCustodian } from '../src/main/secrets/storeKey.ts';
import { openKeychain } from '../src/runtime/chromium/keychain.ts';

/** For a profile that `Application` has used. */
export async function profileKey(userData: string): Promise<StoreKeyCustodian> {
  const keyFile = join(userData, 'key');
  const cipher = await openKeychain({ platform: process.platform, env: {}, service: '', keyFile });
  const key = new StoreKeyCustodian({ dir: userData, cipher, protectedFiles: [] });
  const loaded = key.load();
  if (!loaded.ok) throw new Error(loaded.message);
  return key;
}

export function openWithKey(path: string, key: Pick<StoreKeyring, 'applyTo'>): Database.Database {
  const db = new Database(path, { timeout: 10_000 });
  try {
    key.applyTo(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
