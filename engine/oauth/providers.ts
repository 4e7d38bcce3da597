/** The two providers that want a token in place of a password: where they sign a user in, and where they keep the mail. */
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import {
  ClientError,
  clockTolerance,
  type Configuration,
  customFetch,
  discovery,
  enableNonRepudiationChecks,
  ResponseBodyError,
} from 'openid-client';
import type { AccountConfig, OAuthDescriptor, OAuthProvider, ServerConfig } from '../../src/engine/accounts.ts';
import { ServerFailure } from '../types.ts';

export type StandaloneOAuth = Extract<OAuthDescriptor, { mode: 'standalone' }>;

interface Provider {
  name: string;
  /** What the library would otherwise ask the provider for. */
  metadata(tenant: string): { issuer: string; [endpoint: string]: string };
  /** Asked for beside those of the account. */
  identityScopes: string[];
  mailScopes: string[];
  /** A token opens everything that was asked for; else each service has one of its own. */
  hasOneToken: boolean;
  /** Makes it ask every time, and give a refresh token. */
  consent: Record<string, string>;
  /** The name under which this computer may be named in the address that leads back. */
  loopbackHost: string;
  imap: Pick<ServerConfig, 'host' | 'port' | 'security'>;
  smtp: Pick<ServerConfig, 'host' | 'port' | 'security'>;
}

const IDENTITY = ['openid', 'email', 'profile'];
const MICROSOFT = 'https://login.microsoftonline.com';

const PROVIDERS: Record<OAuthProvider, Provider> = {
  google: {
    name: 'Google',
    metadata: () => ({
      issuer: 'https://accounts.google.com',
      authorization_endpoint: 'https://accounts.google.com/o/oauth2/v2/auth',
      token_endpoint: 'https://oauth2.googleapis.com/token',
      jwks_uri: 'https://www.googleapis.com/oauth2/v3/certs',
    }),
    identityScopes: IDENTITY,
    mailScopes: ['https://mail.google.com/'],
    hasOneToken: true,
    consent: { access_type: 'offline', prompt: 'consent' },
    loopbackHost: '127.0.0.1',
    imap: { host: 'imap.gmail.com', port: 993, security: 'tls' },
    smtp: { host: 'smtp.gmail.com', port: 465, security: 'tls' },
  },
  m365: {
    name: 'Microsoft',
    metadata: (tenant) => ({
      // The library puts the tenant of whoever signed in into its place.
      issuer: `${MICROSOFT}/{tenantid}/v2.0`,
      authorization_endpoint: `${MICROSOFT}/${tenant}/oauth2/v2.0/authorize`,
      token_endpoint: `${MICROSOFT}/${tenant}/oauth2/v2.0/token`,
      jwks_uri: `${MICROSOFT}/${tenant}/discovery/v2.0/keys`,
    }),
    identityScopes: [...IDENTITY, 'offline_access'],
    mailScopes: ['https://outlook.office.com/IMAP.AccessAsUser.All', 'https://outlook.office.com/SMTP.Send'],
    hasOneToken: false,
    consent: { prompt: 'select_account' },
    // Of this computer's names it takes any port only with this one.
    loopbackHost: 'localhost',
    imap: { host: 'outlook.office365.com', port: 993, security: 'tls' },
    smtp: { host: 'smtp.office365.com', port: 587, security: 'starttls' },
  },
};

export const providerOf = ({ provider }: Pick<OAuthDescriptor, 'provider'>): Provider => PROVIDERS[provider];

export const standaloneOf = ({ oauth }: AccountConfig): StandaloneOAuth | undefined =>
  oauth?.mode === 'standalone' ? oauth : undefined;

/** The account with its provider's servers, which whoever signs in there need not know. */
export function withProviderServers(config: AccountConfig): AccountConfig {
  if (!config.oauth) return config;
  const { imap, smtp } = providerOf(config.oauth);
  // A shared mailbox is opened under its own name, with the token of whoever may use it.
  const login = { username: config.mailbox_address || config.email, password: '' };
  return { ...config, imap: { ...imap, ...login }, smtp: { ...smtp, ...login } };
}

/**
 * Clocks are hours wrong where two systems share a computer. Who signed in is told over the provider's own connection, with
 * the word of this very round, so its time proves nothing more.
 */
const CLOCK_TOLERANCE_S = 24 * 3600;

let hasSystemAuthorities = false;

/** Everybody whom this system trusts, as for mail servers. */
export function trustSystem(): void {
  if (hasSystemAuthorities) return;
  hasSystemAuthorities = true;
  setDefaultCACertificates([...new Set([...getCACertificates('default'), ...getCACertificates('system')])]);
}

/** How this program asks the provider for tokens. Nothing is asked yet. */
export async function clientOf(oauth: StandaloneOAuth): Promise<Configuration> {
  trustSystem();
  const metadata = providerOf(oauth).metadata(encodeURIComponent(oauth.tenant || 'common'));
  const secret = oauth.client_secret ? { client_secret: oauth.client_secret } : {};
  const client = { ...secret, [clockTolerance]: CLOCK_TOLERANCE_S };
  const isDiscovery = (url: string) => url.endsWith('/.well-known/openid-configuration');
  return discovery(new URL(metadata.issuer.replace('{tenantid}', 'common')), oauth.client_id, client, undefined, {
    execute: [enableNonRepudiationChecks],
    // The endpoints stand above, so that nobody can send a sign-in anywhere else.
    [customFetch]: async (url, options) =>
      isDiscovery(url) ? Response.json(metadata) : fetch(url, options as RequestInit),
  });
}

/** What the provider answers when it does not accept a sign-in, or not any more. */
const ENDED = new Set(['invalid_grant', 'interaction_required', 'consent_required', 'login_required', 'access_denied']);

/** Why the provider gave no token, in words that hold nothing of what was sent. */
export function toProviderFailure(error: unknown, { name }: Provider): ServerFailure {
  if (error instanceof ServerFailure) return error;
  if (error instanceof ResponseBodyError) {
    if (ENDED.has(error.error)) {
      return new ServerFailure('auth_required', `auth_required: ${name} asks to sign in again`);
    }
    if (error.status === 429 || error.status >= 500) {
      return new ServerFailure('busy', `temporarily unavailable: ${name} cannot sign in now`);
    }
    const code = /^[a-z_]{1,60}$/.test(error.error) ? error.error : 'no reason';
    return new ServerFailure('refused', `provider rejected the request: ${name} gave no access (${code})`);
  }
  const status = error instanceof ClientError && error.cause instanceof Response ? error.cause.status : 0;
  if (status === 429 || status >= 500) {
    return new ServerFailure('busy', `temporarily unavailable: ${name} cannot sign in now`);
  }
  const isUnreadable = error instanceof ClientError && error.code !== 'OAUTH_TIMEOUT' && error.code !== undefined;
  if (isUnreadable) {
    return new ServerFailure('refused', `provider rejected the request: ${name} gave an answer that cannot be trusted`);
  }
  return new ServerFailure('offline', `offline: ${name} could not be reached`);
}
