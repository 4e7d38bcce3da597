/** What was opened only to be answered: the answer comes first, as soon as its letter can be read, and the mail behind it later. */
import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { hasRoomBesideLetter } from './conversation/besideLetter.ts';
import { inNextPause } from './conversation/pacedWork.ts';
import type { Mailbox, WantedAnswer } from './mailbox.ts';

const LONGEST_UNDRAWN_MS = 300;

/** Under its answer it is drawn in a pause of the writer, or as it comes to light. Beside it, it is read while they write. */
export function useLateDrawing({ answeredUnread }: Pick<Mailbox, 'answeredUnread'>, threadId = '', isCovered: boolean) {
  const isDrawnLater = useSyncExternalStore(answeredUnread.subscribe, answeredUnread.snapshot) === threadId;
  useEffect(
    () => (isDrawnLater ? inNextPause(() => answeredUnread.set(null)) : undefined),
    [isDrawnLater, answeredUnread],
  );
  useEffect(() => {
    if (!isDrawnLater || !isCovered || !hasRoomBesideLetter()) return undefined;
    // The cursor and the first words come before it.
    const drawing = requestIdleCallback(() => answeredUnread.set(null), { timeout: LONGEST_UNDRAWN_MS });
    return () => cancelIdleCallback(drawing);
  }, [isDrawnLater, isCovered, answeredUnread]);
  useEffect(() => {
    if (!isCovered) return undefined;
    // The list takes keys before that.
    return () => void setTimeout(() => answeredUnread.set(null));
  }, [isCovered, answeredUnread]);
  return isDrawnLater;
}

/** Carries out what was asked of a conversation before it could be read. */
export function useWantedAnswer(
  { wantedAnswer, answeredUnread }: Pick<Mailbox, 'answeredUnread' | 'wantedAnswer'>,
  openId: string | undefined,
  isThere: boolean,
  answer: (wanted: WantedAnswer) => void,
): void {
  const wanted = useSyncExternalStore(wantedAnswer.subscribe, wantedAnswer.snapshot);
  const carryOut = useEffectEvent((ready: WantedAnswer) => {
    wantedAnswer.set(null);
    answer(ready);
  });
  const hasLeft = wanted !== null && wanted.threadId !== openId;
  const isReady = wanted !== null && !hasLeft && isThere;
  useEffect(() => {
    if (isReady) carryOut(wanted);
    else if (hasLeft) {
      wantedAnswer.set(null);
      answeredUnread.set(null);
    }
  }, [isReady, hasLeft, wanted, wantedAnswer, answeredUnread]);
}
