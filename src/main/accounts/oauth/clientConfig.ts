/**
 * Says as which application Tavren Mail signs in with Google and Microsoft, and what it asks for there. A provider whose
 * application is not complete has none, and no window offers it then.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as z from 'zod';
import type { StandaloneCapability } from '../../../../bridge/accounts.ts';
import type { OAuthProvider } from '../../../engine/accounts.ts';
import { filledText } from '../../channels/schemas.ts';

interface ProviderSource {
  clientIdEnv: string;
  clientIdKeychain: string;
  clientSecretEnv?: string;
  clientSecretKeychain?: string;
}

/** Google gives desktop applications a secret and demands it, although it keeps nothing secret. Microsoft gives none. */
export const PROVIDER_SOURCES = {
  google: {
    clientIdEnv: 'TAVREN_GOOGLE_CLIENT_ID',
    clientIdKeychain: 'tavren.oauth.google.client_id',
    clientSecretEnv: 'TAVREN_GOOGLE_CLIENT_SECRET',
    clientSecretKeychain: 'tavren.oauth.google.client_secret',
  },
  m365: { clientIdEnv: 'TAVREN_M365_CLIENT_ID', clientIdKeychain: 'tavren.oauth.m365.client_id' },
} as const satisfies Record<OAuthProvider, ProviderSource>;

/** Both stand in for applications that have yet to be registered with the providers. */
export const DEFAULT_M365_CLIENT_ID = '00000000-0000-0000-0000-000000000000';
export const DEFAULT_GOOGLE_CLIENT_ID = 'tavren-mail.apps.googleusercontent.com';

export const M365_TENANT_ENV = 'TAVREN_M365_TENANT';
/** Personal accounts as well as those of a company or school. */
export const M365_DEFAULT_TENANT = 'common';

export const DEFAULT_M365_SCOPES: readonly string[] = ['Mail.ReadWrite', 'Mail.Send', 'offline_access', 'User.Read'];
export const M365_SHARED_MAILBOX_SCOPES: readonly string[] = [
  'Mail.ReadWrite.Shared',
  'Mail.Send.Shared',
  'offline_access',
  'User.Read',
];
const googleScope = (name: string) => `https://www.googleapis.com/auth/${name}`;
export const DEFAULT_GOOGLE_SCOPES: readonly string[] = [googleScope('gmail.modify'), googleScope('gmail.send')];

/** Calendars and contacts are only ever read. */
export const CAPABILITY_SCOPES: Record<OAuthProvider, Record<StandaloneCapability, string>> = {
  m365: {
    mailbox_settings: 'https://graph.microsoft.com/MailboxSettings.ReadWrite',
    calendar: 'https://graph.microsoft.com/Calendars.Read',
    contacts: 'https://graph.microsoft.com/Contacts.Read',
  },
  google: {
    mailbox_settings: googleScope('gmail.settings.basic'),
    calendar: googleScope('calendar.readonly'),
    contacts: googleScope('contacts.readonly'),
  },
};

export interface StandaloneOAuthConfig {
  clientId: string;
  clientSecret?: string;
  tenant?: string;
  scopes?: readonly string[];
}

export interface StandaloneConfigOptions {
  /** Somebody else's mailbox, which Microsoft opens only with permissions of its own. */
  sharedMailbox?: boolean | undefined;
  capabilities?: readonly StandaloneCapability[] | undefined;
}

export interface ClientSources {
  env: Readonly<Record<string, string | undefined>>;
  keychainGet(key: string): string | null;
  packedGet(): PackedOAuthClients | null;
}

const firstFilled = (...sources: (() => string | null | undefined)[]): string | null => {
  for (const read of sources) {
    const value = read()?.trim();
    if (value) return value;
  }
  return null;
};

/** Read anew at each call, so that what is stored later counts at once. */
export function readStandaloneConfig(
  provider: OAuthProvider,
  { env, keychainGet, packedGet }: ClientSources,
  { sharedMailbox, capabilities }: StandaloneConfigOptions = {},
): StandaloneOAuthConfig | null {
  const packed = packedGet();
  const { clientIdEnv, clientIdKeychain } = PROVIDER_SOURCES[provider];
  const clientId = firstFilled(
    () => env[clientIdEnv],
    () => keychainGet(clientIdKeychain),
    () => packed?.[provider]?.clientId,
    () => (provider === 'google' ? DEFAULT_GOOGLE_CLIENT_ID : DEFAULT_M365_CLIENT_ID),
  );
  if (clientId === null) return null;
  if (provider === 'm365') {
    const base = sharedMailbox === true ? M365_SHARED_MAILBOX_SCOPES : DEFAULT_M365_SCOPES;
    const tenant = firstFilled(() => env[M365_TENANT_ENV]) ?? M365_DEFAULT_TENANT;
    return { clientId, tenant, scopes: withCapabilityScopes(base, capabilities, provider) };
  }
  const { clientSecretEnv, clientSecretKeychain } = PROVIDER_SOURCES.google;
  const clientSecret = firstFilled(
    () => env[clientSecretEnv],
    () => keychainGet(clientSecretKeychain),
    () => packed?.google?.clientSecret,
  );
  if (clientSecret === null) return null;
  return { clientId, clientSecret, scopes: withCapabilityScopes(DEFAULT_GOOGLE_SCOPES, capabilities, provider) };
}

export const isStandaloneConfigured = (provider: OAuthProvider, sources: ClientSources) =>
  readStandaloneConfig(provider, sources) !== null;

/** Nothing outside the table ever widens what is asked for. */
export function withCapabilityScopes(
  base: readonly string[],
  capabilities: readonly StandaloneCapability[] = [],
  provider: OAuthProvider,
): readonly string[] {
  const asked = Object.entries(CAPABILITY_SCOPES[provider]).flatMap(([capability, scope]) =>
    capabilities.includes(capability as StandaloneCapability) ? [scope] : [],
  );
  return [...new Set([...base, ...asked])];
}

/** In the folder of what is shipped beside the program; the build writes it. */
export const PACKED_CLIENTS_FILE = 'oauth-clients.json';

const PACKED = z.object({
  google: z.object({ clientId: filledText, clientSecret: filledText }).nullish(),
  m365: z.object({ clientId: filledText }).nullish(),
});
export type PackedOAuthClients = z.output<typeof PACKED>;

/** Null for a file with any fault: half an application signs nobody in. */
export const parsePackedOAuthClients = (raw: unknown): PackedOAuthClients | null => PACKED.safeParse(raw).data ?? null;

/** Without a folder, as in development, there are none. */
export function defaultPackedClientsGet(resources: string | undefined): PackedOAuthClients | null {
  if (!resources) return null;
  try {
    return parsePackedOAuthClients(JSON.parse(readFileSync(join(resources, PACKED_CLIENTS_FILE), 'utf8')));
  } catch {
    return null;
  }
}
