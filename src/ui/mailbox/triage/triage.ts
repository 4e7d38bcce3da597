/**
 * What the user does to mail. Here is all that the views call; `triageActions.ts` says what each action does, and
 * `threadChanges.ts` how it is carried out.
 */
import type { ThreadIdsMatchingRequest } from '../../../data/readerPort.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import type { MergedFolderRead, UnifiedFolderItem } from '../folders/folderModel.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import type { BulkKind } from './bulkActions.ts';
import type { TriageBridge } from './dispatch.ts';
import { withPendingFlags } from './pendingChanges.ts';
import { sayOnce } from './refusals.ts';
import { pageScope, selectMatching, type MatchPorts, type ScopePorts, type ScopeRequest } from './scopePaging.ts';
import { crossAccountDropRefusal, decideThreadDrop, describeThreadDropRefusal } from './threadDrop.ts';
import {
  archiving,
  labelling,
  marking,
  moving,
  reportingJunk,
  reportingNotJunk,
  snoozing,
  starring,
  type TriageAction,
} from './triageActions.ts';
import { createThreadChanges, type ThreadChangesPorts } from './threadChanges.ts';

export interface TriagePorts extends ThreadChangesPorts {
  /** `tavren.live` of the page. */
  live: TriageBridge & Omit<ScopePorts & MatchPorts, 'onOwner'>;
  /** The folder that the list shows; null in a view or a search, where mail may lie anywhere. */
  listFolder(): FolderRole | null;
}

export interface BulkOptions {
  /** Where "move" goes. */
  to?: FolderRole;
  /** What "label" puts on. */
  label?: FolderRole;
}

export type Triage = ReturnType<typeof createTriage>;

export function createTriage(ports: TriagePorts) {
  const { live } = ports;
  const { pending, offers, onOwner, accountOf, isReadOnly, change, changeMany } = createThreadChanges(ports);

  function bulkAction(kind: BulkKind, { to, label }: BulkOptions): TriageAction | undefined {
    const listFolder = ports.listFolder();
    switch (kind) {
      case 'archive':
        return archiving(listFolder);
      case 'delete':
        return moving('trash', listFolder);
      case 'spam':
        return moving('spam', listFolder);
      case 'move':
        return to && moving(to, listFolder);
      case 'label':
        return label && labelling(label);
      case 'star':
      case 'unstar':
        return starring(kind === 'star');
      case 'read':
      case 'unread':
        return marking(kind === 'read');
    }
  }

  function fireMove(threadId: string, to: FolderRole, targetAccountId?: AccountId): void {
    const refusal = targetAccountId !== undefined && crossAccountDropRefusal(accountOf(threadId), targetAccountId);
    if (refusal) sayOnce(describeThreadDropRefusal(refusal));
    else change(threadId, moving(to, ports.listFolder()), to === 'trash' ? 'Moved to Trash' : 'Moved');
  }

  async function fireBulk(threadIds: readonly string[], kind: BulkKind, options: BulkOptions = {}): Promise<void> {
    const action = bulkAction(kind, options);
    if (action) await changeMany(threadIds, action, kind);
  }

  /** One conversation as itself, several as one run. */
  function moveThreads(threadIds: readonly string[], to: FolderRole): void {
    const [threadId, ...others] = threadIds;
    if (threadId !== undefined && others.length === 0) fireMove(threadId, to);
    else void fireBulk(threadIds, to === 'trash' ? 'delete' : to === 'spam' ? 'spam' : 'move', { to });
  }

  return {
    snapshot: pending.snapshot,
    subscribe: pending.subscribe,
    /** `rows` are those of the shown list as the store has them, once it has been read. */
    retire: (rows: readonly ThreadRowVM[]) => pending.retire(rows, ports.listKey()),
    isReadOnly,

    archiveThread: (threadId: string) => change(threadId, archiving(ports.listFolder()), 'Archived'),
    deleteThread: (threadId: string) => fireMove(threadId, 'trash'),
    reportJunk(threadIds: readonly string[], isJunk: boolean): void {
      const action = (isJunk ? reportingJunk : reportingNotJunk)(ports.listFolder());
      if (threadIds.length === 1) change(threadIds[0]!, action, 'Moved');
      else void changeMany(threadIds, action, 'move');
    },
    toggleStar(threadId: string): void {
      const row = ports.rowOf(threadId);
      change(threadId, starring(!row || !withPendingFlags(row, pending.snapshot()).starred));
    },
    setThreadRead: (threadId: string, isRead: boolean) => change(threadId, marking(isRead)),
    fireMove,
    moveThreads,
    fireLabelWithUndo: (threadId: string, label: FolderRole, name: string) =>
      change(threadId, labelling(label), `Labeled “${name}”`),
    fireSnooze(threadId: string, wakeAt: Date): void {
      if (!Number.isNaN(wakeAt.getTime())) change(threadId, snoozing(wakeAt, ports.listFolder()), 'Snoozed');
    },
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
          currentFolder: ports.listFolder(),
          readOnly: sourceAccountId === null || isReadOnly(sourceAccountId),
          sourceAccountId,
          targetAccountId: target.accountId ?? undefined,
        });
        if (decision.ok) to = decision.to;
        else refusals.add(describeThreadDropRefusal(decision.reason));
        return decision.ok;
      });
      refusals.forEach((refusal) => sayOnce(refusal));
      if (to !== undefined) moveThreads(legal, to);
    },

    /** Offers to take something back, by a notice and by the key that `undoLast` stands for. */
    showTriageUndo: (message: string, reverseIt: () => void) => offers.announce(offers.open(reverseIt), message),
    undoLast: offers.takeLast,

    /** Every conversation of a folder, also those that are not loaded. */
    pageScope: (request: ScopeRequest) => pageScope(request, { listThreads: live.listThreads, onOwner }),
    selectMatching: (reads: readonly MergedFolderRead[], match: Pick<ThreadIdsMatchingRequest, 'kind' | 'key'>) =>
      selectMatching(reads, match, { threadIdsMatching: live.threadIdsMatching, onOwner }),
  };
}
