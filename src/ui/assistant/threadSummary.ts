/** What is known of a conversation's summary: from the question to the answer, or to the reason why there is none. */
import { fieldsOf, isFilledText } from '../../../bridge/values.ts';
import {
  asConfidence,
  type Citation,
  type ConnectorError,
  type Result,
  type TavrenConnector,
  type ThreadSummariseResponse,
} from '../../connector/connector.ts';
import { assistantFailureText } from './assistantFailureText.ts';

export type Summary =
  | { kind: 'loading' }
  | { kind: 'ready'; answer: ThreadSummariseResponse }
  | { kind: 'empty' }
  /** Nobody has the conversation's text. */
  | { kind: 'unavailable'; error: ConnectorError }
  | { kind: 'error'; error: ConnectorError };

export interface SummaryState {
  isOpen: boolean;
  /** Null until it is asked for. */
  summary: Summary | null;
}

export const resetSummaryState = (): SummaryState => ({ isOpen: false, summary: null });

/**
 * An earlier answer is given up as soon as a new question starts, so a failure afterwards doesn't
 * bring it back.
 */
export const beginSummarise = (state: SummaryState): SummaryState => ({
  ...state,
  isOpen: true,
  summary: { kind: 'loading' },
});

/**
 * The word "thread" must stand right beside "text" or "content": "no thread content" matches, "no
 * content-type header" doesn't.
 */
const MISSING_TEXT =
  /\b(?:no|missing) thread (?:text|content)\b|\bthread (?:text|content) (?:is )?(?:unavailable|missing|not available)\b/i;

export const isThreadTextUnavailable = (error: ConnectorError): boolean =>
  error.kind === 'invalid_request' && MISSING_TEXT.test(error.message);

/**
 * A failed result keeps its error, whichever kind it becomes. In a good one the text decides:
 * without it the answer is empty, while bad citations or confidence are merely left out or
 * replaced.
 */
export function summaryFromResult(result: Result<ThreadSummariseResponse>): Exclude<Summary, { kind: 'loading' }> {
  if (!result.ok) {
    const { error } = result;
    return { kind: isThreadTextUnavailable(error) ? 'unavailable' : 'error', error };
  }
  // A model wrote it, and the contract binds none.
  const { summary, citations, confidence } = fieldsOf(result.value);
  if (!isFilledText(summary)) return { kind: 'empty' };
  return {
    kind: 'ready',
    answer: {
      summary,
      citations: Array.isArray(citations) ? citations.filter(isCitation) : [],
      confidence: asConfidence(confidence),
    },
  };
}

/**
 * A source needs a messageId to lead to and a quote to show; one bad entry doesn't cost the
 * others.
 */
function isCitation(raw: unknown): raw is Citation {
  const { messageId, quote } = fieldsOf(raw);
  return typeof messageId === 'string' && isFilledText(quote);
}

/** Always answers. */
export async function summarise(connector: TavrenConnector, threadId: string, isAnew = false): Promise<Summary> {
  try {
    // Awaited inside the try, or a rejection would pass the catch by. Unless isAnew is true, the
    // request has no such key at all.
    return summaryFromResult(await connector.threadSummarise({ threadId, ...(isAnew && { isAnew }) }));
  } catch (error) {
    // Not everything thrown is an Error. An empty message is kept, and describeError has a
    // sentence for it.
    const message = error instanceof Error ? error.message : String(error);
    return { kind: 'error', error: { kind: 'upstream', message } };
  }
}

/**
 * Takes the two cases worded for threads first and leaves the rest to the assistant's common
 * sentences.
 */
export function describeError(error: ConnectorError): string {
  if (error.kind === 'unauthorized') return 'Your session expired. Sign in again to let Tavren read this thread.';
  if (error.kind === 'upstream' && !error.message) return 'Tavren couldn’t reach the summariser.';
  return assistantFailureText(error);
}
