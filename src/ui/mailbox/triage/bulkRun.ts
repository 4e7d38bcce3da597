/** Does one thing to many conversations: a part after the other, and with the results told in batches. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { ThreadMessageRef } from '../../../data/readerPort.ts';
import { bulkProgressOf, createBulkRun, recordBulkResult, type BulkProgressView } from './bulkActions.ts';
import type { KnownThreads, TriageThread } from './dispatch.ts';
import { createPace } from './pacing.ts';
import type { ThreadTargetKind } from './threadTargets.ts';

const READ_AT_ONCE = 100;
/** How many parts are looked up ahead, so that the way to the engine is never empty. */
const PARTS_AHEAD = 4;
const REPORT_EVERY_MS = 100;

export interface BulkWork<Thread> {
  threads: readonly Thread[];
  /** Finds out what is known of the messages first. Undefined where that cannot be found out for many at once. */
  lookUp?(accountId: AccountId, threadIds: string[]): Promise<KnownThreads | undefined>;
  /** Settles when the thread's changes have left. */
  send(thread: Thread, refs: ThreadMessageRef[] | undefined): Promise<void>;
  isCancelled(): boolean;
}

/** Settles when everything has left. */
export async function sendMany<Thread extends TriageThread>(work: BulkWork<Thread>): Promise<void> {
  const { threads, lookUp, send, isCancelled } = work;
  const pace = createPace();
  const parts = partsOf(threads);
  const ask = (part: Part<Thread> | undefined) =>
    part &&
    lookUp?.(
      part.accountId,
      part.threads.map(({ threadId }) => threadId),
    );
  const answers = parts.slice(0, PARTS_AHEAD).map(ask);
  for (const [index, part] of parts.entries()) {
    // The answer comes behind all that was sent before the question, so no more than a few parts are ever on their way.
    const known = await answers.shift();
    if (isCancelled()) return;
    answers.push(ask(parts[index + PARTS_AHEAD]));
    const sent: Promise<void>[] = [];
    for (const thread of part.threads) {
      if (pace.isSpent()) await pace.rest();
      if (isCancelled()) break;
      sent.push(send(thread, known && (known.get(thread.threadId) ?? [])));
    }
    await Promise.all(sent);
  }
}

interface Part<Thread> {
  accountId: AccountId;
  threads: readonly Thread[];
}

function partsOf<Thread extends TriageThread>(threads: readonly Thread[]): Part<Thread>[] {
  const parts: Part<Thread>[] = [];
  for (const [accountId, own] of Map.groupBy(threads, (thread) => thread.accountId)) {
    for (let from = 0; from < own.length; from += READ_AT_ONCE) {
      parts.push({ accountId, threads: own.slice(from, from + READ_AT_ONCE) });
    }
  }
  return parts;
}

/** Counts results, and tells of them a few times a second and at the end. */
export function createBulkReport(total: number, kind: ThreadTargetKind, report: (progress: BulkProgressView) => void) {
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
