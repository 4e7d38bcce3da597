/** Where the keyboard is in the reading pane, and how it gets there from outside of the list. */
import { useEffect, useState, type FocusEvent } from 'react';
import { typedAhead } from '../composer/typedAhead.ts';
import { isKeyForMail, responseOfKey, type ResponseId } from './triage/mailActions.ts';
import { leaveFocus, moveFocus } from '../focus.ts';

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
  moveFocus(pane);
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
  if (pane && document.activeElement === pane) leaveFocus(pane, conversation, { preventScroll: true });
}

/** Into the text of the message at which reading goes on. It has the keys of the mail around it. */
export function goToLetter(): void {
  const pane = paneOfPage();
  const text = pane?.querySelector<HTMLElement>('[data-focused="true"] :is(iframe, [role="document"])');
  // One that is still on its way takes the focus from there.
  moveFocus(text ?? pane?.querySelector('article') ?? pane);
  if (!(text instanceof HTMLIFrameElement)) return;
  // To the browser the focus is in another page then, and nothing here is drawn as having it.
  text.dataset['hasKeys'] = '';
  text.contentWindow?.addEventListener('blur', () => delete text.dataset['hasKeys'], { once: true });
}

const PAGES: Partial<Record<string, number>> = { ' ': 1, PageDown: 1, PageUp: -1 };
/** Some lines stay in view, as with any page that is turned. */
const PAGE_SHARE = 0.875;

/** Turns the pages of the open conversation, wherever in the mail its reader's focus is. */
function turnPage(event: KeyboardEvent): void {
  const { key, shiftKey, target } = event;
  const pages = PAGES[key];
  if (pages === undefined || !isKeyForMail(event) || (shiftKey && key !== ' ')) return;
  // Folders have pages of their own, and a button is pressed by the space bar.
  if ((target as Element).closest(key === ' ' ? 'nav, button' : 'nav')) return;
  const conversation = paneOfPage()?.querySelector('article');
  const messages = conversation?.querySelector('ul');
  // A letter that is written may cover them.
  if (!conversation || !messages || getComputedStyle(messages).visibility === 'hidden') return;
  event.preventDefault();
  conversation.scrollTop += (shiftKey ? -1 : pages) * conversation.clientHeight * PAGE_SHARE;
}

export function usePageKeys(): void {
  useEffect(() => {
    document.addEventListener('keydown', turnPage);
    return () => document.removeEventListener('keydown', turnPage);
  }, []);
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
