/**
 * The only way on which a letter leaves a composer: a review, the main process's own question about exactly these bytes,
 * and one use of the token that a "yes" gives. A failure is always a state, and success is the main process's word alone.
 */
import type { EnqueueOutboxInput, OutboxEnqueueResult } from '../../../../bridge/outbox.ts';
import type {
  ConfirmIntentRequest,
  ConfirmIntentResponse,
  SendDraftRequest,
  SendDraftResult,
} from '../../../../bridge/sending.ts';
import { fieldsOf } from '../../../../bridge/values.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { failureKind, plainWords } from '../../../engine/failures.ts';
import { NOT_SAVED_HERE, WAS_SENT_ALREADY } from '../../../engine/tasks.ts';
import { attachmentExclusionMessage } from '../../../shared/compose/attachmentBudget.ts';
import { stagedFileMark } from '../../../shared/compose/stagedFiles.ts';
import { isConnectivityFailure } from '../../../shared/sending/connectivity.ts';
import type { ComposerDraft, RecipientChip } from '../draft.ts';
import { buildIntentPreview, planDraftAttachmentBudget, sendableAttachments } from '../model/readiness.ts';
import { wasSendCompleted } from '../model/sendCompletion.ts';
import { DEFAULT_FROM_ADDRESS } from '../model/sendingMailbox.ts';
import { threadingHeadersFor } from '../model/threading.ts';
import { platformSendHint, scheduleRefusalMessage } from './platformCopy.ts';
import {
  ALREADY_SENT_MESSAGE,
  CONFIRM_TOO_MANY_MESSAGE,
  CONFIRM_UNAVAILABLE_MESSAGE,
  CONFIRM_UNREADABLE_MESSAGE,
  ENGINE_NOT_RUNNING_MESSAGE,
  isSendUnderWay,
  LOGIN_REFUSED_MESSAGE,
  NOT_SAVED_MESSAGE,
  POST_TRANSPORT_UNCERTAIN_MESSAGE,
  PRE_TRANSPORT_LOCAL_MESSAGE,
  PROVIDER_REFUSED_MESSAGE,
  SENT_ELSEWHERE_MESSAGE,
  SERVER_UNREACHED_MESSAGE,
  type SendGateState,
  type SendRejection,
} from './sendGate.ts';

/** What the cloud service sends, field by field. A file's mark stands for its Base64. */
export interface PlatformLetter {
  accountId: AccountId;
  from?: string;
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
  html: string;
  inReplyTo?: string;
  references?: string[];
  attachments: { filename: string; mimeType: string; base64: string }[];
  /** The service sends one letter for each key, however often it is asked. */
  idempotencyKey: string;
}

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
}

export interface SendControllerDeps {
  bridge: SendBridge;
  accountId(): AccountId;
  isPlatformSend(): boolean;
  /** The letter as a message. The same draft gives the same text, or a consent that is held would not fit it. */
  project(draft: ComposerDraft): string;
  /** Without it nothing waits for a later try. */
  onPlatformSendFailure?: ((item: EnqueueOutboxInput) => void) | undefined;
  now?: () => number;
  onState?: (state: SendGateState) => void;
}

type Review = Extract<SendGateState, { phase: 'previewing' }>;

interface Consent {
  letter: Letter;
  operationId: string;
  token: string;
  expiresAt: number;
}

export type AuthorizeResult = { granted: true } | { granted: false; state: SendGateState };

/** Decides alone what may be sent again by itself: only what provably never reached a server. */
export function nativeOutboxReason(rejectedReason: string): string | null {
  return rejectedReason === 'engine_unavailable' || rejectedReason === 'pre_transport'
    ? `network:${rejectedReason}`
    : null;
}

