/**
 * A sign-in that ends in the browser, where nobody here sees that its page was closed. After a moment the button can
 * therefore be pressed again: that opens the page anew, and the earlier round is heard of no more.
 */
import { useRef, useState } from 'react';
import type { ReconsentResult } from './reconsent.ts';

export const CONTINUE_IN_BROWSER = 'Continue in your browser to sign in.';

/** For a mailbox in the cloud only a page has opened so far, on which the user may still decline. */
export const signInCopy = ({ path }: Extract<ReconsentResult, { ok: true }>): string =>
  path === 'platform' ? CONTINUE_IN_BROWSER : 'Signed in — reconnecting…';

const REOPENS_AFTER_MS = 4000;

export function useSignInAgain() {
  const [isBusy, setBusy] = useState(false);
  const latestRef = useRef(0);

  async function run<Answer>(work: () => Promise<Answer>, onAnswer: (answer: Answer) => void): Promise<void> {
    const own = ++latestRef.current;
    const isLatest = () => own === latestRef.current;
    setBusy(true);
    const timer = setTimeout(() => isLatest() && setBusy(false), REOPENS_AFTER_MS);
    const answer = await work();
    clearTimeout(timer);
    if (!isLatest()) return;
    setBusy(false);
    onAnswer(answer);
  }
  return { isBusy, run };
}
