/**
 * What outlives an erase of all mail on this computer: what the user set for each mailbox, its rules, contacts that he entered, and
 * sends that are not settled, without which their drafts could leave a second time. The letters that are open stay too.
 */
import type { LetterName } from '../src/engine/events.ts';
import { openQueueDatabase, QUEUE } from './outbound/queueDatabase.ts';
import { IS_MORE_THAN_LEARNED } from './store/contacts.ts';
import type { KeyedDatabase } from './store/open.ts';
import { STORE_LAYOUT } from './store/schema.ts';
import { openStore, writeSurvivors } from './store/storeFile.ts';

/** The last two name work that was begun: an account that goes away, and files with mail in them that are to be deleted. */
const KEPT_WHOLE = ['account_settings', 'send_submission', 'engine_resend_job', 'account_change', 'unfinished_file'];

/** Runs while no engine has the files open. They stay, and what is written here follows them once they are deleted. */
export function writeAllSurvivors(storePath: string, queuePath: string, keyHex: string, open: LetterName[]): void {
  const { db: store } = openStore(storePath, keyHex);
  const { db: queue } = openQueueDatabase(queuePath, keyHex);
  try {
    writeSurvivors(storePath, keyHex, STORE_LAYOUT, (heir) => {
      for (const table of KEPT_WHOLE) copy(store, heir, table);
      const ownContacts = `${IS_MORE_THAN_LEARNED} AND is_deleted = 0`;
      copy(store, heir, 'contact', ownContacts);
      // The same mail teaches it again.
      heir.exec('UPDATE contact SET sent_count = 0, received_count = 0, last_interaction_ms = 0');
      copy(
        store,
        heir,
        'contact_address',
        `(account_id, contact_id) IN (SELECT account_id, contact_id FROM contact WHERE ${ownContacts})`,
      );
    });
    queue.exec('CREATE TEMP TABLE staying (account_id TEXT, draft_id TEXT)');
    queue.exec('INSERT INTO staying SELECT account_id, draft_id FROM submission');
    const stay = queue.prepare('INSERT INTO staying VALUES (?, ?)');
    for (const { account_id, draft_id } of open) stay.run(account_id, draft_id);
    writeSurvivors(queuePath, keyHex, QUEUE.layout, (heir) => {
      // A number that was given once is not given again.
      for (const table of ['sqlite_sequence', 'spent_intent', 'submission', 'local_rule']) copy(queue, heir, table);
      for (const table of ['draft', 'upload', 'scheduled_send']) {
        copy(queue, heir, table, '(account_id, draft_id) IN (SELECT account_id, draft_id FROM staying)');
      }
    });
  } finally {
    queue.close();
    store.close();
  }
}

function copy(from: KeyedDatabase, to: KeyedDatabase, table: string, where = 'true'): void {
  const rows = from.prepare(`SELECT * FROM ${table} WHERE ${where}`).raw();
  const names = rows.columns().map(({ name }) => name);
  const insert = to.prepare(`INSERT INTO ${table} (${names.join()}) VALUES (${names.map(() => '?').join()})`);
  for (const row of rows.iterate()) insert.run(row);
}
