/** What the user has set for each account. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { AccountSettings } from '../../src/engine/events.ts';
import { createSql } from './statements.ts';

export function keptSettings(database: Database) {
  const sql = createSql(database);

  function read(accountId: string): AccountSettings {
    const row = sql('SELECT settings_json FROM account_settings WHERE account_id = ?').get(accountId) as
      | { settings_json: string }
      | undefined;
    // An account without a row reads as an empty object, so `change` can start from it.
    return row ? (JSON.parse(row.settings_json) as AccountSettings) : {};
  }

  return {
    read,
    /** What the patch does not name stays. */
    change(accountId: string, patch: AccountSettings): void {
      // The patch is laid over the top level only: {a: 1, b: 2} with {b: 3} becomes {a: 1, b: 3},
      // while a nested value is replaced whole. A key set to undefined is lost in the JSON.
      sql('INSERT OR REPLACE INTO account_settings (account_id, settings_json) VALUES (?, ?)').run(
        accountId,
        JSON.stringify({ ...read(accountId), ...patch }),
      );
    },
  };
}
