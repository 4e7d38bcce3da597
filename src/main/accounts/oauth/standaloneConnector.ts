/**
 * Connects mailboxes by signing in on this device, and keeps who they are. The engine starts a mailbox before this process
 * can keep it; what nobody waits for any more, or what cannot be kept, is taken back, and never anything that was there
 * before.
 */
import type { ConnectStandaloneResult } from '../../../../bridge/accounts.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import type { AccountsEnginePort } from '../../engine/ports.ts';
import type { AccountCredentialStore } from '../credentialStore.ts';
import type { StandaloneAccountStore } from '../standaloneStore.ts';
import type { StandaloneConnectRequest } from './connectRequests.ts';
import { type ConsentPorts, connectStandalone } from './consent.ts';
import { standaloneAccountIdFor } from './standaloneConfig.ts';
import type { TokenKeeper } from './tokenKeeper.ts';

export interface StandaloneConnectorPorts {
  consent: Omit<ConsentPorts, 'onLateSuccess' | 'signal'>;
  /** Mailboxes with a password. */
  native: Pick<AccountCredentialStore, 'get' | 'has' | 'retentionOf'>;
  identities: Pick<StandaloneAccountStore, 'get' | 'put'>;
  tokens: Pick<TokenKeeper, 'isSaved' | 'remove'>;
  /** Why no sign-in can be kept now; null when one can. */
  keepRefusal(): string | null;
  engine: Pick<AccountsEnginePort, 'addAccount'>;
  /** The mailbox is the user's now, whatever was begun to remove an earlier one. */
  onConnected(accountId: AccountId): void;
  /** Takes a mailbox that never was the user's out of the engine, with its mail. */
  discard(accountId: AccountId): Promise<void>;
  warn(line: string): void;
}

const ALREADY_CONNECTED = 'This mailbox is already connected.';
const NOT_KEPT = 'The sign-in could not be kept on this device, so the mailbox was not connected.';

export function createStandaloneConnector(ports: StandaloneConnectorPorts) {
  const { consent, native, identities, tokens, keepRefusal, engine, onConnected, discard, warn } = ports;
  const rounds = new Map<AccountId, AbortController>();

  function whyNot(accountId: AccountId): string | null {
    if (native.has(accountId)) return ALREADY_CONNECTED;
    if (identities.get(accountId)) return null;
    return native.retentionOf(accountId) ?? keepRefusal();
  }

  function forgetTokens(accountId: AccountId): void {
    try {
      tokens.remove(accountId);
    } catch (error) {
      warn(`[tavren-mail][oauth] tokens of ${accountId} may remain: ${failureText(error, 'unknown error')}`);
    }
  }

  /** Leaves a sign-in from before as it is: the engine has only renewed it. */
  async function takeBack(accountId: AccountId): Promise<void> {
    const isKnown = identities.get(accountId) !== null;
    const password = native.get(accountId);
    if (!isKnown) forgetTokens(accountId);
    try {
      if (password) await engine.addAccount(password);
      else if (!isKnown) await discard(accountId);
    } catch (error) {
      warn(`[tavren-mail][oauth] ${accountId} was not taken back: ${failureText(error, 'unknown error')}`);
    }
  }

  /** Answers why the mailbox cannot stay. */
  function keep(accountId: AccountId, request: StandaloneConnectRequest): string | null {
    if (native.has(accountId)) return ALREADY_CONNECTED;
    const known = identities.get(accountId);
    const isKnown = known !== null;
    if (!isKnown && !tokens.isSaved(accountId)) return NOT_KEPT;
    const { email, displayName, provider, mailboxAddress } = request;
    try {
      const isKept = identities.put({
        accountId,
        email,
        displayName: displayName ?? known?.displayName ?? null,
        provider,
        ...(mailboxAddress === undefined ? {} : { mailboxAddress }),
      });
      return isKept || isKnown ? null : NOT_KEPT;
    } catch {
      return isKnown ? null : NOT_KEPT;
    }
  }

  return {
    async connect(request: StandaloneConnectRequest): Promise<ConnectStandaloneResult> {
      const { provider } = request;
      const refusal = (detail: string) => ({ ok: false, provider, reason: 'auth_failed', detail }) as const;
      const accountId = standaloneAccountIdFor(request);
      const fault = whyNot(accountId);
      if (fault !== null) return refusal(fault);

      rounds.get(accountId)?.abort();
      const round = new AbortController();
      rounds.set(accountId, round);
      const end = () => {
        if (rounds.get(accountId) === round) rounds.delete(accountId);
      };
      try {
        const result = await connectStandalone(provider, request, {
          ...consent,
          signal: round.signal,
          onLateSuccess: (lateId) => void takeBack(lateId),
        });
        if (!result.ok) {
          end();
          // The engine may have saved them before it failed. Those of a newer round, or of a mailbox that is there, stay.
          if (!rounds.has(accountId) && !identities.get(accountId)) forgetTokens(accountId);
          return result;
        }
        const whyNotKept = round.signal.aborted ? NOT_KEPT : keep(accountId, request);
        // What the engine still saves for it is not wanted from here on, unless it was kept.
        end();
        if (whyNotKept === null) {
          onConnected(accountId);
          return result;
        }
        await takeBack(accountId);
        return refusal(whyNotKept);
      } finally {
        end();
      }
    },

    isSigningIn: (accountId: AccountId) => rounds.has(accountId),

    /** The mailbox is being removed: what its sign-in still brings is not wanted. */
    cancel(accountId: AccountId): void {
      rounds.get(accountId)?.abort();
      rounds.delete(accountId);
    },

    /** False when nobody was signing in. */
    cancelInflightStandaloneConnect(): { ok: boolean } {
      const isAny = rounds.size > 0;
      for (const round of rounds.values()) round.abort();
      rounds.clear();
      return { ok: isAny };
    },
  };
}
