/** What makes two conversations alike for "select all from this sender", "… from this domain" and "… like this one". */

export interface SenderCandidate {
  /** The name shown, possibly empty. */
  from: string;
  fromEmail?: string | null | undefined;
}

export function senderKeyOf({ from, fromEmail }: SenderCandidate): string {
  return (fromEmail?.trim() || from.trim()).toLowerCase();
}

export function senderDomainOf({ from, fromEmail }: SenderCandidate): string | undefined {
  for (const value of [fromEmail, from]) {
    if (typeof value !== 'string') continue;
    const address = value.trim().toLowerCase();
    const at = address.lastIndexOf('@');
    if (at < 0) continue;
    const domain = address
      .slice(at + 1)
      .replace(/[>\s].*$/s, '')
      .replace(/\.$/, '');
    if (domain) return domain;
  }
  return undefined;
}

const REPLY_PREFIXES = /^(?:(?:re|fwd?|aw|sv|antw|r|rif|ref|tr|vs|wg)(?:\s*\[\d+\])?\s*:\s*)+/i;
const MAX_PASSES = 8;

/** The subject without what replies and forwards put before it. */
export function subjectStem(subject: string | null | undefined): string {
  let stem = (subject ?? '').trim();
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const shorter = stem.replace(REPLY_PREFIXES, '').trim();
    if (shorter === stem) break;
    stem = shorter;
  }
  return stem.replace(/\s+/g, ' ').trim();
}
