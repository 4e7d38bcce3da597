/** The one test that decides whether a link may be handed to the operating system. */

const SAFE_SCHEMES = new Set(['http:', 'https:', 'mailto:']);
const MAX_URL_LENGTH = 2048;

export function isSafeExternalUrl(url: unknown): url is string {
  if (typeof url !== 'string' || url.length === 0 || url.length > MAX_URL_LENGTH) return false;
  const parsed = URL.parse(url);
  return parsed !== null && SAFE_SCHEMES.has(parsed.protocol);
}
