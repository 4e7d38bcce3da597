/** Who is signed in to the stand-in cloud: by password, by a link from a phone, and with which session. */
import { createHash, randomBytes } from 'node:crypto';
import type { Frame } from './cloud.ts';
import { inEnvelope, page, refusal, type Routes } from './routes.ts';

/**
 * Begins as pending, is decided on the page at /link, and is removed by the first poll that finds
 * it approved.
 */
interface Link {
  userCode: string;
  challenge: string;
  deviceIdHash: string;
  state: 'authorization_pending' | 'access_denied' | 'approved';
  lastPollMs: number;
}

const LINK_SECONDS = 600;
const POLL_SECONDS = 1;

/**
 * The form that the S256 method of PKCE gives a challenge, so a verifier can be compared with it
 * directly.
 */
const digest = (value: string) => createHash('sha256').update(value).digest('base64url');

export function createSignIn({ origin, behaviour, secret, secrets }: Frame) {
  /** Passwords by address. Without its line, an account is closed. Links from a phone are for the first one. */
  const accounts: Record<string, string> = { 'ann@tavren.example': 'correct horse' };
  const sessions = new Map<string, { person: string; endsAtMs: number }>();
  const links = new Map<string, Link>();
  /** Which device a refresh token belongs to, and whether it was used. */
  const grants = new Map<string, { deviceIdHash: string; isUsed: boolean }>();

  // The person is who the session belongs to; `sub` only goes into the claims and may name them
  // otherwise. The end is rounded down to whole seconds, so the claim and the session end at the
  // same moment.
  const newSession = (person: string, sub = person) => {
    const endsAtSeconds = Math.floor(Date.now() / 1000) + behaviour.tokenSeconds;
    const { entitlements } = behaviour;
    const claims = Buffer.from(JSON.stringify({ sub, exp: endsAtSeconds, entitlements })).toString('base64url');
    // The last part is random, so two tokens made within the same second differ. Whether a token
    // is good is decided by its entry in `sessions`, not by what it contains.
    const token = `eyJhbGciOiJIUzI1NiJ9.${claims}.${randomBytes(32).toString('base64url')}`;
    secrets.add(token);
    sessions.set(token, { person, endsAtMs: endsAtSeconds * 1000 });
    return token;
  };
  // Used for an approved link and for every refresh. Each call gives a new refresh token for the
  // same device, and a session for the first address in `accounts`.
  const grantTo = (deviceIdHash: string) => {
    const refresh_token = secret('refresh');
    grants.set(refresh_token, { deviceIdHash, isUsed: false });
    const person = Object.keys(accounts)[0]!;
    // Another way to sign in names the same person otherwise.
    const access_token = newSession(person, `device of ${person}`);
    return inEnvelope({ access_token, refresh_token, token_type: 'Bearer', expires_in: behaviour.tokenSeconds });
  };

  const openRoutes: Routes = {
    'POST /api/v1/auth/login'({ body }) {
      const { email = '', password } = body as { email?: string; password?: string };
      // The test for undefined matters: an unknown address has no password either, and without the
      // test a request that leaves out the password would match it.
      if (password === undefined || accounts[email] !== password) return refusal(401, 'invalid_credentials');
      return inEnvelope({ token: newSession(email), user: { email } }, 201);
    },

    'POST /api/v1/auth/companion/link/start'({ body }) {
      const sent = body as Record<string, string>;
      const { device_id_hash: deviceIdHash = '', code_challenge: challenge, code_challenge_method: method } = sent;
      // The hash must be 64 lowercase hex digits, the length of a SHA-256.
      if (!/^[0-9a-f]{64}$/.test(deviceIdHash) || !challenge || method !== 'S256')
        return refusal(400, 'invalid_request');
      const device_code = secret('device');
      // Four bytes give eight hex digits, in capitals.
      const userCode = randomBytes(4).toString('hex').toUpperCase();
      links.set(device_code, { userCode, challenge, deviceIdHash, state: 'authorization_pending', lastPollMs: 0 });
      return inEnvelope({
        device_code,
        user_code: userCode,
        match_code: '42',
        verification_uri: `${origin}/link`,
        verification_uri_complete: `${origin}/link?code=${userCode}`,
        expires_in: LINK_SECONDS,
        interval: POLL_SECONDS,
      });
    },

    'POST /api/v1/auth/companion/link/poll'({ body }) {
      const { device_code: code = '', code_verifier: verifier = '' } = body as Record<string, string>;
      const link = links.get(code);
      // Only who began the link knows the verifier, so the device code alone is not enough.
      if (!link || digest(verifier) !== link.challenge) return refusal(400, 'invalid_grant');
      const sinceLastMs = Date.now() - link.lastPollMs;
      // Set even when the poll is then refused, so a device that polls too fast must wait anew
      // each time. A new link has 0 here, so its first poll is never too soon.
      link.lastPollMs = Date.now();
      // Allows a tenth less than the interval told: a poll after 950 ms passes, one after 500 ms
      // gets slow_down.
      if (sinceLastMs < POLL_SECONDS * 900) return refusal(400, 'slow_down');
      // The names of the other states are themselves the error codes that the device is told.
      if (link.state !== 'approved') return refusal(400, link.state);
      // An approved device code gives tokens once; another poll with it gets invalid_grant.
      links.delete(code);
      return grantTo(link.deviceIdHash);
    },

    'POST /api/v1/auth/companion/link/refresh'({ body }) {
      const { refresh_token: token = '', device_id_hash: device } = body as Record<string, string>;
      const grant = grants.get(token);
      if (!grant || grant.deviceIdHash !== device) return refusal(401, 'invalid_grant');
      if (grant.isUsed) {
        // One of two that know it has stolen it, so neither may go on.
        for (const [other, { deviceIdHash }] of grants) if (deviceIdHash === device) grants.delete(other);
        return refusal(401, 'invalid_grant');
      }
      // The used token stays in the map, since only so can a second use be told from an unknown
      // token and end all grants of the device.
      grant.isUsed = true;
      return grantTo(grant.deviceIdHash);
    },

    'GET /link'({ query }) {
      const link = [...links.values()].find(({ userCode }) => userCode === query.get('code'));
      if (!link) return page('This code is not known.', 404);
      // Leaves the link pending, so the device goes on polling.
      if (behaviour.linkPage === 'leave') return page('Link this computer?');
      link.state = behaviour.linkPage === 'approve' ? 'approved' : 'access_denied';
      return page(behaviour.linkPage === 'approve' ? 'This computer is linked.' : 'You declined.');
    },
  };

  /** Tokens that open only what a mail client needs. */
  const surfaceTokens = new Set<string>();
  const routes: Routes = {
    'POST /api/v1/surfaces/session'() {
      const expires_at = new Date(Date.now() + 3_600_000).toISOString();
      const token = secret('surface');
      surfaceTokens.add(token);
      return inEnvelope({ ok: true, value: { token, token_id: 'surface-1', expires_at } }, 201);
    },
  };

  return {
    accounts,
    openRoutes,
    routes,
    surfaceTokens,
    /** Signs somebody in without the program, and gives the token. */
    newSession,
    // Gives undefined for a token that is unknown, revoked or past its end.
    personOf(token: string): string | undefined {
      const session = sessions.get(token);
      return session && session.endsAtMs > Date.now() ? session.person : undefined;
    },
    /** Refuses from now on whatever it gave out before. */
    revokeSessions() {
      // The refresh tokens go too, or a device could get itself a new session straight away.
      sessions.clear();
      grants.clear();
    },
  };
}
