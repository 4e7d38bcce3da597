/** Accounts that sign in with their provider: their tokens, and the rounds in the browser by which they begin. */
import type { AccountConfig, AccountId } from '../../src/engine/accounts.ts';
import { plainWords } from '../../src/engine/failures.ts';
import type { CommandHandlers, Engine, MailTokens, ServerFailure } from '../types.ts';
import { createBrokeredTokens } from './brokeredTokens.ts';
import { askForConsent } from './consent.ts';
import { createMailTokens } from './mailTokens.ts';
import { providerOf, standaloneOf } from './providers.ts';
import { createStoredTokens } from './storedTokens.ts';

export interface SignIns {
  handlers: CommandHandlers;
  /** Undefined for an account with a password. */
  tokensFor(config: AccountConfig): MailTokens | undefined;
  /** Settles when the user has signed in and the mailbox opens. Rejects with a sentence for the user. */
  begin(config: AccountConfig, onAddress: (url: string) => void): Promise<MailTokens>;
  /** The account is being removed. */
  forget(accountId: AccountId): void;
  stop(): void;
  /** A refresh token is good once: the one that a provider is about to give must still be kept. */
  settled(): Promise<unknown>;
}

/** Signs in to the mail server and leaves again. Rejects with `ServerFailure`. */
export type TryMailbox = (config: AccountConfig, tokens: MailTokens) => Promise<void>;

export function createSignIns(
  engine: Pick<Engine, 'after' | 'emit' | 'now' | 'steadyNow'>,
  tryMailbox: TryMailbox,
): SignIns {
  const stored = createStoredTokens(engine);
  const brokered = createBrokeredTokens(engine);
  const rounds = new Map<AccountId, AbortController>();
  /**
   * One for each account, whoever signs in with them: a refresh token is good once. What others still renew, from before
   * another sign-in or a removal, is not kept.
   */
  const inUse = new Map<AccountId, MailTokens>();

  function tokensFor(config: AccountConfig) {
    const oauth = standaloneOf(config);
    const accountId = config.account_id;
    const known = inUse.get(accountId);
    if (!oauth) return brokered.tokensFor(config);
    if (known) return known;
    const tokens: MailTokens = createMailTokens({
      ...engine,
      accountId,
      oauth,
      stored: {
        read: stored.read,
        save(id, renewed) {
          if (inUse.get(id) === tokens) stored.save(id, renewed);
        },
      },
    });
    inUse.set(accountId, tokens);
    return tokens;
  }

  return {
    handlers: { ...stored.handlers, ...brokered.handlers },
    tokensFor,

    async begin(config, onAddress) {
      const oauth = standaloneOf(config);
      if (!oauth) throw new Error('This mailbox does not sign in with a provider.');
      const accountId = config.account_id;
      const round = new AbortController();
      rounds.get(accountId)?.abort();
      rounds.set(accountId, round);
      try {
        // The new tokens take the place of those that are kept, and must not be good for less. Unreadable ones are lost.
        const granted = await stored.read(accountId).then(
          (known) => known?.scopes ?? [],
          () => [],
        );
        const wanted = { ...oauth, scopes: [...(oauth.scopes ?? []), ...granted] };
        const bundle = await askForConsent(config, wanted, { ...engine, onAddress, signal: round.signal });
        let latest = bundle;
        const tokens: MailTokens = createMailTokens({
          ...engine,
          accountId,
          oauth,
          bundle,
          // Nothing is kept of a sign-in that opens no mailbox.
          stored: {
            read: stored.read,
            save: (id, renewed) => (inUse.get(id) === tokens ? stored.save(id, renewed) : void (latest = renewed)),
          },
        });
        await tryMailbox(config, tokens).catch(({ message }: ServerFailure) => {
          throw new Error(
            `${providerOf(oauth).name} signed you in, but did not open ${config.email}: ${plainWords(message)}`,
          );
        });
        // Another round may have begun while the mailbox was tried.
        round.signal.throwIfAborted();
        inUse.set(accountId, tokens);
        stored.save(accountId, latest);
        return tokens;
      } finally {
        if (rounds.get(accountId) === round) rounds.delete(accountId);
      }
    },

    forget(accountId) {
      inUse.delete(accountId);
      brokered.forget(accountId);
    },

    stop() {
      for (const round of rounds.values()) round.abort();
    },

    settled: () => Promise.all([...inUse.values()].map((tokens) => tokens.settled())),
  };
}
