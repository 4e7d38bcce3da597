/** The one way to a composer: whoever wants a letter written says how it begins, and the window's host opens it. */
import { useEffect, useEffectEvent } from 'react';
import type { FocusClaim } from '../focus.ts';
import type { ComingFiles, ComposeMode, MailtoSeed } from './draft.ts';
import { typedAhead } from './typedAhead.ts';

export const mailtoMode = (seed: MailtoSeed): ComposeMode => ({ kind: 'mailto', seed });

/**
 * `claim` holds until the user turns to something else: the letter is no longer what they wait for. `words` were typed for
 * it while it had to wait.
 */
export type ComposeListener = (
  mode: ComposeMode,
  coming: ComingFiles | undefined,
  claim: FocusClaim,
  words?: string,
) => void;

const hosts = new Set<ComposeListener>();

/** False when nobody can open a composer here: the caller has to say so. */
export function requestCompose(
  mode: ComposeMode,
  coming?: ComingFiles,
  ownClaim?: FocusClaim,
  words?: string,
): boolean {
  if (hosts.size === 0) return false;
  const claim = ownClaim ?? typedAhead.await();
  claim.fulfil(() => Array.from(hosts).forEach((open) => open(mode, coming, claim, words)));
  return true;
}

export function subscribeComposeRequests(listener: ComposeListener): () => void {
  const host: ComposeListener = (...request) => listener(...request);
  hosts.add(host);
  return () => void hosts.delete(host);
}

export function useComposeRequests(handler: ComposeListener): void {
  const open = useEffectEvent(handler);
  useEffect(() => subscribeComposeRequests((...request) => open(...request)), []);
}
