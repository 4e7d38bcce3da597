/** Letters that tried to steer the assistant, as the shield gave them back. Whoever shows one cleans it like any other. */
import { useSyncExternalStore } from 'react';
import { createStore } from '../createStore.ts';
import type { ShieldVerdict } from './shield.ts';

const MOST = 50;
const letters = createStore<ReadonlyMap<string, string>>(new Map());

export function keepVerdict(messageId: string, { level, sanitised, safeHtml }: ShieldVerdict): void {
  const others = [...letters.snapshot()].filter(([id]) => id !== messageId).slice(1 - MOST);
  const isBlocked = level === 'danger' && sanitised;
  letters.set(new Map(isBlocked ? [...others, [messageId, safeHtml]] : others));
}

/** Their mail is erased. */
export const forgetLetters = (): void => letters.set(new Map());

export const useSafeLetter = (messageId: string): string | undefined =>
  useSyncExternalStore(letters.subscribe, () => letters.snapshot().get(messageId));
