/**
 * What crosses between a page and the main process for account management. Passwords travel inward only,
 * inside an `AccountConfig`; no answer ever holds a credential.
 */
import type { AccountId, AccountSummary, OAuthProvider, ServerConfig } from '../src/engine/accounts.ts';
import type { ProbeLeg } from '../src/engine/events.ts';

export type { AccountConfig, OAuthProvider } from '../src/engine/accounts.ts';
export type { ProbeLeg } from '../src/engine/events.ts';

/** Permissions that a page may ask for by name, on top of a provider's basic ones; never a provider's own scope. */
export const STANDALONE_CAPABILITIES = ['mailbox_settings', 'calendar', 'contacts'] as const;
export type StandaloneCapability = (typeof STANDALONE_CAPABILITIES)[number];

/** Connects a new mailbox directly on this device. */
export interface StandaloneConnectInput {
  provider: OAuthProvider;
  email: string;
  displayName?: string | null;
  /** A shared or delegated mailbox; empty or absent means the signed-in user's own. */
  mailboxAddress?: string | null;
  capabilities?: StandaloneCapability[];
  reconsentAccountId?: undefined;
}

/** Signs an account in again, or grants it a capability. The main process knows the rest of its identity. */
export interface StandaloneReconsentInput {
  reconsentAccountId: AccountId;
  capabilities?: StandaloneCapability[];
}

export type ConnectStandaloneResult =
  | { ok: true; provider: OAuthProvider; accountId: AccountId }
  | {
      ok: false;
      provider: OAuthProvider;
      reason:
        | 'not_configured'
        | 'engine_unavailable'
        | 'bad_authorize_url'
        | 'auth_failed'
        | 'invalid_request'
        | 'consent_timeout'
        /** Another sign-in took its place. */
        | 'cancelled';
      detail?: string;
    };

export type ConnectableProvider = 'm365' | 'google' | 'proton';

export interface ConnectProviderOptions {
  mailboxAddress?: string;
}

export type ConnectProviderResult =
  | { ok: true; provider: OAuthProvider; opened: boolean }
  /** Forwarding at the provider has to be set up by the user, with these steps. */
  | { ok: true; provider: 'proton'; opened: false; needsMore: true; inboundAlias: string; nextSteps: string[] }
  | {
      ok: false;
      provider: ConnectableProvider;
      reason: 'not_signed_in' | 'connect_failed' | 'bad_authorize_url' | 'needs_more' | 'unknown_provider';
      detail?: string;
    };

export type ServerAddress = Omit<ServerConfig, 'password'>;

export interface AccountRow extends AccountSummary {
  stale?: boolean;
  capabilities?: unknown;
  /** Of a mailbox in the cloud whose mail is read from the store of this computer. */
  is_served_here?: true;
  /** Null for a mailbox in the cloud that another provider serves. */
  oauth_provider?: OAuthProvider | null;
  mailbox_address?: string | null;
  /** Fills the edit form of an account with its own servers. */
  server_config?: { imap: ServerAddress; smtp: ServerAddress };
}

export interface AccountsListResult {
  accounts: AccountRow[];
  /** Absent when no engine was asked. With "failed", an empty list says nothing about which accounts exist. */
  engineRead?: 'ok' | 'failed';
  /** Absent when the cloud inventory was not read. */
  platformRead?: 'ok' | 'signed_out' | 'failed';
  /**
   * Absent when every sign-in that is kept on this device can be read; else mailboxes may be missing. "locked" ones wait for
   * the system's keychain, "lost" ones for their user to set them aside.
   */
  signIns?: 'locked' | 'lost';
}

/** `mail_locked`: the mail on this computer has to be erased first, or no mailbox could be connected. */
/** Why nobody should type a password now. With "open_window" other programs could read it. */
export type SignInObstacle = 'no_keychain' | 'open_window';

export type SetSignInsAsideResult = { ok: true } | { ok: false; error: string; reason?: 'mail_locked' };

export type AddAccountResult =
  | { ok: true; summary: Pick<AccountSummary, 'account_id' | 'email' | 'display_name'> }
  | { ok: false; error: string };

/** Without `legs` nothing was verified server by server, which is never a pass. */
export type TestAccountResult = { ok: true; legs?: ProbeLeg[] } | { ok: false; error: string; legs?: ProbeLeg[] };

export interface RemoveAccountResult {
  ok: boolean;
  error?: string;
}

export interface BrokeredMigrationItem {
  platformId: string;
  email: string;
  provider: OAuthProvider | null;
  /** "pending" means that the user was never asked. */
  state: 'pending' | 'prompted' | 'declined' | 'failed' | 'connected' | 'rekeyed' | 'verified' | 'migrated';
  reason?: string;
}

/** `ok` false means that the inventory could not be read, never that it is empty. */
export type BrokeredMigrationListResult =
  | { ok: true; items: BrokeredMigrationItem[] }
  | { ok: false; reason: string; detail?: string };

export interface BrokeredMigrationRunResult {
  ok: boolean;
  outcome: 'migrated' | 'declined' | 'failed' | 'verified_pending_revoke' | 'already_migrated' | 'refused';
  detail?: string;
}

export type SyncNowResult = { ok: true } | { ok: false; error: string };

export interface ImportSourceSelection {
  path: string;
  label: string;
  isDirectory: boolean;
}

/** Progress and outcome follow as engine events with this `requestId`. */
export type StartImportResult = { accepted: true; requestId: number } | { accepted: false; error: string };

export interface CancelImportResult {
  ok: boolean;
  error?: string;
}

/** Labels that the user gave accounts on this device, by account id. */
export type DisplayNameOverrides = Record<AccountId, string>;
