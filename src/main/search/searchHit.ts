/** What a search for the assistant answers for each conversation: its header, and which source has found it. */
import { addresseesOf } from '../../data/correspondents.ts';
import type { ThreadHeader } from '../../engine/mail.ts';

/**
 * "server" is never the result of matchKind; serverHeaderToHit sets it for what the provider alone
 * contributed.
 */
export type MatchKind = 'both' | 'lexical' | 'semantic' | 'server';

export interface MailSearchHit extends Pick<
  ThreadHeader,
  | 'thread_id'
  | 'subject'
  | 'snippet'
  | 'account_id'
  | 'participants'
  | 'message_count'
  | 'unread_count'
  | 'has_attachment'
  | 'last_message_at'
  | 'labels'
> {
  /** Compares hits of one answer, and nothing else. 0 for what only the provider has found. */
  score: number;
  match: MatchKind;
  match_reason: string;
}

/**
 * Expects at least one flag to be true: with both false it still answers "semantic".
 */
export function matchKind(isLexical: boolean, isSemantic: boolean): MatchKind {
  if (isLexical && isSemantic) return 'both';
  return isLexical ? 'lexical' : 'semantic';
}

/**
 * The flag changes the text only for "both" and "semantic", where either embeddings or shared
 * words may have done the comparing. The other two kinds ignore it.
 */
function matchReason(match: MatchKind, usedEmbeddings: boolean): string {
  switch (match) {
    case 'both':
      return usedEmbeddings
        ? 'FTS lexical + dense embedding cosine (embedder injected)'
        : 'FTS lexical + semantic-lite (TF-IDF cosine on subject/snippet)';
    case 'lexical':
      return 'FTS lexical match (thread_search)';
    case 'semantic':
      return usedEmbeddings
        ? 'dense embedding cosine (embedder injected)'
        : 'semantic-lite (TF-IDF cosine on subject/snippet)';
    case 'server':
      return 'provider-native server search';
  }
}

/**
 * Copies the listed fields one by one, so further fields of the header don't reach the assistant.
 * The participants come from addresseesOf and not straight from the header.
 */
export function toHit(header: ThreadHeader, score: number, match: MatchKind, usedEmbeddings: boolean): MailSearchHit {
  return {
    thread_id: header.thread_id,
    subject: header.subject,
    snippet: header.snippet,
    account_id: header.account_id,
    score,
    match,
    match_reason: matchReason(match, usedEmbeddings),
    participants: addresseesOf(header),
    message_count: header.message_count,
    unread_count: header.unread_count,
    has_attachment: header.has_attachment,
    last_message_at: header.last_message_at,
    labels: header.labels,
  };
}

/**
 * The score of 0 says that nothing here rated the hit, not that it fits badly. The last argument
 * has no effect for "server".
 */
export const serverHeaderToHit = (header: ThreadHeader): MailSearchHit => toHit(header, 0, 'server', false);
