/** The one honest way to change a connected mailbox: edit its servers, sign in again, or move it onto this device. */
import { useRef, useState } from 'react';
import type { AccountId, AccountSource, OAuthProvider } from '../../engine/accounts.ts';
import { failureText } from '../../shared/failureText.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { type Feedback, FeedbackLine } from '../design/FeedbackLine.tsx';
import { switchPlatformAccountToOnDevice, rekeyThroughMigration } from './accountEdits.ts';
import { parseAccountsList } from './accountsList.ts';
import { reconsentCopy } from './connectFailures.ts';
import { beginAccountReconsent, resolveReconsentProvider } from './reconsent.ts';
import { toasts } from '../toast/toasts.ts';
import { CONTINUE_IN_BROWSER, useSignInAgain } from './useSignInAgain.ts';

export interface AccountEditButtonProps {
  /**
   * Must be the account's own id, since `rowOf` compares it strictly with `account_id` in the
   * bridge's list.
   */
  accountId: AccountId;
  /** The row's label. */
  displayName: string;
  source: AccountSource;
  /**
   * May be missing; reconnecting and switching then look it up in the account list.
   */
  email?: string;
  /** As the main process recorded it. */
  oauthProvider?: OAuthProvider | null;
  oauthLoginEmail?: string | null;
  mailboxAddress?: string | null;
  /**
   * Reached from the plain Edit button alone: the row isn't `platform` and its provider is neither
   * `m365` nor `google`.
   */
  onEdit(accountId: AccountId): void;
  /**
   * Receives the id that the switch returned, which need not be this row's `accountId`.
   */
  onSwitched?(accountId: AccountId): void;
}

/**
 * The source is tested before the provider, so a `platform` row with `oauthProvider: 'google'`
 * gets the switch and not the reconnect button. Both of those need a browser sign-in or a move,
 * where a server form would not help.
 */
export function AccountEditButton(props: AccountEditButtonProps) {
  const { accountId, displayName, source, oauthProvider, onEdit } = props;
  if (source === 'platform') return <SwitchButton {...props} />;
  if (oauthProvider === 'm365' || oauthProvider === 'google') return <ReconnectButton {...props} />;
  return (
    <Button size="small" aria-label={`Edit ${displayName}`} onClick={() => onEdit(accountId)}>
      Edit
    </Button>
  );
}

function ReconnectButton(props: AccountEditButtonProps) {
  const { accountId, displayName, oauthProvider, oauthLoginEmail, mailboxAddress } = props;
  const { isBusy, run } = useSignInAgain();
  const [feedback, setFeedback] = useState<Feedback | null>(null);

  const reconnect = async (): Promise<Feedback | null> => {
    try {
      // The list is asked for inside the `try`, so a list that can't be read ends as feedback like
      // a refused sign-in. A mailbox that isn't listed leaves the email undefined.
      const email = props.email ?? (await rowOf(accountId))?.email;
      // The last two entries are spread in conditionally: a null or empty value leaves the key out
      // altogether instead of passing null on.
      const result = await beginAccountReconsent({
        accountId,
        email,
        displayName,
        source: 'local',
        oauthProvider,
        ...(oauthLoginEmail && { oauthLoginEmail }),
        ...(mailboxAddress && { mailboxAddress }),
      });
      if (result.ok) return { isFault: false, text: `Signed in — reconnecting ${displayName}…` };
      // A null from `reconsentCopy` means there is nothing to tell, so the result is null and no
      // fault is shown.
      const why = reconsentCopy(result);
      return why === null ? null : { isFault: true, text: `Couldn’t reconnect ${displayName}: ${why}` };
    } catch (error) {
      // Every path ends in a value and not in a rejection, which matters because `begin` drops the
      // promise with `void`.
      return { isFault: true, text: `Couldn’t reconnect ${displayName}: ${failureText(error, 'unknown error')}` };
    }
  };
  const begin = () => {
    // Set before `run`, so the hint is there while the browser is open; `setFeedback` is then
    // handed over to take the outcome.
    setFeedback({ isFault: false, text: CONTINUE_IN_BROWSER });
    void run(reconnect, setFeedback);
  };

  return (
    <div className="tavren-edit-action">
      <Button size="small" aria-label={`Reconnect ${displayName}`} isBusy={isBusy} onClick={begin}>
        Reconnect
      </Button>
      <FeedbackLine feedback={feedback} />
    </div>
  );
}

