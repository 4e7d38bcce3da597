/**
 * Changes to messages, in the order in which the user made them. With a connection each is answered when the server
 * has done it. Without one it shows in the store at once and waits here, across restarts, until the account is online.
 */
import type { OfflineOpFailure } from '../../src/engine/events.ts';
import type { FlagTask, MailTaskOp, MessageTask } from '../../src/engine/tasks.ts';
import type { AccountSession, Engine, ServerCopy } from '../types.ts';
import {
  copyToMove,
  createMessageChanges,
  isFinal,
  knownPath,
  MESSAGE_GONE,
  showFlag,
  type MessageChange,
  type Target,
} from './messageChanges.ts';
import { DONE, refuse, textOf, type Verdict } from './verdict.ts';

/** How long the user's program waits for the server before the change counts as waiting. */
const PATIENCE_MS = 20_000;
const BATCH_SIZE = 300;

interface ChangeRow {
  op_id: number;
  account_id: string;
  message_id: string;
  task_json: string;
  target_json: string;
  is_shown: 0 | 1;
  error: string | null;
}

/** With what is needed to take the change back in the store: the flag of before, or the copy that was moved. */
type StoredTarget = Target & { before?: boolean; moved?: { copy: ServerCopy; path: string } };

export function createChangeQueue(engine: Engine) {
  const { store, queue: db } = engine;
  const waiting = new Map<number, (verdict: Verdict) => void>();
  const insert = db.prepare('INSERT INTO change (account_id, message_id, task_json, target_json) VALUES (?, ?, ?, ?)');
  const next = db.prepare<[string], ChangeRow>(
    `SELECT * FROM change WHERE account_id = ? AND status = 'waiting' ORDER BY op_id LIMIT ${BATCH_SIZE}`,
  );
  const byId = db.prepare<[number], ChangeRow>(`SELECT * FROM change WHERE op_id = ? AND status = 'waiting'`);
  const markShown = db.prepare('UPDATE change SET is_shown = 1, target_json = ? WHERE op_id = ?');
  const remove = db.prepare('DELETE FROM change WHERE op_id = ?');
  const fail = db.prepare(`UPDATE change SET status = 'failed', error = ? WHERE op_id = ?`);
  const failed = db.prepare<[], ChangeRow>(`SELECT * FROM change WHERE status = 'failed' ORDER BY op_id`);
  const dismiss = db.prepare(`DELETE FROM change WHERE op_id = ? AND account_id = ? AND status = 'failed'`);

  function answer(opId: number, verdict: Verdict): boolean {
    const settle = waiting.get(opId);
    waiting.delete(opId);
    settle?.(verdict);
    return settle !== undefined;
  }

  /** The change shows in the store, and whoever asked for it is told that it is safe here. */
  function postpone(row: ChangeRow): void {
    try {
      if (!row.is_shown) show(row);
    } catch (error) {
      // On a full disk, for example. The change itself is safe, and the server will get it.
      engine.log(`a waiting change could not be shown: ${error instanceof Error ? error.name : 'error'}`);
    }
    answer(row.op_id, DONE);
  }

  /** Changes the store as the server will be changed. Labels wait for the server: only it can copy a message. */
  function show({ op_id, account_id, message_id, ...row }: ChangeRow): void {
    const task = JSON.parse(row.task_json) as MessageTask;
    const target = JSON.parse(row.target_json) as StoredTarget;
    const copies = store.copies(message_id);
    const destination = task.op === 'archive' ? 'archive' : task.op === 'move' ? task.to : undefined;
    if (destination !== undefined) {
      const path = knownPath(store, account_id, destination);
      const origin = task.op === 'move' && task.from ? knownPath(store, account_id, task.from) : undefined;
      const copy = path === undefined ? undefined : copyToMove(store, account_id, copies, path, origin);
      if (path !== undefined && typeof copy === 'object') target.moved = { copy, path };
    }
    // Noted first: a move that only the store knew of would pass for one that the server has done.
    markShown.run(JSON.stringify({ ...target, copies: copies.length > 0 ? copies : target.copies }), op_id);
    if (target.moved) {
      const { copy, path } = target.moved;
      const [from, to] = [copy.path, path].map((one) => ({ accountId: account_id, path: one }));
      engine.publish(store.moveCopies(from!, to!, null, new Map([[copy.uid, null]])));
    }
    if (task.op === 'set_unread' || task.op === 'set_starred') showFlagOn(account_id, message_id, task);
  }

  function showFlagOn(accountId: string, messageId: string, task: FlagTask): void {
    for (const { path, uid } of store.copies(messageId)) {
      engine.publish(showFlag(store, accountId, path, [{ messageId, uid }], task));
    }
  }

  function takeBack({ account_id, message_id, is_shown, ...row }: ChangeRow, error: string): void {
    if (!is_shown) return;
    const task = JSON.parse(row.task_json) as MessageTask;
    const { before, moved } = JSON.parse(row.target_json) as StoredTarget;
    if (task.op === 'set_unread') showFlagOn(account_id, message_id, { ...task, unread: before ?? false });
    if (task.op === 'set_starred') showFlagOn(account_id, message_id, { ...task, starred: before ?? false });
    const now = moved && store.copies(message_id).find(({ path }) => path === moved.path);
    if (!moved || !now) return;
    if (error === MESSAGE_GONE) {
      // It is not where it was either. A copy with a number of the server's own has been met in the new place.
      if (now.uid < 0) engine.publish(store.removeCopies({ accountId: account_id, path: now.path }, [now.uid]));
      return;
    }
    const [from, to] = [moved.path, moved.copy.path].map((path) => ({ accountId: account_id, path }));
    const uids = new Map([[now.uid, moved.copy.uid > 0 ? moved.copy.uid : null]]);
    engine.publish(store.moveCopies(from!, to!, moved.copy.uidValidity, uids));
  }

  function finish(opId: number, error: string | undefined): void {
    // Read again: while the server worked, the change may have been shown and answered, or its account removed.
    const row = byId.get(opId);
    if (!row) return;
    if (error === undefined) {
      remove.run(row.op_id);
      answer(row.op_id, DONE);
      return;
    }
    takeBack(row, error);
    if (!row.is_shown && answer(row.op_id, refuse(error))) {
      remove.run(row.op_id);
      return;
    }
    fail.run(error, row.op_id);
    engine.emit({ event: 'offline_op_failed', ...toFailure({ ...row, error }) });
  }

  return {
    /** Settles when the server has done it, has refused it, or cannot be asked now. */
    async add(accountId: string, task: MessageTask): Promise<Verdict> {
      const message = store.message(task.message_id);
      if (message?.account_id !== accountId) return refuse('not_found: this message is not on this device');
      const before =
        task.op === 'set_unread' ? !message.is_read : task.op === 'set_starred' ? message.is_starred : undefined;
      const target: StoredTarget = {
        messageIdHeader: message.message_id_header ?? '',
        copies: store.copies(task.message_id),
        before,
      };
      const { lastInsertRowid } = insert.run(accountId, task.message_id, JSON.stringify(task), JSON.stringify(target));
      const opId = Number(lastInsertRowid);
      const postponeNow = () => {
        const row = byId.get(opId);
        if (row) postpone(row);
        else answer(opId, refuse('not_found: this account was removed'));
      };
      return new Promise((settle) => {
        const timer = setTimeout(postponeNow, PATIENCE_MS);
        waiting.set(opId, (verdict) => (clearTimeout(timer), settle(verdict)));
        if (!engine.accounts.get(accountId)?.isOnline()) postponeNow();
      });
    },

    /** Does what waits for this account. Rejects with `ServerFailure` when the server cannot be asked. */
    async carryOut(session: AccountSession): Promise<void> {
      const accountId = session.config.account_id;
      const changes = createMessageChanges({ store, session, publish: engine.publish });
      for (;;) {
        const rows = next.all(accountId);
        const batch = sameTask(rows);
        const [first] = batch;
        if (!first) return;
        const task = JSON.parse(first.task_json) as MessageTask;
        const carryOut = async (some: ChangeRow[]) => {
          const refusals = await changes.carryOut(task, some.map(toChange));
          for (const { op_id } of some) finish(op_id, refusals.get(op_id));
        };
        try {
          await carryOut(batch);
        } catch (error) {
          if (!isFinal(error)) {
            for (const { op_id } of rows) {
              const row = byId.get(op_id);
              if (row) postpone(row);
            }
            throw error;
          }
          // One message that the server refuses must not take the others with it.
          for (const row of batch) {
            if (!byId.get(row.op_id)) continue;
            await (batch.length > 1 ? carryOut([row]) : Promise.reject(error)).catch((reason: unknown) => {
              if (!isFinal(reason)) throw reason;
              finish(row.op_id, textOf(reason));
            });
          }
        }
      }
    },

    /** Lists a failure of something that has no message of its own, such as a draft that the server does not take. */
    announce(accountId: string, op: MailTaskOp, error: string): void {
      const { lastInsertRowid } = insert.run(accountId, '', JSON.stringify({ op }), '{}');
      const opId = Number(lastInsertRowid);
      fail.run(error, opId);
      engine.emit({
        event: 'offline_op_failed',
        op_id: opId,
        account_id: accountId,
        kind: op,
        message_id: '',
        status: 'failed',
        error,
      });
    },

    hasWork: (accountId: string): boolean => next.get(accountId) !== undefined,
    failures: (): OfflineOpFailure[] => failed.all().map(toFailure),
    dismiss: (accountId: string, opId: number): boolean => dismiss.run(opId, accountId).changes > 0,
  };
}

const toChange = ({ op_id, message_id, target_json, is_shown }: ChangeRow): MessageChange => ({
  opId: op_id,
  isShown: is_shown === 1,
  messageId: message_id,
  target: JSON.parse(target_json) as Target,
});

const toFailure = ({ op_id, account_id, message_id, task_json, error }: ChangeRow): OfflineOpFailure => ({
  op_id,
  account_id,
  kind: (JSON.parse(task_json) as MessageTask).op,
  message_id,
  status: 'failed',
  error: error ?? '',
});

/**
 * What one command can do: the same change to different messages. It may overtake changes to other messages, never an
 * earlier one to its own.
 */
function sameTask(rows: ChangeRow[]): ChangeRow[] {
  const essence = ({ task_json }: ChangeRow) => JSON.stringify({ ...JSON.parse(task_json), message_id: undefined });
  const wanted = rows[0] && essence(rows[0]);
  const seen = new Set<string>();
  return rows.filter((row) => {
    const isFirst = !seen.has(row.message_id);
    seen.add(row.message_id);
    return isFirst && essence(row) === wanted;
  });
}
