/** The changes that wait for a server, in the order in which the user made them: here, and on the disk for the next start. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { OfflineOpFailure } from '../../src/engine/events.ts';
import { folderKey } from '../../src/engine/mail.ts';
import type { MailTaskOp, MessageTask } from '../../src/engine/tasks.ts';
import type { ServerCopy } from '../store/types.ts';
import type { Verdict } from './verdict.ts';

/** What one command to a server takes. */
const BATCH_SIZE = 300;
/** Undo is offered for a moment. */
const MOST_GIVEN = 1000;

export interface WaitingChange {
  opId: number;
  accountId: string;
  messageId: string;
  task: MessageTask;
  /**
   * Where the message was when the user changed it, or where his earlier changes have put it since. None where it is to be
   * followed wherever it lies.
   */
  places: ServerCopy[];
  /** An earlier try may have done it, or a part of it, without an answer. */
  wasTried: boolean;
  /** How often all folders were looked through for it in vain. */
  looks: number;
  /** Of the rule that wants it, if it was not the user himself. */
  ruleId?: number;
  /** The copies that bore a category before it was given, by their ids at the provider. */
  earlier?: string[];
  /** Whoever made the change, and may still wait to hear what became of it. */
  asker?: Asker;
}

export interface Asker {
  isWaiting: boolean;
  tell(verdict: Verdict): void;
}

export type NewChange = Pick<WaitingChange, 'accountId' | 'messageId' | 'task' | 'places' | 'ruleId' | 'asker'>;

interface ChangeRow {
  op_id: number;
  account_id: string;
  message_id: string;
  task_json: string;
  target_json: string;
  error: string | null;
  rule_id: number | null;
}

/** Categories are no folders, and their provider's interface is no mail server: neither waits for the other. */
export const isOfCategory = ({ task }: Pick<WaitingChange, 'task'>): boolean => 'as' in task && task.as === 'category';

/** Whether it is about where a message lies. */
export const isOfPlace = (change: Pick<WaitingChange, 'task'>): boolean =>
  !isOfCategory(change) && !['set_unread', 'set_starred'].includes(change.task.op);

/** Whether it takes messages out of a folder. */
const isDeparture = (change: WaitingChange): boolean =>
  ['move', 'archive', 'remove_label'].includes(change.task.op)
    ? !isOfCategory(change)
    : change.task.op === 'add_label' && ['spam', 'trash'].includes(folderKey(change.task.label));

interface Target {
  copies?: ServerCopy[];
  earlier?: string[];
  /** No server was asked for it yet. */
  isUntried?: boolean;
}

