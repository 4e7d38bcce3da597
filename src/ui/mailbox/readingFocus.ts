/** Where the keyboard is in the reading pane, and how it gets there from outside of the list. */
import { useState, type FocusEvent } from 'react';
import { typedAhead } from '../composer/typedAhead.ts';
import { responseOfKey, type ResponseId } from './triage/mailActions.ts';

const PANE = '.reading-pane';

const paneOfPage = () => document.querySelector<HTMLElement>(PANE);

/**
 * Until the returned function is called another conversation is on its way, and no key may act on the last one. It tells how
 * the coming one is to be answered, should somebody have asked for that already.
 */
export function goToReading(): () => ResponseId | undefined {
  const pane = paneOfPage();
  let wanted: ResponseId | undefined;
  const note = (event: KeyboardEvent) => {
    wanted ??= responseOfKey(event);
    if (wanted) typedAhead.await();
  };
  pane?.setAttribute('aria-busy', 'true');
  pane?.addEventListener('keydown', note);
  pane?.focus();
  return () => {
    pane?.removeAttribute('aria-busy');
    pane?.removeEventListener('keydown', note);
    // The same conversation may have been open already.
    takeAwaitedFocus(pane?.querySelector('article') ?? null);
    return wanted;
  };
}

/** A conversation that is there at last takes the focus, unless that has gone elsewhere since. */
export function takeAwaitedFocus(conversation: HTMLElement | null): void {
  const pane = conversation?.closest(PANE);
  if (pane && document.activeElement === pane) conversation!.focus({ preventScroll: true });
}

/** The message that the user is in, also while an action for it is chosen above. */
export function createMessageInFocus() {
  let messageId: string | undefined;
  return {
    get: () => messageId,
    onFocus({ currentTarget, target, relatedTarget }: FocusEvent): void {
      const message = target.closest<HTMLElement>('[data-message-id]');
      const isFromOutside = relatedTarget && !currentTarget.contains(relatedTarget);
      if (message) messageId = message.dataset['messageId'];
      else if (isFromOutside || target.matches(`${PANE}, article`)) messageId = undefined;
    },
    onBlur({ currentTarget, relatedTarget }: FocusEvent): void {
      // The focus goes nowhere in this window while a dialog of the system is open.
      if (relatedTarget && !currentTarget.contains(relatedTarget)) messageId = undefined;
    },
  };
}

export const useMessageInFocus = () => useState(createMessageInFocus)[0];
