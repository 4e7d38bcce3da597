/** Accounts that sign in with their provider: their tokens, and the rounds in the browser by which they begin. */
import type { AccountConfig, AccountId } from '../../src/engine/accounts.ts';
import { plainWords } from '../../src/engine/failures.ts';
import { toServerFailure } from '../server/failures.ts';
import { probeImap } from '../server/imapClient.ts';
import type { CommandHandlers, Engine, MailTokens } from '../types.ts';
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
  stop(): void;
}

export function createSignIns(engine: Pick<Engine, 'after' | 'emit' | 'now' | 'steadyNow'>): SignIns {
  const stored = createStoredTokens(engine);
  const rounds = new Map<AccountId, AbortController>();

  function tokensFor(config: AccountConfig) {
    const oauth = standaloneOf(config);
    return oauth && createMailTokens({ ...engine, accountId: config.account_id, oauth, stored });
  }

  return {
    handlers: stored.handlers,
    tokensFor,

    async begin(config, onAddress) {
      const oauth = standaloneOf(config);
      if (!oauth) throw new Error('This mailbox does not sign in with a provider.');
      const accountId = config.account_id;
      const round = new AbortController();
      rounds.get(accountId)?.abort();
      rounds.set(accountId, round);
      try {
        const bundle = await askForConsent(config, oauth, { ...engine, onAddress, signal: round.signal });
        let latest = bundle;
        let isSaved = false;
        const tokens = createMailTokens({
          ...engine,
          accountId,
          oauth,
          bundle,
          // Nothing is kept of a sign-in that opens no mailbox.
          stored: {
            read: stored.read,
            save: (id, renewed) => (isSaved ? stored.save(id, renewed) : void (latest = renewed)),
          },
        });
        await probeImap(config, tokens).catch((error: unknown) => {
          const { message } = toServerFailure(error, config.imap.host);
          throw new Error(
            `${providerOf(oauth).name} signed you in, but did not open ${config.email}: ${plainWords(message)}`,
          );
        });
        // Another round may have begun while the mailbox was tried.
        round.signal.throwIfAborted();
        isSaved = true;
        stored.save(accountId, latest);
        return tokens;
      } finally {
        if (rounds.get(accountId) === round) rounds.delete(accountId);
      }
    },

    stop() {
      for (const round of rounds.values()) round.abort();
    },
  };
}
