/** Has one message changed for certain: what the engine did not live to answer is asked for again. */
import type { AccountId } from '../../../engine/accounts.ts';
import { failureKind } from '../../../engine/failures.ts';
import type { MessageTask } from '../../../engine/tasks.ts';
import type { MailTasks, TaskOutcome } from '../../mailTasks.ts';

/** The engine may have taken the change before it fell silent. It does no harm to ask for it twice. */
export const isUnanswered = (error: string): boolean => failureKind(error) === 'unanswered';

/** Nobody was there to answer, so what was asked for before may not have been done either. */
export const hadNoEngine = (error: string): boolean => isUnanswered(error) || failureKind(error) === 'no_engine';

const errorOf = (outcome: TaskOutcome): string | null => (outcome.ok ? null : outcome.error);

/** What one change decides, a later one may decide anew: a flag, or where the message lies. */
const subjectOf = ({ op, message_id: messageId }: MessageTask) =>
  `${op === 'set_starred' || op === 'set_unread' ? op : 'place'} ${messageId}`;

export function createMessageTasks({ run }: Pick<MailTasks, 'run'>) {
  const latest = new Map<string, object>();

  /** Answers the first refusal. The tasks leave within the call, in their order. */
  return async (accountId: AccountId, tasks: readonly MessageTask[]): Promise<string | null> => {
    const subject = subjectOf(tasks[0]!);
    const turn = {};
    latest.set(subject, turn);
    const ask = async () => {
      const outcomes = await Promise.all(tasks.map((task) => run(accountId, task)));
      return outcomes.map(errorOf).find((error) => error !== null) ?? null;
    };
    let error = await ask();
    if (error !== null && isUnanswered(error)) error = latest.get(subject) === turn ? await ask() : null;
    if (latest.get(subject) === turn) latest.delete(subject);
    return error;
  };
}
