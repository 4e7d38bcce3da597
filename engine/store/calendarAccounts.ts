/** The calendar accounts that the user has connected, without what signs in there. */
import type { CalendarAccountWire } from '../../src/engine/calendar.ts';
import type { CalendarPlace } from './calendarTypes.ts';
import type { Sql } from './statements.ts';

/**
 * The optional fields stay undefined until the matching `note…` method has stored something, so
 * undefined means "not known yet", never "no".
 */
export interface KeptAccount {
  account: CalendarAccountWire;
  configJson: string;
  /** Null until somebody has signed in there. */
  login: string | null;
  sendsInvitations: boolean | undefined;
  lastOkMs: number | undefined;
  place: CalendarPlace | undefined;
}

/**
 * As SQLite returns it: flags are numbers and what is missing is null, which `toAccount` turns
 * into booleans and undefined.
 */
interface AccountRow extends Omit<CalendarAccountWire, 'write_enabled'> {
  write_enabled: number;
  config_json: string;
  login: string | null;
  sends_invitations: number | null;
  last_ok_ms: number | null;
  place_json: string | null;
}

/**
 * For `sends_invitations`, null becomes undefined, 0 false and 1 true; testing for null first
 * keeps a stored "no" apart from no answer.
 */
const toAccount = (row: AccountRow): KeptAccount => ({
  account: {
    account_id: row.account_id,
    provider: row.provider,
    write_enabled: row.write_enabled === 1,
    email: row.email,
    display_name: row.display_name,
  },
  configJson: row.config_json,
  login: row.login,
  sendsInvitations: row.sends_invitations === null ? undefined : row.sends_invitations === 1,
  lastOkMs: row.last_ok_ms ?? undefined,
  place: row.place_json === null ? undefined : (JSON.parse(row.place_json) as CalendarPlace),
});

export const createCalendarAccounts = (sql: Sql) => ({
  // The calendar store's `list` passes this on as a bare function, so it must not come to depend
  // on `this`.
  all: (): KeptAccount[] =>
    (sql('SELECT * FROM calendar_account ORDER BY account_id').all() as AccountRow[]).map(toAccount),

  get(accountId: string): KeptAccount | undefined {
    const row = sql('SELECT * FROM calendar_account WHERE account_id = ?').get(accountId) as AccountRow | undefined;
    return row && toAccount(row);
  },

  /** What its server has told stays. */
  save(account: CalendarAccountWire, configJson: string, login: string | null): void {
    // The update names only the columns given here, so place, invitations and last reading survive
    // a second save; replacing the whole row would clear them. A null `login` does overwrite the
    // one that was kept.
    sql(
      `INSERT INTO calendar_account (account_id, provider, write_enabled, email, display_name, config_json, login)
       VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET provider = excluded.provider, write_enabled = excluded.write_enabled,
         email = excluded.email, display_name = excluded.display_name, config_json = excluded.config_json,
         login = excluded.login`,
    ).run(
      account.account_id,
      account.provider,
      Number(account.write_enabled),
      account.email,
      account.display_name,
      configJson,
      login,
    );
  },

  // An update alone: for an account removed in the meantime it changes no row and does not bring
  // it back.
  notePlace(accountId: string, place: CalendarPlace): void {
    sql('UPDATE calendar_account SET place_json = ? WHERE account_id = ?').run(JSON.stringify(place), accountId);
  },

  noteInvitations(accountId: string, areSent: boolean | undefined): void {
    // Without an answer the earlier one stays; `Number(undefined)` would be NaN.
    if (areSent === undefined) return;
    sql('UPDATE calendar_account SET sends_invitations = ? WHERE account_id = ?').run(Number(areSent), accountId);
  },

  noteRead(accountId: string, atMs: number): void {
    sql('UPDATE calendar_account SET last_ok_ms = ? WHERE account_id = ?').run(atMs, accountId);
  },

  /** Answers whether it was known. */
  remove(accountId: string): boolean {
    sql('DELETE FROM calendar_new_event WHERE account_id = ?').run(accountId);
    // Only the account's own row counts for the answer, not the notes of new events deleted before
    // it.
    return sql('DELETE FROM calendar_account WHERE account_id = ?').run(accountId).changes > 0;
  },
});