const newSendIdempotencyKey = () => crypto.randomUUID();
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

  /** For a refusal that was known before anybody could confirm. */
  refuse(message: string): SendGateState {
    return this.#reject({ kind: 'preconfirm', message });
  }

  /** The one guarded send of an open review. */
  async confirm(draft: ComposerDraft): Promise<SendGateState> {
    const review = this.#state;
    if (review.phase !== 'previewing' || review.sendAt !== undefined || review.isAsking) return review;
    const { operationId } = review;
    const refused = this.#problemWith(draft, operationId);
    if (refused) return refused;
    const letter = this.#letterOf(draft);
    // Before anything is waited for: a second click finds it so.
    this.#set({ ...review, isAsking: true });
    const held = await this.#takeHeld(letter, operationId);
    const consent = held ?? (await this.#ask(review, letter));
    if (!consent) return this.#state;
    this.#set({ phase: 'confirming', preview: review.preview, operationId });
    try {
      return await this.#spend(draft, consent, held !== undefined);
    } catch {
      // Nobody knows how far it came.
      return this.#reject(uncertain('post_transport_uncertain'));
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
    if (held) await this.#deps.bridge.confirmIntent({ op: 'withdraw', token: held.token }).catch(() => {});
  }

  /** Has the mail engine keep the letter and send it at the time of the review. */
  async schedule(draft: ComposerDraft): Promise<SendGateState> {
    const review = this.#state;
    if (review.phase !== 'previewing' || review.sendAt === undefined || review.isAsking) return review;
    const { operationId, sendAt, preview } = review;
    const refused = this.#problemWith(draft, operationId);
    if (refused) return refused;
    const letter = this.#letterOf(draft);
    if (letter.rail === 'platform') return this.refuse(scheduleRefusalMessage('unsupported_rail'));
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
    return this.refuse(scheduleRefusalMessage(String(answer['rejectedReason']), error));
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

  #reject(reason: SendRejection): SendGateState {
    return this.#set({ phase: 'rejected', reason });
  }

  #problemWith(draft: ComposerDraft, operationId: string): SendGateState | undefined {
    if (wasSendCompleted(operationId) || wasSendCompleted(draft.draftId)) return this.refuse(ALREADY_SENT_MESSAGE);
    const plan = planDraftAttachmentBudget(draft);
    const tooLarge = plan.excluded.find(({ reason }) => reason === 'over_single_cap');
    if (tooLarge) return this.refuse(`“${tooLarge.name}” is over the size limit, so nothing was sent.`);
    return plan.withinBudget ? undefined : this.refuse(`${attachmentExclusionMessage(plan)} Nothing was sent.`);
  }

  #letterOf(draft: ComposerDraft): Letter {
    const { isPlatformSend, project } = this.#deps;
    const accountId = this.#deps.accountId();
    const from = draft.fromAddress === DEFAULT_FROM_ADDRESS ? '' : draft.fromAddress;
    if (!isPlatformSend()) {
      return { rail: 'native', accountId, draftId: draft.draftId, fromIdentity: from, rfc822: project(draft) };
    }
    const { inReplyTo, references } = threadingHeadersFor(draft.mode);
    return {
      rail: 'platform',
      send: {
        accountId,
        ...(from && { from }),
        to: addressesOf(draft.to),
        cc: addressesOf(draft.cc),
        bcc: addressesOf(draft.bcc),
        subject: draft.subject,
        html: draft.bodyHtml,
        ...(inReplyTo && { inReplyTo }),
        ...(references.length > 0 && { references }),
        attachments: sendableAttachments(draft.attachments).map(({ name, mime, sha256 }) => ({
          filename: name,
          mimeType: mime,
          base64: stagedFileMark(sha256),
        })),
        idempotencyKey: newSendIdempotencyKey(),
      },
    };
  }

  /** Undefined when the user said no, or could not be asked: the state says which. */
  async #ask(review: Review, letter: Letter): Promise<Consent | undefined> {
    const { operationId, sendAt } = review;
    this.#set({ ...review, isAsking: true });
    const request = { source: 'composer', operationId, ...letter, ...(sendAt !== undefined && { sendAt }) };
    const answer = await this.#deps.bridge
      .confirmIntent(request)
      .catch((): ConfirmIntentResponse => ({ ok: false, reason: 'dialog_failed' }));
    this.#set(review);
    if (answer.ok) {
      const { token, expiresAt = Infinity } = answer;
      return { letter, operationId, token, expiresAt };
    }
    if (answer.reason !== 'user_cancelled') this.refuse(CONFIRM_COPY[answer.reason] ?? CONFIRM_UNAVAILABLE_MESSAGE);
    return undefined;
  }

  /** A consent fits only the very letter that it was given for. */
  async #takeHeld(letter: Letter, operationId: string): Promise<Consent | undefined> {
    const held = this.#held;
    if (!held) return undefined;
    const isFitting = held.operationId === operationId && contentOf(held.letter) === contentOf(letter);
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

  async #spend(draft: ComposerDraft, consent: Consent, wasHeld: boolean): Promise<SendGateState> {
    const { letter, operationId, token } = consent;
    if (letter.rail === 'platform') return this.#sendByPlatform(draft, letter.send, operationId, token);
    const { accountId, draftId } = letter;
    const result = await this.#deps.bridge.sendDraft({ operationId, accountId, draftId, intentToken: token });
    if (result.ok) {
      await this.settleDuplicates(operationId, draftId);
      return this.#set({ phase: 'sent', taskId: result.queuedTaskId });
    }
    if (result.rejectedReason === 'expired' && wasHeld) {
      // The computer slept: only the main process's clock counts, and nothing has left.
      const { preview } = this.#state as SendGateState & { phase: 'confirming' };
      const fresh = await this.#ask({ phase: 'previewing', preview, operationId }, letter);
      if (!fresh) return this.#state;
      this.#set({ phase: 'confirming', preview, operationId });
      return this.#spend(draft, fresh, false);
    }
    // Each further try with the same password brings the mailbox nearer to being locked.
    if (nativeOutboxReason(result.rejectedReason) && failureKind(result.engineMessage) !== 'auth_required') {
      this.#deps.onPlatformSendFailure?.({
        id: operationId,
        rail: 'native',
        accountId,
        draftId,
        rfc822: letter.rfc822,
        fromIdentity: letter.fromIdentity,
        ...recipientsOf(draft),
        idempotencyKey: newSendIdempotencyKey(),
      });
    }
    return this.#reject(nativeRejection(result));
  }

  async #sendByPlatform(draft: ComposerDraft, send: PlatformLetter, operationId: string, intentToken: string) {
    const answer = fieldsOf(await this.#deps.bridge.live.platformSend({ ...send, operationId, intentToken }));
    if (answer['ok'] === true) {
      await this.settleDuplicates(operationId, draft.draftId);
      const taskId = answer['providerMessageId'];
      return this.#set({ phase: 'sent', taskId: typeof taskId === 'string' ? taskId : operationId });
    }
    const reason = typeof answer['reason'] === 'string' ? answer['reason'] : 'unknown';
    if (isConnectivityFailure(reason)) {
      const { from, html, inReplyTo, references, attachments, idempotencyKey, accountId } = send;
      this.#deps.onPlatformSendFailure?.({
        id: operationId,
        rail: 'platform',
        accountId,
        ...(from && { fromIdentity: from }),
        ...recipientsOf(draft),
        html,
        ...(inReplyTo && { inReplyTo }),
        ...(references && { references }),
        attachments,
        idempotencyKey,
      });
    }
    return this.#reject({ kind: 'platform', message: platformSendHint(reason), reason });
  }
}

