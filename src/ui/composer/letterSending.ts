/**
 * Takes the open letter through its review, the time in which it can be taken back, and its send, or hands it to the outbox
 * or the schedule. Keeps all of them from crossing with its saves.
 */
import type { EnqueueOutboxInput, OutboxItem } from '../../../bridge/outbox.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { DOUBTS, type OutboxPersistState } from '../../shared/sending/sendOutcome.ts';
import { LEFT_IN_OUTBOX, savedToOutboxLine } from '../../shared/sending/sendWords.ts';
import { createStore } from '../createStore.ts';
import { claimFocus } from '../focus.ts';
import type { ComposerSession } from './composerSession.ts';
import type { ComposerDraft } from './draft.ts';
import { composerSendRoute, createDomainRoute } from './domainRoute.ts';
import { createProgress } from './letterProgress.ts';
import type { Sanitize } from './model/seedDraft.ts';
import { wasSendCompleted } from './model/sendCompletion.ts';
import { addressesOf, keepInOutbox, markSend, type SendMarks } from './send/leavingLetter.ts';
import { createPendingSend } from './send/pendingSend.ts';
import { ComposerSendController, type SendBridge } from './send/sendController.ts';
import { isSendUnderWay, type SendGateState } from './send/sendGate.ts';

export interface LetterSendingPorts {
  bridge: SendBridge;
  marks: SendMarks;
  session: ComposerSession;
  isPlatformSend(accountId: AccountId): boolean;
  /** For how long a confirmed letter can be taken back; zero for not at all. */
  undoWindowMs(): number;
  /** Resolves when nobody is in the middle of another letter: a question would interrupt them. */
  turnToAsk(): Promise<void>;
  sanitize: Sanitize;
  /** The next letter of this mailbox begins with the same sender. */
  rememberSender(accountId: AccountId, address: string): void;
}

export type LetterSending = ReturnType<typeof createLetterSending>;

export interface OutboxHandOver {
  state: OutboxPersistState;
  /** For the letter's own view, once its review is closed. */
  line: string | null;
}

const NOT_HANDED_OVER: OutboxHandOver = { state: 'idle', line: null };
const CHANGED_SINCE = 'Changed since you sent it, so it won’t leave by itself. Review & Send it again.';
const CHANGED_MEANWHILE = 'This message has changed, and was not sent. Review it again before you send it.';
const ALREADY_SENDING = 'Already sending';
const OUTBOX_LOOK_MS = 15_000;
const NOT_CLOSED = 'This message is about to be sent. Send it now or undo that before you close it.';
const NOT_WRITTEN = 'This message is about to be sent, so what you type isn’t in it. Undo that before you write on.';

