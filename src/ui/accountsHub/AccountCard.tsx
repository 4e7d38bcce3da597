/** One mailbox of the list, with its state, its progress and what can be done with it. */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import type { AccountId } from '../../engine/accounts.ts';
import { shownFailure } from '../shownFailure.ts';
import { AccountEditButton } from '../accounts/AccountEditButton.tsx';
import { canMoveHere } from '../accounts/reconsent.ts';
import { runningImports } from '../accounts/runningImports.ts';
import { type AccountHealth, AccountStatusLine, formatSyncLine } from '../accountStatus/accountStatus.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button, IconButton } from '../design/Button.tsx';
import { FeedbackLine } from '../design/FeedbackLine.tsx';
import { useFocusHeir } from '../design/focusHeir.ts';
import { Card } from '../design/ListRow.tsx';
import { ProgressBar } from '../design/ProgressBar.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { Tag } from '../design/Tag.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { leaveFocus } from '../focus.ts';
import { useClock } from '../useClock.ts';
import { ImportIntoAccount, RemoveAccount, RenameAccount, StopSyncing } from './accountChanges.tsx';
import { AccountColour } from './AccountColour.tsx';
import { accountRowId, cloudConnection, type AccountSummary } from './accountRecord.ts';
import { accountsHub } from './accountsHub.ts';
import type { AccountsSectionProps } from './AccountsView.tsx';

/**
 * The callbacks keep the types of the list's own props, so a change of signature there reaches the
 * card too. The list spreads its props into each card and adds the four below.
 */
export interface AccountCardProps extends Pick<
  AccountsSectionProps,
  'onEditAccount' | 'refreshAccounts' | 'onRename' | 'removeAccount' | 'syncNow' | 'onSignInAgain'
> {
  account: AccountSummary;
  /** It is linked in the cloud, and connected on this device as well. */
  isTwice: boolean;
  /** Absent while nothing was heard of the account. */
  health: AccountHealth | undefined;
  /**
   * Handed on to RemoveAccount with the whole account, because the list reads its provider and
   * name after the removal.
   */
  onRemoved(account: AccountSummary): void;
}

/**
 * Searched within one row, where querySelector takes the first match in document order.
 */
const ACTION = '.tavren-account-actions button';

/**
 * Draws one account and holds what its panels share. The account and its health come from the
 * list, while the open panel, a running removal, the stored count and the sync request are kept
 * here. A panel reports back through its callbacks, and the card redraws its buttons and its
 * status line from that.
 */
