/**
 * What mailboxes sign in with that are linked in the Tavren cloud. It alone can renew their tokens, and the main process asks
 * it for each. They are kept in memory only.
 */
import type { AccountConfig, AccountId } from '../../src/engine/accounts.ts';
import { tokenFailureKind } from '../../src/engine/failures.ts';
import { ServerFailure, type AccessToken, type CommandHandlers, type Engine, type MailTokens } from '../types.ts';
import { isEnding } from './accessToken.ts';
import { providerOf } from './providers.ts';

/** Longer than the main process waits for a sign-in that is still to come, and for the cloud after it. */
const ANSWER_MS = 25_000;
/** Nobody says how long a token lives, and it may have lived for a while. */
const USUAL_LIFE_MS = 60 * 60_000;
const LEAD_MS = 5 * 60_000;
/** Whoever is hung up on sooner has another trouble. */
const SHORTEST_LIFE_MS = 30_000;

const NO_ACCESS = 'offline: the Tavren cloud gives no access to this mailbox now';

interface Account {
  tokens: MailTokens;
  take(text: string): void;
  /** The one question that may be open. */
  question?: { requestId: number; fail(reason: string): void } | undefined;
}

export function createBrokeredTokens({ emit, after, steadyNow }: Pick<Engine, 'after' | 'emit' | 'steadyNow'>) {
  const accounts = new Map<AccountId, Account>();
  let lastId = 0;

  function follow(accountId: AccountId, providerName: string): Account {
    let latest: AccessToken | undefined;
    let asking: Promise<AccessToken> | undefined;
    let given = Promise.withResolvers<AccessToken>();

    async function ask(): Promise<AccessToken> {
      given = Promise.withResolvers();
      const requestId = ++lastId;
      const fail = (reason: string) => {
        const isOver = tokenFailureKind(reason) === 'auth_required';
        const failure = isOver
          ? new ServerFailure(
              'auth_required',
              `auth_required: ${providerName} no longer gives the Tavren cloud access to this mailbox`,
            )
          : new ServerFailure('offline', NO_ACCESS);
        given.reject(failure);
      };
      account.question = { requestId, fail };
      const cancel = after(ANSWER_MS, () => fail('timeout'));
      emit({ event: 'token_request', account_id: accountId, request_id: requestId });
      try {
        return await given.promise;
      } finally {
        cancel();
        account.question = undefined;
      }
    }

    const another = () =>
      (asking ??= ask().finally(() => {
        asking = undefined;
      }));
    const usable = () => (latest && !isEnding(latest, steadyNow()) ? latest : undefined);
    const tokens = {
      current: async () => usable() ?? another(),
      async instead(refused: AccessToken) {
        if (latest === refused) latest = undefined;
        const next = usable() ?? (await another());
        // The cloud has yet to notice that it ended: whoever comes later gets another one.
        if (next.text === refused.text) throw new ServerFailure('offline', NO_ACCESS);
        return next;
      },
    };
    const account: Account = {
      tokens: { ...tokens, forInterface: tokens, settled: async () => {} },
      take(text) {
        const takenAtMs = steadyNow();
        const token = {
          text,
          endsAtMs: takenAtMs + USUAL_LIFE_MS,
          leadMs: LEAD_MS,
          hungUp() {
            if (steadyNow() - takenAtMs > SHORTEST_LIFE_MS) token.endsAtMs = steadyNow();
          },
        };
        latest = token;
        given.resolve(token);
      },
    };
    return account;
  }

  const handlers: CommandHandlers = {
    provide_token({ account_id, request_id, token, error }) {
      const account = accounts.get(account_id);
      // A token is good also where it comes late, or unasked.
      if (token) account?.take(token);
      else if (account?.question?.requestId === request_id) account.question.fail(error ?? '');
      return undefined;
    },
  };

  return {
    handlers,
    /** Undefined for an account that signs in by itself. */
    tokensFor({ account_id: accountId, oauth }: AccountConfig): MailTokens | undefined {
      if (oauth?.mode !== 'platform_brokered') return undefined;
      const account = accounts.get(accountId) ?? follow(accountId, providerOf(oauth).name);
      accounts.set(accountId, account);
      return account.tokens;
    },
    forget: (accountId: AccountId) => void accounts.delete(accountId),
  };
}
