/** Sends a letter that is written already and opens in no composer. It leaves on the same way as the others, and by their rules. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { ComposerDraft } from '../draft.ts';
import { chipOf } from '../model/recipients.ts';
import { keepInOutbox, markSend, type SendMarks } from './leavingLetter.ts';
import { ComposerSendController, type SendBridge } from './sendController.ts';
import { refusalText, type SendGateState } from './sendGate.ts';

export interface FinishedLetter {
  accountId: AccountId;
  draftId: string;
  /** As in the composer's list of senders. */
  fromAddress: string;
  to: string;
  subject: string;
  /** The whole message. */
  rfc822: string;
}

export type FinishedLetterOutcome =
  | { kind: 'sent' }
  /** It leaves by itself once there is a connection. */
  | { kind: 'in_outbox' }
  /** The user said no. */
  | { kind: 'kept_back' }
  | { kind: 'failed'; text: string };

export async function sendFinishedLetter(
  { bridge, marks }: { bridge: SendBridge; marks: SendMarks },
  { accountId, draftId, fromAddress, to, subject, rfc822 }: FinishedLetter,
): Promise<FinishedLetterOutcome> {
  const draft: ComposerDraft = {
    draftId,
    mode: { kind: 'new' },
    to: [chipOf(to, to)],
    cc: [],
    bcc: [],
    subject,
    bodyHtml: '',
    fromAddress,
    attachments: [],
  };
  let before: SendGateState = { phase: 'composing' };
  let keeping: Promise<boolean> | undefined;
  const controller = new ComposerSendController({
    bridge,
    accountId: () => accountId,
    isPlatformSend: () => false,
    project: () => rfc822,
    onPlatformSendFailure: (item) => void (keeping = keepInOutbox(bridge.live, item)),
    onState(state) {
      markSend(marks, { draft, accountId }, before, state);
      before = state;
    },
  });
  controller.reviewAndSend(draft);
  const state = await controller.confirm(draft);
  if (state.phase === 'sent') return { kind: 'sent' };
  if (state.phase !== 'rejected') return { kind: 'kept_back' };
  const isKept = await keeping;
  if (isKept) return { kind: 'in_outbox' };
  return { kind: 'failed', text: refusalText(state.reason, isKept === false ? 'failed' : 'idle') };
}
