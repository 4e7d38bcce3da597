/** Reads what was typed into the link field. Nothing is guessed: a value that is no web or e-mail address gets a reason. */

export type LinkValue = { kind: 'link'; href: string } | { kind: 'none' } | { kind: 'refused'; message: string };

const ONLY_WEB_AND_EMAIL = 'Only web (http:// or https://) and email (mailto:) links can be added.';

const WEB = /^https?:\/\/[^/?#]/i;
const EMAIL = /^mailto:[^\s@]+@[^\s@]+$/i;
const SCHEME = /^[a-z][a-z\d+.-]*:/i;
const BARE_EMAIL = /^[^@/]+@[^@/.]+(?:\.[^@/.]+)+$/;
const BARE_HOST = /^[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+(?:\/.*)?$/u;

/** Whether a letter may carry the address as it stands. */
export const isLinkAddress = (href: string): boolean => !/\s/.test(href) && (WEB.test(href) || EMAIL.test(href));

export function readLinkValue(typed: string): LinkValue {
  const value = typed.trim();
  const refuse = (message: string): LinkValue => ({ kind: 'refused', message });
  if (!value) return { kind: 'none' };
  if (/\s/.test(value)) return refuse('A link can’t contain spaces.');
  if (isLinkAddress(value)) return { kind: 'link', href: value };
  // Before the bare forms: "javascript:a@b.example" is no e-mail address.
  if (SCHEME.test(value)) return refuse(ONLY_WEB_AND_EMAIL);
  if (BARE_EMAIL.test(value)) return { kind: 'link', href: `mailto:${value}` };
  if (BARE_HOST.test(value)) return { kind: 'link', href: `https://${value}` };
  return refuse(`That doesn’t look like a web or email address. ${ONLY_WEB_AND_EMAIL}`);
}
