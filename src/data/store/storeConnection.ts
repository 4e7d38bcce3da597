/** A read-only connection to the engine's encrypted store. It exists only once key and layout have proved right. */
import Database from 'better-sqlite3-multiple-ciphers';
import { SCHEMA_VERSION } from '../../engine/storeFiles.ts';

export type DbFileState = 'absent' | 'empty' | 'plaintext' | 'encrypted';

/** What code needs that opens a database. */
export interface StoreKeyring {
  applyTo(connection: KeyableConnection): void;
  fileState(path: string): DbFileState;
}

export interface KeyableConnection {
  pragma(source: string, options?: { simple?: boolean }): unknown;
  prepare(source: string): { get(): unknown };
}

export interface DatabaseReaderOptions {
  /** Without one the file is opened as plain SQLite. */
  keyring?: StoreKeyring;
  busyTimeoutMs?: number;
  cacheKb?: number;
  statementCacheSize?: number;
  skipVersionCheck?: boolean;
}

/** There is no local mail yet. Whoever meets this asks again at the next read; every other error is a failure. */
export class DatabaseNotInitialisedError extends Error {
  override readonly name = 'DatabaseNotInitialisedError';

  constructor(detail: string) {
    super(`DatabaseReader: engine store not initialised yet (${detail})`);
  }
}

/** A page that is not in memory must be decrypted again, which takes longer than reading it. */
const CACHE_KB = 65_536;

export class StoreConnection {
  readonly #db: Database.Database;
  readonly #statements = new Map<string, Database.Statement>();
  readonly #maxStatements: number;

  constructor(filePath: string, options: DatabaseReaderOptions = {}) {
    const { keyring, busyTimeoutMs = 5000, cacheKb = CACHE_KB } = options;
    const { statementCacheSize = 500, skipVersionCheck = false } = options;
    if (keyring?.fileState(filePath) === 'plaintext') {
      throw new DatabaseNotInitialisedError('the engine has not encrypted this store yet');
    }
    this.#maxStatements = statementCacheSize;
    this.#db = new Database(filePath, { readonly: true, fileMustExist: true });
    try {
      keyring?.applyTo(this.#db);
      this.#db.pragma(`busy_timeout = ${busyTimeoutMs}`);
      this.#db.pragma('query_only = ON');
      this.#db.pragma(`cache_size = -${cacheKb}`);
      if (!skipVersionCheck) this.assertSchemaVersion();
    } catch (error) {
      this.#db.close();
      throw error;
    }
  }

  get statementCacheSize(): number {
    return this.#statements.size;
  }

  get effectiveBusyTimeoutMs(): number {
    return this.#db.pragma('busy_timeout', { simple: true }) as number;
  }

  /** The engine asks the same two questions before it creates its tables, so both always agree. */
  assertSchemaVersion(): void {
    const table = this.#db.prepare(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'schema_meta'`).get();
    if (!table) throw new DatabaseNotInitialisedError('no schema_meta table yet');
    const row = this.#db.prepare('SELECT version FROM schema_meta WHERE id = 1').get() as
      | { version: number }
      | undefined;
    if (!row) throw new DatabaseNotInitialisedError('schema_meta has no version row yet');
    if (row.version !== SCHEMA_VERSION) {
      throw new Error(
        `DatabaseReader: schema version mismatch (db=${row.version}, client=${SCHEMA_VERSION}) — refusing to read a foreign layout`,
      );
    }
  }

  close(): void {
    this.#statements.clear();
    this.#db.close();
  }

  protected all<Row>(sql: string, ...params: unknown[]): Row[] {
    return this.#prepared(sql).all(...params) as Row[];
  }

  /** Another one once the engine has written something. */
  protected dataVersion(): number {
    return this.all<{ data_version: number }>('PRAGMA data_version')[0]!.data_version;
  }

  protected hasTable(name: string): boolean {
    return this.all(`SELECT 1 FROM sqlite_master WHERE type='table' AND name=?`, name).length > 0;
  }

  /** Keeps the statements used last. A map remembers the order in which its keys came. */
  #prepared(sql: string): Database.Statement {
    const statement = this.#statements.get(sql) ?? this.#db.prepare(sql);
    this.#statements.delete(sql);
    this.#statements.set(sql, statement);
    if (this.#statements.size > this.#maxStatements) {
      const [oldest] = this.#statements.keys();
      this.#statements.delete(oldest!);
    }
    return statement;
  }
}
