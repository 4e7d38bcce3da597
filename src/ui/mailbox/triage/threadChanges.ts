/** Carries out an action on conversations: shows it at once, has it done, and shows what was refused as it was. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { isPlatformAccountId } from '../accountLoad.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { bulkUndoMessage } from './bulkActions.ts';
import { createBulkReport, sendMany } from './bulkRun.ts';
import { isCloudSilence } from './cloudTriage.ts';
import { createDispatch, type ActedSet, type Dispatched, type DispatchPorts, type TriageThread } from './dispatch.ts';
import { hadNoEngine } from './messageTasks.ts';
import { createPendingChanges } from './pendingChanges.ts';
import {
  ALL_THAT_CLOUD_DOES,
  bulkFailureMessage,
  NO_WAY_BACK,
  READ_ONLY,
  sayOnce,
  sayRefusal,
  threadFailureMessage,
} from './refusals.ts';
import type { TriageAction } from './triageActions.ts';
import { selectThreadTargets } from './threadTargets.ts';
import { createUndoOffers } from './undoOffers.ts';

export interface ThreadChangesPorts extends DispatchPorts {
  /** The conversation as the lists have it, without pending changes. The open one too, wherever it came from. */
  rowOf(threadId: string): ThreadRowVM | undefined;
  /** Tells one list from another. */
  listKey(): string;
  openThread: {
    id(): string | null;
    open(threadId: string): void;
  };
  /** They have been put away, out of the list that is shown. */
  onLeave(goneIds: readonly string[]): void;
  /** The user has taken them back into the list, and goes on with the first. */
  onReturn(threadId: string, threadIds: readonly string[]): void;
  activeAccountId(): AccountId | null;
  /** Of a mailbox that is read through the cloud. */
  capabilitiesOf(accountId: AccountId): AccountSummary['capabilities'];
}

const UNREADABLE = 'This conversation couldn’t be read, so nothing was changed.';

