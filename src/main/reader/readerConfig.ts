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
