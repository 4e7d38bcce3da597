/** What the settings pages read and change. */
import type { SettingsState } from '../src/shared/settings/settingsFields.ts';

export type { SettingsState };

/** The main process judges every field of a patch and answers what it has stored. */
export type SettingsPatch = Partial<SettingsState>;

/** Whether programs on this computer can really reach the mail as the setting says. */
export type AgentAccessOutcome =
  /** The runtime has yet to start and reads the settings then. */
  { state: 'deferred' } | { state: 'applied'; listeningPort: number | null } | { state: 'failed'; error: string };

export interface EraseAnswer {
  ok: boolean;
  /** The user said no. */
  canceled: boolean;
  /** For the user, where it failed. */
  error?: string;
  /** Files and folders, also of an erase that failed later. */
  removedCount: number;
}

export interface SettingsSetResult extends SettingsState {
  /** Only after a change of `agentAccess`: whether the interface is as the setting says. */
  agentAccessRuntime?: AgentAccessOutcome;
}

/** What this build is and runs on. */
export interface AppInfo {
  name: string;
  version: string;
  platform: string;
  arch: string;
  isPackaged: boolean;
  /** The source revision, where the package carries it. */
  build?: string;
  host: { name: string; version: string };
  nodeVersion: string;
}

export interface SemanticSearchState {
  /** The user's choice; whether it can work says `modelStatus`. */
  enabled: boolean;
  modelStatus: 'unloaded' | 'ready' | 'model_unavailable';
  lastError?: string;
  modelSizeBytes?: number;
  indexing: { active: boolean; indexed: number; attempted: number };
}

export interface CrashReportingState {
  optIn: boolean;
  /** False in a build that has nowhere to send reports. */
  uploadAvailable: boolean;
  uploading: boolean;
  /** What the user is told before turning it on, in the main process's words. */
  disclosure: string;
}