const CONFIRM_COPY: Partial<Record<string, string>> = {
  unreadable_recipients: CONFIRM_UNREADABLE_MESSAGE,
  too_many_recipients: CONFIRM_TOO_MANY_MESSAGE,
  file_missing: 'A file of this message is no longer there, so nothing was sent. Remove it and attach it again.',
};

/** Each confirmation of a cloud letter has a key of its own, which says nothing about the letter. */
const contentOf = (letter: Letter): string =>
  JSON.stringify(letter.rail === 'native' ? letter : { ...letter.send, idempotencyKey: '' });

const recipientsOf = ({ to, cc, bcc, subject }: ComposerDraft) => ({
  to: addressesOf(to),
  cc: addressesOf(cc),
  bcc: addressesOf(bcc),
  subject,
});

const uncertain = (reason: string, detail?: string): SendRejection => ({
  kind: 'platform',
  reason,
  message: POST_TRANSPORT_UNCERTAIN_MESSAGE,
  ...(detail && { detail }),
});

/** The engine's own words, without what is meant for programs: "pre_transport: offline: ". */
const withoutCodes = (engineMessage: string) =>
  plainWords(engineMessage.replaceAll('[send-uncertain]', '').replace(/\s+/g, ' ').trim());

function nativeRejection({ rejectedReason, engineMessage = '' }: SendDraftResult & { ok: false }): SendRejection {
  switch (rejectedReason) {
    case 'engine_unavailable':
      return { kind: 'platform', reason: 'network:engine_unavailable', message: ENGINE_NOT_RUNNING_MESSAGE };
    case 'pre_transport': {
      const kind = failureKind(engineMessage);
      if (kind === 'auth_required') {
        return { kind: 'platform', reason: 'login_refused', message: LOGIN_REFUSED_MESSAGE };
      }
      const unreached = kind === 'not_written' ? PRE_TRANSPORT_LOCAL_MESSAGE : SERVER_UNREACHED_MESSAGE;
      const message = engineMessage.startsWith(NOT_SAVED_HERE) ? NOT_SAVED_MESSAGE : unreached;
      const detail = withoutCodes(engineMessage);
      const reason = kind === 'offline' ? 'network:offline' : 'network:pre_transport';
      return { kind: 'platform', reason, message, ...(detail && { detail }) };
    }
    case 'post_transport_uncertain':
    case 'post_send_bookkeeping':
      if (engineMessage.includes(WAS_SENT_ALREADY)) return { kind: 'preconfirm', message: SENT_ELSEWHERE_MESSAGE };
      return uncertain(rejectedReason, withoutCodes(engineMessage));
    case 'provider_refused':
      return {
        kind: 'platform',
        reason: rejectedReason,
        message: PROVIDER_REFUSED_MESSAGE,
        ...(engineMessage && { detail: engineMessage }),
      };
    default:
      return { kind: 'gate', reason: rejectedReason };
  }
}
