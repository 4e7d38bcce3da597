/** Whom a signature is for, and where it stands among the stored ones. */
import {
  EMPTY_SIGNATURE,
  isEmptySignature,
  MAX_SIGNATURE_HTML_LEN,
  signatureHtmlToText,
  type AccountSignature,
  type SignaturesMap,
} from '../../../data/render/signatures.ts';
import { sanitizeAllowListedHtml, SIGNATURE_ELEMENTS } from '../../../data/render/allowList.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';

export type SigTarget =
  /** Below letters from whoever has none of their own. */
  | { kind: 'default' }
  | { kind: 'account'; accountId: AccountId }
  | { kind: 'identity'; accountId: AccountId; address: string };

export const DEFAULT_TARGET: SigTarget = { kind: 'default' };

/** What is longer would be cut when it is stored. */
export const SIGNATURE_HTML_LIMIT = MAX_SIGNATURE_HTML_LEN;

export const bareAddress = (address: string): string => address.trim().toLowerCase();

/** Signatures of an address are the same, whichever mailbox sends from it. */
export function targetKey(target: SigTarget): string {
  if (target.kind === 'default') return 'default';
  return target.kind === 'account' ? `account ${target.accountId}` : `identity ${bareAddress(target.address)}`;
}

/** Its own, not the one that it uses for want of one. */
export function signatureAt({ default: fallback, accounts, identities }: SignaturesMap, target: SigTarget) {
  if (target.kind === 'default') return fallback;
  const [table, key] =
    target.kind === 'account' ? [accounts, target.accountId] : [identities, bareAddress(target.address)];
  return (Object.hasOwn(table, key) ? table[key] : undefined) ?? EMPTY_SIGNATURE;
}

export function withSignature(map: SignaturesMap, target: SigTarget, signature: AccountSignature): SignaturesMap {
  if (target.kind === 'default') return { ...map, default: signature };
  if (target.kind === 'account') return { ...map, accounts: { ...map.accounts, [target.accountId]: signature } };
  return { ...map, identities: { ...map.identities, [bareAddress(target.address)]: signature } };
}

/** Null for one that is too large: cut markup would be broken markup. */
export function signatureOf(html: string): AccountSignature | null {
  if (html.length > SIGNATURE_HTML_LIMIT) return null;
  const safe = sanitizeAllowListedHtml(html, SIGNATURE_ELEMENTS);
  if (safe.length > SIGNATURE_HTML_LIMIT) return null;
  return showsNothing(safe) ? EMPTY_SIGNATURE : { html: safe, text: signatureHtmlToText(safe) };
}

/** An empty editor still holds a paragraph. */
export const showsNothing = (html: string): boolean =>
  !/<img\b[^>]*\ssrc=/i.test(html) && !signatureHtmlToText(html).trim();

export interface SigTargetChoice {
  target: SigTarget;
  label: string;
}

/** An account's only address is the account. */
export function signatureTargets(accounts: readonly AccountSummary[], signatures: SignaturesMap): SigTargetChoice[] {
  return [
    { target: DEFAULT_TARGET, label: 'All mailboxes' },
    ...accounts.flatMap(({ accountId, displayName, email, sendAsIdentities }): SigTargetChoice[] => {
      const identities = sendAsIdentities.map(({ address }) => ({
        target: { kind: 'identity', accountId, address } as const,
        label: `\u2003${address}`,
      }));
      const isAlone = identities.length === 1 && bareAddress(identities[0]!.target.address) === bareAddress(email);
      const isNeeded = !isAlone || !isEmptySignature(signatureAt(signatures, identities[0]!.target));
      return [{ target: { kind: 'account', accountId }, label: displayName }, ...(isNeeded ? identities : [])];
    }),
  ];
}
