/**
 * The only way on which a letter leaves a composer: a review, the main process's own question about exactly these bytes,
 * and one use of the token that a "yes" gives. A failure is always a state, and success is the main process's word alone.
 */
import type { TavrenBridge } from '../../../../bridge/bridge.ts';
import type { EnqueueOutboxInput, OutboxEnqueueResult } from '../../../../bridge/outbox.ts';
import type {
  ConfirmIntentRequest,
  ConfirmIntentResponse,
  SendDraftRequest,
  SendDraftResult,
} from '../../../../bridge/sending.ts';
import { fieldsOf } from '../../../../bridge/values.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { attachmentExclusionMessage } from '../../../shared/compose/attachmentBudget.ts';
import {
  outcomeOfCloudSend,
  outcomeOfQuestion,
  outcomeOfSchedule,
  outcomeOfSend,
  type SendFailure,
  type SendOutcome,
} from '../../../shared/sending/sendOutcome.ts';
import type { ComposerDraft, RecipientChip } from '../draft.ts';
import type { CloudLetter } from '../model/cloudLetter.ts';
import { buildIntentPreview, planDraftAttachmentBudget } from '../model/readiness.ts';
import { wasSendCompleted } from '../model/sendCompletion.ts';
import { DEFAULT_FROM_ADDRESS } from '../model/sendingMailbox.ts';
import { isSendUnderWay, type SendGateState } from './sendGate.ts';
import { sendThroughCloud } from './sendThroughCloud.ts';

/** What the cloud service sends, field by field. */
export type PlatformLetter = CloudLetter & {
  accountId: AccountId;
  from?: string;
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
};

interface NativeLetter {
  accountId: AccountId;
  draftId: string;
  /** Empty for the mailbox's default identity. */
  fromIdentity: string;
  rfc822: string;
}

type Letter = ({ rail: 'native' } & NativeLetter) | { rail: 'platform'; send: PlatformLetter };

export interface SendBridge {
  confirmIntent(request: ConfirmIntentRequest): Promise<ConfirmIntentResponse>;
  sendDraft(request: SendDraftRequest): Promise<SendDraftResult>;
  live: {
    platformSend(request: unknown): Promise<unknown>;
    scheduleSend(request: unknown): Promise<unknown>;
    outboxEnqueue(item: EnqueueOutboxInput): Promise<OutboxEnqueueResult>;
    outboxList(): Promise<unknown>;
    outboxRemove(id: string): Promise<unknown>;
  };
  /** Absent where nothing can leave from a domain of the user's own. */
  settings?: { domainSend?: Pick<TavrenBridge['settings']['domainSend'], 'send'> };
}

export interface SendControllerDeps {
  bridge: SendBridge;
  accountId(): AccountId;
  isPlatformSend(): boolean;
  /** The letter as a message. The same draft gives the same text, or a consent that is held would not fit it. */
  project(draft: ComposerDraft): string;
  /** The same for the cloud, which writes the message itself. */
  projectForCloud(draft: ComposerDraft): CloudLetter;
  /** Asked after each yes. False for a letter that is another one by now, which its user is told. */
  mayLeave?: () => boolean;
  /** Without it nothing waits for a later try. */
  onPlatformSendFailure?: ((item: EnqueueOutboxInput) => void) | undefined;
  now?: () => number;
  onState?: (state: SendGateState) => void;
}

/** While somebody answers another question. */
const ASK_AGAIN_MS = 2000;

type Review = Extract<SendGateState, { phase: 'previewing' }>;

interface Consent {
  letter: Letter;
  operationId: string;
  token: string;
  expiresAt: number;
}

export type AuthorizeResult = { granted: true } | { granted: false; state: SendGateState };

const addressesOf = (chips: readonly RecipientChip[]) => chips.filter(({ valid }) => valid).map(({ email }) => email);

export class ComposerSendController {
  readonly #deps: SendControllerDeps;
  #state: SendGateState = { phase: 'composing' };
  #held: Consent | null = null;

  constructor(deps: SendControllerDeps) {
    this.#deps = deps;
  }

  current(): SendGateState {
    return this.#state;
  }

  /** Shows what would leave. It sends nothing and asks nobody. */
  reviewAndSend(draft: ComposerDraft, sendAt?: number): SendGateState {
    if (isSendUnderWay(this.#state)) return this.#state;
    const preview = buildIntentPreview(draft);
    return this.#set({
      phase: 'previewing',
      preview,
      operationId: draft.draftId,
      ...(sendAt !== undefined && { sendAt }),
    });
  }

  cancel(): SendGateState {
    return this.#set({ phase: 'composing' });
  }

  /** Also for what is known without an answer to a send. */
  reject(reason: SendFailure): SendGateState {
    return this.#set({ phase: 'rejected', reason });
  }

