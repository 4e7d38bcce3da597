/** Makes the open letter ready to be quoted while it is read, so that its answer opens at once. */
import { useEffect } from 'react';
import { cleanForSending } from '../composer/outgoingMarkup.ts';
import { sourceFromReaderVM } from './composeSeeds.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';

/** Whoever only passes by answers nothing. */
const READ_AFTER_MS = 700;

export function useQuoteAhead(message: ReaderMessageVM | undefined): void {
  useEffect(() => {
    if (!message || !('requestIdleCallback' in window)) return undefined;
    let idle = 0;
    const timer = setTimeout(() => {
      idle = requestIdleCallback(() => void cleanForSending(sourceFromReaderVM(message, '').bodyHtml));
    }, READ_AFTER_MS);
    return () => {
      clearTimeout(timer);
      cancelIdleCallback(idle);
    };
  }, [message]);
}
