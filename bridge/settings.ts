/** What the settings pages read and change. */

/** One entry a setting. The main process judges every field of a patch and answers what it has stored. */
export type SettingsState = Record<string, unknown>;
export type SettingsPatch = Partial<SettingsState>;

/** What this build is and runs on. */
export interface AppInfo {
  name: string;
  version: string;
  platform: string;
  arch: string;
  isPackaged: boolean;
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