  /** The one guarded send of an open review. `isUnexpected` when nobody has just asked for it. */
  async confirm(draft: ComposerDraft, isUnexpected = false): Promise<SendGateState> {
    const review = this.#state;
    if (review.phase !== 'previewing' || review.sendAt !== undefined || review.isAsking) return review;
    const { operationId } = review;
    const refused = this.#problemWith(draft, operationId);
    if (refused) return refused;
    const letter = this.#letterOf(draft);
    // Before anything is waited for: a second click finds it so.
    this.#set({ ...review, isAsking: true });
    const held = await this.#takeHeld(letter, operationId);
    const consent = held ?? (await this.#ask(review, letter, isUnexpected));
    if (!consent) return this.#state;
    this.#set({ phase: 'confirming', preview: review.preview, operationId });
    try {
      return await this.#spend(draft, consent, held !== undefined, isUnexpected);
    } catch {
      // Nobody knows how far it came.
      return this.reject({ fate: 'uncertain', cause: 'post_transport_uncertain' });
    }
  }

  /** Takes the user's consent now and keeps it for a later `confirm`. */
  async authorize(draft: ComposerDraft): Promise<AuthorizeResult> {
    const review = this.#state;
    if (review.phase !== 'previewing' || review.isAsking) return { granted: false, state: review };
    const refused = this.#problemWith(draft, review.operationId);
    if (refused) return { granted: false, state: refused };
    const letter = this.#letterOf(draft);
    this.#set({ ...review, isAsking: true });
    await this.withdraw();
    const consent = await this.#ask(review, letter);
    if (!consent) return { granted: false, state: this.#state };
    this.#held = consent;
    return { granted: true };
  }

  /** Whether the user's yes still holds, as far as this window can tell. */
  hasConsent(): boolean {
    return this.#held !== null && this.#now() < this.#held.expiresAt;
  }

  /** Gives a consent back that was not used. */
  async withdraw(): Promise<void> {
    const held = this.#held;
    this.#held = null;
    if (held) await this.#giveBack(held.token);
  }

  async #giveBack(token: string): Promise<void> {
    await this.#deps.bridge.confirmIntent({ op: 'withdraw', token }).catch(() => {});
  }

  /** Has the mail engine keep the letter and send it at the time of the review. */
  async schedule(draft: ComposerDraft): Promise<SendGateState> {
    const review = this.#state;
    if (review.phase !== 'previewing' || review.sendAt === undefined || review.isAsking) return review;
    const { operationId, sendAt, preview } = review;
    const refused = this.#problemWith(draft, operationId);
    if (refused) return refused;
    const letter = this.#letterOf(draft);
    if (letter.rail === 'platform') return this.reject(outcomeOfSchedule('unsupported_rail'));
    const consent = await this.#ask(review, letter);
    if (!consent) return this.#state;
    this.#set({ phase: 'confirming', preview, operationId });
    const { accountId, draftId } = letter;
    const answer = fieldsOf(
      await this.#deps.bridge.live
        .scheduleSend({ operationId, accountId, draftId, sendAt, intentToken: consent.token })
        .catch(() => ({ ok: false, rejectedReason: 'outcome_unknown' })),
    );
    if (answer['ok'] === true) return this.#set({ phase: 'scheduled', sendAt: Number(answer['sendAt'] ?? sendAt) });
    const error = typeof answer['error'] === 'string' ? answer['error'] : undefined;
    return this.reject(outcomeOfSchedule(String(answer['rejectedReason']), error));
  }

  /** Takes the same letter out of the Outbox, which would send it once more. */
  async settleDuplicates(operationId: string, draftId: string): Promise<void> {
    const { live } = this.#deps.bridge;
    try {
      const items = (await live.outboxList()) as { id: string; rail?: string; draftId?: string }[];
      const twins = items.filter(
        (item) => item.id === operationId || (item.rail === 'native' && item.draftId === draftId),
      );
      for (const { id } of twins) await live.outboxRemove(id);
    } catch {
      // The letter was sent all the same; the mail engine refuses a second send of this draft.
    }
  }

  #set(state: SendGateState): SendGateState {
    this.#state = state;
    this.#deps.onState?.(state);
    return state;
  }

