/**
 * What one mailbox signs in with where its provider wants no password. A token is good for an hour or so; the refresh token
 * behind it brings the next one, and each of those is good once: two renewals at a time would end the whole sign-in.
 */
import { refreshTokenGrant, type TokenEndpointResponse, type TokenEndpointResponseHelpers } from 'openid-client';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import { ServerFailure, type AccessToken, type AccessTokens, type Engine, type MailTokens } from '../types.ts';
import { isEnding } from './accessToken.ts';
import { clientOf, providerOf, type StandaloneOAuth, toProviderFailure } from './providers.ts';
import type { StoredTokens } from './storedTokens.ts';

export type TokenAnswer = TokenEndpointResponse & TokenEndpointResponseHelpers;

/** Work begins only on a connection that has so long to live, or a quarter of a short life. */
const LEAD_MS = 5 * 60_000;
const LEAD_SHARE = 4;
const USUAL_LIFE_S = 3600;

type Clock = Pick<Engine, 'now' | 'steadyNow'>;

/** The bundle after an answer of the provider, which says only what is new. */
export function bundleAfter(answer: TokenAnswer, before: Partial<OAuthTokensWire>, { now }: Pick<Clock, 'now'>) {
  const life = answer.expires_in ?? USUAL_LIFE_S;
  return {
    ...before,
    access_token: answer.access_token,
    expires_at: new Date(now() + life * 1000).toISOString(),
    ...(answer.refresh_token ? { refresh_token: answer.refresh_token } : {}),
    ...(answer.scope ? { scopes: answer.scope.split(' ').filter(Boolean) } : {}),
  } satisfies OAuthTokensWire;
}

export interface MailTokensPorts extends Clock {
  accountId: string;
  oauth: StandaloneOAuth;
  stored: Pick<StoredTokens, 'read' | 'save'>;
  /** From a sign-in that has just ended well. */
  bundle?: OAuthTokensWire;
}

export function createMailTokens(ports: MailTokensPorts): MailTokens {
  const { accountId, oauth, stored, now, steadyNow } = ports;
  const provider = providerOf(oauth);
  let { bundle } = ports;
  let latestRenewal: Promise<unknown> = Promise.resolve();

  /** The tokens of one service. Those that the bundle holds outlive the engine. */
  function tokensOf(isInBundle: boolean, scopesOf: (known: OAuthTokensWire) => string[] | undefined): AccessTokens {
    let latest: AccessToken | undefined;
    let renewing: Promise<AccessToken> | undefined;

    async function renew(refused?: AccessToken): Promise<AccessToken> {
      const known = (bundle ??= (await stored.read(accountId)) ?? undefined);
      if (!known) throw new ServerFailure('auth_required', `auth_required: ${provider.name} asks to sign in again`);
      if (isInBundle && !latest) {
        // Nobody knows how long it was good for in all.
        const endsAtMs = steadyNow() + Date.parse(known.expires_at) - now();
        const kept: AccessToken = { text: known.access_token, endsAtMs, leadMs: LEAD_MS, scopes: known.scopes };
        if (kept.text !== refused?.text && !isEnding(kept, steadyNow())) return (latest = kept);
      }
      if (!known.refresh_token) {
        throw new ServerFailure('auth_required', `auth_required: ${provider.name} asks to sign in again`);
      }
      // From here on it may live, however long the answer takes.
      const askedAtMs = steadyNow();
      try {
        const scope = scopesOf(known)?.join(' ');
        const client = await clientOf(oauth);
        const answer = await refreshTokenGrant(client, known.refresh_token, scope ? { scope } : undefined);
        // A token for mail alone is of no use to anybody else, and stays here.
        bundle = isInBundle
          ? bundleAfter(answer, known, { now })
          : { ...known, refresh_token: answer.refresh_token ?? known.refresh_token };
        if (isInBundle || answer.refresh_token) stored.save(accountId, bundle);
        const lifeMs = (answer.expires_in ?? USUAL_LIFE_S) * 1000;
        const leadMs = Math.min(LEAD_MS, lifeMs / LEAD_SHARE);
        return (latest = { text: answer.access_token, endsAtMs: askedAtMs + lifeMs, leadMs, scopes: bundle.scopes });
      } catch (error) {
        const failure = toProviderFailure(error, provider);
        if (failure.kind !== 'refused') throw failure;
        // Nobody has refused what the token was wanted for: a change that the user made has to wait, not to fail.
        throw new ServerFailure(
          'busy',
          `temporarily unavailable: ${failure.message.replace(/^[^:]*: /, '')}`,
          failure.why,
        );
      }
    }

    /** All services renew with the same refresh token, so they do it one after another. */
    function inTurn(refused?: AccessToken): Promise<AccessToken> {
      const turn = latestRenewal.then(() => renew(refused));
      latestRenewal = turn.catch(() => {});
      return turn;
    }

    const another = (refused?: AccessToken) =>
      (renewing ??= inTurn(refused).finally(() => {
        renewing = undefined;
      }));
    const usable = () => (latest && !isEnding(latest, steadyNow()) ? latest : undefined);

    return {
      current: async () => usable() ?? another(),
      async instead(refused) {
        if (latest === refused) latest = undefined;
        return usable() ?? another(refused);
      },
    };
  }

  const settled = () => latestRenewal;
  if (provider.hasOneToken) {
    const tokens = tokensOf(true, () => undefined);
    return { ...tokens, forInterface: tokens, settled };
  }
  return {
    settled,
    ...tokensOf(false, () => [...provider.mailScopes, 'offline_access']),
    // The account may have been granted more since its configuration was written.
    forInterface: tokensOf(true, ({ scopes = oauth.scopes }) => scopes && [...new Set([...scopes, 'offline_access'])]),
  };
}
