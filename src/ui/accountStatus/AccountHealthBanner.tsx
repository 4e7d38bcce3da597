/** The one notice of all accounts that are not well, with the step that mends them. It stands at the foot of the list. */
import { useEffect, useState } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { shownFailure } from '../shownFailure.ts';
import { reconsentCopy } from '../accounts/connectFailures.ts';
import { beginAccountReconsent } from '../accounts/reconsent.ts';
import { CONTINUE_IN_BROWSER, signInCopy, useSignInAgain } from '../accounts/useSignInAgain.ts';
import { getBridge } from '../bridge/bridge.ts';
import { ListStatus } from '../design/ListStatus.tsx';
import { accountLabel } from './accountHealth.ts';
import {
  buildBannerModel,
  type AccountHealthBannerAccount,
  type AccountStatusesInput,
  type BannerModel,
} from './bannerModel.ts';

export interface AccountHealthBannerProps {
  accounts: readonly AccountHealthBannerAccount[];
  statuses: AccountStatusesInput;
  /** Stored sign-ins can't be read, so others may be missing, and those that are here may get no mail. */
  isAnyUnreadable?: boolean;
  onOpenAccounts?(): void;
  /** Opens the form of an account that signs in with a password. */
  onEditAccount?(accountId: AccountId): void;
}

export function AccountHealthBanner({ accounts, statuses, isAnyUnreadable, ...handlers }: AccountHealthBannerProps) {
  if (isAnyUnreadable) {
    return (
      <ListStatus tone="danger" title="Sign-ins can’t be read" text="Mailboxes may be missing, or get no new mail.">
        <button type="button" className="text-button" onClick={handlers.onOpenAccounts}>
          Open account settings
        </button>
      </ListStatus>
    );
  }
  const model = buildBannerModel(accounts, statuses);
  if (!model) return null;
  if (model.showTryNow) return <OutageBar key="outage" model={model} {...handlers} />;
  // What came of a button belongs to the fault that it was pressed for.
  return <HealthBar key={`${model.kind} ${model.signInAccount?.accountId}`} model={model} {...handlers} />;
}

const OUTAGE_SHOWN_AFTER_MS = 5000;

/** Servers drop connections all day, and most are back before anybody would have noticed. */
function OutageBar(props: HealthBarProps) {
  const [isLasting, setLasting] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLasting(true), OUTAGE_SHOWN_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLasting && <HealthBar {...props} />;
}

interface HealthBarProps extends Pick<AccountHealthBannerProps, 'onOpenAccounts' | 'onEditAccount'> {
  model: BannerModel;
}

function HealthBar({ model, onOpenAccounts, onEditAccount }: HealthBarProps) {
  const { kind, label, hint, role, signInAccount, showOpenAccounts, showTryNow, tryNowAccountIds = [] } = model;
  const { isBusy, run } = useSignInAgain();
  const [outcome, setOutcome] = useState<string | null>(null);

  const signIn = async (account: AccountHealthBannerAccount): Promise<string | null> => {
    if (account.hasOwnServers && onEditAccount) {
      onEditAccount(account.accountId);
      return null;
    }
    setOutcome(CONTINUE_IN_BROWSER);
    const result = await beginAccountReconsent(account);
    if (result.ok) return signInCopy(result);
    if (result.reason === 'unknown_provider' || result.reason === 'missing_email') {
      onOpenAccounts?.();
      return 'Open Settings to reconnect this account.';
    }
    return reconsentCopy(result);
  };

  const action = (name: string, onClick: () => void, label?: string) => (
    <button type="button" className="text-button" aria-disabled={isBusy} aria-label={label} onClick={onClick}>
      {name}
    </button>
  );
  const begin = (work: () => Promise<string | null>) => () => {
    if (isBusy) return;
    setOutcome(null);
    void run(work, setOutcome);
  };
  const isMild = kind === 'throttled' || kind === 'folders_degraded' || kind === 'stalled';
  return (
    // What came of a button takes the place of the hint, so that nothing moves.
    <ListStatus tone={isMild ? 'warning' : 'danger'} role={role} title={label} text={outcome ?? hint} data-kind={kind}>
      {signInAccount &&
        action(
          'Sign in again',
          begin(() => signIn(signInAccount)),
          `Sign in again for ${accountLabel(signInAccount)}`,
        )}
      {showTryNow &&
        action(
          'Try now',
          begin(() => requestSync(tryNowAccountIds)),
        )}
      {showOpenAccounts && onOpenAccounts && action('Open account settings', onOpenAccounts)}
    </ListStatus>
  );
}

/** Answers what to say of it: only when every account was woken was the request a success. */
async function requestSync(accountIds: readonly AccountId[]): Promise<string> {
  const { syncNow } = getBridge().accounts as Partial<ReturnType<typeof getBridge>['accounts']>;
  if (!syncNow) return 'Syncing now isn’t available on this device.';
  try {
    const answers = await Promise.all(accountIds.map((accountId) => syncNow(accountId)));
    const refusal = answers.find((answer) => !answer.ok);
    return refusal ? shownFailure(refusal.error, 'The request to sync did not arrive.') : 'Sync requested…';
  } catch (error) {
    return shownFailure(error, 'The request to sync did not arrive.');
  }
}