export function AccountCard(props: AccountCardProps) {
  const { account, health, onEditAccount, refreshAccounts, onRename, onRemoved } = props;
  const { accountId, displayName, email, source, hasOwnServers, lastSyncedAtMs } = account;
  // One value for the four panels, so opening one closes another and two can't stand open
  // together.
  const [open, setOpen] = useState<'rename' | 'import' | 'remove' | 'manage' | null>(null);
  // Kept in the card and not in RemoveAccount, which is unmounted when its panel closes. The card
  // can then go on saying “Removing…”, and the reopened question is told that the work still runs.
  const [isRemoving, setRemoving] = useState(false);
  // The open panel is passed along because opening or closing one makes the hook count again, for
  // instance after an import or a removal was looked at.
  const stored = useStoredConversations(accountId, health, open);
  const isLocal = source === 'local';
  // The snapshot is narrowed to a boolean, so an import into another account doesn't redraw this
  // card.
  const isImporting = useSyncExternalStore(runningImports.subscribe, () => runningImports.snapshot().has(accountId));
  // Without a syncNow among the props this passes undefined, and the hook's default takes the
  // bridge's own.
  const sync = useSyncNow(accountId, props.syncNow);
  const now = useClock();
  const cardRef = useRef<HTMLDivElement>(null);
  useFocusHeir(cardRef, 'h1');
  // Built once for two places: AccountStatusLine when there is health, the plain line when there
  // is none. A count of null leaves the last part out, while 0 is shown as “0 conversations”, 1 as
  // “1 conversation” and 1234 as “1,234 conversations”.
  const syncLine = (
    <>
      {sync.isAccepted ? (
        <span role="status">Sync requested</span>
      ) : (
        formatSyncLine({ lastSyncedAtMs, health, now, device: deviceNoun() })
      )}
      {stored !== null &&
        ` · ${stored.toLocaleString('en')} ${stored === 1 ? 'conversation' : 'conversations'} on ${deviceNoun()}`}
    </>
  );
  const close = () => setOpen(null);
  // Runs after an account was switched and goes by a new id. The order matters: the refreshed list
  // must hold the new account before it is made active, and its row must be in the document before
  // its button is looked up.
  const selectSwitched = async (switchedId: AccountId) => {
    await refreshAccounts();
    // flushSync makes React draw at once. With an ordinary update the row of switchedId might not
    // exist yet when the next lines search for it.
    flushSync(() => accountsHub.setActiveAccount(switchedId));
    // This card is gone with its old name, and the user goes on with the same mailbox.
    const actions = document.getElementById(accountRowId(switchedId))?.querySelector<HTMLElement>(ACTION);
    // The lookup may find no row or no button, and then actions is undefined. The heading counts
    // as the place to leave only if it has the focus at this moment.
    leaveFocus(document.querySelector('h1:focus'), actions);
  };
  // Makes a click handler for one panel. With 'rename' open, a click on Rename gives null and
  // closes it, while a click on Manage gives 'manage' and replaces it. The import buttons call
  // setOpen directly, so a second click there leaves the import open.
  const toggle = (what: typeof open) => () => setOpen(open === what ? null : what);

  // A running removal takes precedence over health in the state line and hides rename, sync,
  // import, edit and both progress lines, but not the delete button. Without health, a cloud
  // account shows its connection rather than a sync time, except while a request was just
  // accepted: then syncLine stands there, or the answer to the click would not be seen.
  return (
    <Card label={displayName}>
      <div ref={cardRef} className="tavren-account-card">
        <AccountColour accountId={accountId} displayName={displayName} />
        <div className="tavren-account-heading">
          <div>
            <h2>{displayName}</h2>
            <Tag>{isLocal ? 'Native' : 'Tavren Ingestion'}</Tag>
          </div>
          {email !== displayName && <p>{email}</p>}
        </div>
        <div className="tavren-account-actions">
          {!isRemoving && (
            <>
              <IconButton icon="edit" size="small" label={`Rename ${displayName}`} onClick={toggle('rename')} />
              {!account.isInCloudAlone && (
                <IconButton
                  icon="refresh"
                  size="small"
                  label={`Sync now ${displayName}`}
                  isBusy={sync.isAsking}
                  onClick={() => void sync.ask()}
                />
              )}
            </>
          )}
          {isLocal && !isRemoving && (
            <IconButton
              icon="import"
              size="small"
              label={`Import mail into ${displayName}`}
              onClick={() => setOpen('import')}
            />
          )}
          {/* It stays while its work goes on, and leads back to the question. */}
          {isLocal && (
            <IconButton icon="delete" size="small" label={`Remove ${displayName}`} onClick={toggle('remove')} />
          )}
          {!isLocal && (
            <Button size="small" look="quiet" aria-label={`Manage ${email || displayName}`} onClick={toggle('manage')}>
              Manage
            </Button>
          )}
          {/* Signing in again stands below then, and does the same. */}
          {onEditAccount && health?.kind !== 'auth_expired' && !isRemoving && (isLocal || canMoveHere(account)) && (
            <AccountEditButton {...account} onEdit={onEditAccount} onSwitched={(id) => void selectSwitched(id)} />
          )}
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
              onSignInAgain={
                props.onSignInAgain ?? (hasOwnServers && onEditAccount && (() => onEditAccount(accountId)))
              }
              syncLine={syncLine}
            />
          ) : (
            <p className="tavren-status-line">
              <span className="tavren-status-dot" aria-hidden="true" />
              <span>{isLocal || sync.isAccepted ? syncLine : cloudConnection(account)}</span>
            </p>
          )}
          {props.isTwice && (
            <p className="tavren-status-line">
              {`It is connected on ${deviceNoun()} too, so its mail stands twice.`}
              {canMoveHere(account) && ' “Switch to on-device” makes them one.'}
            </p>
          )}
          <FeedbackLine feedback={sync.fault === null ? null : { isFault: true, text: sync.fault }} />
          {health?.kind === 'syncing' && !isRemoving && <SyncProgress health={health} />}
          {isImporting && !isRemoving && (
            <p className="tavren-status-line">
              <Spinner />
              Importing mail
              <Button size="small" look="quiet" onClick={() => setOpen('import')}>
                Show import
              </Button>
            </p>
          )}
        </div>
        {open === 'rename' && <RenameAccount account={account} onRename={onRename} onClose={close} />}
        {open === 'manage' && <StopSyncing account={account} onClose={close} />}
        {open === 'remove' && (
          <RemoveAccount
            account={account}
            removeAccount={props.removeAccount}
            isRemoving={isRemoving}
            onRemoving={setRemoving}
            onRemoved={onRemoved}
            onClose={close}
          />
        )}
      </div>
      {open === 'import' && <ImportIntoAccount account={account} onClose={close} />}
    </Card>
  );
}

