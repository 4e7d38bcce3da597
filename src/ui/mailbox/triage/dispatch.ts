/** Has the messages of a conversation changed, and tells how many of them the mail server refused. */
import type { ThreadMessageRef, ThreadRefs, ThreadRefsRequest } from '../../../data/readerPort.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { MessageTask } from '../../../engine/tasks.ts';
import type { MailTasks } from '../../mailTasks.ts';
import { isPlatformAccountId } from '../accountLoad.ts';
import type { InboxNews } from '../data/inboxNews.ts';
import type { ThreadMessageResolver, ThreadMessagesAnswer } from '../data/threadRefs.ts';
import { createCloudTriage, type CloudTriageBridge } from './cloudTriage.ts';
import { createMessageTasks } from './messageTasks.ts';
import type { ChangedThread } from './pendingChanges.ts';
import { selectThreadTargets } from './threadTargets.ts';
import type { PlatformAction, TriageAction } from './triageActions.ts';

export interface DispatchPorts {
  tasks: Pick<MailTasks, 'run'>;
  resolveMessages: ThreadMessageResolver;
  live: TriageBridge;
  inboxNews: InboxNews;
}

/** The part of `tavren.live` that changes to conversations need. */
export interface TriageBridge extends CloudTriageBridge {
  /** Reads what is known of the messages of many conversations, without their texts. */
  threadRefs?(request: ThreadRefsRequest): Promise<ThreadRefs[]>;
}

export type KnownThreads = ReadonlyMap<string, ThreadMessageRef[]>;

export interface TriageThread extends ChangedThread {
  accountId: AccountId;
  /** It was being read when the action took it away. */
  wasOpen: boolean;
}

/** What an action reached, as it was before. */
export interface ActedSet extends TriageThread {
  messages: readonly ThreadMessageRef[];
  /** What becomes of it. */
  answer: Promise<ThreadAnswer>;
}

/** Of so many messages so many were refused, the first of them with these words. */
export interface ThreadAnswer {
  total: number;
  refused: number;
  error: string;
}

export type Dispatched =
  | { kind: 'sent'; acted: ActedSet }
  /** Every message is as wanted already. */
  | { kind: 'nothing' }
  /** The conversation has no messages any more. */
  | { kind: 'gone' }
  | { kind: 'unreadable' };

function countRefusals(errors: readonly (string | null)[]): ThreadAnswer {
  const refusals = errors.filter((error) => error !== null);
  return { total: errors.length, refused: refusals.length, error: refusals[0] ?? '' };
}

export function createDispatch({ tasks, resolveMessages, live, inboxNews }: DispatchPorts) {
  const changeMessage = createMessageTasks(tasks);
  const changeInCloud = createCloudTriage(live, inboxNews);
  /** Where messages lie once they are back. Until the engine has answered, the store may still have them elsewhere. */
  const returning = new Map<string, ThreadMessageRef['labels']>();

  async function lookUp(accountId: AccountId, threadIds: string[]): Promise<KnownThreads | undefined> {
    if (!live.threadRefs || isPlatformAccountId(accountId)) return undefined;
    try {
      const found = await live.threadRefs({ accountId, threadIds });
      return new Map(found.map(({ threadId, messages }) => [threadId, messages]));
    } catch {
      // Each conversation then says for itself whether it can be read.
      return undefined;
    }
  }

  /** The resolver reads whole letters, but may know some already. */
  function refsOf({ threadId, accountId }: TriageThread): ThreadMessagesAnswer {
    const resolve = () => resolveMessages(threadId, accountId);
    if (!live.threadRefs) return resolve();
    return lookUp(accountId, [threadId]).then((known) => (known ? (known.get(threadId) ?? []) : resolve()));
  }

  function send(
    thread: TriageThread,
    messages: readonly ThreadMessageRef[],
    tasksFor: (message: ThreadMessageRef) => MessageTask[],
  ): Dispatched {
    const changed = messages
      .map((message) => ({ message, wanted: tasksFor(message) }))
      .filter(({ wanted }) => wanted.length > 0);
    if (changed.length === 0) return { kind: 'nothing' };
    const answer = Promise.all(changed.map(({ wanted }) => changeMessage(thread.accountId, wanted))).then(
      countRefusals,
    );
    return { kind: 'sent', acted: { ...thread, messages: changed.map(({ message }) => message), answer } };
  }

  /** The cloud acts on a conversation as a whole. */
  function sendToCloud(thread: TriageThread, action: PlatformAction | null): Dispatched {
    if (action === null) return { kind: 'nothing' };
    const { accountId, threadId } = thread;
    const answer = changeInCloud({ accountId, threadId, action }).then(
      (refusal) => countRefusals([refusal]),
      (error: unknown) => countRefusals([error instanceof Error ? error.message : String(error)]),
    );
    return { kind: 'sent', acted: { ...thread, messages: [], answer } };
  }

  return {
    lookUp,

    /** Where the messages are known, their tasks leave within the call. */
    async dispatchThreadOp(
      thread: TriageThread,
      action: TriageAction,
      known?: ThreadMessagesAnswer,
    ): Promise<Dispatched> {
      if (isPlatformAccountId(thread.accountId)) return sendToCloud(thread, action.platformAction);
      const answer = known ?? refsOf(thread);
      const stored = answer instanceof Promise ? await answer : answer;
      if (!stored) return { kind: 'unreadable' };
      if (stored.length === 0) return { kind: 'gone' };
      const refs = stored.map((ref) => ({ ...ref, labels: returning.get(ref.messageId) ?? ref.labels }));
      const targets = new Set(selectThreadTargets(refs, action.kind, action.listFolder));
      const messages = refs.filter(({ messageId }) => targets.has(messageId));
      return send(thread, messages, action.tasksFor);
    },

    /** Takes back what an action did, message by message. */
    reverse(acted: ActedSet, action: TriageAction): Dispatched {
      if (isPlatformAccountId(acted.accountId)) return sendToCloud(acted, action.platformUndo);
      const sent = send(acted, acted.messages, action.undoTasksFor);
      if (sent.kind === 'sent') {
        const { messages, answer } = sent.acted;
        for (const { messageId, labels } of messages) returning.set(messageId, labels);
        void answer.then(() => {
          for (const { messageId, labels } of messages) {
            if (returning.get(messageId) === labels) returning.delete(messageId);
          }
        });
      }
      return sent;
    },
  };
}
