/** One mailbox of the list, with its state, its progress and what can be done with it. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { shownFailure } from '../shownFailure.ts';
import { AccountEditButton } from '../accounts/AccountEditButton.tsx';
import { runningImports } from '../accounts/runningImports.ts';
import { type AccountHealth, AccountStatusLine, classifyShellFreshness } from '../accountStatus/accountStatus.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button, IconButton } from '../design/Button.tsx';
import { Card } from '../design/ListRow.tsx';
import { Menu, type MenuEntry } from '../design/Menu.tsx';
import { ProgressBar } from '../design/ProgressBar.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { toasts } from '../toast/toasts.ts';
import { AccountAvatar } from './AccountAvatar.tsx';
import { ImportIntoAccount, RemoveAccount, RenameAccount } from './accountDialogs.tsx';
import type { AccountSummary } from './accountRecord.ts';
import type { AccountsViewProps } from './AccountsView.tsx';

export interface AccountCardProps extends Pick<
  AccountsViewProps,
  'onEditAccount' | 'refreshAccounts' | 'renameAccount'
> {
  account: AccountSummary;
  /** Absent while nothing was heard of the account. */
  health: AccountHealth | undefined;
}

export function AccountCard({ account, health, onEditAccount, refreshAccounts, renameAccount }: AccountCardProps) {
  const { accountId, displayName, email, source, hasOwnServers } = account;
  const [dialog, setDialog] = useState<'rename' | 'import' | 'remove' | null>(null);
  const [isRemoving, setRemoving] = useState(false);
  const stored = useStoredConversations(accountId, health, dialog);
  const isLocal = source === 'local';
  const isImporting = useSyncExternalStore(runningImports.subscribe, () => runningImports.snapshot().has(accountId));
  const close = () => setDialog(null);

  const entries: MenuEntry[] = [{ label: 'Rename…', icon: 'edit', onSelect: () => setDialog('rename') }];
  // A mailbox in the cloud is only read from here.
  if (isLocal) {
    entries.unshift({ label: 'Sync now', icon: 'refresh', onSelect: () => void syncNow(account) });
    entries.push(
      { label: 'Import mail…', icon: 'import', onSelect: () => setDialog('import') },
      { kind: 'separator' },
      { label: 'Remove…', icon: 'delete', isDanger: true, onSelect: () => setDialog('remove') },
    );
  }

  const details = [
    email !== displayName && email,
    isLocal &&
      stored !== null &&
      `${stored.toLocaleString('en')} ${stored === 1 ? 'conversation' : 'conversations'} on ${deviceNoun()}`,
  ].filter(Boolean);

  return (
    <Card label={displayName}>
      <div className="tavren-account-card">
        <AccountAvatar accountId={accountId} label={displayName} size={36} />
        <div className="tavren-account-heading">
          <h2>{displayName}</h2>
          {details.length > 0 && <p>{details.join(' · ')}</p>}
        </div>
        <div className="tavren-account-actions">
          {/* Signing in again stands below then, and does the same. */}
          {health?.kind !== 'auth_expired' && !isRemoving && (
            <AccountEditButton {...account} onEdit={onEditAccount} onSwitched={() => void refreshAccounts()} />
          )}
          <Menu
            align="end"
            entries={isRemoving ? [{ label: 'Removing…', isDisabled: true, onSelect: () => {} }] : entries}
            trigger={<IconButton icon="more" size="small" label={`More for ${displayName}`} />}
          />
        </div>
        <div className="tavren-account-state">
          {isRemoving ? (
            <p className="tavren-status-line" role="status">
              <Spinner />
              Removing…
            </p>
          ) : health ? (
            <AccountStatusLine
              account={account}
              health={health}
              onSignInAgain={hasOwnServers && (() => onEditAccount(accountId))}
            />
          ) : (
            <p className="tavren-status-line">
              <span className="tavren-status-dot" aria-hidden="true" />
              {isLocal ? classifyShellFreshness(null, 0).label : 'Connected in Tavren · read-only'}
            </p>
          )}
          {health?.kind === 'syncing' && !isRemoving && <SyncProgress health={health} />}
          {isImporting && !isRemoving && (
            <p className="tavren-status-line">
              <Spinner />
              Importing mail
              <Button size="small" look="quiet" onClick={() => setDialog('import')}>
                Show import
              </Button>
            </p>
          )}
        </div>
      </div>
      {dialog === 'rename' && <RenameAccount account={account} onRename={renameAccount} onClose={close} />}
      {dialog === 'import' && <ImportIntoAccount account={account} onClose={close} />}
      {dialog === 'remove' && (
        <RemoveAccount account={account} isRemoving={isRemoving} onRemoving={setRemoving} onClose={close} />
      )}
    </Card>
  );
}

/** A look at new mail is over at once; only what takes its time gets a bar. */
function SyncProgress({ health: { progress, lastSyncedAt } }: { health: AccountHealth }) {
  if (progress === undefined && lastSyncedAt !== null) return null;
  return (
    <ProgressBar
      label="Downloading mail"
      share={progress ?? null}
      {...(progress !== undefined && { detail: `${Math.round(progress * 100)}%` })}
    />
  );
}

async function syncNow({ accountId, displayName }: AccountSummary): Promise<void> {
  try {
    const answer = await getBridge().accounts.syncNow(accountId);
    if (answer.ok) toasts.info(`Sync requested for ${displayName}`);
    else toasts.danger(`Couldn’t sync: ${shownFailure(answer.error, 'unknown error')}`);
  } catch (error) {
    toasts.danger(`Couldn’t sync: ${shownFailure(error, 'unknown error')}`);
  }
}

/** While much arrives, the count is read again at most this often. The first mail shows at once. */
const COUNT_EVERY_MS = 2000;

/** Null while nobody can tell. */
function useStoredConversations(
  accountId: string,
  health: AccountHealth | undefined,
  openDialog: string | null,
): number | null {
  const [count, setCount] = useState<number | null>(null);
  const updatedAt = health?.updatedAt ?? 0;
  const changedAt = count ? Math.floor(updatedAt / COUNT_EVERY_MS) : updatedAt;
  const kind = health?.kind;
  useEffect(() => {
    let isCurrent = true;
    getBridge()
      .live.countThreads({ accountId, folder: null })
      .then(
        (answer) => isCurrent && setCount(answer),
        () => isCurrent && setCount(null),
      );
    return () => {
      isCurrent = false;
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- each change of these may have brought mail
  }, [accountId, changedAt, kind, openDialog]);
  return count;
}
