/** The connected mailboxes: how each is doing, what is stored of it, and everything that its user may do with it. */
import { useEffect, useEffectEvent, useState } from 'react';
import type { RemoveAccountResult, SyncNowResult } from '../../../bridge/accounts.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { ReconsentAccount } from '../accounts/reconsent.ts';
import { getBridge } from '../bridge/bridge.ts';
import { EmptyMailboxCta } from '../accounts/EmptyMailboxCta.tsx';
import { Banner } from '../design/Banner.tsx';
import { Button } from '../design/Button.tsx';
import { EmptyState, ReadFailure } from '../design/EmptyState.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { moveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { deviceNoun } from '../deviceNoun.ts';
import { useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { AccountCard } from './AccountCard.tsx';
import type { AccountSummary } from './accountRecord.ts';
import { useAccounts, type UseAccounts } from './accountsHub.ts';
import { ConnectAnew } from './ConnectAnew.tsx';
import { type AccountsLoadState, SIGN_INS } from './liveAccountStore.ts';
import { MicrosoftGrant } from './MicrosoftGrant.tsx';
import { accountRowId } from './accountRecord.ts';
import { accountSetup } from './OpenAccountSetup.tsx';

export interface AccountsSectionProps extends Pick<UseAccounts, 'accounts' | 'refreshAccounts'> {
  /** Absent while nothing is known of their health. */
  accountStatuses?: UseAccounts['accountStatuses'];
  /** Absent where the list is known to be whole. */
  accountsLoadState?: AccountsLoadState;
  onAddAccount(): void;
  /** Absent where no mailbox can be edited. */
  onEditAccount?(accountId: AccountId): void;
  /** An empty name brings the imported one back. A name that was not kept is told by a refusal or a rejection. */
  onRename(accountId: AccountId, name: string): Promise<{ ok: boolean; error?: string } | void>;
  /** In place of the main process's own way, as are the next two. */
  removeAccount?(accountId: AccountId): Promise<RemoveAccountResult>;
  syncNow?(accountId: AccountId): Promise<SyncNowResult>;
  onSignInAgain?(account: ReconsentAccount): unknown;
  /** Absent where there is no mail to go to. */
  onOpenMail?: (() => void) | undefined;
}

const SET_ASIDE =
  'You can set them aside and connect your mailboxes anew, and the calendars that you added. If the mail on this computer is locked too, you are first asked to erase it.';

/** Without the keychain the engine can't read its mail either. Both come back with it. */
const afterUnlocking = (refresh: () => Promise<void>) => async () => {
  await getBridge().live.engineRestart();
  await refresh();
};

/** Leads to a mailbox that needs its user: into sight, marked for a moment, the keyboard at the button that can mend it. */
export function pointOutAccount(accountId: AccountId): void {
  const row = document.getElementById(accountRowId(accountId));
  row?.scrollIntoView?.({ block: 'nearest' });
  const mending = row?.querySelector<HTMLElement>('.tavren-account-state button');
  const actions = row?.querySelectorAll<HTMLElement>('.tavren-account-actions button') ?? [];
  moveFocus(mending ?? [...actions].at(-1), { preventScroll: true });
  row?.animate?.({ boxShadow: ['0 0 0 2px var(--color-focus)', '0 0 0 2px transparent'] }, { duration: 1500 });
}

/** With what this page knows of them. */
export function AccountsOfPage({ onOpenMail }: Pick<AccountsSectionProps, 'onOpenMail'>) {
  const hub = useAccounts();
  return (
    <AccountsView
      {...hub}
      onRename={hub.renameAccount}
      onAddAccount={accountSetup.add}
      onEditAccount={accountSetup.edit}
      onOpenMail={onOpenMail}
    />
  );
}

const isSameOnDevice = ({ source, email }: AccountSummary, linked: AccountSummary) =>
  source === 'local' && email.toLowerCase() === linked.email.toLowerCase();

export function AccountsView(props: AccountsSectionProps) {
  const { accounts, accountsLoadState = { kind: 'ready' }, accountStatuses, refreshAccounts, onAddAccount } = props;
  const isCloudAway = useCloudOutage(accountsLoadState);
  const [grantLeft, setGrantLeft] = useState<string | null>(null);
  const grant = grantLeft !== null && <MicrosoftGrant displayName={grantLeft} onDismiss={() => setGrantLeft(null)} />;
  if (accountsLoadState.kind === 'failed') {
    if (accountsLoadState.signIns === 'lost') {
      const beginAnew = async () => {
        await refreshAccounts();
        onAddAccount();
      };
      return (
        <ReadFailure
          what="your mailboxes"
          message={`${accountsLoadState.message} ${SET_ASIDE}`}
          action={<ConnectAnew look="primary" onReady={beginAnew} />}
        />
      );
    }
    const retry = accountsLoadState.signIns === 'locked' ? afterUnlocking(refreshAccounts) : refreshAccounts;
    return <ReadFailure what="your mailboxes" message={accountsLoadState.message} onRetry={() => void retry()} />;
  }
  if (accountsLoadState.kind === 'loading') {
    return (
      <div className="tavren-accounts-waiting">
        <Spinner label="Looking for your mailboxes" size={20} />
      </div>
    );
  }
  if (accounts.length === 0) {
    return (
      <>
        {grant}
        {isCloudAway ? (
          <EmptyState
            isWholePage
            visual={{ state: 'cloud_unreachable' }}
            title="Tavren cloud unreachable"
            hint="The mailboxes that you linked there are back as soon as it answers."
            action={<EmptyMailboxCta onAddMailbox={onAddAccount} />}
          />
        ) : (
          <EmptyState
            isWholePage
            visual={{ state: 'no_accounts', inventory: 'zero' }}
            title="No mailbox connected yet"
            hint={`Mail, calendars and contacts will be kept encrypted on ${deviceNoun()}.`}
            action={<EmptyMailboxCta look="primary" onAddMailbox={onAddAccount} />}
          />
        )}
      </>
    );
  }
  return (
    <div className="tavren-accounts">
      <header className="tavren-accounts-head">
        <h1 tabIndex={-1}>Mailboxes</h1>
        {props.onOpenMail && (
          <Button icon="mail" onClick={props.onOpenMail}>
            Open mail
          </Button>
        )}
      </header>
      <ListWarning loadState={accountsLoadState} onRetry={refreshAccounts} />
      {grant}
      <ul>
        {accounts.map((account) => (
          <li key={account.accountId} id={accountRowId(account.accountId)}>
            <AccountCard
              {...props}
              account={account}
              isTwice={account.source === 'platform' && accounts.some((one) => isSameOnDevice(one, account))}
              health={accountStatuses?.get(account.accountId)}
              onRemoved={({ oauthProvider, displayName }) => {
                if (oauthProvider === 'm365') setGrantLeft(displayName);
              }}
            />
          </li>
        ))}
      </ul>
      <div className="tavren-card" role="group" aria-label="Add an account">
        <button type="button" className="tavren-row" onClick={onAddAccount}>
          <TavrenIcon name="add" size={20} />
          <span className="tavren-row-text">
            <span className="tavren-row-title">Add account</span>
            <span className="tavren-row-detail">
              Sign in with Microsoft or Google, connect Proton Mail, or add any IMAP/SMTP mailbox
            </span>
          </span>
        </button>
      </div>
    </div>
  );
}

/** Whether mailboxes are missing for no other reason. In an outage even who is signed in may have no token. */
function useCloudOutage(loadState: AccountsLoadState): boolean {
  const { signedIn } = useTavrenSession();
  const read = loadState.kind === 'ready' ? loadState.platformRead : undefined;
  return read === 'failed' || (read === 'signed_out' && signedIn);
}

/** As long as the list may lack something, and somebody sees that. */
const LOOK_EVERY_MS = 10_000;

/** Says when the list may lack something, because one of those who know of mailboxes did not answer. */
function ListWarning({ loadState, onRetry }: { loadState: AccountsLoadState; onRetry(): Promise<void> }) {
  const isCloudAway = useCloudOutage(loadState);
  const mayHavePassed =
    loadState.kind === 'ready' &&
    (isCloudAway || loadState.engineRead === 'failed' || loadState.refreshError !== undefined);
  const look = useEffectEvent(() => void onRetry());
  useEffect(() => {
    if (!mayHavePassed) return undefined;
    look();
    const timer = setInterval(() => look(), LOOK_EVERY_MS);
    return () => clearInterval(timer);
  }, [mayHavePassed]);
  if (loadState.kind !== 'ready') return null;
  const { refreshError, engineRead, signIns } = loadState;
  if (signIns === 'lost') {
    return (
      <Banner tone="warning" actions={<ConnectAnew size="small" onReady={onRetry} />}>
        {`Mailboxes may be missing here, or get no new mail. ${SIGN_INS.lost} ${SET_ASIDE}`}
      </Banner>
    );
  }
  const warning =
    (signIns === 'locked' && `Mailboxes may be missing here, or get no new mail. ${SIGN_INS.locked}`) ||
    (refreshError && `This list may be out of date: ${refreshError}`) ||
    (engineRead === 'failed' && 'The mail engine didn’t answer. Some mailboxes may be missing here.') ||
    (isCloudAway && `Tavren cloud unreachable — showing what’s on ${deviceNoun()}`);
  if (!warning) return null;
  const retry = signIns === 'locked' ? afterUnlocking(onRetry) : onRetry;
  return (
    <Banner
      tone="warning"
      actions={
        <Button size="small" onClick={() => void retry()}>
          Try again
        </Button>
      }
    >
      {warning}
    </Banner>
  );
}
