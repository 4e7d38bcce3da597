/** Does one thing to many conversations: a part after the other, and with the results told in batches. */
import type { AccountId } from '../../../engine/accounts.ts';
import { isPlatformAccountId } from '../accountLoad.ts';
import type { ThreadMessageRef } from '../data/threadRefs.ts';
import {
  bulkProgressOf,
  createBulkRun,
  recordBulkResult,
  type BulkKind,
  type BulkProgressView,
} from './bulkActions.ts';
import type { TriageThread } from './dispatch.ts';
import { createPace } from './pacing.ts';

const READ_AT_ONCE = 100;
const REPORT_EVERY_MS = 100;

export interface ThreadRefs {
  threadId: string;
  messages: ThreadMessageRef[];
}

export interface BulkRunPorts {
  /** Reads what is known of many conversations' messages. Without it each conversation is read on its own. */
  threadRefs?: ((request: { accountId: AccountId; threadIds: string[] }) => Promise<ThreadRefs[]>) | undefined;
}

export interface BulkWork<Thread> {
  threads: readonly Thread[];
  /** Whether the messages have to be looked up first. */
  needsRefs: boolean;
  /** Settles when the thread's changes have left. */
  send(thread: Thread, refs: ThreadMessageRef[] | undefined): Promise<void>;
  isCancelled(): boolean;
}

/** Settles when everything has left. */
export async function sendMany<Thread extends TriageThread>(
  { threads, needsRefs, send, isCancelled }: BulkWork<Thread>,
  { threadRefs }: BulkRunPorts,
): Promise<void> {
  const pace = createPace();
  const sent: Promise<void>[] = [];
  for (const [accountId, own] of Map.groupBy(threads, (thread) => thread.accountId)) {
    const canLookUp = needsRefs && threadRefs !== undefined && !isPlatformAccountId(accountId);
    for (let from = 0; from < own.length && !isCancelled(); from += READ_AT_ONCE) {
      const part = own.slice(from, from + READ_AT_ONCE);
      // The answer comes behind all that was sent before it, so no more than two parts are ever on their way.
      const refs = canLookUp ? await lookUp(threadRefs, accountId, part) : undefined;
      for (const thread of part) {
        if (pace.isSpent()) await pace.rest();
        if (isCancelled()) break;
        sent.push(send(thread, refs && (refs.get(thread.threadId) ?? [])));
      }
    }
  }
  await Promise.all(sent);
}

/** Undefined when it fails: then each conversation says for itself whether it can be read. */
async function lookUp(
  threadRefs: NonNullable<BulkRunPorts['threadRefs']>,
  accountId: AccountId,
  threads: readonly TriageThread[],
): Promise<Map<string, ThreadMessageRef[]> | undefined> {
  const threadIds = threads.map(({ threadId }) => threadId);
  try {
    const found = await threadRefs({ accountId, threadIds });
    return new Map(found.map(({ threadId, messages }) => [threadId, messages]));
  } catch {
    return undefined;
  }
}

/** Counts results, and tells of them a few times a second and at the end. */
export function createBulkReport(total: number, kind: BulkKind, report: (progress: BulkProgressView) => void) {
  let run = createBulkRun(total, kind);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tell = () => {
    clearTimeout(timer);
    timer = undefined;
    report(bulkProgressOf(run));
  };
  tell();
  return {
    record(id: string, error: string | null): void {
      run = recordBulkResult(run, error === null ? { id, ok: true } : { id, ok: false, error });
      if (run.status === 'done') tell();
      else timer ??= setTimeout(tell, REPORT_EVERY_MS);
    },
    failures: () => run.failed,
    stop: () => clearTimeout(timer),
  };
}
