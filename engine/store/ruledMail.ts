/**
 * What rules want of new mail. It is stored together with the mail, and stays until the queue of changes has it: so a
 * crash neither loses it nor has the rules run twice, and the mail never shows as if there were no rules.
 */
import type { MessageTask } from '../../src/engine/tasks.ts';
import type { Sql } from './statements.ts';
import type { NewMail, RuledTask } from './types.ts';

interface RuledRow {
  account_id: string;
  message_id: string;
  rule_id: number;
  task_json: string;
}

export interface Rules {
  judge(accountId: string, arrivals: NewMail[]): RuledTask[];
  /** Something new is to be done. */
  onJudged(): void;
}

export function createRuledMail(sql: Sql) {
  const byMessage = new Map<string, MessageTask[]>();
  let rules: Rules | undefined;

  const waiting = (): RuledTask[] =>
    (sql('SELECT * FROM ruled_task ORDER BY row_id').all() as RuledRow[]).map((row) => ({
      accountId: row.account_id,
      messageId: row.message_id,
      ruleId: row.rule_id,
      task: JSON.parse(row.task_json) as MessageTask,
    }));

  const note = ({ messageId, task }: RuledTask) =>
    byMessage.set(messageId, [...(byMessage.get(messageId) ?? []), task]);
  waiting().forEach(note);

  return {
    waiting,

    /** The tasks for a message, with those that no queue has yet. */
    withTasks(messageId: string, tasks: readonly MessageTask[]): readonly MessageTask[] {
      const own = byMessage.get(messageId);
      return own ? [...tasks, ...own] : tasks;
    },

    follow(source: Rules): void {
      rules = source;
    },

    /** Within the transaction that stores the mail. Answers what is to be done, by message. */
    judge(accountId: string, arrivals: NewMail[]): Map<string, RuledTask[]> {
      if (!rules || arrivals.length === 0) return new Map();
      // An earlier try to store them may have failed at its end.
      for (const { messageId } of arrivals) byMessage.delete(messageId);
      const wanted = rules.judge(accountId, arrivals);
      for (const one of wanted) {
        note(one);
        sql('INSERT INTO ruled_task (account_id, message_id, rule_id, task_json) VALUES (?, ?, ?, ?)').run(
          accountId,
          one.messageId,
          one.ruleId,
          JSON.stringify(one.task),
        );
      }
      return Map.groupBy(wanted, ({ messageId }) => messageId);
    },

    /** After that transaction. */
    announce(): void {
      if (byMessage.size > 0) rules?.onJudged();
    },

    /** The queue has all of them. */
    end(): void {
      sql('DELETE FROM ruled_task').run();
      byMessage.clear();
    },
  };
}