export function createThreadChanges(ports: ThreadChangesPorts) {
  const { openThread } = ports;
  const { dispatchThreadOp, reverse, lookUp } = createDispatch(ports);
  const pending = createPendingChanges();
  const offers = createUndoOffers();
  /** Of conversations that no list has loaded. */
  const owners = new Map<string, AccountId>();
  const onOwner = (threadId: string, accountId: AccountId) => void owners.set(threadId, accountId);
  /** The latest action on many conversations, with their mailboxes. */
  let latestRun: ReadonlySet<AccountId> | undefined;
  /** Until they are back, the lists may still have them where they were put. */
  const onWayBack = new Set<string>();

  const isReadOnly = (accountId: AccountId): boolean =>
    isPlatformAccountId(accountId) && ports.capabilitiesOf(accountId)?.triage !== true;

  const accountOf = (threadId: string): AccountId | null =>
    ports.rowOf(threadId)?.accountId ?? owners.get(threadId) ?? ports.activeAccountId();

  /** Known before anything is shown: whoever has put nothing away stays where they are. */
  function isInPlace({ threadId, accountId, row }: TriageThread, action: TriageAction): boolean {
    if (action.shows !== 'gone' || !row || isPlatformAccountId(accountId) || onWayBack.has(threadId)) return false;
    const { unread, starred, iso } = row;
    const message = { messageId: threadId, labels: [...row.labels], unread, starred, date: iso };
    const isReached = selectThreadTargets([message], action.kind, action.listFolder).length > 0;
    return !isReached || action.tasksFor(message).length === 0;
  }

  /** Those that may be changed so. For the others it is said once why not. */
  function accept(threadIds: readonly string[], action: TriageAction): TriageThread[] {
    const openId = openThread.id();
    const refusals = new Set<string>();
    const threads = threadIds.flatMap((threadId): TriageThread[] => {
      const accountId = accountOf(threadId);
      if (accountId === null) return [];
      const isCloud = isPlatformAccountId(accountId);
      if (isReadOnly(accountId)) refusals.add(READ_ONLY);
      else if (isCloud && action.platformAction === null) refusals.add(ALL_THAT_CLOUD_DOES);
      else return [{ threadId, accountId, row: ports.rowOf(threadId), wasOpen: threadId === openId }];
      return [];
    });
    const isPart = threads.length > 0;
    const outcome = isPart ? 'The mail of such mailboxes was left as it is.' : 'Nothing was changed.';
    const say = (refusal: string) => sayOnce(refusal === ALL_THAT_CLOUD_DOES ? `${refusal} ${outcome}` : refusal);
    if (!action.isByItself) refusals.forEach(say);
    const away = threads.filter((thread) => !isInPlace(thread, action));
    if (isPart && away.length === 0) sayOnce(action.nothingToDo);
    return away;
  }

  function show(threads: readonly TriageThread[], action: TriageAction, listKey: string): void {
    pending.show(threads, action.shows, listKey);
    if (action.shows === 'gone' && listKey === ports.listKey()) ports.onLeave(idsOf(threads));
  }

  const settle = ({ threadId, accountId }: TriageThread) => pending.settle(threadId, isPlatformAccountId(accountId));

  /** They are as they were: nothing has become of the action. */
  function rollBack(threads: readonly TriageThread[], { shows }: TriageAction, listKey: string): void {
    pending.drop(idsOf(threads), shows);
    const read = threads.find(({ wasOpen }) => wasOpen);
    const isInList = listKey === ports.listKey();
    if (read && isInList && shows === 'gone' && openThread.id() === null) openThread.open(read.threadId);
  }

  /** Shows them as they were, and has their messages changed back as soon as it is known which were changed. */
  async function takeBack(
    threads: readonly TriageThread[],
    action: TriageAction,
    listKey: string,
    reached: Promise<readonly ActedSet[]>,
  ): Promise<void> {
    const { shows } = action;
    pending.drop(idsOf(threads), shows);
    idsOf(threads).forEach((threadId) => onWayBack.add(threadId));
    if (shows === 'gone') {
      const read = threads.find(({ wasOpen }) => wasOpen);
      const first = read ?? threads[0];
      // Beside another list nobody would see where it lies.
      const isInList = listKey === ports.listKey();
      if (read && isInList) openThread.open(read.threadId);
      if (first && isInList) ports.onReturn(first.threadId, idsOf(threads));
    } else if (shows) {
      const { flag, value } = shows;
      const changed = threads.filter(({ row }) => row?.[flag] !== value);
      pending.show(changed, { flag, value: !value }, listKey);
    }
    const refused: { thread: TriageThread; total: number; refused: number; error: string }[] = [];
    const answers: Promise<void>[] = [];
    await sendMany({
      threads: await reached,
      async send(acted) {
        const sent = reverse(acted, action);
        if (sent.kind !== 'sent') return;
        const answer = sent.acted.answer.then(async (said) => {
          if (said.refused === 0) return settle(acted);
          // What is known to have been refused itself needs no way back.
          const first = await Promise.race([acted.answer, Promise.resolve(undefined)]);
          if (!first || first.refused < first.total) refused.push({ thread: acted, ...said });
        });
        answers.push(answer);
      },
      isCancelled: () => false,
    });
    await Promise.all(answers);
    idsOf(threads).forEach((threadId) => onWayBack.delete(threadId));
    const [first] = refused;
    if (!first) return;
    if (shows === 'gone') {
      // Where nobody answered, the list itself knows best.
      const still = refused.filter(({ error }) => !hadNoEngine(error));
      show(
        still.map(({ thread }) => thread),
        action,
        listKey,
      );
    } else {
      pending.drop(
        refused.map(({ thread }) => thread.threadId),
        shows,
      );
    }
    const message =
      threads.length === 1
        ? threadFailureMessage('restored', first.refused, first.total, first.error)
        : bulkFailureMessage('restored', refused.length, threads.length, first.error);
    sayRefusal(message, first.error);
  }

  function change(threadId: string, action: TriageAction): void {
    const { notice } = action;
    const threads = accept([threadId], action);
    const [thread] = threads;
    if (!thread) return;
    const listKey = ports.listKey();
    show(threads, action, listKey);
    const takeRestBack = action.alsoDoes?.([threadId]);
    const dispatched = dispatchThreadOp(thread, action);
    const reached = dispatched.then((sent) => (sent.kind === 'sent' ? [sent.acted] : []));
    const undo = () => {
      takeRestBack?.();
      void takeBack(threads, action, listKey, reached);
    };
    const isReversible = canTakeBack(thread, action);
    const open = notice === null ? offers.openSilently : offers.open;
    const offer = action.isByItself ? undefined : open(isReversible ? undo : null);
    const announce = () => {
      if (notice !== null && offer) offers.announce(offer, notice);
    };
    if (isReversible) announce();

    void dispatched.then(async (sent) => {
      const answer = sent.kind === 'sent' ? await sent.acted.answer : undefined;
      if (answer?.refused === 0) {
        settle(thread);
        if (!isReversible) announce();
        return;
      }
      // What may be gone is not opened again.
      const isUncertain = answer !== undefined && isCloudSilence(answer.error);
      rollBack(isUncertain ? [{ ...thread, wasOpen: false }] : threads, action, listKey);
      if (offer) offers.withdraw(offer);
      if (action.isByItself) return;
      if (answer) {
        sayRefusal(threadFailureMessage(action.verb, answer.refused, answer.total, answer.error), answer.error);
      } else sayWhyNot(sent, action);
    });
  }

  async function changeMany(threadIds: readonly string[], action: TriageAction): Promise<void> {
    const threads = accept(threadIds, action);
    if (threads.length === 0) return;
    const listKey = ports.listKey();
    show(threads, action, listKey);
    const takeRestBack = action.alsoDoes?.(idsOf(threads));

    const acted = new Map<string, ActedSet>();
    const answers: Promise<void>[] = [];
    let unchanged: TriageThread[] = [];
    let idle: Dispatched | undefined;
    let isTakenBack = false;
    const run = (latestRun = new Set(threads.map(({ accountId }) => accountId)));
    const report = createBulkReport(threads.length, action.kind, (progress) => {
      if (unchanged.length > 0 && !isTakenBack) rollBack(unchanged, action, listKey);
      unchanged = [];
      if (latestRun === run) pending.report(progress);
    });
    const endReport = () => {
      report.stop();
      if (latestRun === run) pending.report(null);
      latestRun = latestRun === run ? undefined : latestRun;
    };
    const conclude = (thread: TriageThread, error: string | null) => {
      if (error !== null) {
        acted.delete(thread.threadId);
        unchanged.push(thread);
      }
      // By its subject, as its user knows it.
      report.record(thread.row?.subject || thread.threadId, error);
    };

    const sending = sendMany({
      threads,
      lookUp,
      async send(thread, refs) {
        const sent = await dispatchThreadOp(thread, action, refs);
        if (sent.kind === 'sent') {
          acted.set(thread.threadId, sent.acted);
          const answer = sent.acted.answer.then(({ refused, error }) => {
            if (refused === 0) settle(thread);
            conclude(thread, refused === 0 ? null : error);
          });
          answers.push(answer);
          return;
        }
        idle = sent;
        if (sent.kind !== 'unreadable') unchanged.push(thread);
        conclude(thread, sent.kind === 'unreadable' ? UNREADABLE : null);
      },
      isCancelled: () => isTakenBack,
    });
    const reversible = threads.filter((thread) => canTakeBack(thread, action));
    const undo = () => {
      isTakenBack = true;
      endReport();
      takeRestBack?.();
      const reached = sending.then(() => [...acted.values()].filter((thread) => canTakeBack(thread, action)));
      void takeBack(reversible, action, listKey, reached);
      void sending.then(() => {
        const isDone = ({ threadId }: TriageThread) => acted.has(threadId);
        const final = threads.filter((thread) => !canTakeBack(thread, action));
        // Those that were still to come are left as they are.
        rollBack(
          final.filter((thread) => !isDone(thread)),
          action,
          listKey,
        );
        if (final.some(isDone)) sayOnce(NO_WAY_BACK);
      });
    };
    const offer = offers.open(reversible.length > 0 ? undo : null);
    await sending;
    await Promise.all(answers);

    if (isTakenBack) return;
    const failures = report.failures();
    const [first] = failures;
    if (!first) endReport();
    const done = bulkUndoMessage(action, acted.size);
    if (acted.size > 0) offers.announce(offer, done);
    else offers.withdraw(offer);
    if (first) {
      const { error = '' } = first;
      sayRefusal(bulkFailureMessage(action.verb, failures.length, threads.length, error), error);
    } else if (acted.size === 0 && idle) sayWhyNot(idle, action);
  }

  return {
    pending,
    offers,
    onOwner,
    accountOf,
    isReadOnly,
    change,
    changeMany,
    /** What became of them is told by their subjects, which are nothing for whoever has none of these mailboxes. */
    know(accountIds: ReadonlySet<AccountId>): void {
      if (!latestRun || latestRun.isSubsetOf(accountIds)) return;
      latestRun = undefined;
      pending.report(null);
    },
  };
}

/** The cloud has no way back from some of what it does. */
const canTakeBack = ({ accountId }: TriageThread, { platformUndo }: TriageAction): boolean =>
  !isPlatformAccountId(accountId) || platformUndo !== null;

const idsOf = (threads: readonly TriageThread[]): string[] => threads.map(({ threadId }) => threadId);

/** Nothing was sent. That a conversation is gone its list says best. */
function sayWhyNot({ kind }: Dispatched, { nothingToDo }: TriageAction): void {
  if (kind === 'unreadable') sayOnce(UNREADABLE, { variant: 'danger' });
  else if (kind === 'nothing' && nothingToDo) sayOnce(nothingToDo);
}
