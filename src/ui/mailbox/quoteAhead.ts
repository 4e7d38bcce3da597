/** Makes the open letter ready to be quoted while it is read, so that its answer opens at once. */
import { useEffect } from 'react';
import { cleanForSending } from '../composer/outgoingMarkup.ts';
import { sourceFromReaderVM } from './composeSeeds.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';

/** Whoever only passes by answers nothing. */
const READ_AFTER_MS = 700;

/** The returned function keeps it from beginning. */
export function quoteAhead(read: () => Promise<ReaderMessageVM | undefined>): () => void {
  if (!('requestIdleCallback' in window)) return () => {};
  let isOver = false;
  const prepare = async () => {
    const message = await read();
    if (!message) return;
    requestIdleCallback(() => isOver || void cleanForSending(sourceFromReaderVM(message, '').bodyHtml));
  };
  const timer = setTimeout(() => void prepare(), READ_AFTER_MS);
  return () => {
    isOver = true;
    clearTimeout(timer);
  };
}

export function useQuoteAhead(message: ReaderMessageVM | undefined): void {
  useEffect(() => (message ? quoteAhead(async () => message) : undefined), [message]);
}
