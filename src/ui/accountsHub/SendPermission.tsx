/** For a mailbox in the cloud that can't send. What its owner decides on the provider's page, the list of mailboxes tells. */
import { useEffect, useState, type ReactNode } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { SIGNED_OUT } from '../../shared/sending/sendOutcome.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button } from '../design/Button.tsx';
import { shownFailure } from '../shownFailure.ts';
import { accountsHub } from './accountsHub.ts';

const REFUSALS: Partial<Record<string, string>> = {
  [SIGNED_OUT]: 'You’re signed out of Tavren. Sign in and try again',
  provider_unsupported: 'The provider of this mailbox can’t grant Tavren Mail permission to send',
};

type Asking = { kind: 'idle' | 'busy' | 'open' } | { kind: 'failed'; why: string };

export interface SendPermissionProps {
  accountId: AccountId;
  className: string;
  /** Stands there until something became of the question. */
  children: ReactNode;
}

export function SendPermission({ accountId, className, children }: SendPermissionProps) {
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
    <div className={className}>
      {(asking.kind === 'idle' || asking.kind === 'busy') && children}
      {asking.kind === 'open' && <span role="status">The consent page opened in your browser.</span>}
      {asking.kind === 'failed' && <span role="alert">{asking.why}</span>}
      <Button size="small" isBusy={asking.kind === 'busy'} onClick={() => void ask()}>
        Reconnect to enable sending
      </Button>
    </div>
  );
}