export function createLetterSending(ports: LetterSendingPorts) {
  const { bridge, marks, session, isPlatformSend, undoWindowMs, turnToAsk, rememberSender } = ports;
  const { snapshot, subscribe, set } = createStore<SendGateState>({ phase: 'composing' });
  const handOver = createStore(NOT_HANDED_OVER);
  /** Its review is closed, and the countdown begins the send. */
  let isByItself = false;
  const controller = new ComposerSendController({
    bridge,
    accountId: () => session.snapshot().accountId,
    isPlatformSend: () => isPlatformSend(session.snapshot().accountId),
    project: session.project,
    projectForCloud: session.projectForCloud,
    mayLeave() {
      if (session.hasChangedSinceLeaving()) session.say(CHANGED_MEANWHILE);
      return !session.hasChangedSinceLeaving();
    },
    onPlatformSendFailure: (item) => void toOutbox(item),
    onState: note,
  });
  const pending = createPendingSend({
    windowMs: undoWindowMs,
    turn: () => (controller.hasConsent() ? undefined : turnToAsk()),
    marks,
    async send(isByItself) {
      showReview();
      await send(session.letter(), isByItself);
      // The user was asked anew, and said no.
      if (snapshot().phase === 'previewing') backToEditing();
    },
    onSendError: () => controller.reject({ fate: 'uncertain', cause: DOUBTS.brokeOff }),
  });
  const domain = createDomainRoute({
    session,
    marks,
    sanitize: ports.sanitize,
    send: bridge.settings?.domainSend?.send,
    outboxList: () => bridge.live.outboxList(),
    hasNoDrafts: () => isPlatformSend(session.snapshot().accountId),
  });
  const progress = createProgress(() => ({
    domain: domain.snapshot().notice,
    pending: pending.snapshot(),
    gate: snapshot(),
    handOver: handOver.snapshot().state,
    isByItself,
  }));
  let { draft: reviewed, accountId: sendingId } = session.snapshot();

  function note(state: SendGateState): void {
    const before = snapshot();
    set(state);
    // One that counts down has its mark already.
    if (pending.snapshot().phase === 'idle') markSend(marks, session.snapshot(), before, state);
  }

  pending.subscribe(() => {
    isByItself ||= pending.snapshot().phase === 'pending';
    session.hold(pending.snapshot().phase !== 'idle');
    const isPast = [NOT_CLOSED, NOT_WRITTEN].includes(session.snapshot().notice ?? '');
    if (pending.snapshot().phase !== 'pending' && isPast) session.say(null);
    progress.renew();
  });
  subscribe(progress.renew);
  domain.subscribe(progress.renew);
  handOver.subscribe(progress.renew);

  function backToEditing(): void {
    isByItself = false;
    domain.dismiss();
    controller.cancel();
    progress.renew();
  }

  function showReview(sendAt?: number): SendGateState {
    reviewed = session.letter();
    return controller.reviewAndSend(reviewed, sendAt);
  }

  async function toOutbox(item: EnqueueOutboxInput): Promise<void> {
    handOver.set({ state: 'pending', line: null });
    const isSaved = await keepInOutbox(bridge.live, item);
    const state = snapshot();
    const cause = state.phase === 'rejected' ? state.reason.cause : '';
    handOver.set(isSaved ? { state: 'saved', line: savedToOutboxLine(cause) } : { state: 'failed', line: null });
  }

  /** Nobody tells what becomes of it there, unless it was sent. */
  async function lookInOutbox(line: string | null): Promise<void> {
    const { draftId } = reviewed;
    const items = (await bridge.live.outboxList().catch(() => [])) as Pick<OutboxItem, 'draftId' | 'status'>[];
    const known = handOver.snapshot();
    const item = items.find((one) => one.draftId === draftId);
    if (known.state !== 'saved' || !item) return;
    const next = LEFT_IN_OUTBOX[item.status] ?? line;
    if (next !== known.line) handOver.set({ state: 'saved', line: next });
  }

  const send = (draft: ComposerDraft, isUnexpected = false) =>
    session.sendBy(async () => {
      const { accountId } = session.snapshot();
      const { phase } = await controller.confirm(draft, isUnexpected);
      if (phase === 'sent') rememberSender(accountId, draft.fromAddress);
      return phase === 'sent';
    });

  /** With the user's yes the letter waits for a few seconds. False when it can't. */
  async function hold(draft: ComposerDraft): Promise<boolean> {
    const { fulfil } = claimFocus();
    const { granted } = await controller.authorize(draft);
    if (!granted) return true;
    const { accountId, saveState } = session.snapshot();
    const savedToDrafts = saveState === 'saved';
    const letter = { id: draft.draftId, accountId, to: addressesOf(draft), subject: draft.subject, savedToDrafts };
    let armed = Promise.resolve(false);
    // The letter folds, and the keyboard goes back to the mail.
    fulfil(() => {
      armed = pending.arm(letter);
    });
    // It may leave from now on, and then nothing here must get in its way.
    if (pending.snapshot().phase === 'pending') {
      controller.cancel();
      handOver.set(NOT_HANDED_OVER);
    }
    if (await armed) {
      // What waits from an earlier try would leave during the countdown, and after an undo.
      await controller.settleDuplicates(draft.draftId, draft.draftId);
      return true;
    }
    isByItself = false;
    if (wasSendCompleted(draft.draftId)) {
      showReview();
      return false;
    }
    await controller.withdraw();
    session.say(ALREADY_SENDING);
    backToEditing();
    return true;
  }

  /** Takes a confirmed letter back, and the confirmation with it. */
  async function undo(): Promise<void> {
    if (pending.snapshot().phase !== 'pending') return;
    isByItself = false;
    pending.undo();
    await controller.withdraw();
  }

  session.subscribe(() => {
    const { draft, accountId } = session.snapshot();
    if (draft === reviewed) return;
    // It went over to another mailbox, and must not leave from the first one too, where it may wait since long ago.
    if (accountId !== sendingId) void controller.settleDuplicates(reviewed.draftId, reviewed.draftId);
    sendingId = accountId;
    // What waits in the outbox is not this text any more.
    if (handOver.snapshot().state === 'saved') handOver.set({ state: 'idle', line: CHANGED_SINCE });
    renewReview();
  });

  /** Another window may change the letter under its review, and files that come late. */
  function renewReview(): void {
    const state = snapshot();
    const isStale = session.snapshot().draft !== reviewed;
    if (isStale && state.phase === 'previewing' && !isSendUnderWay(state)) showReview(state.sendAt);
  }

  return {
    snapshot,
    subscribe,
    handOver,
    pending,
    progress,
    domain,

    /** Opens the review at once, while the mailbox gets the letter as it is now. */
    async review(sendAt?: Date): Promise<void> {
      if (session.snapshot().isHeld) return session.say(ALREADY_SENDING);
      if (progress.snapshot().kind === 'failed') backToEditing();
      if (snapshot().phase !== 'composing' || domain.snapshot().notice.kind !== 'none') return;
      session.settleRecipients();
      // Only now it shows what was left half typed.
      if (session.blocker() || (domain.isDoubtful() && (await domain.isStillDoubtful()))) return;
      if (sendAt === undefined && composerSendRoute(domain.snapshot()) === 'domain') return domain.review();
      session.renew();
      const review = showReview(sendAt?.getTime());
      const isSaved = await session.save();
      if (isSaved || snapshot() !== review || !session.isSaveRefused()) return;
      const { saveFailure } = session.snapshot();
      controller.reject({ fate: 'refused', cause: 'save_refused', detail: String(saveFailure) });
    },

    /** The click that may send. */
    async confirm(): Promise<void> {
      const state = snapshot();
      if (isSendUnderWay(state) || session.isWaitingForFiles()) return;
      const draft = session.letter();
      if (state.phase === 'previewing' && state.sendAt !== undefined) {
        // From then on the mail engine has the letter.
        await session.sendBy(async () => (await controller.schedule(draft)).phase === 'scheduled');
        return renewReview();
      }
      let isHeld = false;
      if (pending.isEnabled()) {
        await session.sendBy(async () => {
          isHeld = await hold(draft);
          return false;
        });
      }
      if (!isHeld) await send(draft);
      renewReview();
    },

    undo,
    /** The main process has asked what is to become of the letter, since its window was to close. */
    decide(how: 'send' | 'undo'): void {
      void (how === 'send' ? pending.fire() : undo());
    },

    /** While it waits in the outbox and somebody sees it. Returns what ends that. */
    followOutbox(): () => void {
      const { line } = handOver.snapshot();
      const timer = setInterval(() => void lookInOutbox(line), OUTBOX_LOOK_MS);
      return () => clearInterval(timer);
    },

    /** Back to the letter; nothing can be taken back from a send that is under way. */
    closeReview(): void {
      if (!isSendUnderWay(snapshot())) backToEditing();
    },

    /** A confirmed letter neither leaves nor stays in silence. */
    async closeLetter(isInSight = true): Promise<void> {
      if (pending.snapshot().phase === 'idle') await session.close(isInSight);
      else session.say(NOT_CLOSED);
    },

    /** Words are typed for it that can't be in what was confirmed. */
    refuseWords(): void {
      if (pending.snapshot().phase === 'pending') session.say(NOT_WRITTEN);
    },

    sendAsNew(): void {
      session.startAnew();
      backToEditing();
    },
  };
}
