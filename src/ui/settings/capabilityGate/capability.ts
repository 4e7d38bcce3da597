/** Whether a mailbox's provider lets Tavren Mail manage what it keeps: rules, the absence reply, signatures. */
import type { AccountId } from '../../../engine/accounts.ts';
import { providerRefusal } from '../../../engine/failures.ts';
import { sendMailboxQuestion } from './mailboxQuestions.ts';

export type MailboxCapabilityState =
  | { kind: 'ready' }
  | { kind: 'needs_consent_flag' }
  | { kind: 'needs_oauth_grant' }
  | { kind: 'unsupported'; detail: string }
  | { kind: 'account_offline' }
  | { kind: 'unknown_account' }
  | { kind: 'no_engine'; detail: string }
  | { kind: 'unknown'; detail: string };

/** Until the first answer nothing is claimed. */
export type GateState = MailboxCapabilityState | { kind: 'probing' };

export function capabilityDetail(state: GateState): string | undefined {
  return 'detail' in state ? state.detail : undefined;
}

export function classifyCapabilityError(message: string | null | undefined): MailboxCapabilityState {
  const detail = message ?? '';
  const kind = providerRefusal(detail);
  return kind === 'unsupported' || kind === 'unknown' ? { kind, detail } : { kind };
}

/** The rules decide for the reply and the signatures too: one permission covers all three. */
export async function probeCapability(accountId: AccountId): Promise<MailboxCapabilityState> {
  const answer = await sendMailboxQuestion({ command: 'list_rules', account_id: accountId });
  if (!answer.ok) {
    const { code, message } = answer.rejection;
    if (code === 'unknown_account') return { kind: 'unknown_account' };
    return { kind: code === 'no_engine' ? 'no_engine' : 'unknown', detail: message };
  }
  const { event } = answer;
  if (event.event === 'rules') return { kind: 'ready' };
  if (event.event === 'task_result' && !event.ok) return classifyCapabilityError(event.error);
  return { kind: 'unknown', detail: `unexpected engine response: ${event.event}` };
}
