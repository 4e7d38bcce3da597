/** A certified OpenID provider that behaves as Google's or Microsoft's does, and as a test wants. */
import { createHash, generateKeyPairSync, randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { interactionPolicy, Provider, type Configuration } from 'oidc-provider';
import { createCloudGrants, type CloudGrants } from './cloudGrants.ts';
import { createIdentityStore, type Grant } from './identityStore.ts';

/** All of it may change while the provider runs. */
export interface Behaviour {
  /** How long a new access token lives. */
  tokenSeconds: number;
  /** A refresh token is good once, as at the strictest providers. */
  renewsOnce: boolean;
  /** How long the program has to fetch the first ones, once the user said yes. */
  codeSeconds: number;
  /** Who signs in, whatever address the program suggests. */
  whoSignsIn: string | undefined;
  isDeclined: boolean;
  /** Waits so long before each answer; with `Infinity` it takes connections and never answers. */
  delayMs: number;
  /** What it is asked from now on it answers only once this has settled. */
  silence: Promise<void> | undefined;
  /** Answers with an ID token for somebody else, under a signature that does not fit. */
  forgesIdTokens: boolean;
  /** What comes in place of every token, as from a proxy in between. */
  insteadOfTokens: { status: number; body: string } | undefined;
  /** As Microsoft does for accounts without a mailbox address of their own. */
  omitsEmail: boolean;
}

export interface IdentityProvider {
  behaviour: Behaviour;
  client: { id: string; secret?: string };
  /** The sign-ins that can still renew their tokens. */
  grants(): Grant[];
  revokeAccess(address: string): void;
  /** All access tokens that it gave out until now. */
  endTokens(): void;
  /** How many requests have no answer yet. */
  waiting: number;
  /** When somebody last said yes in the browser, on the clock that all processes share. */
  saidYesAtMs: number;
  /** Each token that it gave out, for a search in places where none may be. */
  secrets: Set<string>;
  /** What it lends the Tavren cloud. */
  cloudGrants: CloudGrants;
  /** Who holds a living token, and what for; `undefined` once it has ended. */
  holder(token: string): Promise<{ address: string; scopes: string[]; endsAtMs: number } | undefined>;
  /** Answers a request of node:http. */
  callback: ReturnType<Provider['callback']>;
}

interface Kind {
  issuer: string;
  routes: Configuration['routes'];
  client: { id: string; secret?: string };
  scopes: string[];
  claims(address: string): Record<string, unknown>;
  /** A token is good for the scopes of one resource. */
  resourceOf(scope: string): string;
  /** The one that the mail server takes. */
  mailResource: string;
}

/** The Tavren cloud has a client of its own, with which it signs in for its users. */
export const CLOUD_ORIGIN = 'https://cloud.tavren.test';
const CLOUD_CLIENT = { id: 'tavren-cloud', redirectUri: `${CLOUD_ORIGIN}/providers/callback` };

/** Where the cloud sends its users to sign in. */
export function authorizeUrlOfCloud({ issuer, routes }: Kind): string {
  const url = new URL(routes!.authorization!, issuer);
  const asked = { client_id: CLOUD_CLIENT.id, redirect_uri: CLOUD_CLIENT.redirectUri, response_type: 'code' };
  const code_challenge = createHash('sha256').update(randomUUID()).digest('base64url');
  const proof = { code_challenge, code_challenge_method: 'S256', login_hint: 'ann@tavren.example' };
  url.search = new URLSearchParams({ ...asked, ...proof, scope: 'openid email' }).toString();
  return url.href;
}

const OPENID_SCOPES = ['openid', 'email', 'profile', 'offline_access'];
const idOf = (address: string) => createHash('sha256').update(address).digest('hex');

const googleScope = (name: string) => `https://www.googleapis.com/auth/${name}`;
export const google: Kind = {
  issuer: 'https://accounts.google.com',
  routes: { authorization: '/o/oauth2/v2/auth', token: '/token', revocation: '/revoke', jwks: '/oauth2/v3/certs' },
  client: { id: 'tavren-test.apps.googleusercontent.com', secret: 'google-desktop-secret' },
  scopes: [
    'https://mail.google.com/',
    ...['gmail.modify', 'gmail.send', 'gmail.settings.basic', 'calendar.readonly', 'contacts.readonly'].map(
      googleScope,
    ),
  ],
  claims: (address) => ({ sub: BigInt(`0x${idOf(address).slice(0, 16)}`).toString() }),
  resourceOf: () => 'google',
  mailResource: 'google',
};

export const MICROSOFT_TENANT = '3f1c9a52-7d1e-4b7a-9c55-1d2f6b8e0a41';
const GRAPH = 'https://graph.microsoft.com/';
const graphScopes = ['Mail.ReadWrite', 'Mail.ReadWrite.Shared', 'Mail.Send', 'Mail.Send.Shared', 'User.Read'].concat(
  ['MailboxSettings.ReadWrite', 'Calendars.Read', 'Contacts.Read'], //
);
export const microsoft: Kind = {
  issuer: `https://login.microsoftonline.com/${MICROSOFT_TENANT}/v2.0`,
  routes: {
    authorization: '/common/oauth2/v2.0/authorize',
    token: '/common/oauth2/v2.0/token',
    jwks: '/common/discovery/v2.0/keys',
  },
  client: { id: '0b7d5a3e-2c64-4f0e-8a4d-52f3c1e6d790' },
  scopes: [
    ...graphScopes,
    ...graphScopes.map((scope) => GRAPH + scope),
    'https://outlook.office.com/IMAP.AccessAsUser.All',
    'https://outlook.office.com/SMTP.Send',
  ],
  claims: (address) => ({
    sub: idOf(`pairwise ${address}`).slice(0, 43),
    oid: idOf(address).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5'),
    tid: MICROSOFT_TENANT,
    preferred_username: address,
  }),
  resourceOf: (scope) => (scope.startsWith('https://') ? new URL(scope).origin : new URL(GRAPH).origin),
  mailResource: 'https://outlook.office.com',
};

export function createIdentityProvider(kind: Kind): IdentityProvider {
  const store = createIdentityStore();
  const secrets = new Set<string>();
  const granted = new Map<string, { scopes: string[]; endsAtMs: number }>();
  const behaviour: Behaviour = {
    tokenSeconds: 3600,
    renewsOnce: true,
    codeSeconds: 60,
    whoSignsIn: undefined,
    isDeclined: false,
    delayMs: 0,
    silence: undefined,
    forgesIdTokens: false,
    insteadOfTokens: undefined,
    omitsEmail: false,
  };
  const { id: client_id, secret: client_secret } = kind.client;
  const signingKey = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export({ format: 'jwk' });
  const policy = interactionPolicy.base();
  policy.add(new interactionPolicy.Prompt({ name: 'select_account', requestable: true }));

  const provider = new Provider(kind.issuer, {
    adapter: store.adapter,
    clients: [
      {
        client_id,
        ...(client_secret ? { client_secret } : {}),
        token_endpoint_auth_method: client_secret ? 'client_secret_post' : 'none',
        application_type: 'native',
        redirect_uris: ['http://127.0.0.1/'],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
      },
      { client_id: CLOUD_CLIENT.id, client_secret: 'cloud', redirect_uris: [CLOUD_CLIENT.redirectUri] },
    ],
    jwks: { keys: [{ ...signingKey, kid: randomUUID(), use: 'sig', alg: 'RS256' }] },
    cookies: { keys: [randomUUID()] },
    routes: kind.routes,
    scopes: [...OPENID_SCOPES, ...kind.scopes],
    claims: {
      openid: ['sub', 'oid', 'tid'],
      email: ['email', 'email_verified'],
      profile: ['name', 'preferred_username'],
    },
    conformIdTokenClaims: false,
    pkce: { required: () => true },
    ttl: {
      // It counts whole seconds, so that some of its tokens would end up to one too early. `granted` has the exact time.
      AccessToken: () => behaviour.tokenSeconds + 1,
      AuthorizationCode: () => behaviour.codeSeconds,
      IdToken: 3600,
      RefreshToken: 86_400,
      Session: 3600,
      Grant: 86_400,
      Interaction: 600,
    },
    rotateRefreshToken: () => behaviour.renewsOnce,
    issueRefreshToken: async () => true,
    features: {
      devInteractions: { enabled: false },
      revocation: { enabled: !!kind.routes?.revocation, allowedPolicy: () => true },
    },
    findAccount: (_, address) => ({
      accountId: address,
      claims: async () => ({
        ...(behaviour.omitsEmail ? {} : { email: address, email_verified: true }),
        name: address.split('@')[0],
        ...(kind.claims(address) as { sub: string }),
      }),
    }),
    interactions: { policy, url: (_, { uid }) => `/consent/${uid}` },
  });
  // Both take any port and path of the loopback address.
  provider.Client.prototype.redirectUriAllowed = (address: string) =>
    address === CLOUD_CLIENT.redirectUri || /^http:\/\/(?:127\.0\.0\.1|localhost):\d+(?:\/|$)/.test(address);
  if (process.env.DEBUG_PROVIDERS) {
    for (const event of ['server_error', 'grant.error', 'authorization.error', 'revocation.error'])
      provider.on(event as 'server_error', (_, error) => console.error(kind.issuer, event, error));
  }

  provider.use(async (context, next) => {
    if (behaviour.delayMs === Infinity) return new Promise(() => {});
    const chunks: Buffer[] = [];
    // Before the wait: what has arrived is carried out, whether somebody still waits for the answer or not.
    if (context.method === 'POST') for await (const chunk of context.req) chunks.push(chunk as Buffer);
    identity.waiting++;
    await Promise.all([sleep(behaviour.delayMs), behaviour.silence]);
    identity.waiting--;
    if (context.path.startsWith('/consent/')) return consent(context);
    if (context.method !== 'POST') {
      await next();
      const back = URL.parse(context.response.get('location') ?? '');
      // Google says there who it is, Microsoft does not.
      if (kind === microsoft && back?.searchParams.has('iss')) {
        back.searchParams.delete('iss');
        context.set('location', back.href);
      }
      return;
    }

    const form = Object.fromEntries(new URLSearchParams(Buffer.concat(chunks).toString()));
    Object.assign(context.req, { body: form });
    // Google takes a revocation without the client's name.
    if (context.path === kind.routes?.revocation) Object.assign(form, { client_id, client_secret });
    if (context.path !== kind.routes?.token) return next();
    if (behaviour.insteadOfTokens) return void Object.assign(context, behaviour.insteadOfTokens);

    const asked = form.scope?.split(' ').filter((scope) => !OPENID_SCOPES.includes(scope)) ?? [];
    if (new Set(asked.map(kind.resourceOf)).size > 1) {
      const error_description = 'AADSTS28000: The scope contains more than one resource.';
      Object.assign(context, { status: 400, body: { error: 'invalid_grant', error_description } });
      return;
    }
    if (asked.length > 0) form.scope = asked.join(' ');
    else delete form.scope;
    await next();
    answerToken(context.body as TokenAnswer, asked[0]);
  });

  async function consent(context: Parameters<Parameters<typeof provider.use>[0]>[0]) {
    const { params } = await provider.interactionDetails(context.req, context.res);
    const accountId = behaviour.whoSignsIn ?? (params.login_hint as string);
    const grant = new provider.Grant({ accountId, clientId: params.client_id as string });
    grant.addOIDCScope(params.scope as string);
    const outcome = behaviour.isDeclined
      ? { error: 'access_denied', error_description: 'The user declined.' }
      : { login: { accountId }, consent: { grantId: await grant.save() }, select_account: {} };
    identity.saidYesAtMs = performance.timeOrigin + performance.now();
    context.redirect(await provider.interactionResult(context.req, context.res, outcome));
  }

  interface TokenAnswer {
    access_token?: string;
    refresh_token?: string;
    id_token?: string;
    scope?: string;
    expires_in?: number;
  }
  function answerToken(answer: TokenAnswer, askedScope: string | undefined) {
    if (!answer.access_token) return;
    const consented = answer.scope?.split(' ') ?? [];
    const first = askedScope ?? consented.find((scope) => !OPENID_SCOPES.includes(scope));
    const isGoodFor = (scope: string) =>
      OPENID_SCOPES.includes(scope) || (first && kind.resourceOf(scope) === kind.resourceOf(first));
    const scopes = consented.filter(isGoodFor);
    answer.scope = scopes.join(' ');
    answer.expires_in = behaviour.tokenSeconds;
    note(answer.access_token, scopes);
    if (answer.id_token && behaviour.forgesIdTokens) answer.id_token = forged(answer.id_token);
    for (const secret of [answer.refresh_token, answer.id_token]) if (secret) secrets.add(secret);
  }
  function note(accessToken: string, scopes: string[]) {
    granted.set(accessToken, { scopes, endsAtMs: Date.now() + behaviour.tokenSeconds * 1000 });
    secrets.add(accessToken);
  }

  const mailScopes = kind.scopes.filter((scope) => kind.resourceOf(scope) === kind.mailResource);

  const identity: IdentityProvider = {
    saidYesAtMs: 0,
    waiting: 0,
    behaviour,
    client: kind.client,
    grants: store.grants,
    revokeAccess: store.revokeAccess,
    endTokens: () => granted.clear(),
    secrets,
    cloudGrants: createCloudGrants({
      provider,
      clientId: CLOUD_CLIENT.id,
      scopes: mailScopes,
      revoke: store.revoke,
      onToken: (token) => note(token, mailScopes),
    }),
    async holder(token) {
      const found = await provider.AccessToken.find(token);
      const grant = granted.get(token);
      return found && grant && grant.endsAtMs > Date.now() ? { address: found.accountId, ...grant } : undefined;
    },
    callback: provider.callback(),
  };
  return identity;
}

function forged(idToken: string): string {
  const [header, body, signature] = idToken.split('.');
  const claims = JSON.parse(Buffer.from(body!, 'base64url').toString()) as object;
  const others = { ...claims, email: 'mallory@example.com', preferred_username: 'mallory@example.com' };
  return [header, Buffer.from(JSON.stringify(others)).toString('base64url'), signature].join('.');
}
