/**
 * Remembers what the user confirmed under each token, so that what is sent never comes from a page. After a failure that
 * provably sent nothing, a consent may be held for one more attempt at the very same message.
 */
import type { LongText } from '../../engine/longText.ts';
import type { SendSource } from '../../shared/sending/dialogText.ts';
import type { ResendSendFields } from '../../shared/sending/domainSend.ts';
import type { NativePayload } from './digests.ts';
import type { PlatformSendRequest } from './platformSend.ts';

/** Counted from the first hold. */
export const HELD_SEND_CONSENT_TTL_MS = 24 * 60 * 60 * 1000;

export type SendRail = 'native' | 'platform' | 'calendar_write' | 'resend';

export interface NativeSend extends NativePayload {
  rfc822: string | LongText;
}

export interface ConfirmedSend {
  rail: SendRail;
  operationId: string;
  bind: string;
  source: SendSource;
  /** The token's own end. All times are in epoch milliseconds. */
  expiresAt: number;
  native?: NativeSend;
  platform?: PlatformSendRequest;
  /** For a message that was confirmed for later. */
  sendAt?: number;
  resend?: ResendSendFields;
  /** Set where the consent was held once already. */
  heldUntil?: number;
}

/** The message itself is not kept for a day: whoever tries again brings it along, and its digest has to fit. */
export type HeldConsent = Omit<ConfirmedSend, 'native' | 'platform'> & { heldUntil: number };

export class ConfirmedSendLedger {
  readonly #sends = new Map<string, ConfirmedSend>();
  readonly #held = new Map<string, HeldConsent>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  put(token: string, send: ConfirmedSend): void {
    this.#forgetExpired();
    this.#sends.set(token, send);
  }

  take(token: unknown): ConfirmedSend | null {
    const send = this.#sends.get(token as string);
    this.#sends.delete(token as string);
    return send && send.expiresAt >= this.#now() ? send : null;
  }

  /** False for what only a new question may allow. */
  holdForReplay({ native: _message, platform: _letter, ...send }: ConfirmedSend): boolean {
    const isByHand = send.source === 'composer' || send.source === 'outbox';
    if (!isByHand || (send.rail !== 'native' && send.rail !== 'platform')) return false;
    const heldUntil = send.heldUntil ?? this.#now() + HELD_SEND_CONSENT_TTL_MS;
    this.#held.set(send.operationId, { ...send, heldUntil });
    return true;
  }

  takeHeld(operationId: string, bind: string): HeldConsent | null {
    this.#forgetExpired();
    const held = this.#held.get(operationId);
    if (held?.bind !== bind) return null;
    this.#held.delete(operationId);
    return held;
  }

  dropHeldForOperation(operationId: string): void {
    this.#held.delete(operationId);
  }

  size(): number {
    this.#forgetExpired();
    return this.#sends.size;
  }

  heldSize(): number {
    this.#forgetExpired();
    return this.#held.size;
  }

  #forgetExpired(): void {
    const now = this.#now();
    for (const [token, { expiresAt }] of this.#sends) if (expiresAt < now) this.#sends.delete(token);
    for (const [operationId, { heldUntil }] of this.#held) if (heldUntil < now) this.#held.delete(operationId);
  }
}
