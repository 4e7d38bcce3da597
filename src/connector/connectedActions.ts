/** What pages and the main process both know of actions in other services: which there are, and how they fail. */
import { fieldsOf, isFilledText, isNonEmptyText, isOneOf } from '../../bridge/values.ts';
import { neutraliseDialogText } from '../shared/sending/dialogText.ts';
import type { ActionReceipt, ActionSpec, ConnectedActionClass } from './actions.ts';

export const MAX_CONNECTED_ACTION_INTENT_LENGTH = 4096;

/** More would push the buttons out of the question's window, and nobody would read it. */
const LONGEST_NOTE = 1500;
const LONGEST_NAME = 100;
const LONGEST_ADDRESS = 254;
/** A longer one could read like an amount and an account of its own. */
const CURRENCY = /^\S{0,8}$/;

export const noteOf = (action: ConnectedActionClass): string =>
  action.kind === 'kelvo_lead_draft' ? neutraliseDialogText(action.note).replace(/\s+/g, ' ').trim() : '';

/** Whoever confirms an action has to see all of it. */
export function canBeShownWhole(action: ConnectedActionClass): boolean {
  if (action.kind === 'kelvo_lead_draft') {
    return action.contactEmail.length <= LONGEST_ADDRESS && noteOf(action).length <= LONGEST_NOTE;
  }
  const { tenant, currency, account } = action;
  return CURRENCY.test(currency) && [tenant, account].every(({ length }) => length <= LONGEST_NAME);
}

/** Why the cloud refuses its own permission. */
export const SERVER_INTENT_CODES = [
  'intent_missing',
  'intent_expired',
  'intent_tool_mismatch',
  'intent_params_mismatch',
  'intent_user_mismatch',
  'intent_org_mismatch',
  'intent_replayed',
  'intent_malformed',
  'intent_signature_invalid',
  'intent_replay_store_unavailable',
] as const;
export type ServerIntentCode = (typeof SERVER_INTENT_CODES)[number];
export type ServerIntentFailure = `server_intent:${ServerIntentCode}`;

/** A new record that holds nothing else: what is shown, digested and posted is the same. */
export function parseConnectedActionSpec(input: unknown): ActionSpec | null {
  const { sourceMessageId, action: raw } = fieldsOf(input);
  const action = isNonEmptyText(sourceMessageId) ? parseAction(fieldsOf(raw)) : null;
  return action && { sourceMessageId: sourceMessageId as string, action };
}

function parseAction(raw: Record<string, unknown>): ConnectedActionClass | null {
  const { kind, tenant, amount, currency, account, contactEmail, note } = raw;
  const areTexts = (...values: unknown[]) => values.every((value) => typeof value === 'string');
  if (kind === 'ostrel_journal_entry' && areTexts(tenant, currency, account) && Number.isFinite(amount)) {
    return { kind, tenant, amount, currency, account } as ConnectedActionClass;
  }
  if (kind === 'kelvo_lead_draft' && areTexts(contactEmail, note)) {
    return { kind, contactEmail, note } as ConnectedActionClass;
  }
  return null;
}

const decimal = new Intl.NumberFormat('en', { useGrouping: false, maximumFractionDigits: 20 });

export function describeConnectedAction(action: ConnectedActionClass): string {
  const line =
    action.kind === 'ostrel_journal_entry'
      ? `Ostrel JE ${action.currency} ${decimal.format(action.amount)} → ${action.account} (${action.tenant})`
      : `Kelvo lead draft → ${action.contactEmail}`;
  return neutraliseDialogText(line).replaceAll('\n', ' ');
}

export const validConnectedActionIntent = (intent: unknown): intent is string =>
  isFilledText(intent) && intent.length <= MAX_CONNECTED_ACTION_INTENT_LENGTH;

export function connectedActionExpiryFailure(expiry: unknown, now: number = Date.now()): ServerIntentFailure | null {
  const time = typeof expiry === 'string' && /^\d{4}-\d\d-\d\dT/.test(expiry) ? Date.parse(expiry) : Number.NaN;
  if (Number.isNaN(time)) return 'server_intent:intent_malformed';
  return time <= now ? 'server_intent:intent_expired' : null;
}

export function serverIntentFailure(error: unknown): ServerIntentFailure | null {
  const { kind, message } = fieldsOf(error);
  const code = typeof message === 'string' ? /^confirmation required: (\w+)$/.exec(message)?.[1] : undefined;
  return kind === 'invalid_request' && isOneOf(SERVER_INTENT_CODES, code) ? `server_intent:${code}` : null;
}

export const connectedActionFailureMessage = (reason: string): string =>
  reason === 'server_intent:intent_expired' || reason === 'rejected_nonce:expired'
    ? 'confirmation expired — preview again'
    : `commit failed: ${reason}`;

/** The question had left, and nobody knows what became of it. `network:sign-in` comes before that. */
export const mayHaveCommitted = (reason: string): boolean =>
  /^(?:network:(?!sign-in$)|http_5\d\d$|bad_response$|no_receipt$)/.test(reason);

export const isActionReceipt = (value: unknown): value is ActionReceipt => {
  const { recordId, verifyLink, committedAt } = fieldsOf(value);
  return isNonEmptyText(recordId) && isNonEmptyText(verifyLink) && typeof committedAt === 'string';
};
