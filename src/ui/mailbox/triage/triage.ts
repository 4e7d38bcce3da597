/**
 * What the user does to mail. Here is all that the views call; `mailActions.ts` says what there is to do, and
 * `threadChanges.ts` how it is carried out.
 */
import type { ThreadIdsMatchingRequest } from '../../../data/readerPort.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import type { MergedFolderRead, UnifiedFolderItem } from '../folders/folderModel.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { TriageBridge } from './dispatch.ts';
import {
  MAIL_ACTIONS,
  type ActionDetails,
  type ConversationMark,
  type DeviceMark,
  type MailActionId,
} from './mailActions.ts';
import { withPendingFlags } from './pendingChanges.ts';
import { sayOnce } from './refusals.ts';
import { pageScope, selectMatching, type MatchPorts, type ScopePorts, type ScopeRequest } from './scopePaging.ts';
import { decideThreadDrop, describeThreadDropRefusal } from './threadDrop.ts';
import { createThreadChanges, type ThreadChangesPorts } from './threadChanges.ts';

export interface TriagePorts extends ThreadChangesPorts {
  /** `tavren.live` of the page. */
  live: TriageBridge & Omit<ScopePorts & MatchPorts, 'onOwner'>;
  /** The folder that the list shows; null in a view or a search, where mail may lie anywhere. */
  listFolder(threadIds: readonly string[]): FolderRole | null;
  deviceMarks: {
    isMarked(thread: MarkedThread, mark: DeviceMark): boolean;
    /** Gives the way back, for those that were not so before. */
    mark(threads: readonly MarkedThread[], mark: DeviceMark, isOn: boolean): () => void;
  };
}

const NO_SENDER = 'This mail names no sender.';

/** As much of a conversation as is known of those that no list has loaded. */
export type MarkedThread = Pick<ThreadRowVM, 'threadId' | 'accountId' | 'fromEmail'>;

export type Triage = ReturnType<typeof createTriage>;

export function createTriage(ports: TriagePorts) {
  const { live } = ports;
  const { pending, offers, onOwner, accountOf, isReadOnly, change, changeMany, know } = createThreadChanges(ports);

  const markedThread = (threadId: string): MarkedThread => ({
    threadId,
    accountId: accountOf(threadId) ?? '',
    fromEmail: ports.rowOf(threadId)?.fromEmail,
  });

  function isAlready(threadId: string, mark: ConversationMark): boolean {
    if (mark !== 'starred') return ports.deviceMarks.isMarked(markedThread(threadId), mark);
    const row = ports.rowOf(threadId);
    return row !== undefined && withPendingFlags(row, pending.snapshot()).starred;
  }

  async function carryOut(
    threadIds: readonly string[],
    id: MailActionId,
    details: ActionDetails,
    isOneRun: boolean,
  ): Promise<void> {
    const { change: changeOf, marks, toggles } = MAIL_ACTIONS[id];
    if (marks === 'vip' && !threadIds.some((threadId) => markedThread(threadId).fromEmail)) return sayOnce(NO_SENDER);
    const isOn = details.isOn ?? !(toggles && threadIds.every((threadId) => isAlready(threadId, toggles)));
    const remember = marks && ((ids: readonly string[]) => ports.deviceMarks.mark(ids.map(markedThread), marks, isOn));
    if (!changeOf) {
      if (remember) offers.openSilently(remember(threadIds));
      return;
    }
    const action = changeOf({ ...details, isOn, listFolder: ports.listFolder(threadIds) });
    const [threadId] = threadIds;
    if (!action || threadId === undefined) return;
    if (isOneRun) await changeMany(threadIds, { ...action, alsoDoes: remember });
    else change(threadId, { ...action, alsoDoes: remember, isByItself: details.isByItself });
  }

  const fireBulk = (threadIds: readonly string[], id: MailActionId, details: ActionDetails = {}): Promise<void> =>
    carryOut(threadIds, id, details, true);

  const run = (id: MailActionId, threadIds: readonly string[], details: ActionDetails = {}): void =>
    void carryOut(threadIds, id, details, threadIds.length > 1);

  return {
    snapshot: pending.snapshot,
    subscribe: pending.subscribe,
    /** `rows` are those of the shown list as the store has them, once it has been read. */
    retire: (rows: readonly ThreadRowVM[], isPart = false) => pending.retire(rows, ports.listKey(), isPart),
    isReadOnly,
    /** Hears which mailboxes are listed. */
    know,

    /** Does what the action's record says: to one conversation as itself, to several as one run. */
    run,
    /** As one run, however few they are. */
    fireBulk,
    /** Takes the result of the last run off the screen. */
    dismissBulk: () => pending.report(null),

    dropThreads(threadIds: readonly string[], target: UnifiedFolderItem): void {
      const refusals = new Set<string>();
      let to: FolderRole | undefined;
      const legal = threadIds.filter((threadId) => {
        const sourceAccountId = accountOf(threadId);
        // A row that stands for a folder of every mailbox means each conversation's own.
        const own = target.children.find(({ accountId }) => target.opensMergedList && accountId === sourceAccountId);
        const decision = decideThreadDrop({
          threadId,
          target: own ?? target,
          currentFolder: ports.listFolder([threadId]),
          readOnly: sourceAccountId === null || isReadOnly(sourceAccountId),
          sourceAccountId,
          targetAccountId: target.accountId ?? undefined,
        });
        if (decision.ok) to = decision.to;
        else refusals.add(describeThreadDropRefusal(decision.reason));
        return decision.ok;
      });
      refusals.forEach((refusal) => sayOnce(refusal));
      if (to !== undefined) run('move', legal, { to, toName: target.label });
    },

    /** Offers to take something back, by a notice and by the key that `undoLast` stands for. */
    showTriageUndo: (message: string, reverseIt: () => void) => offers.announce(offers.open(reverseIt), message),
    undoLast: offers.takeLast,
    /** For what is done beside the mail and shows there: only the key takes it back. Gives what ends the offer. */
    offerUndoByKey(reverse: () => void): () => void {
      const offer = offers.openBesideMail(reverse);
      return () => offers.withdraw(offer);
    },

    /** Every conversation of a folder, also those that are not loaded. */
    pageScope: (request: ScopeRequest) =>
      pageScope(request, { listThreads: live.listThreads, countThreads: live.countThreads, onOwner }),
    selectMatching: (reads: readonly MergedFolderRead[], match: Pick<ThreadIdsMatchingRequest, 'kind' | 'key'>) =>
      selectMatching(reads, match, { threadIdsMatching: live.threadIdsMatching, onOwner }),
  };
}
