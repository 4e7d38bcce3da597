/** The two addresses that offer updates. Both are fixed by the build; the second lies on a host of its own. */
import { readBuildConfig } from '../build/buildConfig.ts';
import { resolveServiceUrl } from '../build/serviceUrl.ts';

type Warn = (line: string) => void;

export const DEFAULT_UPDATE_FEED_URL = readBuildConfig().updateOrigins.primary ?? '';

/** Fit for a file of plain lines, and encrypted on its way. */
export function isSafeFeedUrl(url: unknown): url is string {
  return typeof url === 'string' && !/[\r\n#'"]/.test(url) && URL.parse(url)?.protocol === 'https:';
}

/** Also an unpackaged build takes updates from the origin of its manifest alone. */
export function resolveUpdateFeedUrl(
  env: Record<string, unknown>,
  warn: Warn,
  defaultUrl = DEFAULT_UPDATE_FEED_URL,
): string {
  if (!defaultUrl) {
    throw new Error(
      '[auto-update] tavrenBuild.updateOrigins.primary is missing from package.json — refusing to guess a feed URL',
    );
  }
  return resolveServiceUrl({ envName: 'TAVREN_MAIL_UPDATE_FEED_URL', env, isPackaged: true, defaultUrl, warn });
}

/** Why the candidate can't be the second origin; undefined when it can. */
export function checkSecondaryUpdateOrigin(primaryUrl: string, candidate: string): string | undefined {
  if (!isSafeFeedUrl(candidate)) return 'not a safe https URL';
  const [primary, secondary] = [URL.parse(primaryUrl), URL.parse(candidate)];
  if (!primary || !secondary) return 'unparseable';
  if (secondary.username || secondary.password) return 'credentials in URL';
  if (secondary.origin === primary.origin) return 'same origin as the primary (not an independent origin)';
  return undefined;
}

/** Without a candidate that of this build; null stands for none. */
export function resolveSecondaryUpdateFeedUrl(
  primaryUrl: string,
  candidate: string | null = readBuildConfig().updateOrigins.secondary ?? null,
  warn: Warn = console.warn,
): string | undefined {
  const url = candidate?.trim();
  if (!url) return undefined;
  const refusal = checkSecondaryUpdateOrigin(primaryUrl, url);
  if (refusal) {
    warn(`[auto-update] CONFIG ERROR: secondary update origin refused (${refusal}) — running single-origin`);
    return undefined;
  }
  return url.endsWith('/') ? url : `${url}/`;
}

export const hostOf = (url: string): string => URL.parse(url)?.host ?? url;
