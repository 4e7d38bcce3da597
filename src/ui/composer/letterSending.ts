/** Takes the open letter through its review and its send, and keeps both from crossing with its saves. */
import type { AccountId } from '../../engine/accounts.ts';
import { createStore } from '../createStore.ts';
import type { ComposerSession } from './composerSession.ts';
import { ComposerSendController, type SendBridge } from './send/sendController.ts';
import { isSendUnderWay, PROVIDER_REFUSED_MESSAGE, type SendGateState } from './send/sendGate.ts';

export interface LetterSendingPorts {
  bridge: SendBridge;
  session: ComposerSession;
  isPlatformSend(accountId: AccountId): boolean;
  /** The next letter of this mailbox begins with the same sender. */
  rememberSender(accountId: AccountId, address: string): void;
}

export type LetterSending = ReturnType<typeof createLetterSending>;

export function createLetterSending({ bridge, session, isPlatformSend, rememberSender }: LetterSendingPorts) {
  const { snapshot, subscribe, set } = createStore<SendGateState>({ phase: 'composing' });
  const controller = new ComposerSendController({
    bridge,
    accountId: () => session.snapshot().accountId,
    isPlatformSend: () => isPlatformSend(session.snapshot().accountId),
    project: session.project,
    onState: set,
  });
  let reviewed = session.snapshot().draft;

  function showReview(): SendGateState {
    reviewed = session.letter();
    return controller.reviewAndSend(reviewed);
  }

  // Another window may change the letter under its review.
  session.subscribe(() => {
    const state = snapshot();
    if (state.phase !== 'previewing' || isSendUnderWay(state) || session.snapshot().draft === reviewed) return;
    showReview();
  });

  return {
    snapshot,
    subscribe,

    /** Opens the review at once, while the mailbox gets the letter as it is now. */
    async review(): Promise<void> {
      if (snapshot().phase !== 'composing') return;
      session.settleRecipients();
      // Only now it shows what was left half typed.
      if (session.blocker()) return;
      session.renew();
      const review = showReview();
      const isSaved = await session.save();
      if (isSaved || snapshot() !== review || !session.isSaveRefused()) return;
      const { saveFailure } = session.snapshot();
      controller.refuse(`${PROVIDER_REFUSED_MESSAGE} The mail engine says: ${saveFailure}`);
    },

    /** The click that may send. */
    async confirm(): Promise<void> {
      if (isSendUnderWay(snapshot())) return;
      const { accountId } = session.snapshot();
      const draft = session.letter();
      await session.sendBy(async () => {
        const { phase } = await controller.confirm(draft);
        if (phase === 'sent') rememberSender(accountId, draft.fromAddress);
        return phase === 'sent';
      });
    },

    /** Back to the letter; nothing can be taken back from a send that is under way. */
    closeReview(): void {
      if (!isSendUnderWay(snapshot())) controller.cancel();
    },

    sendAsNew(): void {
      session.startAnew();
      controller.cancel();
    },
  };
}
