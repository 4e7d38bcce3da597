/** What the application remembers for the user, as the main process stores it and every page shows it. */
import type { AccountId } from '../../engine/accounts.ts';
import type { AutonomyLevel } from '../../engine/commands.ts';

export type RemoteImageRule = 'allow' | 'block';

export interface RemoteImageRules {
  /** By address, in lower case. */
  readonly senders: Readonly<Record<string, RemoteImageRule>>;
  readonly domains: Readonly<Record<string, RemoteImageRule>>;
}

export interface AccountSignature {
  readonly html: string;
  readonly text: string;
}

export interface SignaturesMap {
  readonly default: AccountSignature;
  readonly accounts: Readonly<Record<AccountId, AccountSignature>>;
  /** By the address that a message is sent from, in lower case. */
  readonly identities: Readonly<Record<string, AccountSignature>>;
}

/** How programs on this computer may reach the mail. The secret that lets them in is never part of it. */
export interface AgentAccessSettings {
  readonly enabled: boolean;
  readonly port: number;
  readonly tokenRef: string | null;
}

export interface ClassicSavedSearch {
  readonly id: string;
  readonly name: string;
  readonly query: string;
}

export interface ClassicMailboxPrefs {
  readonly savedSearches: readonly ClassicSavedSearch[];
  readonly pinnedFolderKeys: readonly string[];
  readonly foldersDisclosureOpen: boolean;
  /** "auto" until the user has chosen. */
  readonly foldersDisclosure: 'auto' | 'open' | 'closed';
  /** Null for the width that the window gives it. */
  readonly listColumnWidthPx: number | null;
}

export interface SettingsState {
  ingestionAutoPopulate: boolean;
  autonomyDefault: AutonomyLevel;
  loadRemoteImagesByDefault: boolean;
  remoteImageRules: RemoteImageRules;
  /** The one plain-text signature of earlier versions. */
  signature: string;
  engineOAuthRail: boolean;
  signatures: SignaturesMap;
  onboardingCompleted: boolean;
  aiLocalFallback: boolean;
  /** The address that each account last sent from. */
  lastIdentity: Readonly<Record<AccountId, string>>;
  agentAccess: AgentAccessSettings;
  classicPrefs: ClassicMailboxPrefs;
  classicPrefsMigrated: boolean;
  accountColors: Readonly<Record<AccountId, string>>;
  /** Zero leaves the pace to the mail engine. */
  syncFrequencySec: number;
  semanticSearch: boolean;
  gmailShortcuts: boolean;
}
