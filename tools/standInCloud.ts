/**
 * Stands in for the Tavren cloud as far as a sign-in needs it: passwords, links by phone, the session of a mail program,
 * and the way to a provider. It answers requests of node:https, and badly when a test says so.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { IncomingMessage, RequestListener } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';

export interface CloudBehaviour {
  /** `silent` takes what it is sent and never answers; `failing` says 503; `garbled` says what is no JSON. */
  conduct: 'well' | 'silent' | 'failing' | 'garbled';
  delayMs: number;
  /** How long a new token lives. */
  tokenSeconds: number;
  /** What the user does on the page that links a device. */
  linkPage: 'approve' | 'decline' | 'leave';
}

export interface StandInCloud {
  behaviour: CloudBehaviour;
  /** Passwords by address. Without its line, an account is closed. */
  accounts: Record<string, string>;
  /** The pages of the providers at which it signs in for its users. */
  authorizeUrls: Record<string, string>;
  /** Each request as "POST /api/v1/auth/login 201", in the order of the answers. */
  answered: string[];
  /** Every token and code that it gave out, for a search in places where none may be. */
  secrets: Set<string>;
  /** Refuses from now on whatever it gave out before. */
  revokeSessions(): void;
  listener: RequestListener;
}

interface Answer {
  status: number;
  /** Goes out as JSON, unless it is a text, which is a page. */
  body: unknown;
}

interface Ask {
  body: Record<string, string>;
  query: URLSearchParams;
  bearer: string;
}

interface Link {
  userCode: string;
  challenge: string;
  deviceIdHash: string;
  state: 'authorization_pending' | 'access_denied' | 'approved';
  lastPollMs: number;
}

const LINK_SECONDS = 600;
const POLL_SECONDS = 1;

const inEnvelope = (data: unknown, status = 200): Answer => ({ status, body: { data, meta: { path: '/' } } });
const refusal = (status: number, error: string): Answer => ({ status, body: { error } });
const page = (said: string): Answer => ({ status: 200, body: said });
const digest = (value: string) => createHash('sha256').update(value).digest('base64url');

