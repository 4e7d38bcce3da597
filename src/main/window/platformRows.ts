/** Which of what happens to the mailboxes in the Tavren cloud is told to windows. */
import { isPlatformShapedAccountId, type AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';

export interface PlatformRowGate {
  readonly platformVisible: boolean;
  isExcluded(accountId: AccountId): boolean;
}

/** A removal always passes: it can only hide a row. */
export function shouldForwardEngineEventToRenderer(event: EngineEvent, gate: PlatformRowGate): boolean {
  if (event.event !== 'account_state' || event.state.state === 'removed') return true;
  const { account_id: id } = event;
  return !isPlatformShapedAccountId(id) || (gate.platformVisible && !gate.isExcluded(id));
}
