/** Issues the tokens that stand for the user's yes. Each is good for one use, one operation and one minute. */
import { randomBytes } from 'node:crypto';
import { isNonEmptyText } from '../../../bridge/values.ts';

export type IntentKind = 'send' | 'connected_action';

export interface Intent {
  operationId: string;
  kind: IntentKind;
  /** Digest of what was confirmed. */
  bind?: string;
  /** The cloud's own permission for it, which goes along and is never taken from a page again. */
  connectedActionIntent?: ConnectedActionIntent;
}

export interface ConnectedActionIntent {
  intent: string;
  intentExpiresAt: string;
}

export type TokenRefusal = 'missing' | 'unknown' | 'expired' | 'operation_mismatch' | 'kind_mismatch' | 'bind_mismatch';

export type TokenVerdict =
  | { ok: true; connectedActionIntent?: ConnectedActionIntent }
  | { ok: false; reason: TokenRefusal };

export class IntentNonceStore {
  readonly #intents = new Map<string, Intent & { expiresAt: number }>();
  readonly #ttlMs: number;
  readonly #now: () => number;

  constructor(ttlMs = 60_000, now: () => number = Date.now) {
    this.#ttlMs = ttlMs;
    this.#now = now;
  }

  mint(intent: Intent): { token: string; expiresAt: number } {
    const token = randomBytes(32).toString('base64url');
    const expiresAt = this.#now() + this.#ttlMs;
    this.#intents.set(token, { ...intent, expiresAt });
    return { token, expiresAt };
  }

  /** Whatever the verdict, a known token is spent. */
  validate(token: unknown, operationId: string, kind: IntentKind, bind?: string): TokenVerdict {
    const refuse = (reason: TokenRefusal): TokenVerdict => ({ ok: false, reason });
    if (!isNonEmptyText(token)) return refuse('missing');
    const intent = this.#intents.get(token);
    if (!intent) return refuse('unknown');
    this.#intents.delete(token);
    if (this.#now() > intent.expiresAt) return refuse('expired');
    if (intent.operationId !== operationId) return refuse('operation_mismatch');
    if (intent.kind !== kind) return refuse('kind_mismatch');
    if (intent.bind !== bind) return refuse('bind_mismatch');
    const { connectedActionIntent } = intent;
    return { ok: true, ...(connectedActionIntent && { connectedActionIntent }) };
  }

  revoke(token: unknown): void {
    this.#intents.delete(token as string);
  }

  size(): number {
    return this.#intents.size;
  }
}
