/** Judges the address at which the user is to sign in, before a browser may open it. */
import { PRODUCT_LINKS } from '../../../shared/productLinks.ts';

const SIGN_IN_HOSTS = ['login.microsoftonline.com', 'accounts.google.com', new URL(PRODUCT_LINKS.website).hostname];

export function isSafeAuthorizeUrl(value: unknown): value is string {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (url?.protocol !== 'https:') return false;
  return SIGN_IN_HOSTS.some((host) => url.hostname === host || url.hostname.endsWith(`.${host}`));
}
