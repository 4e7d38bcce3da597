/** How one leaves a mailing list, as its own headers offer it. Nothing is guessed from a message's text. */

export interface UnsubscribeHeaders {
  listUnsubscribe?: string | null | undefined;
  listUnsubscribePost?: string | null | undefined;
}

export type UnsubscribeResult = { method: 'https-oneclick' | 'mailto'; target: string } | { method: 'none' };
export type UnsubscribeMethod = UnsubscribeResult['method'];

/** RFC 8058 */
export const ONE_CLICK_BODY = 'List-Unsubscribe=One-Click';

const extractUris = (header: string) => Array.from(header.matchAll(/<([^>]*)>/g), ([, uri]) => uri!.trim());

export function resolveUnsubscribe({ listUnsubscribe, listUnsubscribePost }: UnsubscribeHeaders): UnsubscribeResult {
  const uris = extractUris(listUnsubscribe ?? '');
  const isOneClick = listUnsubscribePost?.trim().toLowerCase() === ONE_CLICK_BODY.toLowerCase();
  // A web link counts only when the second header equals the one-click body, whatever its case.
  // Without that, or with nothing but http links, the search goes on to mailto and ends at 'none'.
  const webTarget = isOneClick ? uris.find((uri) => /^https:\/\//i.test(uri)) : undefined;
  if (webTarget) return { method: 'https-oneclick', target: webTarget };
  const mailTarget = uris.find((uri) => /^mailto:/i.test(uri));
  return mailTarget ? { method: 'mailto', target: mailTarget } : { method: 'none' };
}
