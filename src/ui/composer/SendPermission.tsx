/** For a mailbox in the cloud that may only be read. What its owner decides on the provider's page, the list of mailboxes tells. */
import { useEffect, useState } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { SIGNED_OUT } from '../../shared/sending/sendOutcome.ts';
import { accountsHub } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { shownFailure } from '../shownFailure.ts';

const REFUSALS: Partial<Record<string, string>> = {
  [SIGNED_OUT]: 'You’re signed out of Tavren. Sign in and try again',
  provider_unsupported: 'The provider of this mailbox can’t grant Tavren Mail permission to send',
};

type Asking = { kind: 'idle' | 'busy' | 'open' } | { kind: 'failed'; why: string };

export function SendPermission({ accountId, hint }: { accountId: AccountId; hint: string | null }) {
  const [asking, setAsking] = useState<Asking>({ kind: 'idle' });
  // Whoever comes back from the browser has decided there.
  useEffect(() => {
    if (asking.kind !== 'open') return;
    const look = () => void accountsHub.refreshAccounts();
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [asking]);
  const ask = async () => {
    setAsking({ kind: 'busy' });
    try {
      const answer = await getBridge().live.platformRequestSend({ accountId, capabilities: ['email_send'] });
      const words = answer.ok ? '' : (REFUSALS[answer.reason] ?? 'Permission to send could not be asked for');
      setAsking(answer.ok ? { kind: 'open' } : { kind: 'failed', why: `${words} (${answer.reason}).` });
    } catch (error) {
      setAsking({
        kind: 'failed',
        why: `The consent page did not open: ${shownFailure(error, 'no reason was given')}`,
      });
    }
  };
  return (
    <div className="composer-note composer-note--ask">
      {(asking.kind === 'idle' || asking.kind === 'busy') && <span id="composer-hint">{hint}</span>}
      {asking.kind === 'open' && <span role="status">The consent page opened in your browser.</span>}
      {asking.kind === 'failed' && <span role="alert">{asking.why}</span>}
      <Button size="small" isBusy={asking.kind === 'busy'} onClick={() => void ask()}>
        Reconnect to enable sending
      </Button>
    </div>
  );
}
