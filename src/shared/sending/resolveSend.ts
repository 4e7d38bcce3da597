/** Settles a send of which nobody knows whether it arrived. Pages and the main process word the request by the same rules. */
import type { ListUnfiledSendsResult, UnfiledSendRow } from '../../data/sendJournal.ts';
import type { AccountId, SendResolution } from '../../engine/accounts.ts';
import type { Command } from '../../engine/commands.ts';

export interface ResolveSendArgs {
  requestId: number;
  accountId: AccountId;
  draftId: string;
  action: SendResolution;
  /** The user's yes to a resend. */
  intent?: string;
}

export type ResolveSendCommandResult =
  | { ok: true; command: Command<'resolve_send_submission'> }
  | { ok: false; error: string };

export function buildResolveSendCommand(args: ResolveSendArgs): ResolveSendCommandResult {
  const [draftId, accountId, intent] = [args.draftId.trim(), args.accountId.trim(), args.intent?.trim()];
  if (!draftId || !accountId) {
    return { ok: false, error: 'That send has no account or draft id — nothing was sent.' };
  }
  const command = {
    command: 'resolve_send_submission' as const,
    request_id: args.requestId,
    account_id: accountId,
    draft_id: draftId,
  };
  if (args.action !== 'resend') return { ok: true, command: { ...command, action: 'delivered' } };
  if (!intent) return { ok: false, error: 'Resend needs the send confirmation. Nothing was sent.' };
  return { ok: true, command: { ...command, action: 'resend', intent } };
}

export type UncertainSendItem = Pick<
  UnfiledSendRow,
  'accountId' | 'draftId' | 'messageIdHeader' | 'submittedAt' | 'subject' | 'resendFailure'
>;

/** While a send is under way its answer may still come. */
export const isUnconfirmed = ({ phase, inFlight }: UnfiledSendRow): boolean => phase === 'unconfirmed' && !inFlight;

export function uncertainSends(journal: ListUnfiledSendsResult): UncertainSendItem[] {
  if (!journal.ok) return [];
  return journal.rows
    .filter(isUnconfirmed)
    .map(({ accountId, draftId, messageIdHeader, submittedAt, subject, resendFailure }) => ({
      accountId,
      draftId,
      messageIdHeader,
      submittedAt,
      ...(subject !== undefined && { subject }),
      ...(resendFailure !== undefined && { resendFailure }),
    }));
}
