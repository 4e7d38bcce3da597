/** Hands engine events to everyone who listens, and keeps what a later listener must still learn. */
import type { EngineEvent } from '../../engine/events.ts';
import { engineNotice, engineRecoveredMessage } from '../../engine/notices.ts';

export type EngineEventListener = (event: EngineEvent) => void;

export class EngineEventFeed {
  // A subscription is an object of its own, so that ending it never ends another of the same function.
  readonly #subscriptions = new Set<{ listener: EngineEventListener }>();
  readonly #maxBuffered: number;
  /** Events that nobody was there to hear. */
  #buffered: EngineEvent[] = [];
  /** Why the engine has stopped for good: each new listener is told, until a retraction. */
  #notice: string | undefined;

  constructor(maxBuffered: number) {
    this.#maxBuffered = maxBuffered;
  }

  get bufferedCount(): number {
    return this.#buffered.length;
  }

  subscribe(listener: EngineEventListener): () => void {
    const isFirst = this.#subscriptions.size === 0;
    const subscription = { listener };
    this.#subscriptions.add(subscription);
    if (isFirst) for (const event of this.#buffered.splice(0)) deliver(listener, event);
    if (this.#notice !== undefined) deliver(listener, engineNotice(this.#notice));
    return () => void this.#subscriptions.delete(subscription);
  }

  publish(event: EngineEvent): void {
    if (this.#subscriptions.size > 0) {
      this.#deliverToAll(event);
      return;
    }
    this.#buffered.push(event);
    if (this.#buffered.length > this.#maxBuffered) this.#buffered.shift();
  }

  setNotice(message: string): void {
    this.#notice = message;
    this.#deliverToAll(engineNotice(message));
  }

  retractNotice(): void {
    if (this.#notice === undefined) return;
    this.#notice = undefined;
    this.#deliverToAll(engineNotice(engineRecoveredMessage()));
  }

  #deliverToAll(event: EngineEvent): void {
    // Who subscribes during a delivery has been told already.
    const subscriptions = [...this.#subscriptions];
    for (const subscription of subscriptions) {
      if (this.#subscriptions.has(subscription)) deliver(subscription.listener, event);
    }
  }
}

/** A listener that fails must neither keep the event from the others nor stop the reading of the stream. */
function deliver(listener: EngineEventListener, event: EngineEvent): void {
  try {
    listener(event);
  } catch (error) {
    console.warn('[tavren-mail][engine-events] a listener failed', error);
  }
}
