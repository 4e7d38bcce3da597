/** The main process keeps what an account signs in with, because it alone has the keychain. Here the engine asks for it. */
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import { ServerFailure, type CommandHandlers, type Engine } from '../types.ts';

const ANSWER_MS = 15_000;

const UNREADABLE = 'temporarily unavailable: the sign-in that is kept on this device cannot be read';

export type StoredTokens = ReturnType<typeof createStoredTokens>;

export function createStoredTokens({ emit, after }: Pick<Engine, 'after' | 'emit'>) {
  const waiting = new Map<number, (answer: OAuthTokensWire | null | ServerFailure) => void>();
  let lastId = 0;

  const handlers: CommandHandlers = {
    provide_stored_oauth_tokens({ request_id, tokens, read_error }) {
      waiting.get(request_id)?.(read_error ? new ServerFailure('busy', UNREADABLE) : tokens);
      return undefined;
    },
  };

  return {
    handlers,
    save: (accountId: string, tokens: OAuthTokensWire): void =>
      emit({ event: 'persist_oauth_tokens', account_id: accountId, tokens }),
    /** Null when none are kept. Rejects when nobody knows. */
    async read(accountId: string): Promise<OAuthTokensWire | null> {
      const requestId = ++lastId;
      const answer = await new Promise<OAuthTokensWire | null | ServerFailure>((resolve) => {
        waiting.set(requestId, resolve);
        after(ANSWER_MS, () => resolve(new ServerFailure('busy', UNREADABLE)));
        emit({ event: 'request_stored_oauth_tokens', account_id: accountId, request_id: requestId });
      });
      waiting.delete(requestId);
      if (answer instanceof ServerFailure) throw answer;
      return answer;
    },
  };
}
