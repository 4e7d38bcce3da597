/** What the user has set for each account, kept in the store. */
import { keptSettings } from '../store/accountSettings.ts';
import { BUSY_TIMEOUT_MS } from '../store/open.ts';
import { createSql } from '../store/statements.ts';
import type { CommandFamily, Engine } from '../types.ts';

/**
 * A probe tries two files in turn, so it may wait this long twice: about 4 seconds at worst.
 */
const PROBE_BUSY_TIMEOUT_MS = 2000;

/** Whoever asks hears that another program holds a file, and not that nobody answers. */
function soon(db: Engine['database'], write: () => unknown): void {
  // The setting belongs to the connection that other work uses too. The write must be synchronous,
  // or that work would run with the short wait.
  db.pragma(`busy_timeout = ${PROBE_BUSY_TIMEOUT_MS}`);
  try {
    write();
  } finally {
    // Restored also when the write throws; the error then goes on to the probe.
    db.pragma(`busy_timeout = ${BUSY_TIMEOUT_MS}`);
  }
}

const PATCHABLE = ['signature_html', 'autonomy_level', 'rules_scope_granted', 'out_of_office'] as const;

export function createSettingsFamily({ database, queue, now }: Engine): CommandFamily {
  const sql = createSql(database);
  const { read, change } = keptSettings(database);

  const answer = (request_id: number, account_id: string) => {
    const settings = read(account_id);
    const names = Object.keys(settings);
    const summary = names.length ? `Set for this account: ${names.join(', ')}` : 'Nothing is set for this account.';
    return { event: 'settings' as const, request_id, account_id, summary, settings };
  };

  return {
    handlers: {
      get_settings: ({ request_id, account_id }) => answer(request_id, account_id),

      set_settings({ request_id, account_id, patch }) {
        // Names outside the list are dropped without an error. A null is kept, as it differs from
        // undefined: a patch of signature_html null and colour red hands on just the null
        // signature.
        const known = PATCHABLE.filter((name) => patch[name] !== undefined);
        change(account_id, Object.fromEntries(known.map((name) => [name, patch[name]])));
        return answer(request_id, account_id);
      },

      probe_store_write({ request_id }) {
        const startMs = performance.now();
        const elapsed = () => Math.round(performance.now() - startMs);
        try {
          // The same row is replaced each time, so probing doesn't make the table grow.
          soon(database, () => sql('INSERT OR REPLACE INTO write_probe (id, at_ms) VALUES (1, ?)').run(now()));
          // What the user does to mail is noted there first.
          soon(queue, () => queue.exec('BEGIN IMMEDIATE; ROLLBACK'));
          return { event: 'store_write_probe', request_id, ok: true, elapsed_ms: elapsed() };
        } catch (error) {
          const reason = error instanceof Error ? error.message : 'the store does not answer';
          // A failed probe is a regular answer with its reason, not an error of the command.
          return { event: 'store_write_probe', request_id, ok: false, elapsed_ms: elapsed(), error: reason };
        }
      },
    },
  };
}
