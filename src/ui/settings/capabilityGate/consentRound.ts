/** Asks a mailbox's provider for one more permission. What comes of it, only the engine can confirm. */
import type { StandaloneCapability } from '../../../../bridge/accounts.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import { getBridge, type TavrenBridge } from '../../bridge/bridge.ts';

export type ConnectStandalone = TavrenBridge['accounts']['connectStandalone'];

export type ConsentFailure = { ok: false; reason: 'not_configured' | 'no_engine' | 'oauth_failed'; detail?: string };

/**
 * Never rejects once the request is made: a rejection becomes 'oauth_failed'. The bridge is looked
 * up only when connect is undefined, so a caller with its own connect needs none.
 */
export async function askForCapability(
  accountId: AccountId,
  capability: StandaloneCapability,
  connect: ConnectStandalone = getBridge().accounts.connectStandalone,
): Promise<{ ok: true } | ConsentFailure> {
  try {
    const answer = await connect({ reconsentAccountId: accountId, capabilities: [capability] });
    if (answer.ok) return { ok: true };
    const { reason, detail } = answer;
    // Only these two reasons keep a meaning of their own, with 'engine_unavailable' renamed to
    // 'no_engine'. The others become 'oauth_failed' with the detail or, failing that, the reason:
    // 'auth_failed' with 'denied' gives 'denied', and without a detail gives 'auth_failed'.
    if (reason === 'engine_unavailable' || reason === 'not_configured') {
      return { ok: false, reason: reason === 'not_configured' ? reason : 'no_engine', ...(detail && { detail }) };
    }
    return { ok: false, reason: 'oauth_failed', detail: detail || reason };
  } catch (error) {
    return { ok: false, reason: 'oauth_failed', detail: failureText(error, 'the application did not answer') };
  }
}
