/*
 * Hands out prepared statements from a map keyed by the exact SQL text, so a repeated text reuses
 * the first one.
 */
import type { Database, Statement } from 'better-sqlite3-multiple-ciphers';

/** Prepares each SQL text once. */
export type Sql = (text: string) => Statement;

export function createSql(db: Database): Sql {
  const statements = new Map<string, Statement>();
  return (text) => {
    let statement = statements.get(text);
    if (!statement) statements.set(text, (statement = db.prepare(text)));
    return statement;
  };
}
