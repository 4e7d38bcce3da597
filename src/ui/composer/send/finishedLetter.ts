/** Sends a letter that is written already and opens in no composer. It leaves on the same way as the others, and by their rules. */
import type { AccountId } from '../../../engine/accounts.ts';
import type { OutboxPersistState, SendOutcome } from '../../../shared/sending/sendOutcome.ts';
import type { ComposerDraft } from '../draft.ts';
import type { CloudLetter } from '../model/cloudLetter.ts';
import { chipOf } from '../model/recipients.ts';
import { keepInOutbox, markSend, type SendMarks } from './leavingLetter.ts';
import { ComposerSendController, type SendBridge } from './sendController.ts';
import type { SendGateState } from './sendGate.ts';

export interface FinishedLetter {
  accountId: AccountId;
  draftId: string;
  /** As in the composer's list of senders. */
  fromAddress: string;
  /**
   * One address. It becomes a single chip as a whole and is not split at commas.
   */
  to: string;
  subject: string;
  /** The whole message, or what the cloud makes one of. */
  content: string | CloudLetter;
}

/**
 * Takes the letter through review and confirmation in one go, with no sheet in between. A failed
 * send comes back as an outcome, together with whether the outbox has the letter.
 */
export async function sendFinishedLetter(
  { bridge, marks }: { bridge: SendBridge; marks: SendMarks },
  { accountId, draftId, fromAddress, to, subject, content }: FinishedLetter,
): Promise<{ outcome: SendOutcome; outboxPersist: OutboxPersistState }> {
  // The body stays empty because the words come from content, through the two project functions
  // below.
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
  // onState tells only the new state, but markSend decides by the step from one to the next, so
  // the last one is kept here and replaced after each call.
  let before: SendGateState = { phase: 'composing' };
  let keeping: Promise<boolean> | undefined;
  const controller = new ComposerSendController({
    bridge,
    accountId: () => accountId,
    // The kind of content picks the way: an object goes through the cloud, a string does not. The
    // casts below rely on this choice.
    isPlatformSend: () => typeof content === 'object',
    project: () => content as string,
    projectForCloud: () => content as CloudLetter,
    // Keeps the promise, so that the result can wait for the outbox. If this is never called,
    // outboxPersist is 'idle'.
    onPlatformSendFailure: (item) => void (keeping = keepInOutbox(bridge.live, item)),
    onState(state) {
      markSend(marks, { draft, accountId }, before, state);
      before = state;
    },
  });
  // Must come before confirm, which answers the review opened here.
  controller.reviewAndSend(draft);
  const state = await controller.confirm(draft);
  const outboxPersist = keeping ? ((await keeping) ? 'saved' : 'failed') : 'idle';
  if (state.phase === 'sent') return { outcome: { fate: 'sent', taskId: state.taskId }, outboxPersist };
  // Any end that is neither sent nor rejected counts as cancelled.
  const outcome = state.phase === 'rejected' ? state.reason : ({ fate: 'cancelled', cause: 'user_cancelled' } as const);
  return { outcome, outboxPersist };
}