function SwitchButton({ accountId, displayName, email, oauthProvider, onSwitched }: AccountEditButtonProps) {
  // Goes from `idle` to `asked` with the first press, to `switching` with the second, and back to
  // `idle` after success and failure alike. The first press calls nothing outside the component.
  const [phase, setPhase] = useState<'idle' | 'asked' | 'switching'>('idle');
  const [feedback, setFeedback] = useState<Feedback | null>(null);
  // React sets this to null when the row is unmounted, which `switchOver` uses to learn whether
  // its feedback can still be seen.
  const rowRef = useRef<HTMLDivElement>(null);

  const switchOver = async () => {
    setPhase('switching');
    try {
      const known = await identityOf({ accountId, email, oauthProvider });
      // Tested before the switch is called, so the message that nothing was changed holds here.
      if (!known.provider) {
        setFeedback({
          isFault: true,
          text: 'Could not tell which provider this mailbox uses. Nothing was changed.',
        });
      } else {
        const result = await switchPlatformAccountToOnDevice(
          { platformId: accountId, provider: known.provider, email: known.email, displayName },
          { rekey: rekeyThroughMigration(getBridge().accounts) },
        );
        // A refusal is thrown so that it shares the `catch` with real exceptions; the detail is
        // preferred and the bare reason is the fallback.
        if (!result.ok) throw new Error(result.detail ?? result.reason);
        const text = `Switched ${displayName} to on-device.`;
        // The row has gone with the mailbox's old account.
        if (rowRef.current) setFeedback({ isFault: false, text });
        else toasts.success(text);
        onSwitched?.(result.accountId);
      }
    } catch (error) {
      const reason = failureText(error, 'unknown error');
      setFeedback({ isFault: true, text: `Could not switch this mailbox: ${reason}` });
    }
    // Reached after a failure too, so another attempt has to be asked for and confirmed anew.
    setPhase('idle');
  };
  // Clears what an earlier attempt said, lest an old failure stand beside the new question.
  const ask = () => {
    setFeedback(null);
    setPhase('asked');
  };

  return (
    <div ref={rowRef} className="tavren-edit-action">
      {phase === 'idle' ? (
        <Button size="small" aria-label={`Switch ${displayName} to on-device`} onClick={ask}>
          Switch to on-device
        </Button>
      ) : (
        <Button
          size="small"
          look="primary"
          aria-label={phase === 'asked' ? `Confirm switch ${displayName} to on-device` : undefined}
          isBusy={phase === 'switching'}
          onClick={() => void switchOver()}
        >
          {phase === 'asked' ? 'Confirm switch' : 'Switching…'}
        </Button>
      )}
      <FeedbackLine feedback={feedback} />
    </div>
  );
}

/**
 * Reads the list anew on each call and keeps nothing; gives undefined where no row has this id.
 */
async function rowOf(accountId: AccountId) {
  const { accounts } = parseAccountsList(await getBridge().accounts.list());
  return accounts.find(({ account_id }) => account_id === accountId);
}

/** Asks for the list only where the row's own words leave something open. */
async function identityOf({
  accountId,
  email,
  oauthProvider,
}: Pick<AccountEditButtonProps, 'accountId' | 'email' | 'oauthProvider'>) {
  // Both values must be there to spare the call: an email with a null provider still reads the
  // list.
  const row = email && oauthProvider ? undefined : await rowOf(accountId);
  const address = email ?? row?.email ?? '';
  // What the row was given wins over the list, field by field. With `oauthProvider` null and a
  // listed `google`, the resolver is handed `google` together with the address.
  const provider = resolveReconsentProvider({ email: address, oauthProvider: oauthProvider ?? row?.oauth_provider });
  return { email: address, provider };
}
