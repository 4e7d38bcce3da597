/** Whether a mailbox's provider lets Tavren Mail manage what it keeps: rules, the absence reply, signatures. */
import type { AccountId } from '../../../engine/accounts.ts';
import { sendMailboxQuestion } from './mailboxQuestions.ts';

export type MailboxCapabilityState =
  | { kind: 'ready' }
  /** The engine's own switch for this mailbox is off. */
  | { kind: 'needs_consent_flag' }
  /** The sign-in does not include the permission. */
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

/**
 * The engine tells its reasons in sentences alone. Their order counts: one that carries both of the first two is the
 * engine's switch, which no further round of consent would turn.
 */
const MARKERS: [marker: string, state: (detail: string) => MailboxCapabilityState][] = [
  [
    'scope not granted: this capability needs the opt-in mailbox-settings scope',
    () => ({ kind: 'needs_consent_flag' }),
  ],
  ['re-consent for this account to enable it', () => ({ kind: 'needs_oauth_grant' })],
  ['not supported by this provider', (detail) => ({ kind: 'unsupported', detail })],
  ['unknown or inactive account', () => ({ kind: 'account_offline' })],
  ['unknown account', () => ({ kind: 'unknown_account' })],
];

export function classifyCapabilityError(message: string | null | undefined): MailboxCapabilityState {
  const detail = message ?? '';
  const words = detail.toLowerCase();
  const found = MARKERS.find(([marker]) => words.includes(marker));
  return found ? found[1](detail) : { kind: 'unknown', detail };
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
