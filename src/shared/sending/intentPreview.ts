/** Keeps what the user is shown apart from what the user has confirmed: only the latter becomes a token. */
import type { IntentPreviewToken } from '../../engine/tasks.ts';

/** Call it only after a person has confirmed. Nothing else makes a token out of a text. */
export const mintIntentPreviewToken = (text: string): IntentPreviewToken => text as IntentPreviewToken;

export interface IntentPreviewContext {
  /** What the user is about to allow, shown as it stands. */
  humanSummary: string;
  operationId: string;
}

export interface IntentPreviewGateOptions {
  ttlMs?: number;
  now?: () => number;
  newPreviewId?: () => string;
}

const randomPreviewId = () => `n_${Math.random().toString(36).slice(2)}_${Date.now().toString(36)}`;

export class IntentPreviewGate {
  readonly #pending = new Map<string, { operationId: string; expiresAt: number }>();
  readonly #ttlMs: number;
  readonly #now: () => number;
  readonly #newPreviewId: () => string;

  constructor({ ttlMs = 60_000, now = Date.now, newPreviewId = randomPreviewId }: IntentPreviewGateOptions = {}) {
    this.#ttlMs = ttlMs;
    this.#now = now;
    this.#newPreviewId = newPreviewId;
  }

  present({ operationId }: IntentPreviewContext): string {
    const previewId = this.#newPreviewId();
    this.#pending.set(previewId, { operationId, expiresAt: this.#now() + this.#ttlMs });
    return previewId;
  }

  /** A refused confirmation uses the preview up as well: the user has to see a new one. */
  confirm(previewId: string, operationId: string): IntentPreviewToken | null {
    const preview = this.#pending.get(previewId);
    this.#pending.delete(previewId);
    if (preview?.operationId !== operationId || this.#now() > preview.expiresAt) return null;
    return mintIntentPreviewToken(`${operationId}:${previewId}`);
  }

  cancel(previewId: string): void {
    this.#pending.delete(previewId);
  }
}
