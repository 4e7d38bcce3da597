/**
 * One sign-in in the user's browser, from the address that the user says yes at to tokens of which it is known whose they
 * are. A refusal is an error whose message says why; then nothing is kept.
 */
import {
  authorizationCodeGrant,
  AuthorizationResponseError,
  buildAuthorizationUrl,
  calculatePKCECodeChallenge,
  type IDToken,
  randomNonce,
  randomPKCECodeVerifier,
  randomState,
} from 'openid-client';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import type { OAuthTokensWire } from '../../src/engine/commands.ts';
import { IDENTITY_MARKERS } from '../../src/engine/failures.ts';
import type { Engine } from '../types.ts';
import { openLoopback } from './loopback.ts';
import { bundleAfter } from './mailTokens.ts';
import { clientOf, providerOf, type StandaloneOAuth, toProviderFailure } from './providers.ts';

/** The user has so long to say yes. */
const CONSENT_MS = 300_000;

export interface ConsentPorts extends Pick<Engine, 'after' | 'now'> {
  /** The user's browser is to open this. */
  onAddress(url: string): void;
  /**
   * Aborted when another sign-in takes the place of this one. It is heeded only during the wait
   * for the browser; a code exchange that has begun runs on.
   */
  signal: AbortSignal;
}

/**
 * Checks who is expected, opens a local port, hands out the address, waits for the browser to
 * return there, trades the code for tokens and compares the identity. The port must be open before
 * the address is built, which contains it. Errors from then on pass through `asRefusal`, and the
 * port is closed on every way out.
 */
export async function askForConsent(
  { email, mailbox_address: mailbox }: AccountConfig,
  oauth: StandaloneOAuth,
  { after, now, onAddress, signal }: ConsentPorts,
): Promise<OAuthTokensWire> {
  const provider = providerOf(oauth);
  const expected = oauth.login_hint?.trim();
  if (!expected) throw new Error(`${IDENTITY_MARKERS.unconfirmed} Nobody said who is to sign in.`);
  const client = await clientOf(oauth);
  // Fresh for each sign-in and used twice: sent along with the address, the verifier only as its
  // hash, and compared again in `checks`.
  const [verifier, state, nonce] = [randomPKCECodeVerifier(), randomState(), randomNonce()];
  const loopback = await openLoopback(state);
  try {
    // Account and provider may name the same scope, hence the set. The mail scopes stay out
    // because the exchange below may ask for this shorter list.
    const scope = [...new Set([...(oauth.scopes ?? []), ...provider.identityScopes])];
    const address = buildAuthorizationUrl(client, {
      redirect_uri: `http://${provider.loopbackHost}:${loopback.port}/`,
      // What is to be read later is asked for at once: the user says yes only here.
      scope: [...scope, ...provider.mailScopes].join(' '),
      code_challenge: await calculatePKCECodeChallenge(verifier),
      code_challenge_method: 'S256',
      state,
      nonce,
      login_hint: expected,
      ...provider.consent,
    });
    onAddress(address.href);
    const returned = await inTime(loopback.returned, after, signal);
    // Only the query is taken from the browser's return. The library derives the redirect address
    // of the token request from this URL, and the provider expects the one it was given above.
    const back = new URL(returned.search, `http://${provider.loopbackHost}:${loopback.port}/`);
    const checks = { pkceCodeVerifier: verifier, expectedState: state, expectedNonce: nonce, idTokenExpected: true };
    const answer = await authorizationCodeGrant(
      client,
      back,
      checks,
      provider.hasOneToken ? undefined : { scope: scope.join(' ') },
    );
    // `idTokenExpected` makes the exchange fail without an ID token, so there are claims here.
    const claims = answer.claims()!;
    // Stands before the return, so tokens of a different user are never handed on.
    assertIdentity(claims, expected, mailbox || email);
    if (!answer.refresh_token) throw new Error(`${provider.name} gave no lasting access. Please try again.`);
    return { ...bundleAfter(answer, {}, { now }), ...subjectOf(claims) };
  } catch (error) {
    throw asRefusal(error, provider.name, () => toProviderFailure(error, provider));
  } finally {
    loopback.close();
  }
}

/**
 * Whichever comes first wins: the return, the five minutes or the abort. `promise` can only
 * reject.
 */
async function inTime(returned: Promise<URL>, after: ConsentPorts['after'], signal: AbortSignal): Promise<URL> {
  const { promise, reject } = Promise.withResolvers<never>();
  const cancel = after(CONSENT_MS, () => reject(new Error('Nobody finished the sign-in in the browser in time.')));
  const stop = () => reject(new Error('Another sign-in took the place of this one.'));
  signal.addEventListener('abort', stop);
  // A signal that was aborted earlier fires no event any more, so the listener alone would miss
  // it.
  if (signal.aborted) stop();
  try {
    return await Promise.race([returned, promise]);
  } finally {
    cancel();
    signal.removeEventListener('abort', stop);
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

function assertIdentity(claims: IDToken, expected: string, mailbox: string): void {
  const isConfirmed = claims['email_verified'] !== false;
  // The email comes first and is therefore the one named in a mismatch; blank or non-text claims
  // are dropped.
  const addresses = [isConfirmed ? claims['email'] : '', claims['preferred_username']].map(textOf).filter(Boolean);
  if (addresses.length === 0) {
    throw new Error(
      `${IDENTITY_MARKERS.unconfirmed} The provider did not say who signed in, so ${mailbox} was not connected.`,
    );
  }
  if (addresses.some((address) => address.toLowerCase() === expected.toLowerCase())) return;
  throw new Error(
    `${IDENTITY_MARKERS.mismatch} You signed in as ${addresses[0]}, not as ${expected}. Nothing was connected. Please try again and choose ${expected}.`,
  );
}

/** By which Microsoft knows a user for good. */
function subjectOf(claims: IDToken): Partial<OAuthTokensWire> {
  // Both or neither: one id without the other is left out.
  const [tenant, object] = [claims['tid'], claims['oid']].map(textOf);
  return tenant && object ? { subject_tenant_id: tenant, subject_object_id: object } : {};
}

/**
 * Refusals sent back by the provider get a sentence of their own. Plain `Error` objects, as thrown
 * above, keep their message; subclasses such as `TypeError` go to `otherwise`, which is called
 * only then.
 */
function asRefusal(error: unknown, name: string, otherwise: () => Error): Error {
  if (error instanceof AuthorizationResponseError) {
    const isDeclined = ['access_denied', 'consent_required'].includes(error.error);
    return new Error(
      isDeclined
        ? `You did not give Tavren Mail access at ${name}.`
        : `${name} did not let you sign in. Please try again.`,
    );
  }
  // Our own sentences.
  return error instanceof Error && error.constructor === Error ? error : otherwise();
}
