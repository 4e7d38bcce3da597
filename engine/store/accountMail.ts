/**
 * Takes all mail of an account away, or puts it under another id. There can be years of it, so the work comes in slices:
 * each step of an iteration is one short transaction, and in between there is time for everybody else. It is noted
 * first and stays noted until its end: what was interrupted goes on when it is begun again.
 */
import { isPlatformShapedAccountId } from '../../src/engine/accounts.ts';
import { IS_MORE_THAN_LEARNED } from './contacts.ts';
import { countedKeys } from './conversations.ts';
import type { KeyedDatabase } from './open.ts';
import type { Sql } from './statements.ts';

/** An account goes away, or goes on under another id. */
export interface AccountChange {
  accountId: string;
  newId: string | null;
  /** "moved": its mail is where it belongs, and only the file is still to be tidied. */
  stage: 'noted' | 'moving' | 'moved';
}

const SLICE_MS = 15;
const MESSAGES_AT_ONCE = 20;
const ROWS_AT_ONCE = 100;
const PAGES_AT_ONCE = 16;

/**
 * What stays of a mailbox in the cloud, which may only not be listed for now: whom the user has typed or taken off the list. Nobody
 * asked whether that may go.
 */
const LEFT_OF_CLOUD: Partial<Record<string, string>> = {
  contact: `(${IS_MORE_THAN_LEARNED} OR is_deleted)`,
  contact_address:
    'contact_id IN (SELECT contact_id FROM contact WHERE contact.account_id = contact_address.account_id)',
};

const FOLDER_TABLES = ['account_folder', 'account_folder_meta', 'served_by'];
const TABLES_BESIDE = [
  'send_submission',
  'engine_resend_job',
  'account_settings',
  'contact',
  'contact_address',
  'ruled_task',
  'left_message',
];

interface ThreadRow {
  row_id: number;
  thread_id: string;
  unread_count: number;
}

/** `work` does a little at a time, and answers whether there is more. */
export function* inSlices(db: KeyedDatabase, work: () => boolean): Generator<void> {
  let workMs = SLICE_MS / 4;
  const slice = db.transaction(() => {
    const endMs = performance.now() + workMs;
    while (work()) if (performance.now() >= endMs) return true;
    return false;
  });
  for (let startedMs = performance.now(); slice.immediate(); startedMs = performance.now()) {
    // How long it takes to write a slice down at its end depends on the machine, and on what else it does.
    const tookMs = performance.now() - startedMs;
    workMs = Math.min(SLICE_MS, Math.max(1, (workMs * SLICE_MS) / tookMs));
    yield;
  }
}

/** Joins pieces of the search index: those of the same size where there are many, or all of them. */
export function joinIndex(db: KeyedDatabase, sql: Sql, which: 'many' | 'all'): Generator<void> {
  const countChanges = () => sql('SELECT total_changes()').pluck().get() as number;
  const pages = which === 'all' ? -PAGES_AT_ONCE : PAGES_AT_ONCE;
  return inSlices(db, () => {
    const before = countChanges();
    sql(`INSERT INTO thread_search (thread_search, rank) VALUES ('merge', ${pages})`).run();
    // The order itself counts as one.
    return countChanges() - before > 1;
  });
}

/** Makes the file as small as what is in it. */
export function freeRoom(db: KeyedDatabase): Generator<void> {
  const countFree = () => db.pragma('freelist_count', { simple: true }) as number;
  return inSlices(db, () => {
    const before = countFree();
    db.pragma(`incremental_vacuum(${PAGES_AT_ONCE})`);
    return countFree() < before;
  });
}

export type AccountMail = ReturnType<typeof createAccountMail>;

