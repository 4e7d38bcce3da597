/** The mail window's own keys. Those of the list and of the reading toolbar are handled there, and never twice. */
import { useEffect, useRef } from 'react';
import { isKeyForMail } from './triage/mailActions.ts';

/** How long "g" waits for the letter that says where to. */
const GO_TO_MS = 1200;

export interface MailboxKeys {
  onGoToInbox(): void;
  onGoToStarred(): void;
  onShowShortcuts(): void;
  /** Absent while nothing can be written. */
  onCompose?: (() => void) | undefined;
  onSearch(): void;
  onUndo(): void;
  /** Leaves the open conversation for the list. */
  onBackToList(): void;
}

/** Where "u" means the list itself. */
const BESIDE_THE_MAIL = 'nav, [aria-label="Message list"]';

export function createMailboxKeyHandler(keys: () => MailboxKeys, now: () => number = () => performance.now()) {
  let goToUntil = -Infinity;
  return (event: KeyboardEvent): void => {
    if (!isKeyForMail(event)) return;
    const isGoingTo = now() < goToUntil;
    goToUntil = -Infinity;
    const { onGoToInbox, onGoToStarred, onShowShortcuts, onCompose, onSearch, onUndo, onBackToList } = keys();
    const goTo: Record<string, () => void> = isGoingTo ? { i: onGoToInbox, s: onGoToStarred } : {};
    const isInMail = !(event.target instanceof Element && event.target.closest(BESIDE_THE_MAIL));
    const run = {
      g: () => void (goToUntil = now() + GO_TO_MS),
      '?': onShowShortcuts,
      c: onCompose,
      '/': onSearch,
      z: onUndo,
      u: isInMail ? onBackToList : undefined,
      ...goTo,
    }[event.key];
    if (!run) return;
    event.preventDefault();
    run();
  };
}

/** `isOn` is the user's setting for single keys. */
export function useMailboxKeys(keys: MailboxKeys, isOn: boolean): void {
  const latest = useRef(keys);
  useEffect(() => {
    latest.current = keys;
  });
  useEffect(() => {
    if (!isOn) return undefined;
    const handle = createMailboxKeyHandler(() => latest.current);
    document.addEventListener('keydown', handle);
    return () => document.removeEventListener('keydown', handle);
  }, [isOn]);
}
