/** What counts as the address of a recipient, wherever one is typed, chosen or suggested. */

/**
 * One "@" between a name that needs no quotes and a domain with a dot. A domain may be written in any script; mail servers
 * get its ASCII form. Surrounding blanks do not matter.
 */
export const RECIPIENT_EMAIL_RE =
  /^\s*(?!\.)[!#-'*+\-./\d=?A-Z^-~]+@(?:(?:[\w-]|[^\s\p{Cc}!-~])+\.)+(?:[\w-]|[^\s\p{Cc}!-~])+\s*$/u;

/** By the rules of SMTP. */
const LONGEST_ADDRESS = 320;

/** The domain as it travels, or null when it can be none. */
export function asciiDomain(domain: string): string | null {
  if (/^[!-~]*$/.test(domain)) return domain;
  return URL.parse(`http://${domain}`)?.hostname ?? null;
}

export function asciiAddress(address: string): string | null {
  const at = address.lastIndexOf('@') + 1;
  const domain = asciiDomain(address.slice(at));
  return domain === null ? null : address.slice(0, at) + domain;
}

export function isValidRecipientAddress(address: string): boolean {
  if (address.length > LONGEST_ADDRESS || !RECIPIENT_EMAIL_RE.test(address)) return false;
  const ascii = asciiAddress(address.trim());
  return ascii !== null && RECIPIENT_EMAIL_RE.test(ascii);
}
