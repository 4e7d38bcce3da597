/** Accounts on the engine's wire. An optional field without a value is left out, never sent as null. */

export type AccountId = string;

export type OAuthProvider = 'google' | 'm365';

export interface ServerConfig {
  host: string;
  port: number;
  security: 'tls' | 'starttls' | 'none';
  username: string;
  /** Empty for an account that signs in with OAuth. */
  password: string;
}

export type OAuthDescriptor =
  | {
      mode: 'platform_brokered';
      provider: OAuthProvider;
      /** Who has linked the mailbox, by the name that the cloud has for them. */
      person?: string;
    }
  | {
      mode: 'standalone';
      provider: OAuthProvider;
      client_id: string;
      client_secret?: string;
      tenant?: string;
      scopes?: string[];
      /** The address that this round must sign in as. */
      login_hint?: string;
    };

export interface ProxyWire {
  kind: 'http_connect' | 'socks5';
  host: string;
  port: number;
  username?: string;
  password?: string;
}

/** The exceptions that one account makes from the usual rules of TLS. */
export interface AccountTrustWire {
  imap_loopback_cert_sha256?: string;
  smtp_loopback_cert_sha256?: string;
  custom_ca_pem?: string;
  proxy?: ProxyWire;
}

/** Holds secrets: it goes from the main process to the engine and never to a window. */
export interface AccountConfig {
  account_id: AccountId;
  email: string;
  display_name: string | null;
  imap: ServerConfig;
  smtp: ServerConfig;
  oauth?: OAuthDescriptor;
  mailbox_address?: string | null;
  trust?: AccountTrustWire;
}

export type AccountSource = 'local' | 'platform';

export interface SendAsIdentityWire {
  address: { email: string; display_name?: string | null };
  is_default: boolean;
  send_on_behalf: boolean;
  display_name?: string | null;
  signature_ref?: string | null;
  /** Absent means not verified: the provider may rewrite the sender. */
  verified?: boolean;
}

/** What windows may know of an account. It never holds a secret. */
export interface AccountSummary {
  account_id: AccountId;
  email: string;
  display_name: string | null;
  source?: AccountSource;
  send_as_identities?: SendAsIdentityWire[];
  trust?: AccountTrustWire;
  kind?: 'primary' | 'shared' | 'delegated';
  last_synced_at_ms?: number;
  /** Its first synchronisation has begun and not come to its end. */
  is_first_sync?: true;
  provenance?: ('engine' | 'native' | 'standalone' | 'platform')[];
  route?: 'engine' | 'platform';
  writable?: boolean;
}

/** The user's word on a send whose outcome nobody knows. */
export type SendResolution = 'delivered' | 'resend';

export function accountIdForEmail(email: string): AccountId {
  return `acc:${email.trim().toLowerCase()}`;
}

/** The address of the mailbox itself, in lower case. That of a shared one stands behind the address that opens it. */
export const mailboxAddressOf = (accountId: AccountId): string => accountId.replace(/^acc:(?:.*::)?/, '');

/** Whether an id has the form of a mailbox that is linked in the cloud service: "platform:7". */
export const isPlatformShapedAccountId = (accountId: string) => /^platform:\d+$/.test(accountId);
