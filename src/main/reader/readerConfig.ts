/** Says which store the reader opens when the application starts. */
import type { AccountId } from '../../engine/accounts.ts';

export interface EngineDataConfig {
  dbPath: string;
  accountId: AccountId;
  folder: string | null;
}

export const ENGINE_DB_ENV = 'TAVREN_MAIL_DB';
export const ENGINE_ACCOUNT_ENV = 'TAVREN_MAIL_DB_ACCOUNT';
export const ENGINE_FOLDER_ENV = 'TAVREN_MAIL_DB_FOLDER';
export const DEFAULT_READER_FOLDER = 'inbox';

/** A store that the environment names. */
export function resolveEngineDataConfig(
  env: NodeJS.ProcessEnv,
  fileExists: (path: string) => boolean,
): EngineDataConfig | undefined {
  const dbPath = env[ENGINE_DB_ENV]?.trim();
  const accountId = env[ENGINE_ACCOUNT_ENV]?.trim();
  if (!dbPath || !accountId || !fileExists(dbPath)) return undefined;
  return { dbPath, accountId, folder: env[ENGINE_FOLDER_ENV]?.trim() || null };
}

export interface ReaderConfigInput {
  envConfig: EngineDataConfig | undefined;
  accountIds: readonly AccountId[];
  /** Where the engine keeps its store. */
  daemonDbPath: string;
  fileExists(path: string): boolean;
}

/** Without one the reader opens the store when there is one. */
export function resolveReaderConfig(input: ReaderConfigInput): EngineDataConfig | undefined {
  const { envConfig, accountIds, daemonDbPath, fileExists } = input;
  if (envConfig) return envConfig;
  const [accountId] = accountIds;
  if (!accountId || !fileExists(daemonDbPath)) return undefined;
  return { dbPath: daemonDbPath, accountId, folder: DEFAULT_READER_FOLDER };
}
