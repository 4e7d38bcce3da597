/** Brings the desk of this window's letters, with all the code that it takes to write one. */
import { useEffect, useEffectEvent } from 'react';
import type { LetterDesk } from './letterDesk.ts';
import { useLetterDesk, type LetterDeskOptions } from './useLetterDesk.ts';

export interface LetterDeskOfWindowProps extends LetterDeskOptions {
  onReady(desk: LetterDesk): void;
}

export function LetterDeskOfWindow({ onReady, ...options }: LetterDeskOfWindowProps) {
  const desk = useLetterDesk(options);
  const tell = useEffectEvent(onReady);
  useEffect(() => tell(desk), [desk]);
  return null;
}