/** Calls back when mailboxes have gone or changed their account. */
export function createAccountMail(db: KeyedDatabase, sql: Sql, onMailboxesChanged: () => void) {
  const setStage = (accountId: string, stage: AccountChange['stage'] | 'gone') =>
    sql('UPDATE account_change SET stage = ? WHERE account_id = ?').run(stage, accountId);

  const countThreads = (accountId: string) =>
    sql('SELECT count(*) FROM thread WHERE account_id = ?').pluck().get(accountId) as number;

  const nextThread = (accountId: string) =>
    sql('SELECT row_id, thread_id, unread_count FROM thread WHERE account_id = ? LIMIT 1').get(accountId) as
      | ThreadRow
      | undefined;

  const nextMessages = (accountId: string, threadId: string) =>
    sql('SELECT row_id FROM message WHERE thread_id = ? AND account_id = ? LIMIT ?')
      .pluck()
      .all(threadId, accountId, MESSAGES_AT_ONCE) as number[];

  function removeNext(accountId: string, removed: string[]): boolean {
    const removeRows = (table: string) => {
      const isLeft = (isPlatformShapedAccountId(accountId) && LEFT_OF_CLOUD[table]) || 'false';
      const rows = `${table} WHERE account_id = ? AND NOT ${isLeft} LIMIT ${ROWS_AT_ONCE}`;
      return sql(`DELETE FROM ${rows}`).run(accountId).changes > 0;
    };
    const thread = nextThread(accountId);
    // The numbers of mailboxes are given again, so they go when no copy is left.
    if (!thread) return ['thread_counts', 'mentioned', ...FOLDER_TABLES, ...TABLES_BESIDE, 'mailbox'].some(removeRows);
    const messages = nextMessages(accountId, thread.thread_id);
    for (const row of messages) {
      for (const table of ['known_copy', 'wished_copy']) sql(`DELETE FROM ${table} WHERE message_row = ?`).run(row);
      sql('DELETE FROM message WHERE row_id = ?').run(row);
    }
    if (messages.length === MESSAGES_AT_ONCE) return true;
    for (const table of ['thread_label', 'mentioned', 'thread']) {
      sql(`DELETE FROM ${table} WHERE thread_id = ?`).run(thread.thread_id);
    }
    sql('DELETE FROM thread_search WHERE rowid = ?').run(thread.row_id);
    removed.push(thread.thread_id);
    return true;
  }

  /** Gives the conversations that went with each slice. */
  function* remove(accountId: string): Generator<string[]> {
    let removed: string[] = [];
    for (const _ of inSlices(db, () => removeNext(accountId, removed))) {
      yield removed;
      removed = [];
    }
    // The same mail will count anew for the contacts that are left.
    const counts = 'sent_count = 0, received_count = 0, last_interaction_ms = 0';
    sql(`UPDATE contact SET ${counts} WHERE account_id = ?`).run(accountId);
    onMailboxesChanged();
    yield removed;
  }

  const moveRows = (table: string, from: string, to: string) =>
    sql(`UPDATE OR REPLACE ${table} SET account_id = ? WHERE account_id = ? LIMIT ${ROWS_AT_ONCE}`).run(to, from)
      .changes > 0;

  /** What does not come again with the mail. What the heir has itself stays as it is. */
  const handOver = db.transaction((accountId: string, heir: string) => {
    const typed = `SELECT contact_id FROM contact WHERE account_id = @accountId
      AND (${IS_MORE_THAN_LEARNED} OR is_deleted)`;
    for (const rows of [
      `contact_address SET account_id = @heir WHERE contact_id IN (${typed})`,
      `contact SET account_id = @heir WHERE contact_id IN (${typed})`,
      'account_settings SET account_id = @heir WHERE true',
      'send_submission SET account_id = @heir WHERE true',
      'engine_resend_job SET account_id = @heir WHERE true',
    ]) {
      sql(`UPDATE OR IGNORE ${rows} AND account_id = @accountId`).run({ accountId, heir });
    }
  });

  function moveNext(from: string, to: string): boolean {
    const thread = nextThread(from);
    if (!thread) return ['mentioned', ...TABLES_BESIDE].some((table) => moveRows(table, from, to));
    const messages = nextMessages(from, thread.thread_id);
    for (const row of messages) sql('UPDATE message SET account_id = ? WHERE row_id = ?').run(to, row);
    if (messages.length === MESSAGES_AT_ONCE) return true;
    for (const table of ['thread_label', 'mentioned', 'thread']) {
      sql(`UPDATE ${table} SET account_id = ? WHERE thread_id = ?`).run(to, thread.thread_id);
    }
    const folders = sql('SELECT folder FROM thread_label WHERE thread_id = ?')
      .pluck()
      .all(thread.thread_id) as string[];
    for (const folder of countedKeys(folders)) {
      const isUnread = thread.unread_count > 0 ? 1 : 0;
      for (const [accountId, one] of [
        [from, -1],
        [to, 1],
      ] as const) {
        sql(
          `INSERT INTO thread_counts (account_id, folder, total, unread) VALUES (?, ?, ?, ?)
           ON CONFLICT DO UPDATE SET total = total + excluded.total, unread = unread + excluded.unread`,
        ).run(accountId, folder, one, one * isUnread);
      }
    }
    return true;
  }

  function* move(from: string, to: string, isBegun: boolean): Generator<string[]> {
    if (!isBegun) {
      // One of the two has only begun to collect its mail, and that comes again: the new id, or the old one where an
      // earlier call has moved the mail and its answer got lost.
      const [younger, older] = countThreads(from) < countThreads(to) ? ([from, to] as const) : ([to, from] as const);
      handOver(younger, older);
      yield* remove(younger);
      if (younger === from) return;
      db.transaction(() => {
        // Something may have come in between.
        for (const _ of remove(to));
        for (const table of ['mailbox', ...FOLDER_TABLES]) while (moveRows(table, from, to));
        setStage(from, 'moving');
      }).immediate();
      onMailboxesChanged();
    }
    for (const _ of inSlices(db, () => moveNext(from, to))) yield [];
    sql('DELETE FROM thread_counts WHERE account_id = ?').run(from);
  }

  const save = (accountId: string, newId: string | null, stage: string) =>
    sql('INSERT OR REPLACE INTO account_change (account_id, new_id, stage) VALUES (?, ?, ?)').run(
      accountId,
      newId,
      stage,
    );

  return {
    note(accountId: string, newId: string | null): void {
      save(accountId, newId, 'noted');
      if (newId !== null) return;
      // Whoever handed its mailbox over to this one may have it back.
      sql(`DELETE FROM account_change WHERE new_id = ? AND stage IN ('expected', 'gone')`).run(accountId);
    },

    noted: () =>
      sql(
        `SELECT account_id AS accountId, new_id AS newId, stage FROM account_change
         WHERE stage NOT IN ('expected', 'gone')`,
      ).all() as AccountChange[],

    hasMail: (accountId: string): boolean => nextThread(accountId) !== undefined,

    /** The mail of an account will go on under another id, which reads nothing until then. */
    expect: (accountId: string, newId: string): void => void save(accountId, newId, 'expected'),

    expectNothing: (newId: string): void =>
      void sql(`DELETE FROM account_change WHERE new_id = ? AND stage = 'expected'`).run(newId),

    isExpecting: (newId: string): boolean =>
      sql(`SELECT 1 FROM account_change WHERE new_id = ? AND stage = 'expected'`).get(newId) !== undefined,

    /** Whether the mailbox is another account's now. */
    isGone: (accountId: string): boolean =>
      sql(`SELECT 1 FROM account_change WHERE account_id = ? AND stage = 'gone'`).get(accountId) !== undefined,

    remove,
    handOver,

    carryOut: ({ accountId, newId, stage }: AccountChange): Generator<string[]> =>
      newId === null ? remove(accountId) : move(accountId, newId, stage === 'moving'),

    /** What is left to tidy needs no name. One that is linked in the cloud will be announced again, and keeps its own. */
    end({ accountId, newId }: AccountChange): void {
      save('', null, 'moved');
      if (newId !== null && isPlatformShapedAccountId(accountId)) setStage(accountId, 'gone');
      else sql('DELETE FROM account_change WHERE account_id = ?').run(accountId);
    },

    /** Until then the search index keeps words of removed mail, and the file its room. */
    *tidy(): Generator<void> {
      yield* joinIndex(db, sql, 'all');
      yield* freeRoom(db);
      sql(`DELETE FROM account_change WHERE stage = 'moved'`).run();
    },
  };
}
