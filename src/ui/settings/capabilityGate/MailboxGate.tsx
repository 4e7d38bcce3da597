/** The gate of one mailbox, with all that its buttons do. */
import { useRef, type ReactNode } from 'react';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { useKeptFocus } from '../useKeptFocus.ts';
import { ScopeGate } from './ScopeGate.tsx';
import { grantMailboxSettingsScope } from './settingsGrant.ts';
import { useMailboxCapability } from './useMailboxCapability.ts';

export interface MailboxGateProps {
  account: AccountSummary;
  capabilityLabel: string;
  /** What takes its place where the provider has nothing of the kind. */
  insteadOfProvider?: ReactNode;
  /** What stands below it everywhere else. */
  besideProvider?: ReactNode;
  /** `onLost` is for whoever finds out that the provider refuses after all. */
  children(onLost: () => Promise<void>): ReactNode;
}

export function MailboxGate({
  account,
  capabilityLabel,
  insteadOfProvider,
  besideProvider,
  children,
}: MailboxGateProps) {
  const { state, refresh } = useMailboxCapability(account.accountId);
  const placeRef = useRef<HTMLDivElement>(null);
  useKeptFocus(placeRef, state.kind);

  const grant = async () => {
    const result = await grantMailboxSettingsScope(account);
    if (result.ok) await refresh();
    return result;
  };
  return (
    <div ref={placeRef} className="tavren-gate-place" tabIndex={-1}>
      {state.kind === 'unsupported' && insteadOfProvider ? (
        insteadOfProvider
      ) : (
        <>
          <ScopeGate state={state} capabilityLabel={capabilityLabel} onGrant={grant} onRetry={refresh}>
            {state.kind === 'ready' && children(refresh)}
          </ScopeGate>
          {state.kind !== 'probing' && besideProvider}
        </>
      )}
    </div>
  );
}
