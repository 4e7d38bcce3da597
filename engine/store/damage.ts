import { isDamage } from './storeFile.ts';
import type { KeyedDatabase } from './open.ts';

const RUNS = ['run', 'get', 'all'] as const;

/**
 * Tells of damage where it is met. Who reads may be prepared for any failure, such as a full disk, and would go on with a
 * part of what the file holds.
 */
export function watchForDamage(db: KeyedDatabase, onDamage: () => void): void {
  const prepare = db.prepare.bind(db) as (sql: string) => ReturnType<KeyedDatabase['prepare']>;
  db.prepare = ((sql: string) => {
    const statement = prepare(sql);
    for (const name of RUNS) {
      const original = statement[name].bind(statement) as (...values: unknown[]) => never;
      statement[name] = (...values: unknown[]) => {
        try {
          return original(...values);
        } catch (error) {
          if (isDamage(error)) onDamage();
          throw error;
        }
      };
    }
    return statement;
  }) as KeyedDatabase['prepare'];
}
