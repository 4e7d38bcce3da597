/** The one way to a composer: whoever wants a letter written says how it begins, and the window's host opens it. */
import { useEffect, useEffectEvent } from 'react';
import type { ComingFiles, ComposeMode, MailtoSeed } from './draft.ts';

export const mailtoMode = (seed: MailtoSeed): ComposeMode => ({ kind: 'mailto', seed });

export type ComposeListener = (mode: ComposeMode, coming?: ComingFiles) => void;

const hosts = new Set<ComposeListener>();

/** False when nobody can open a composer here: the caller has to say so. */
export function requestCompose(mode: ComposeMode, coming?: ComingFiles): boolean {
  for (const open of Array.from(hosts)) open(mode, coming);
  return hosts.size > 0;
}

export function subscribeComposeRequests(listener: ComposeListener): () => void {
  const host: ComposeListener = (mode, coming) => listener(mode, coming);
  hosts.add(host);
  return () => void hosts.delete(host);
}

export function useComposeRequests(handler: ComposeListener): void {
  const open = useEffectEvent(handler);
  useEffect(() => subscribeComposeRequests((mode, coming) => open(mode, coming)), []);
}
