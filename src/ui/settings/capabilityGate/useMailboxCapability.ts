/** What the chosen mailbox's provider allows, found out anew whenever another mailbox is chosen. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { useOnceConnected } from '../../onceConnected.ts';
import { probeCapability, type GateState } from './capability.ts';

export function useMailboxCapability(accountId: AccountId): { state: GateState; refresh(): Promise<void> } {
  const [known, setKnown] = useState<{ accountId: AccountId; probe: number; state: GateState }>();
  const lastProbeRef = useRef(0);

  const refresh = useCallback(async () => {
    const probe = ++lastProbeRef.current;
    const state = await probeCapability(accountId);
    // An earlier question may be answered last.
    setKnown((latest) => (latest && latest.probe > probe ? latest : { accountId, probe, state }));
  }, [accountId]);

  useEffect(() => void refresh(), [refresh]);

  const state: GateState = known?.accountId === accountId ? known.state : { kind: 'probing' };
  // Just after a start the engine may not have taken the mailbox over yet.
  const isAway = state.kind === 'account_offline' || state.kind === 'no_engine';
  useOnceConnected(accountId, isAway ? state : undefined, refresh);
  return { state, refresh };
}
