/** What is asked of a server for each message, and what the store takes of its answer. */
import type { FetchMessageObject, FetchQueryObject } from 'imapflow';
import type { LargeBody } from '../mime/largeBody.ts';
import type { GoogleFacts, IncomingMessage, MessageFlags } from '../store/types.ts';

type Part = IncomingMessage['part'];

export type FetchedMessage = FetchMessageObject & { large?: LargeBody };

/** Only Google has labels; nobody else is asked for them. */
export const STATE_QUERY: FetchQueryObject = { uid: true, flags: true, labels: true };

export const messageQuery = (part: Part): FetchQueryObject => ({
  ...STATE_QUERY,
  internalDate: true,
  size: true,
  ...(part === 'whole' ? { source: true } : { headers: true }),
});

/** Some servers keep what was deleted until somebody expunges it. To the user it is gone. */
export const isDeleted = ({ flags }: FetchMessageObject): boolean => flags?.has('\\Deleted') ?? false;

/** Messages that are marked as deleted, or of which the server gave nothing, are left out. */
export function incomingMessages(rows: FetchedMessage[], part: Part, nowMs: number): IncomingMessage[] {
  return rows.flatMap((row) => {
    const source = part === 'whole' ? row.source : row.headers;
    if (!source || isDeleted(row)) return [];
    const receivedMs = new Date(row.internalDate ?? nowMs).getTime();
    return [
      {
        uid: row.uid,
        flags: flagsOf(row),
        receivedMs: Number.isNaN(receivedMs) ? nowMs : receivedMs,
        part,
        source,
        ...(row.labels && { google: googleFactsOf(row) }),
        ...(row.large && { large: row.large }),
      },
    ];
  });
}

export const googleFactsOf = ({ emailId, labels }: FetchMessageObject): GoogleFacts => ({
  id: emailId,
  isImportant: labels?.has('\\Important') ?? false,
});

export function flagsOf({ flags }: FetchMessageObject): MessageFlags {
  return {
    isRead: flags?.has('\\Seen') ?? false,
    isStarred: flags?.has('\\Flagged') ?? false,
    isDraft: flags?.has('\\Draft') ?? false,
  };
}
