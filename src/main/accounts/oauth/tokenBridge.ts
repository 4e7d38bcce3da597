/** Takes the engine's tokens into keeping, and gives them back to each new engine. */
import { isFilledText } from '../../../../bridge/values.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { OAuthTokensWire } from '../../../engine/commands.ts';
import type { EngineEvent, EventOf } from '../../../engine/events.ts';
import type { EngineCommandPort } from '../../engine/ports.ts';
import type { PutOutcome } from './tokenStore.ts';

/**
 * Listens to the engine's events and acts on two of them: tokens that the engine wants persisted
 * go to the store, and a request for stored ones is answered with a command that carries the same
 * request_id. Events are heard only between start and stop; the subscription is the one piece of
 * state that changes.
 */
export interface StandaloneTokenPersistence {
  put(accountId: AccountId, tokens: unknown): PutOutcome;
  /** Throws when nobody can say whether there are any. */
  getVerified(accountId: AccountId): OAuthTokensWire | null;
}

export class StandaloneTokenStoreBridge {
  readonly #port: Pick<EngineCommandPort, 'onEvent' | 'sendCommand'>;
  readonly #store: StandaloneTokenPersistence;
  #unsubscribe: (() => void) | undefined;

  constructor(port: Pick<EngineCommandPort, 'onEvent' | 'sendCommand'>, store: StandaloneTokenPersistence) {
    this.#port = port;
    this.#store = store;
  }

  get isRunning(): boolean {
    return this.#unsubscribe !== undefined;
  }

  start(): void {
    // The assignment happens only while nothing is subscribed, so a second start keeps the first
    // listener and no event is handled twice.
    this.#unsubscribe ??= this.#port.onEvent((event) => this.#hear(event));
  }

  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
  }

  #hear(event: EngineEvent): void {
    if (event.event === 'persist_oauth_tokens') this.#store.put(event.account_id, event.tokens);
    else if (event.event === 'request_stored_oauth_tokens') this.#answer(event);
  }

  #answer({ account_id, request_id }: EventOf<'request_stored_oauth_tokens'>): void {
    // Without a usable account id and a numeric request_id no answer could be matched to its
    // question, so none is sent.
    if (!isFilledText(account_id) || typeof request_id !== 'number') return;
    let tokens: OAuthTokensWire | null = null;
    let read_error = false;
    try {
      tokens = this.#store.getVerified(account_id);
    } catch {
      // Tokens are null here too, so this flag alone tells a failed read from an account that has
      // none.
      read_error = true;
    }
    const answer = { command: 'provide_stored_oauth_tokens', account_id, request_id, tokens, read_error } as const;
    this.#port.sendCommand(answer).catch(() => {
      // The engine has gone. The next one asks again.
    });
  }
}
