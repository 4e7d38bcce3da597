/** Saves a mailbox, or one of its folders, as a file that other programs can read. */
import { useEffect, useSyncExternalStore } from 'react';
import type { FolderTreeItem } from '../../data/live/folderNavigation.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Button } from '../design/Button.tsx';
import { ReadFailure } from '../design/EmptyState.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { Select, type SelectOption } from '../design/Field.tsx';
import { ProgressBar } from '../design/ProgressBar.tsx';
import { useFolderTree } from './folderTree.ts';
import { mailboxExport } from './mailboxExport.ts';
import { NothingToSet } from './SettingRow.tsx';

const ALL_FOLDERS: SelectOption = { value: '', label: 'All folders' };

const optionsOf = (folders: readonly FolderTreeItem[]): SelectOption[] =>
  folders.flatMap(({ role, label, depth, selectable, children }) => [
    { value: role, label: `${'\u2003'.repeat(depth)}${label}`, isDisabled: !selectable },
    ...optionsOf(children),
  ]);

export function ExportSection() {
  const { accounts, accountsLoadState, refreshAccounts } = useAccounts();
  const { isConnected } = useSyncExternalStore(mailboxExport.subscribe, mailboxExport.snapshot);
  useEffect(() => void mailboxExport.findOut(), []);

  if (accountsLoadState.kind === 'loading') return null;
  if (accountsLoadState.kind === 'failed') {
    return <ReadFailure what="your mailboxes" onRetry={() => void refreshAccounts()} />;
  }
  if (accounts.length === 0) return <NothingToSet>Add a mailbox first. It can then be exported here.</NothingToSet>;
  if (isConnected === undefined) return null;
  if (!isConnected) return <NothingToSet>Export is not connected in this version of Tavren Mail.</NothingToSet>;
  return <ExportForm accounts={accounts} />;
}

function ExportForm({ accounts }: Pick<ReturnType<typeof useAccounts>, 'accounts'>) {
  const { isRunning, progress, choice, outcome } = useSyncExternalStore(
    mailboxExport.subscribe,
    mailboxExport.snapshot,
  );
  // The chosen one may have been removed meanwhile.
  const chosen = accounts.find(({ accountId }) => accountId === choice?.accountId);
  const tellsOutcome = choice === null || chosen !== undefined;
  useEffect(() => (tellsOutcome ? mailboxExport.join() : undefined), [tellsOutcome]);
  const account = chosen ?? accounts[0];
  const folders = useFolderTree(account?.accountId);
  if (!account) return null;
  const options = [ALL_FOLDERS, ...(Array.isArray(folders) ? optionsOf(folders) : [])];
  // A folder that is not offered would be exported under the name of another.
  const folder = (chosen && options.find(({ value }) => value === choice?.folder)?.value) ?? '';

  return (
    <>
      <Select
        label="Mailbox to export"
        hint="The file names the attachments of your messages, but doesn’t hold them."
        options={accounts.map(({ accountId, displayName }) => ({ value: accountId, label: displayName }))}
        value={account.accountId}
        disabled={isRunning}
        onChange={(accountId) => mailboxExport.choose(accountId)}
      />
      <Select
        label="Folder to export"
        hint={folders === 'unreadable' ? 'The folders could not be read, so only all of them can be exported.' : ''}
        options={options}
        value={folder}
        disabled={isRunning}
        onChange={(next) => mailboxExport.choose(account.accountId, next)}
      />
      {isRunning && (
        <ProgressBar
          label="Exporting"
          share={progress && progress.messagesTotal > 0 ? progress.messagesWritten / progress.messagesTotal : null}
          {...(progress && {
            detail: `${progress.messagesWritten.toLocaleString()} of ${progress.messagesTotal.toLocaleString()}`,
          })}
        />
      )}
      <div className="tavren-settings-actions">
        <Button icon="export" isBusy={isRunning} onClick={() => void mailboxExport.start(account.accountId, folder)}>
          Export mailbox
        </Button>
        <FeedbackLine feedback={chosen ? outcome : null} />
      </div>
    </>
  );
}
