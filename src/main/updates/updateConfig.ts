/** The file that says from where the update client downloads: always the origin that has answered the check. */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { failureText } from '../../shared/failureText.ts';
import { writeFileAtomically } from '../files/atomicWrite.ts';
import { isSafeFeedUrl } from './updateOrigins.ts';
import type { UpdaterPort } from './updaterPort.ts';

/**
 * Writes and reads the four plain lines that tell the download its address.
 * `serializeAppUpdateYml` checks the values, and `parseAppUpdateYml` builds the text again through
 * it and compares, so both follow the same rules. `applyRuntimeAppUpdateConfig` writes the file
 * first and points the updater at it afterwards. A refused value or a failed write is logged and
 * answered with undefined, and the updater keeps what it had.
 */
export const APP_UPDATE_YML_FILENAME = 'app-update.yml';
export const DEFAULT_UPDATE_CHANNEL = 'latest';
const UPDATER_CACHE_FOLDER = 'tavren-mail-client-updater';

/**
 * No space, colon or line break, so a channel can't add a line to the file: "beta" passes,
 * "beta\nurl: x" does not.
 */
const CHANNEL = /^[A-Za-z0-9._-]+$/;

export const isValidChannel = (channel: string): boolean => CHANNEL.test(channel);

export interface AppUpdateConfig {
  provider: string;
  url: string;
  updaterCacheDirName: string;
  channel: string;
}

export function serializeAppUpdateYml({ provider, url, updaterCacheDirName, channel }: AppUpdateConfig): string {
  if (provider !== 'generic') {
    throw new Error(`[auto-update] app-update.yml provider is ${JSON.stringify(provider)}, expected generic`);
  }
  if (!isSafeFeedUrl(url)) {
    throw new Error(
      `[auto-update] app-update.yml url is not a safe https URL: ${JSON.stringify(url)} — refusing to serialise`,
    );
  }
  if (!isValidChannel(channel)) {
    throw new Error(
      `[auto-update] app-update.yml channel ${JSON.stringify(channel)} is not ${String(CHANNEL)} — refusing to serialise`,
    );
  }
  // The order matters, since the parser goes by position and not by the names before the colons.
  return `provider: ${provider}\nurl: ${url}\nupdaterCacheDirName: ${updaterCacheDirName}\nchannel: ${channel}\n`;
}

/** Undefined for anything that `serializeAppUpdateYml` would not have written. */
export function parseAppUpdateYml(text: string): AppUpdateConfig | undefined {
  const [provider = '', url = '', updaterCacheDirName = '', channel = ''] = text
    .split('\n')
    .map((line) => line.slice(line.indexOf(': ') + 2));
  try {
    const config = { provider, url, updaterCacheDirName, channel };
    // The comparison refuses a fifth line, another order or a missing last line break. The
    // folder's name is checked separately because the serializer takes any, and the download makes
    // it part of a path.
    return updaterCacheDirName === UPDATER_CACHE_FOLDER && serializeAppUpdateYml(config) === text ? config : undefined;
  } catch {
    return undefined;
  }
}

export interface RuntimeUpdateConfig {
  updater: Pick<UpdaterPort, 'configPath' | 'setFeed'>;
  userDataDir: string | undefined;
  feedUrl: string;
  channel?: string | undefined;
  log(line: string): void;
}

/** Points the update client at a feed, for the check and the download alike. Gives the path of the file. */
export async function applyRuntimeAppUpdateConfig(config: RuntimeUpdateConfig): Promise<string | undefined> {
  const { updater, userDataDir, feedUrl, channel = DEFAULT_UPDATE_CHANNEL, log } = config;
  if (!userDataDir) {
    log('[auto-update] no userDataDir — cannot write runtime app-update.yml');
    return undefined;
  }
  const path = join(userDataDir, APP_UPDATE_YML_FILENAME);
  let text: string;
  try {
    text = serializeAppUpdateYml({
      provider: 'generic',
      url: feedUrl,
      updaterCacheDirName: UPDATER_CACHE_FOLDER,
      channel,
    });
  } catch (error) {
    log(`[auto-update] refusing to write runtime app-update.yml: ${failureText(error, 'unknown error')}`);
    return undefined;
  }
  try {
    await mkdir(userDataDir, { recursive: true });
    await writeFileAtomically(path, text, { mode: 0o600 });
  } catch (error) {
    log(`[auto-update] failed to write runtime app-update.yml: ${failureText(error, 'unknown error')}`);
    return undefined;
  }
  // Only after the write has succeeded: the download reads this file, while the check uses the
  // feed set next.
  updater.configPath = path;
  updater.setFeed?.({ provider: 'generic', url: feedUrl });
  log(`[auto-update] runtime app-update.yml at ${path}`);
  return path;
}
