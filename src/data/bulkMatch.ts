/** What makes two conversations alike for "select all from this sender", "… from this domain" and "… like this one". */
import type { ThreadMatchKind } from './readerPort.ts';

export interface SenderCandidate {
  /** The name shown, possibly empty. */
  from: string;
  fromEmail?: string | null | undefined;
  /** Whom the mailbox's owner has written to, where nobody else has written. */
  sentTo?: readonly string[] | undefined;
}

const TO = 'to ';

export function senderKeyOf({ from, fromEmail, sentTo }: SenderCandidate): string {
  const recipients = sentTo?.map((email) => email.trim().toLowerCase()).toSorted();
  if (recipients) return TO + recipients.join(' ');
  return (fromEmail?.trim() || from.trim()).toLowerCase();
}

/** One of those to whom everything with this key went. */
export const recipientInKey = (key: string): string | undefined => (key.startsWith(TO) ? key.split(' ')[1] : undefined);

export function senderDomainOf({ from, fromEmail, sentTo }: SenderCandidate): string | undefined {
  if (sentTo) return undefined;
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

export interface MatchRow extends SenderCandidate {
  threadId: string;
  subject: string;
}

/** What a request for all of a folder's matches carries. Undefined where the row has nothing to match by. */
export function matchKeyOf(row: Omit<MatchRow, 'threadId'>, kind: ThreadMatchKind): string | undefined {
  switch (kind) {
    case 'sender':
      return senderKeyOf(row);
    case 'domain':
      return senderDomainOf(row);
    case 'subject':
      return subjectStem(row.subject).toLowerCase();
  }
}

function idsLike(rows: readonly MatchRow[], seed: MatchRow, kind: ThreadMatchKind): string[] {
  const key = matchKeyOf(seed, kind);
  if (key === undefined) return [];
  return rows.filter((row) => matchKeyOf(row, kind) === key).map(({ threadId }) => threadId);
}

export const selectBySender = (rows: readonly MatchRow[], seed: MatchRow): string[] => idsLike(rows, seed, 'sender');

export const selectSimilar = (
  rows: readonly MatchRow[],
  seed: MatchRow,
  kind: Exclude<ThreadMatchKind, 'sender'>,
): string[] => idsLike(rows, seed, kind);

export const countLoadedBySender = (rows: readonly MatchRow[], seed: MatchRow): number =>
  selectBySender(rows, seed).length;

export const countLoadedSimilar = (
  rows: readonly MatchRow[],
  seed: MatchRow,
  kind: Exclude<ThreadMatchKind, 'sender'>,
): number => selectSimilar(rows, seed, kind).length;

/** How a sender is called where only one name has room. */
export const senderLabelOf = ({ from, fromEmail }: SenderCandidate): string => from.trim() || fromEmail?.trim() || '';

/** "Like this one" means the first selected row. */
export const seedRowFromSelection = <Row extends { threadId: string }>(
  rows: readonly Row[],
  selected: ReadonlySet<string>,
): Row | undefined => (selected.size === 0 ? undefined : rows.find(({ threadId }) => selected.has(threadId)));
