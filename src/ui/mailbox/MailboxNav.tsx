/** The left side of the window: whose mail is shown, and where it lies. */
import { useSyncExternalStore, type ReactNode } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { Button } from '../design/Button.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { AccountSwitcher } from './folders/AccountSwitcher.tsx';
import type { AccountFolderSource, FolderTrees } from './folders/folderModel.ts';
import { statusOfMailboxes } from './folders/mailboxStatus.ts';
import { MailboxSidebar } from './folders/MailboxSidebar.tsx';
import { QuotaMeter } from './folders/QuotaMeter.tsx';
import { quotasOfPage } from './folders/quotaStore.ts';
import type { Mailbox } from './mailbox.ts';

/**
 * Two of the choices may be missing. Without onCompose no Compose button is drawn, and without
 * onOpenAttachments the sidebar does not get that prop at all.
 */
export interface MailboxNavProps {
  id: string;
  mailbox: Mailbox;
  /** All of them. */
  accounts: readonly AccountSummary[];
  /**
   * Used only when a view is chosen: it goes to state.selectView together with the row.
   */
  dataAccountId: AccountId | null;
  sources: readonly AccountFolderSource[];
  trees: FolderTrees;
  onRename(accountId: AccountId, label: string): Promise<void>;
  onCompose: (() => void) | undefined;
  onOpenAttachments: (() => void) | undefined;
  /** Carries out the choice of another list. */
  onChoose(choose: () => void): void;
  /**
   * Sets the hidden attribute of the nav and no more, so everything inside stays mounted and keeps
   * its state.
   */
  isHidden: boolean;
  /** Beside the switcher. */
  before: ReactNode;
  children: ReactNode;
}

/**
 * Reads filter, selection and status from the stores of the mailbox and hands them down. Every
 * choice of another list is wrapped in a function and given to onChoose, so the state changes only
 * when the owner calls it. Threads dropped on a folder arrive as one string with a line break
 * between the ids, so "t" and "u" in two lines become two threads.
 */
export function MailboxNav(props: MailboxNavProps) {
  const { id, mailbox, accounts, dataAccountId, sources, trees, onCompose, onChoose, isHidden, children } = props;
  const { onOpenAttachments } = props;
  const { state, triage, tasks, listed } = mailbox;
  // The getter picks one field, so a change elsewhere in the store does not draw this again.
  const accountFilter = useSyncExternalStore(state.subscribe, () => state.snapshot().accountFilter);
  const selection = useSyncExternalStore(state.subscribe, () => state.snapshot().selection);
  const statusByAccount = useSyncExternalStore(listed.subscribe, () => listed.snapshot().statusByAccount);
  // A null filter means all accounts. With accounts a and b and the filter b, scope holds b alone
  // and the quota meter is drawn below; with null it holds both and the meter is left out.
  const isInScope = ({ accountId }: { accountId: AccountId }) => accountFilter === null || accountId === accountFilter;
  const scope = accounts.filter(isInScope);
  return (
    <nav className="mail-nav" id={id} aria-label="Mailboxes" hidden={isHidden}>
      <ErrorBoundary label="The mailboxes">
        <div className="nav-head">
          {props.before}
          <AccountSwitcher
            accounts={accounts}
            activeFilter={accountFilter}
            statusByAccount={statusOfMailboxes(statusByAccount, trees)}
            onSelect={(accountId) => onChoose(() => state.filterAccount(accountId, sources))}
            onRename={props.onRename}
          />
        </div>
        {onCompose && (
          <Button className="compose-button" icon="compose" onClick={onCompose}>
            Compose
          </Button>
        )}
        <MailboxSidebar
          accounts={scope}
          quotas={quotasOfPage()}
          accountFilter={accountFilter}
          selection={selection}
          sources={sources.filter(isInScope)}
          trees={trees}
          isReadOnly={triage.isReadOnly}
          onSelect={(chosen) => onChoose(() => state.select(chosen))}
          onSelectMailbox={(accountId) => onChoose(() => state.filterAccount(accountId, sources))}
          onSelectView={(row) => onChoose(() => state.selectView(row, dataAccountId))}
          onSelectSavedSearch={(query) =>
            onChoose(() => {
              // Both steps sit in one callback, so onChoose carries out either both or neither,
              // and the selection is put away before the search begins.
              state.select(null);
              state.search(query);
            })
          }
          onDropThread={(threadIds, target) => triage.dropThreads(threadIds.split('\n'), target)}
          runTask={(accountId, task) => {
            // The new name is noted before the task is run and without waiting for its result.
            if (task.op === 'rename_folder') state.noteRename({ accountId, key: task.key, name: task.new_name });
            return tasks.run(accountId, task);
          }}
          {...(onOpenAttachments && { onOpenAttachments })}
        />
        {/* Of several, each has its own in the list above. */}
        {scope.length === 1 && <QuotaMeter store={quotasOfPage()} accountId={scope[0]?.accountId} />}
      </ErrorBoundary>
      {children}
    </nav>
  );
}