export function createStandInCloud(origin: string, authorizeUrls: StandInCloud['authorizeUrls'] = {}): StandInCloud {
  const behaviour: CloudBehaviour = { conduct: 'well', delayMs: 0, tokenSeconds: 900, linkPage: 'approve' };
  const accounts: StandInCloud['accounts'] = { 'ann@tavren.example': 'correct horse' };
  const answered: string[] = [];
  const secrets = new Set<string>();
  const sessions = new Map<string, number>();
  const links = new Map<string, Link>();
  /** Which device a refresh token belongs to, and whether it was used. */
  const grants = new Map<string, { deviceIdHash: string; isUsed: boolean }>();

  const secret = (prefix: string) => {
    const made = `${prefix}-${randomBytes(24).toString('base64url')}`;
    secrets.add(made);
    return made;
  };
  const newSession = (email: string) => {
    const endsAtSeconds = Math.floor(Date.now() / 1000) + behaviour.tokenSeconds;
    const claims = Buffer.from(JSON.stringify({ sub: email, exp: endsAtSeconds })).toString('base64url');
    const token = `eyJhbGciOiJIUzI1NiJ9.${claims}.${randomBytes(32).toString('base64url')}`;
    secrets.add(token);
    sessions.set(token, endsAtSeconds * 1000);
    return token;
  };
  const isSignedIn = ({ bearer }: Ask) => (sessions.get(bearer) ?? 0) > Date.now();
  const grantTo = (deviceIdHash: string) => {
    const refresh_token = secret('refresh');
    grants.set(refresh_token, { deviceIdHash, isUsed: false });
    const access_token = newSession('device');
    return inEnvelope({ access_token, refresh_token, token_type: 'Bearer', expires_in: behaviour.tokenSeconds });
  };

  const routes: Record<string, (ask: Ask) => Answer> = {
    'POST /api/v1/auth/login'({ body: { email = '', password } }) {
      if (password === undefined || accounts[email] !== password) return refusal(401, 'invalid_credentials');
      return inEnvelope({ token: newSession(email), user: { email } }, 201);
    },

    'POST /api/v1/surfaces/session'(ask) {
      if (!isSignedIn(ask)) return refusal(401, 'unauthorized');
      const expires_at = new Date(Date.now() + 3_600_000).toISOString();
      return inEnvelope({ ok: true, value: { token: secret('surface'), token_id: 'surface-1', expires_at } }, 201);
    },

    'POST /api/v1/auth/companion/link/start'({ body }) {
      const { device_id_hash: deviceIdHash = '', code_challenge: challenge, code_challenge_method: method } = body;
      if (!/^[0-9a-f]{64}$/.test(deviceIdHash) || !challenge || method !== 'S256')
        return refusal(400, 'invalid_request');
      const device_code = secret('device');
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

    'POST /api/v1/auth/companion/link/poll'({ body: { device_code: code = '', code_verifier: verifier = '' } }) {
      const link = links.get(code);
      if (!link || digest(verifier) !== link.challenge) return refusal(400, 'invalid_grant');
      const sinceLastMs = Date.now() - link.lastPollMs;
      link.lastPollMs = Date.now();
      if (sinceLastMs < POLL_SECONDS * 900) return refusal(400, 'slow_down');
      if (link.state !== 'approved') return refusal(400, link.state);
      links.delete(code);
      return grantTo(link.deviceIdHash);
    },

    'POST /api/v1/auth/companion/link/refresh'({ body: { refresh_token: token = '', device_id_hash: device } }) {
      const grant = grants.get(token);
      if (!grant || grant.deviceIdHash !== device) return refusal(401, 'invalid_grant');
      if (grant.isUsed) {
        // One of two that know it has stolen it, so neither may go on.
        for (const [other, { deviceIdHash }] of grants) if (deviceIdHash === device) grants.delete(other);
        return refusal(401, 'invalid_grant');
      }
      grant.isUsed = true;
      return grantTo(grant.deviceIdHash);
    },

    'GET /link'({ query }) {
      const link = [...links.values()].find(({ userCode }) => userCode === query.get('code'));
      if (!link) return { status: 404, body: 'This code is not known.' };
      if (behaviour.linkPage === 'leave') return page('Link this computer?');
      link.state = behaviour.linkPage === 'approve' ? 'approved' : 'access_denied';
      return page(behaviour.linkPage === 'approve' ? 'This computer is linked.' : 'You declined.');
    },

    'POST /api/v1/providers/proton/connect'(ask) {
      if (!isSignedIn(ask)) return refusal(401, 'unauthorized');
      const next_steps = ['Open the settings at Proton.', 'Forward your mail to this address.'];
      return inEnvelope({ inbound_alias: 'ann-7f3k@in.tavren.example', next_steps });
    },

    'GET /providers/callback': () => page('The mailbox is connected.'),
  };
  for (const provider of Object.keys(authorizeUrls)) {
    routes[`GET /api/v1/providers/${provider}/authorize`] = (ask) =>
      isSignedIn(ask) ? inEnvelope({ url: authorizeUrls[provider] }) : refusal(401, 'unauthorized');
  }

  async function answer(request: IncomingMessage): Promise<Answer | undefined> {
    const { pathname, searchParams: query } = new URL(request.url!, origin);
    const sent = await text(request);
    const { conduct, delayMs } = behaviour;
    if (conduct === 'silent') return undefined;
    await sleep(delayMs);
    const route = `${request.method} ${pathname}`;
    const bearer = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    let result = refusal(503, 'unavailable');
    if (conduct === 'garbled') result = page('<html>Welcome to this hotel</html>');
    if (conduct === 'well') {
      const body = sent ? (JSON.parse(sent) as Ask['body']) : {};
      result = routes[route]?.({ body, query, bearer }) ?? refusal(404, 'not_found');
    }
    answered.push(`${route} ${result.status}`);
    return result;
  }

  return {
    behaviour,
    accounts,
    authorizeUrls,
    answered,
    secrets,
    revokeSessions() {
      sessions.clear();
      grants.clear();
    },
    listener: (request, response) =>
      void answer(request).then((result) => {
        if (!result) return;
        const isPage = typeof result.body === 'string';
        response.writeHead(result.status, { 'content-type': isPage ? 'text/html' : 'application/json' });
        response.end(isPage ? result.body : JSON.stringify(result.body));
      }),
  };
}
