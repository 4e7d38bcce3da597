/** Settles a send of which nobody knows whether it arrived: it did, or it is sent once more after a question of its own. */
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import type { ResendConfirmRefusal, ResolveSendResult } from '../../../bridge/outbox.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { buildResolveSendCommand, type ResolveSendArgs } from '../../shared/sending/resolveSend.ts';

export type ResendBridge = Pick<TavrenBridge['live'], 'confirmResendSend' | 'resolveSend'>;

interface SendPlace {
  accountId: AccountId;
  draftId: string;
}

let lastRequestId = 0;
/**
 * Counts up from 1 for as long as the module is loaded, so no two callers get the same number.
 */
export const nextRequestId = (): number => ++lastRequestId;

/**
 * Builds the command only to have the arguments checked: a refusal goes back as it is, and what
 * crosses the bridge is the plain arguments without the request id. A rejected call becomes `ok:
 * false` too, so callers need only look at the result.
 */
export async function resolveSend(bridge: ResendBridge, args: ResolveSendArgs): Promise<ResolveSendResult> {
  const built = buildResolveSendCommand(args);
  if (!built.ok) return built;
  const { accountId, draftId, action, intent } = args;
  return bridge
    .resolveSend({ accountId, draftId, action, ...(intent !== undefined && { intent }) })
    .catch((error: unknown) => ({ ok: false, error: error instanceof Error ? error.message : String(error) }));
}

export type ResendOutcome =
  | { ok: true }
  /** Whoever said no needs no explanation. */
  | { ok: false; reason: ResendConfirmRefusal | 'refused'; error?: string };

/**
 * Asks first, and only the token of a yes lets the second step run, where it goes along as
 * `intent`. A question that could not be put ends here as `dialog_failed`.
 */
export async function sendAgain(bridge: ResendBridge, { accountId, draftId }: SendPlace): Promise<ResendOutcome> {
  const confirmed = await bridge
    .confirmResendSend({ accountId, draftId })
    .catch(
      () =>
        ({ ok: false, reason: 'dialog_failed', error: 'Tavren Mail could not ask you. Nothing was sent.' }) as const,
    );
  if (!confirmed.ok) {
    const { reason, error } = confirmed;
    // Without an `error` after a cancel, the outbox puts no note on the letter.
    return { ok: false, reason, ...(reason !== 'user_cancelled' && { error }) };
  }
  const args = { requestId: nextRequestId(), accountId, draftId, action: 'resend' as const, intent: confirmed.token };
  const resolved = await resolveSend(bridge, args);
  return resolved.ok ? resolved : { ok: false, reason: 'refused', error: resolved.error };
}
