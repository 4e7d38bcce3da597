/**
 * Hands what the main process pushes to the page's subscribers. What arrives before the page listens waits for the
 * first subscriber, so a link that started the application is neither lost nor delivered twice.
 */
export class Relay<Payload> {
  readonly #clean: (raw: unknown) => Payload | null;
  readonly #subscribers = new Set<(payload: Payload) => void>();
  #pending: Payload[] = [];

  /** `clean` answers null for a payload that no subscriber may see. */
  constructor(clean: (raw: unknown) => Payload | null) {
    this.#clean = clean;
  }

  get pendingCount(): number {
    return this.#pending.length;
  }

  push(raw: unknown): void {
    const payload = this.#clean(raw);
    if (payload === null) return;
    if (this.#subscribers.size === 0) this.#pending.push(payload);
    // A copy, because a subscriber may come or go during delivery.
    else for (const deliver of Array.from(this.#subscribers)) deliver(payload);
  }

  subscribe(callback: (payload: Payload) => void): () => void {
    const deliver = (payload: Payload) => callback(payload);
    this.#subscribers.add(deliver);
    const waiting = this.#pending;
    this.#pending = [];
    waiting.forEach(deliver);
    return () => void this.#subscribers.delete(deliver);
  }
}
