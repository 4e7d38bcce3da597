/** What the chosen mailbox's provider allows, found out anew whenever another mailbox is chosen. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { AccountId } from '../../../engine/accounts.ts';
import { getBridge } from '../../bridge/bridge.ts';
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

  // Just after a start the engine may not have taken the mailbox over yet. It tells of each that it has.
  useEffect(() => {
    if (known?.state.kind !== 'account_offline' && known?.state.kind !== 'no_engine') return;
    const stop = getBridge().live.onEngineEvent((event) => {
      if (event.event !== 'sync_status' || event.account_id !== accountId) return;
      stop();
      void refresh();
    });
    return stop;
  }, [known, accountId, refresh]);

  return { state: known?.accountId === accountId ? known.state : { kind: 'probing' }, refresh };
}