  #problemWith(draft: ComposerDraft, operationId: string): SendGateState | undefined {
    if (wasSendCompleted(operationId) || wasSendCompleted(draft.draftId)) {
      return this.reject({ fate: 'sent_before', cause: 'already_sent' });
    }
    const plan = planDraftAttachmentBudget(draft);
    const tooLarge = plan.excluded.find(({ reason }) => reason === 'over_single_cap');
    if (tooLarge) return this.reject({ fate: 'stopped', cause: 'file_too_large', detail: tooLarge.name });
    if (plan.withinBudget) return undefined;
    return this.reject({ fate: 'stopped', cause: 'files_too_large', detail: attachmentExclusionMessage(plan) });
  }

  #letterOf(draft: ComposerDraft): Letter {
    const { isPlatformSend, project, projectForCloud } = this.#deps;
    const accountId = this.#deps.accountId();
    const from = draft.fromAddress === DEFAULT_FROM_ADDRESS ? '' : draft.fromAddress;
    if (!isPlatformSend()) {
      return { rail: 'native', accountId, draftId: draft.draftId, fromIdentity: from, rfc822: project(draft) };
    }
    return {
      rail: 'platform',
      send: {
        accountId,
        ...(from && { from }),
        to: addressesOf(draft.to),
        cc: addressesOf(draft.cc),
        bcc: addressesOf(draft.bcc),
        subject: draft.subject,
        ...projectForCloud(draft),
      },
    };
  }

  /** Undefined when the user said no, or could not be asked: the state says which. */
  async #ask(review: Review, letter: Letter, isUnexpected = false): Promise<Consent | undefined> {
    const { operationId, sendAt } = review;
    this.#set({ ...review, isAsking: true });
    const request = {
      source: 'composer',
      operationId,
      ...letter,
      ...(sendAt !== undefined && { sendAt }),
      ...(isUnexpected && { isUnexpected }),
    };
    const ask = () =>
      this.#deps.bridge
        .confirmIntent(request)
        .catch((): ConfirmIntentResponse => ({ ok: false, reason: 'dialog_failed' }));
    let answer = await ask();
    const isToBeAskedLater = () => isUnexpected && !answer.ok && answer.reason === 'busy';
    while (isToBeAskedLater()) {
      await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS));
      answer = await ask();
    }
    this.#set(review);
    if (answer.ok) {
      const { token, expiresAt = Infinity } = answer;
      if (this.#deps.mayLeave?.() !== false) return { letter, operationId, token, expiresAt };
      this.cancel();
      await this.#giveBack(token);
      return undefined;
    }
    const outcome = outcomeOfQuestion(answer.reason);
    if (outcome.fate !== 'cancelled') this.reject(outcome);
    return undefined;
  }

  /** A consent fits only the very letter that it was given for. */
  async #takeHeld(letter: Letter, operationId: string): Promise<Consent | undefined> {
    const held = this.#held;
    if (!held) return undefined;
    const isFitting = held.operationId === operationId && JSON.stringify(held.letter) === JSON.stringify(letter);
    if (isFitting && this.#now() < held.expiresAt) {
      this.#held = null;
      return held;
    }
    await this.withdraw();
    return undefined;
  }

  #now(): number {
    return (this.#deps.now ?? Date.now)();
  }

  async #spend(
    draft: ComposerDraft,
    consent: Consent,
    wasHeld: boolean,
    isUnexpected: boolean,
  ): Promise<SendGateState> {
    const { letter, operationId, token } = consent;
    const outcome = await this.#send(letter, operationId, token);
    if (outcome.fate === 'sent') return this.#noteSent(operationId, draft.draftId, outcome.taskId);
    if (/^(?:gate:)?expired$/.test(outcome.cause) && wasHeld) {
      // The computer slept: only the main process's clock counts, and nothing has left.
      const { preview } = this.#state as SendGateState & { phase: 'confirming' };
      const fresh = await this.#ask({ phase: 'previewing', preview, operationId }, letter, isUnexpected);
      if (!fresh) return this.#state;
      this.#set({ phase: 'confirming', preview, operationId });
      return this.#spend(draft, fresh, false, isUnexpected);
    }
    if (outcome.fate === 'unreached') this.#deps.onPlatformSendFailure?.(waitingItem(letter, draft, operationId));
    return this.reject(outcome);
  }

  async #send(letter: Letter, operationId: string, intentToken: string): Promise<SendOutcome> {
    const { bridge } = this.#deps;
    if (letter.rail === 'platform') {
      return outcomeOfCloudSend(await sendThroughCloud(bridge.live, { ...letter.send, operationId, intentToken }));
    }
    const { accountId, draftId } = letter;
    return outcomeOfSend(await bridge.sendDraft({ operationId, accountId, draftId, intentToken }));
  }

  async #noteSent(operationId: string, draftId: string, taskId = operationId): Promise<SendGateState> {
    await this.settleDuplicates(operationId, draftId);
    return this.#set({ phase: 'sent', taskId });
  }
}

/** The letter as it waits in the outbox, which knows it by its operation. */
function waitingItem(letter: Letter, draft: ComposerDraft, operationId: string): EnqueueOutboxInput {
  const shared = {
    id: operationId,
    to: addressesOf(draft.to),
    cc: addressesOf(draft.cc),
    bcc: addressesOf(draft.bcc),
    subject: draft.subject,
    idempotencyKey: operationId,
  };
  if (letter.rail === 'native') return { ...letter, ...shared };
  const { from, ...send } = letter.send;
  return { ...send, ...shared, rail: 'platform', ...(from && { fromIdentity: from }) };
}