export function createWaitingChanges(db: Database) {
  const insert = db.prepare(
    'INSERT INTO change (account_id, message_id, task_json, target_json, rule_id) VALUES (?, ?, ?, ?, ?)',
  );
  const waiting = db.prepare<[], ChangeRow>(`SELECT * FROM change WHERE status = 'waiting' ORDER BY op_id`);
  const remove = db.prepare('DELETE FROM change WHERE op_id = ?');
  const noteTarget = db.prepare('UPDATE change SET target_json = ? WHERE op_id = ?');
  const noteTask = db.prepare('UPDATE change SET task_json = ? WHERE op_id = ?');
  const keepGiven = db.prepare(`UPDATE change SET status = 'given' WHERE op_id = ?`);
  const latestGiven = db.prepare<[string, string, string], ChangeRow>(
    `SELECT * FROM change WHERE account_id = ? AND status = 'given' AND message_id = ?
       AND task_json ->> '$.label.custom' = ? ORDER BY op_id DESC LIMIT 1`,
  );
  const fail = db.prepare(`UPDATE change SET status = 'failed', error = ? WHERE op_id = ?`);
  const failed = db.prepare<[], ChangeRow>(`SELECT * FROM change WHERE status = 'failed' ORDER BY op_id`);
  const dismiss = db.prepare(`DELETE FROM change WHERE op_id = ? AND account_id = ? AND status = 'failed'`);
  // What would take messages back into a folder that is being deleted.
  const ofFolder = `status = 'held' AND account_id = ? AND json_extract(task_json, '$.to.custom') = ?`;
  const hold = db.prepare(`UPDATE change SET status = 'held' WHERE op_id = ?`);
  const release = db.prepare<[accountId: string, path: string], ChangeRow>(
    `UPDATE change SET status = 'waiting' WHERE ${ofFolder} RETURNING *`,
  );
  const drop = db.prepare(`DELETE FROM change WHERE ${ofFolder}`);
  const heldFolders = db
    .prepare<[accountId: string], string>(
      `SELECT DISTINCT json_extract(task_json, '$.to.custom') FROM change WHERE status = 'held' AND account_id = ?`,
    )
    .pluck();
  const byAccount = new Map<string, Map<number, WaitingChange>>();
  const byMessage = new Map<string, WaitingChange[]>();

  function keep(change: WaitingChange): void {
    const ofAccount = byAccount.get(change.accountId) ?? new Map<number, WaitingChange>();
    byAccount.set(change.accountId, ofAccount.set(change.opId, change));
    byMessage.set(change.messageId, [...(byMessage.get(change.messageId) ?? []), change]);
  }

  /** How the user gave it last. */
  function givenBefore({ accountId, messageId, task }: WaitingChange): ChangeRow | undefined {
    if (task.op !== 'remove_label' || !task.is_undo) return undefined;
    return latestGiven.get(accountId, messageId, folderKey(task.label));
  }

  function leave(change: WaitingChange): void {
    byAccount.get(change.accountId)?.delete(change.opId);
    const left = (byMessage.get(change.messageId) ?? []).filter((one) => one !== change);
    if (left.length > 0) byMessage.set(change.messageId, left);
    else byMessage.delete(change.messageId);
  }

  /** We have moved messages, and these changes to them still wait. What it answers is to be called once that is written. */
  function relocate(changes: WaitingChange[], placesOf: (messageId: string) => ServerCopy[]): () => void {
    const moved = changes
      .filter((change) => !isOfCategory(change))
      .map((change) => ({ change, copies: placesOf(change.messageId) }));
    for (const { change, copies } of moved) {
      const target: Target = { copies, isUntried: !change.wasTried };
      noteTarget.run(JSON.stringify(target), change.opId);
    }
    return () => {
      for (const { change, copies } of moved) change.places = copies;
    };
  }

  /** What the disk has no room for shows only when it is written down at the end: what is here follows it, never leads. */
  const writeDown = db.transaction((work: () => void) => work());

  db.prepare(
    `DELETE FROM change WHERE status = 'given' AND op_id <=
       (SELECT op_id FROM change WHERE status = 'given' ORDER BY op_id DESC LIMIT 1 OFFSET ?)`,
  ).run(MOST_GIVEN);

  function restore(row: ChangeRow): WaitingChange {
    const { copies = [], earlier, isUntried = false } = JSON.parse(row.target_json) as Target;
    const change: WaitingChange = {
      opId: row.op_id,
      accountId: row.account_id,
      messageId: row.message_id,
      task: JSON.parse(row.task_json) as MessageTask,
      places: copies,
      wasTried: !isUntried,
      looks: 0,
      ...(row.rule_id === null ? {} : { ruleId: row.rule_id }),
      ...(earlier && { earlier }),
    };
    keep(change);
    return change;
  }

  function write({ accountId, messageId, task, places, ruleId }: NewChange): number {
    const target: Target = { copies: places, isUntried: true };
    const values = [accountId, messageId, JSON.stringify(task), JSON.stringify(target), ruleId ?? null];
    return Number(insert.run(...values).lastInsertRowid);
  }

  waiting.all().forEach(restore);

  return {
    /** An account was removed, or goes on under another id; on the disk that is done. Answers the changes that are gone. */
    moveAccount(from: string, to: string | undefined): WaitingChange[] {
      const moved = [...(byAccount.get(from)?.values() ?? [])];
      for (const change of moved) leave(change);
      if (to === undefined) return moved;
      for (const change of moved) keep(Object.assign(change, { accountId: to }));
      return [];
    },

    /** The account has another server; on the disk that is done. */
    forgetPlaces(accountId: string): void {
      for (const change of byAccount.get(accountId)?.values() ?? []) change.places = [];
    },

    /** They are safe when this returns. */
    add(changes: NewChange[]): void {
      const added: WaitingChange[] = [];
      writeDown(() => {
        for (const change of changes) added.push({ ...change, opId: write(change), wasTried: false, looks: 0 });
      });
      for (const change of added) keep(change);
    },

    /** Answers those whose task is now another. */
    revise(accountId: string, taskOf: (task: MessageTask) => MessageTask): WaitingChange[] {
      const revised = [...(byAccount.get(accountId)?.values() ?? [])].filter(({ task }) => taskOf(task) !== task);
      writeDown(() => revised.forEach(({ opId, task }) => noteTask.run(JSON.stringify(taskOf(task)), opId)));
      for (const change of revised) change.task = taskOf(change.task);
      return revised;
    },

    /** Notes moves into a folder that are to be made only if it stays. Until then they are here for nobody. */
    hold(moves: NewChange[]): void {
      let noteHere = () => {};
      writeDown(() => {
        for (const move of moves) hold.run(write(move));
        // The folder takes them along into the Trash, and the user has wanted them elsewhere before.
        const earlier = moves.flatMap(({ messageId }) => byMessage.get(messageId) ?? []);
        noteHere = relocate(earlier, () => []);
      });
      noteHere();
    },
    release: (accountId: string, path: string): WaitingChange[] => release.all(accountId, path).map(restore),
    drop: (accountId: string, path: string): void => void drop.run(accountId, path),
    heldFolders: (accountId: string): string[] => heldFolders.all(accountId),

    /** They are in vain, or have failed and are told to whoever still waits for them. */
    remove(changes: WaitingChange[]): void {
      writeDown(() => changes.forEach(({ opId }) => remove.run(opId)));
      for (const change of changes) leave(change);
    },

    /** Lists them as failed until the user has taken note. */
    fail(changes: { change: WaitingChange; error: string }[]): void {
      writeDown(() => changes.forEach(({ change, error }) => fail.run(error, change.opId)));
      for (const { change } of changes) leave(change);
    },

    /** Lists a failure of something that has no message of its own. */
    addFailure(accountId: string, op: MailTaskOp, error: string): OfflineOpFailure {
      const opId = Number(insert.run(accountId, '', JSON.stringify({ op }), '{}', null).lastInsertRowid);
      fail.run(error, opId);
      return { op_id: opId, account_id: accountId, kind: op, message_id: '', status: 'failed', error };
    },

    /** Before a server is asked to move messages: should no answer come, here or after a crash, it may have done it. */
    noteTry(changes: WaitingChange[]): void {
      const untried = changes.filter((change) => !change.wasTried && isOfPlace(change));
      if (untried.length === 0) return;
      writeDown(() => {
        for (const { opId, places } of untried)
          noteTarget.run(JSON.stringify({ copies: places } satisfies Target), opId);
      });
    },

    /** Before a category is given: afterwards nobody can tell any more who had it. */
    noteEarlier(changes: WaitingChange[]): void {
      writeDown(() => {
        for (const { opId, places, earlier } of changes) {
          noteTarget.run(JSON.stringify({ copies: places, earlier } satisfies Target), opId);
        }
      });
    },

    /** The copies that bore a category before the user gave it, when this takes it back. */
    earlierOf(change: WaitingChange): string[] {
      const row = givenBefore(change);
      return row ? ((JSON.parse(row.target_json) as Target).earlier ?? []) : [];
    },

    /** `placesOf` tells where a message lies, now that these are done. */
    complete(changes: WaitingChange[], placesOf: (messageId: string) => ServerCopy[]): void {
      let noteHere = () => {};
      writeDown(() => {
        const later = changes
          .filter(isDeparture)
          .flatMap((change) => byMessage.get(change.messageId)!.filter((other) => other !== change));
        noteHere = relocate(later, placesOf);
        for (const change of changes) {
          const given = givenBefore(change);
          if (given) remove.run(given.op_id);
          // Undo will want to know.
          (change.earlier ? keepGiven : remove).run(change.opId);
        }
      });
      noteHere();
      for (const change of changes) leave(change);
    },

    has: ({ accountId, opId }: WaitingChange): boolean => byAccount.get(accountId)?.has(opId) ?? false,
    of: (accountId: string): WaitingChange[] => [...(byAccount.get(accountId)?.values() ?? [])],
    forMessage: (messageId: string): WaitingChange[] => byMessage.get(messageId) ?? [],
    messages: (): { accountId: string; messageId: string }[] => [...byMessage.values()].map(([change]) => change!),

    /**
     * What one command can do: the same change to different messages. It may overtake changes to other messages, never an
     * earlier one to its own. Messages that are set aside have to wait.
     */
    nextBatch(accountId: string, aside: ReadonlySet<string>, ofCategories = false): WaitingChange[] {
      const batch: WaitingChange[] = [];
      const passed = new Set(aside);
      let wanted: string | undefined;
      for (const change of byAccount.get(accountId)?.values() ?? []) {
        if (passed.has(change.messageId) || isOfCategory(change) !== ofCategories) continue;
        passed.add(change.messageId);
        const essence = JSON.stringify({ ...change.task, message_id: undefined });
        wanted ??= essence;
        if (essence === wanted && batch.push(change) === BATCH_SIZE) break;
      }
      return batch;
    },

    failures: (): OfflineOpFailure[] =>
      failed.all().map(({ op_id, account_id, message_id, task_json, error }) => ({
        op_id,
        account_id,
        kind: (JSON.parse(task_json) as MessageTask).op,
        message_id,
        status: 'failed',
        error: error ?? '',
      })),
    dismiss: (accountId: string, opId: number): boolean => dismiss.run(opId, accountId).changes > 0,
  };
}
