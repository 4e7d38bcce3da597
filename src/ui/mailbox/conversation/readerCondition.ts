/** Decides what the place of the open conversation shows. */
import { isNamedByCloud } from '../../../shared/cloudIds.ts';
import type { ThreadMessages } from '../data/threadMessages.ts';

export interface ReaderFacts extends ThreadMessages {
  /** Null where none is open. */
  threadId: string | null;
  /** Its letters are only read for now. */
  isDrawnLater: boolean;
}

export type ReaderCondition =
  | { kind: 'nothing_open' | 'coming' | 'there' }
  /** It could not be read from where it lies. */
  | { kind: 'failed'; place: 'cloud' | 'device' };

export function conditionOfReader({
  threadId,
  messages,
  isLoading,
  bodyFailed,
  isDrawnLater,
}: ReaderFacts): ReaderCondition {
  if (threadId === null) return { kind: 'nothing_open' };
  if (bodyFailed) return { kind: 'failed', place: isNamedByCloud(threadId) ? 'cloud' : 'device' };
  return { kind: isDrawnLater || (isLoading && messages.length === 0) ? 'coming' : 'there' };
}