/** A look at new mail is over at once; only what takes its time gets a bar. */
function SyncProgress({ health: { progress, lastSyncedAt } }: { health: AccountHealth }) {
  // Tests for undefined and not for falsiness, since a progress of 0 is a real value and draws a
  // bar at 0%. Without a progress the bar appears only for an account that was not synchronised
  // before, and then with a share of null and no percentage. A progress of 0.426 reads “43%”.
  if (progress === undefined && lastSyncedAt !== null) return null;
  return (
    <ProgressBar
      label="Downloading mail"
      share={progress ?? null}
      {...(progress !== undefined && { detail: `${Math.round(progress * 100)}%` })}
    />
  );
}

/** For how long an accepted request is said to be one, in the place of the last synchronisation's time. */
const ACCEPTED_FOR_MS = 4000;

/**
 * Takes one request from 'idle' through 'asking' to 'accepted', and back to 'idle' after a while;
 * a refusal goes straight back to 'idle' and leaves its reason in fault. Accepted means that the
 * request was taken, not that the synchronisation is done. The function is called without its
 * object, so it must not depend on “this”.
 */
function useSyncNow(accountId: AccountId, syncNow: AccountsSectionProps['syncNow'] = getBridge().accounts.syncNow) {
  const [state, setState] = useState<'idle' | 'asking' | 'accepted'>('idle');
  const [fault, setFault] = useState<string | null>(null);
  useEffect(() => {
    // The timer runs only in 'accepted'. Asking again within the four seconds changes the state,
    // so the cleanup drops the old timer before it could cut the new request short. Unmounting
    // drops it too.
    if (state !== 'accepted') return;
    const timer = setTimeout(() => setState('idle'), ACCEPTED_FOR_MS);
    return () => clearTimeout(timer);
  }, [state]);
  const ask = async () => {
    setState('asking');
    setFault(null);
    // A rejection is turned into the shape of a refusal, so both take the same way below and the
    // button doesn't stay busy after a failed call.
    const answer = await syncNow(accountId).catch((error: unknown) => ({ ok: false as const, error }));
    setState(answer.ok ? 'accepted' : 'idle');
    if (!answer.ok) setFault(`Couldn’t sync: ${shownFailure(answer.error, 'unknown error')}`);
  };
  return { isAsking: state === 'asking', isAccepted: state === 'accepted', fault, ask };
}

/** While much arrives, the count is read again at most this often. The first mail shows at once. */
const COUNT_EVERY_MS = 2000;

/** Null while nobody can tell. */
function useStoredConversations(
  accountId: string,
  health: AccountHealth | undefined,
  open: string | null,
): number | null {
  // Stays as it was while a new count is read, so the line doesn't flicker between two answers. A
  // failed read puts null back.
  const [count, setCount] = useState<number | null>(null);
  const updatedAt = health?.updatedAt ?? 0;
  // With a count of null or 0 each new updatedAt leads to another read, which is how the first
  // mail shows at once. From 1 on, times are grouped by two seconds: 5000 and 5900 both give 2 and
  // cause no new read, 6100 gives 3 and does.
  const changedAt = count ? Math.floor(updatedAt / COUNT_EVERY_MS) : updatedAt;
  // A dependency of its own, so that a change of state, such as the end of a synchronisation, is
  // counted even within the same two seconds.
  const kind = health?.kind;
  useEffect(() => {
    // Belongs to one run of the effect. Answers may arrive out of order, and the cleanup makes a
    // late one from an earlier run count for nothing.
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
  }, [accountId, changedAt, kind, open]);
  return count;
}
