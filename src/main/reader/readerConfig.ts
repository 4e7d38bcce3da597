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

/** Whether a start without mail to read has to fail. */
export const requireLiveSource = (env: NodeJS.ProcessEnv) => env['TAVREN_REQUIRE_LIVE_SOURCE'] === '1';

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

/** Without a store in the environment it is the engine's own, once that holds an account. */
export function resolveReaderConfig({
  envConfig,
  accountIds: [accountId],
  daemonDbPath,
  fileExists,
}: {
  envConfig: EngineDataConfig | undefined;
  accountIds: readonly AccountId[];
  daemonDbPath: string;
  fileExists: (path: string) => boolean;
}): EngineDataConfig | undefined {
  if (envConfig || !accountId || !fileExists(daemonDbPath)) return envConfig;
  return { dbPath: daemonDbPath, accountId, folder: DEFAULT_READER_FOLDER };
}
