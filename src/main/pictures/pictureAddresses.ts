/** Which addresses in a message a picture may come from. */
import { isBlockedHost } from '../network/blockedHosts.ts';

const MOST_URL_CHARS = 8192;

export function isFetchableImageUrl(url: unknown): url is string {
  if (typeof url !== 'string' || !url || url.length > MOST_URL_CHARS) return false;
  const parsed = URL.parse(url);
  return parsed !== null && /^https?:$/.test(parsed.protocol) && !isBlockedHost(parsed.hostname);
}

/** Two spellings of one address, which also share their place in the cache. */
export const normaliseProxyUrl = (url: string): string => (url.startsWith('//') ? `https:${url}` : url);
