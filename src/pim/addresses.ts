/** Reads address lists as headers have them, and writes them so that every reader finds the same people. */
import { addressParser } from 'postal-mime';
import { encodedWords, needsEncodedWord } from './headers.ts';

export interface ParsedAddress {
  email: string;
  name?: string;
}

/** Members of a group stand for themselves. What has no address is left out. */
export function parseAddressList(headerValue: string | null | undefined): ParsedAddress[] {
  if (!headerValue?.trim()) return [];
  return addressParser(headerValue, { flatten: true }).flatMap(({ address, name }) =>
    address ? [{ email: address, ...(name && { name }) }] : [],
  );
}

const SPECIALS = /["(),.:;<>@[\\\]]/;
/** A quoted name cannot be folded. */
const LONGEST_QUOTED_NAME = 500;

export const quotedName = (name: string): string => `"${name.replace(/["\\]/g, '\\$&')}"`;

export function formatAddress(name: string | null | undefined, email: string): string {
  if (!name) return email;
  if (needsEncodedWord(name) || name.length > LONGEST_QUOTED_NAME) return `${encodedWords(name)} <${email}>`;
  return `${SPECIALS.test(name) ? quotedName(name) : name} <${email}>`;
}

export const formatAddressList = (addresses: readonly ParsedAddress[]): string =>
  addresses.map(({ name, email }) => formatAddress(name, email)).join(', ');
