/** What is open in the mail window: whose mail, which list of it, what is looked for there, and the conversation read. */
import type { AccountId } from '../../engine/accounts.ts';
import { createStore } from '../createStore.ts';
import type { AccountLoadStatuses } from './accountLoad.ts';
import type { AccountFolderSource } from './folders/folderModel.ts';
import {
  narrowListScope,
  reconcileListScope,
  renamedListScope,
  viewListScope,
  widenListScope,
  type FolderRename,
  type ListScopeSelection,
  type ViewScope,
} from './listScope.ts';

export interface OpenThread {
  threadId: string;
  accountId: AccountId;
  subject: string;
  /** False for the one that is open from the start: nobody has chosen to read it. */
  isByUser: boolean;
  /** A search or a notification led to it, and no list. */
  isFound?: boolean;
  /** Where reading begins, for whoever looked for this one. */
  messageId?: string;
}

export interface MailboxState {
  /** Null for all accounts. */
  accountFilter: AccountId | null;
  selection: ListScopeSelection | null;
  term: string;
  open: OpenThread | null;
}

const AT_FIRST: MailboxState = { accountFilter: null, selection: null, term: '', open: null };

export function createMailboxState() {
  const { snapshot, subscribe, set } = createStore(AT_FIRST);
  const change = (part: Partial<MailboxState>) => {
    const before = snapshot();
    const isNew = Object.entries(part).some(([name, value]) => before[name as keyof MailboxState] !== value);
    if (isNew) set({ ...before, ...part });
  };
  let lastRename: FolderRename | undefined;
  return {
    snapshot,
    subscribe,
    /** Called before the server is asked: the folders may be read anew before it has answered. */
    noteRename: (rename: FolderRename) => void (lastRename = rename),
    open: (open: OpenThread) => change({ open }),
    close: () => change({ open: null }),
    beginAnew: () => change(AT_FIRST),
    search: (term: string) => change({ term }),
    select: (selection: ListScopeSelection | null) => change({ selection, term: '' }),

    filterAccount(accountFilter: AccountId | null, sources: readonly AccountFolderSource[]): void {
      const { selection } = snapshot();
      const next =
        accountFilter === null ? widenListScope(selection) : narrowListScope(selection, accountFilter, sources);
      // The folder of another mailbox would stand below the name of this one.
      const isElsewhere = accountFilter !== null && next?.accountId !== accountFilter;
      change({ accountFilter, selection: isElsewhere ? null : next });
    },

    /** Whose mail is shown stays as it is, also where a single mailbox has something in the view. */
    selectView(view: ViewScope, dataAccountId: AccountId | null): void {
      if (view.accountIds.every((accountId) => accountId.trim() === '')) return;
      change({ selection: viewListScope(view, dataAccountId), term: '' });
    },

    /** A mailbox goes on as another account: who reads a letter there goes on reading, who looks into a folder finds the Inbox. */
    followMailbox(from: AccountId, to: AccountId): void {
      const { accountFilter, selection, open } = snapshot();
      const isOfOld = selection?.accountId === from || selection?.view?.accountIds.includes(from);
      change({
        accountFilter: accountFilter === from ? to : accountFilter,
        selection: isOfOld ? null : selection,
        open: open?.accountId === from ? { ...open, accountId: to } : open,
      });
    },

    reconcile(sources: readonly AccountFolderSource[], statuses: AccountLoadStatuses): void {
      const { selection, accountFilter } = snapshot();
      const next = reconcileListScope(selection, sources, statuses);
      if (next === selection) return;
      const renamed = renamedListScope(selection!, lastRename, sources);
      if (renamed) return change({ selection: renamed });
      // List, heading and sidebar fall back together, to the Inbox of the mailbox whose folder has gone.
      change({ selection: null, accountFilter: sources.length > 1 ? selection!.accountId : accountFilter });
    },
  };
}
