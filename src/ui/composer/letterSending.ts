/** Takes the open letter through its review and its send, and keeps both from crossing with its saves. */
import type { AccountId } from '../../engine/accounts.ts';
import { createStore } from '../createStore.ts';
import type { ComposerSession } from './composerSession.ts';
import { ComposerSendController, type SendBridge } from './send/sendController.ts';
import { PROVIDER_REFUSED_MESSAGE, type SendGateState } from './send/sendGate.ts';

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

  return {
    snapshot,
    subscribe,

    /** Opens the review at once, while the mailbox gets the letter as it is now. */
    async review(): Promise<void> {
      if (snapshot().phase !== 'composing') return;
      session.settleRecipients();
      controller.reviewAndSend(session.letter());
      const isSaved = await session.save();
      const { saveFailure } = session.snapshot();
      if (isSaved || !saveFailure || !session.isSaveRefused() || snapshot().phase !== 'previewing') return;
      controller.refuse(`${PROVIDER_REFUSED_MESSAGE} The mail engine says: ${saveFailure}`);
    },

    /** The click that may send. */
    async confirm(): Promise<void> {
      const { accountId, draft } = session.snapshot();
      session.beginSending();
      const state = await controller.confirm(session.letter());
      session.endSending(state.phase === 'sent');
      if (state.phase === 'sent') rememberSender(accountId, draft.fromAddress);
    },

    /** Back to the letter; nothing can be taken back from a send that is under way. */
    closeReview(): void {
      const state = snapshot();
      if (state.phase !== 'confirming' && !(state.phase === 'previewing' && state.isAsking)) controller.cancel();
    },

    sendAsNew(): void {
      session.startAnew();
      controller.cancel();
    },
  };
}
