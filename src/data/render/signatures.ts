/** What stands below a message: made safe before it is stored, and chosen by sender, mailbox or for all. */
import { isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import {
  BODY_ELEMENTS,
  sanitizeAllowListedHtml,
  SIGNATURE_ELEMENTS,
  withoutControlsAndTabs,
  withUnixLines,
} from './allowList.ts';

/**
 * Two forms of one signature. normalizeAccountSignature derives whichever is lacking from the
 * other, but keeps both when both are given, so they may differ in wording.
 */
export interface AccountSignature {
  readonly html: string;
  readonly text: string;
}

export interface SignaturesMap {
  readonly default: AccountSignature;
  readonly accounts: Readonly<Record<AccountId, AccountSignature>>;
  /** By the address that a message is sent from, in lower case. */
  readonly identities: Readonly<Record<string, AccountSignature>>;
}

/** Room for a logo. */
export const MAX_SIGNATURE_HTML_LEN = 200_000;
/**
 * These limits count the entries that are kept, so empty signatures and unusable keys take up no
 * room.
 */
const MAX_SIGNATURE_ACCOUNTS = 64;
const MAX_SIGNATURE_IDENTITIES = 256;
const MAX_SIGNATURE_KEY_LEN = 512;

export const EMPTY_SIGNATURE: AccountSignature = Object.freeze({ html: '', text: '' });
/**
 * Freezing is shallow, so the inner tables are frozen one by one. The object is shared by all
 * callers that get an empty map.
 */
export const EMPTY_SIGNATURES_MAP: SignaturesMap = Object.freeze({
  default: EMPTY_SIGNATURE,
  accounts: Object.freeze({}),
  identities: Object.freeze({}),
});

export const escapeSignatureHtml = escapeHtml;

/**
 * Cutting comes after sanitizing, so the limit applies to the markup that is kept and not to what
 * was removed.
 */
export const sanitizeSignatureHtml = (raw: unknown): string =>
  typeof raw === 'string' ? cutBetweenTags(sanitizeAllowListedHtml(raw, SIGNATURE_ELEMENTS)) : '';

export const sanitizeMailBodyHtml = (html: string): string => sanitizeAllowListedHtml(html, BODY_ELEMENTS);

/**
 * Relies on sanitized input, where a less-than sign in the text is already escaped and a bare one
 * starts a tag. If the last such sign comes after the last greater-than sign, the cut fell inside
 * a tag, and that tag goes. Elements still open at the cut stay unclosed.
 */
function cutBetweenTags(markup: string): string {
  if (markup.length <= MAX_SIGNATURE_HTML_LEN) return markup;
  const cut = markup.slice(0, MAX_SIGNATURE_HTML_LEN);
  const lastTag = cut.lastIndexOf('<');
  // A named reference cut in half goes too: "A &am" becomes "A ".
  return (lastTag > cut.lastIndexOf('>') ? cut.slice(0, lastTag) : cut).replace(/&[a-z]{0,8}$/i, '');
}

/**
 * Keys are in lower case because the lookup lowers the name first. A name added to the pattern
 * below needs an entry here, or the word "undefined" lands in the text.
 */
const REFERENCES: Record<string, string> = {
  nbsp: ' ',
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  apos: "'",
};

/**
 * The order matters. Breaks and closing block tags become newlines before the other tags vanish,
 * and references are decoded last, so that a decoded less-than sign is not taken for the start of
 * a tag.
 */
export function signatureHtmlToText(html: string): string {
  return withUnixLines(
    html
      .replace(/<\s*br\s*\/?\s*>/gi, '\n')
      .replace(/<\s*\/\s*(?:p|div|li|tr|h[1-6]|blockquote|table)\b[^>]*>/gi, '\n')
      .replace(/<[^>]*>/g, '')
      .replace(/&(nbsp|amp|lt|gt|quot|#39|apos);/gi, (_, name: string) => REFERENCES[name.toLowerCase()]!),
  )
    .split('\n')
    .map((line) => line.replace(/^[ \t]+|[ \t]+$/g, '').replace(/[ \t]{2,}/g, ' '))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^\n+|\n+$/g, '');
}

const cleanPlainText = (raw: string) => withoutControlsAndTabs(withUnixLines(raw)).slice(0, MAX_SIGNATURE_HTML_LEN);

function plainSignature(raw: string): AccountSignature {
  const text = cleanPlainText(raw).trim();
  // Escaping has to precede the line breaks, or their tags would be escaped as well.
  return text ? Object.freeze({ html: escapeHtml(text).replaceAll('\n', '<br>'), text }) : EMPTY_SIGNATURE;
}

/**
 * A bare string is read as plain text, never as markup. In a record the markup leads, and the text
 * stands in only if nothing but blanks is left after sanitizing.
 */
export function normalizeAccountSignature(raw: unknown): AccountSignature {
  if (typeof raw === 'string') return plainSignature(raw);
  if (!isRecord(raw)) return EMPTY_SIGNATURE;
  const html = sanitizeSignatureHtml(raw['html']);
  const text = typeof raw['text'] === 'string' ? cleanPlainText(raw['text']) : '';
  if (!html.trim()) return plainSignature(text);
  return Object.freeze({ html, text: text.trim() ? text : signatureHtmlToText(html) });
}

/**
 * Both forms must be blank: a lone picture yields no text and still counts as a signature.
 */
export const isEmptySignature = ({ html, text }: AccountSignature): boolean => !html.trim() && !text.trim();

/**
 * Stored keys, lookups and live addresses all pass through here. If one of them were folded
 * differently, its entries would no longer be found.
 */
const normaliseAddress = (address: string) => address.trim().toLowerCase();

export function normalizeSignaturesMap(raw: unknown): SignaturesMap {
  if (!isRecord(raw)) return EMPTY_SIGNATURES_MAP;
  return Object.freeze({
    default: normalizeAccountSignature(raw['default']),
    accounts: signatureTable(raw['accounts'], MAX_SIGNATURE_ACCOUNTS, (accountId) => accountId),
    identities: signatureTable(raw['identities'], MAX_SIGNATURE_IDENTITIES, normaliseAddress),
  });
}

/** Whoever has no signature of their own uses the one above, so no empty one is kept. */
function signatureTable(raw: unknown, most: number, keyOf: (key: string) => string) {
  // A Map takes a key such as "__proto__" as plain data, where assigning it on an object would set
  // the prototype. Addresses that differ only in case share one key, and the later non-empty
  // signature wins.
  const table = new Map<string, AccountSignature>();
  for (const [rawKey, value] of isRecord(raw) ? Object.entries(raw) : []) {
    if (table.size >= most) break;
    const key = keyOf(rawKey);
    // The length is measured on the folded key. An unusable key is skipped before its value is
    // sanitized, which spares that work.
    const isKey = key !== '' && key.length <= MAX_SIGNATURE_KEY_LEN;
    const signature = isKey ? normalizeAccountSignature(value) : EMPTY_SIGNATURE;
    if (!isEmptySignature(signature)) table.set(key, signature);
  }
  return Object.freeze(Object.fromEntries(table));
}

export interface SignatureResolutionKey {
  accountId?: AccountId;
  fromAddress?: string;
}

export type SignatureScope = 'identity' | 'account' | 'default' | 'none';

/** The most specific signature wins. A name that every object has is no entry. */
export function resolveSignatureWithScope(
  map: SignaturesMap,
  { accountId, fromAddress }: SignatureResolutionKey,
): AccountSignature & { scope: SignatureScope } {
  // The emptiness check is repeated here because the type does not rule out a map that was built
  // without normalizing.
  const entry = (table: Readonly<Record<string, AccountSignature>>, key: string | undefined) => {
    const signature = key && Object.hasOwn(table, key) ? table[key] : undefined;
    return signature && !isEmptySignature(signature) ? signature : undefined;
  };
  // A missing address becomes an empty key, which never matches, so the search moves on to the
  // account.
  const identity = entry(map.identities, normaliseAddress(fromAddress ?? ''));
  if (identity) return { ...identity, scope: 'identity' };
  const account = entry(map.accounts, accountId);
  if (account) return { ...account, scope: 'account' };
  // Spreading makes a new object in each case, since the stored signatures may be frozen and could
  // not take a scope.
  return isEmptySignature(map.default) ? { ...EMPTY_SIGNATURE, scope: 'none' } : { ...map.default, scope: 'default' };
}

export function resolveSignatureFor(map: SignaturesMap, key: SignatureResolutionKey): AccountSignature {
  const { html, text } = resolveSignatureWithScope(map, key);
  return { html, text };
}

export const resolveSignature = (map: SignaturesMap, accountId?: AccountId): AccountSignature =>
  resolveSignatureFor(map, accountId === undefined ? {} : { accountId });

/** The same map when nobody has gone. */
export function pruneSignaturesMap(
  map: SignaturesMap,
  liveAccountIds: ReadonlySet<AccountId>,
  liveIdentityAddresses: ReadonlySet<string>,
): SignaturesMap {
  const liveAddresses = new Set(Array.from(liveIdentityAddresses, normaliseAddress).filter(Boolean));
  // Table keys are compared as they stand, so the address keys must already be folded, as
  // normalizeSignaturesMap leaves them.
  const kept = (table: Readonly<Record<string, AccountSignature>>, live: ReadonlySet<string>) =>
    Object.entries(table).filter(([key]) => live.has(key));
  const accounts = kept(map.accounts, liveAccountIds);
  const identities = kept(map.identities, liveAddresses);
  // Filtering can only remove entries, so equal counts prove that nothing went: with three
  // accounts and two still live, 2 differs from 3 and a new map is built. The default signature is
  // carried over either way.
  const isUnchanged =
    accounts.length === Object.keys(map.accounts).length && identities.length === Object.keys(map.identities).length;
  if (isUnchanged) return map;
  return Object.freeze({
    default: map.default,
    accounts: Object.freeze(Object.fromEntries(accounts)),
    identities: Object.freeze(Object.fromEntries(identities)),
  });
}
