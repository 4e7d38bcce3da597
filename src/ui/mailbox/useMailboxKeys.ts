/** The mail window's own keys. Those of the list and of the reading toolbar are handled there, and never twice. */
import { useEffect, useRef } from 'react';
import { commandKey } from '../../shared/commandKey.ts';
import { isSign } from '../focus.ts';
import { actionOfKey, isKeyForMail, leadsToWords, mayActOnMail, responseOfKey } from './triage/mailActions.ts';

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
  onFoldedLetters(): void;
  /** Leaves the open conversation for the list. */
  onBackToList(): void;
  /** Whether a conversation is open. It has the keys for an answer then, and else the list. */
  isReading(): boolean;
  /** Pressed where it means nothing else: after a click into a letter's text, or on a folder. */
  onListKey(event: KeyboardEvent): void;
}

const LIST_KEYS: ReadonlySet<string> = new Set(['j', 'k', 'n', 'p', 'x']);
/** Those that nothing is written after. */
const WAYS: ReadonlySet<string> = new Set(['g', 'i', 'u', 'w', 'z', '?', ' ']);

/** Whoever presses it writes, also where no letter is: words follow it, or it means nothing to the mail. */
export function isOfWords(event: KeyboardEvent): boolean {
  if (!isSign(event)) return false;
  const key = commandKey(event);
  const isCommand = LIST_KEYS.has(key) || WAYS.has(key) || actionOfKey(event, true) !== undefined;
  return !isCommand || leadsToWords(event);
}

/** With a folder under the focus, nobody means mail by these. */
const DELETING: ReadonlySet<string> = new Set(['Delete', 'Backspace']);

/** Where "u" means the list itself. */
const BESIDE_THE_MAIL = 'nav, [aria-label="Message list"]';

/** Whoever has just chosen a folder or a filter does not mean the open conversation, which may be in neither. */
function isForList(event: KeyboardEvent, isReading: () => boolean): boolean {
  const { target } = event;
  if (!(target instanceof Element) || target.closest('[role="listbox"]') || !mayActOnMail(event)) return false;
  if (responseOfKey(event)) return !isReading();
  return (
    LIST_KEYS.has(commandKey(event)) ||
    (target.closest(BESIDE_THE_MAIL) !== null && actionOfKey(event, true) !== undefined)
  );
}

export function createMailboxKeyHandlers(keys: () => MailboxKeys, now: () => number = () => performance.now()) {
  let goToUntil = -Infinity;
  const carryOut = (event: KeyboardEvent, run: (() => void) | undefined) => {
    if (!run) return;
    event.preventDefault();
    run();
  };
  return {
    /** Comes before the list, where "s" alone is a star. */
    goTo(event: KeyboardEvent): void {
      if (!isKeyForMail(event)) return;
      const isAwaited = now() < goToUntil;
      goToUntil = -Infinity;
      const { onGoToInbox, onGoToStarred } = keys();
      const places: Record<string, () => void> = { i: onGoToInbox, s: onGoToStarred };
      if (isAwaited) carryOut(event, places[commandKey(event)]);
    },
    act(event: KeyboardEvent): void {
      if (!isKeyForMail(event)) return;
      const { onShowShortcuts, onCompose, onSearch, onUndo, onFoldedLetters, onBackToList, onListKey } = keys();
      const isBeside = event.target instanceof Element && event.target.closest(BESIDE_THE_MAIL) !== null;
      const actions: Record<string, (() => void) | undefined> = {
        g: () => void (goToUntil = now() + GO_TO_MS),
        '?': onShowShortcuts,
        c: onCompose,
        '/': onSearch,
        z: onUndo,
        w: onFoldedLetters,
        u: mayActOnMail(event) && !isBeside ? onBackToList : undefined,
      };
      if (isForList(event, keys().isReading)) carryOut(event, () => DELETING.has(event.key) || onListKey(event));
      else carryOut(event, actions[commandKey(event)]);
    },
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
    const { goTo, act } = createMailboxKeyHandlers(() => latest.current);
    document.addEventListener('keydown', goTo, true);
    document.addEventListener('keydown', act);
    return () => {
      document.removeEventListener('keydown', goTo, true);
      document.removeEventListener('keydown', act);
    };
  }, [isOn]);
}
