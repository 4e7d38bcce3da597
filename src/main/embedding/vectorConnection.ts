/** The vector file while the search by meaning uses it. */
import type Database from 'better-sqlite3-multiple-ciphers';
import type { StoreKeyring } from '../../data/store/storeConnection.ts';
import { openVectorDb } from './vectorFile.ts';
import { VECTOR_TABLE_DDL } from './vectorTables.ts';

/** Only another program can lock the file, and nobody waits for that. */
export const BUSY_TIMEOUT_MS = 10;
/** Whoever writes when the log is full takes it into the file, which has to be short. */
const LOG_PAGES = 200;
const CACHE_KB = 16_000;

export class VectorConnection {
  readonly db: Database.Database;
  readonly #statements = new Map<string, Database.Statement>();

  constructor(path: string, keyring: StoreKeyring | undefined) {
    this.db = openVectorDb(path, keyring, false, BUSY_TIMEOUT_MS);
    try {
      this.db.pragma('journal_mode = WAL');
      // A power cut may take the last vectors, which are made again.
      this.db.pragma('synchronous = NORMAL');
      this.db.pragma(`wal_autocheckpoint = ${LOG_PAGES}`);
      this.db.pragma(`cache_size = -${CACHE_KB}`);
      this.db.pragma('secure_delete = ON');
      this.db.exec(VECTOR_TABLE_DDL);
    } catch (error) {
      this.db.close();
      throw error;
    }
  }

  sql(text: string): Database.Statement {
    const statement = this.#statements.get(text) ?? this.db.prepare(text);
    this.#statements.set(text, statement);
    return statement;
  }

  close(): void {
    this.#statements.clear();
    this.db.close();
  }
}
