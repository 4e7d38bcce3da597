/** Reads all mail of an account, or of one of its folders, from the oldest to the newest. */
import type { MessageModel } from '../../src/engine/mail.ts';
import { labelOf } from './attachmentIndex.ts';
import { MESSAGE_COLUMNS, messageModel, type MessageModelRow } from './messages.ts';
import type { Sql } from './statements.ts';

const THREADS_AT_ONCE = 250;
/** What is sorted at once. */
const MONTH_MS = 30 * 86_400_000;

export function hasFolder(sql: Sql, accountId: string, folder: string): boolean {
  const found = sql(
    `SELECT 1 FROM account_folder WHERE account_id = @accountId AND role = @folder
     UNION ALL SELECT 1 FROM thread_label WHERE account_id = @accountId AND folder = @folder LIMIT 1`,
  );
  return found.get({ accountId, folder }) !== undefined;
}

/**
 * Returns the rows of the messages. It looks for them in short steps, from the newest conversation back: where two are
 * joined in between, the older one takes the messages, so that none is passed over.
 */
export function* findInOrder(sql: Sql, accountId: string, folder: string | null): Generator<void, number[]> {
  const months = new Map<number, Map<number, number>>();
  const inFolder = `AND thread_id IN (SELECT thread_id FROM thread_label WHERE account_id = @accountId AND folder = @folder)
    AND instr(message.labels_json, @label) > 0`;
  const rows = sql(
    `SELECT message.row_id, date_ms FROM thread CROSS JOIN message USING (thread_id)
     WHERE thread.row_id > @after AND thread.row_id <= @upTo AND thread.account_id = @accountId
       ${folder === null ? '' : inFolder}`,
  ).raw();
  let upTo = (sql('SELECT max(row_id) FROM thread').pluck().get() as number | null) ?? 0;
  for (; upTo > 0; upTo -= THREADS_AT_ONCE) {
    const values = { accountId, upTo, after: upTo - THREADS_AT_ONCE };
    const found = rows.all(folder === null ? values : { ...values, folder, label: labelOf(folder) });
    for (const [row, dateMs] of found as [number, number][]) {
      const month = Math.floor(dateMs / MONTH_MS);
      if (!months.has(month)) months.set(month, new Map());
      months.get(month)!.set(row, dateMs);
    }
    yield;
  }
  const inOrder: number[] = [];
  for (const month of [...months.keys()].sort((one, other) => one - other)) {
    const sorted = [...months.get(month)!].sort(([row, ms], [otherRow, otherMs]) => ms - otherMs || row - otherRow);
    for (const [row] of sorted) inOrder.push(row);
    yield;
  }
  return inOrder;
}

/** Nothing, when it is no longer there. */
export function messageOfRow(sql: Sql, accountId: string, row: number): MessageModel | undefined {
  const found = sql(`SELECT ${MESSAGE_COLUMNS} FROM message WHERE row_id = ? AND account_id = ?`).get(row, accountId);
  return found ? messageModel(found as MessageModelRow) : undefined;
}
