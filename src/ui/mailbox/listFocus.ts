/** How the keyboard gets to the list, and what a key means there that was pressed beside it. */
import { flushSync } from 'react-dom';
import { commandKey } from '../../shared/commandKey.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { isStepByKey, moveFocus, placeBeforeMenu } from '../focus.ts';
import type { ThreadRowVM } from '../message/viewModels.ts';
import { listKeyOf, type Mailbox } from './mailbox.ts';
import { leadsToWords } from './triage/mailActions.ts';

export const listOfPage = () => document.querySelector<HTMLElement>('[aria-label="Message list"] [role="listbox"]');

export const focusList = (): void => moveFocus(listOfPage());

/** Whoever chooses a list goes on there. If it is open already, it begins at its top once more, and what is read stays open. */
export function chooseList({ state, list, listed, enterList }: Mailbox, choose: () => void): void {
  const key = listKeyOf(state.snapshot());
  const field = placeBeforeMenu();
  // The next key acts on the first row at once: it has to be marked.
  if (isStepByKey()) list.useKeys();
  flushSync(choose);
  if (listKeyOf(state.snapshot()) !== key) {
    enterList();
    return focusList();
  }
  flushSync(list.beginAnew);
  const openId = state.snapshot().open?.threadId;
  // Who reads the first one is there already, and answers it at once.
  if (listed.snapshot().shown.findIndex(({ threadId }) => threadId === openId) > 0) list.startAtTop();
  // Whoever has only looked for news writes on.
  const letterField = field?.closest('.letters') ? field : null;
  moveFocus(letterField);
  if (!letterField || document.activeElement !== letterField) focusList();
}

export interface PlaceInList {
  /** From top to bottom. */
  shown: readonly Pick<ThreadRowVM, 'threadId'>[];
  cursorId: string | null;
  openId: string | undefined;
}

/**
 * The row that a key has to point out before any acts on it: until now its ring was not drawn, and only the open conversation
 * could be seen. Null where the key acts at once.
 */
export function rowToPointOut({ shown, cursorId, openId }: PlaceInList, isBeforeWords: boolean): string | null {
  const marked = shown.find(({ threadId }) => threadId === (cursorId ?? openId));
  // Where the cursor's row has gone, the list knows what was beside it.
  const row = cursorId === null ? (marked ?? shown[0]) : marked;
  // With nothing open and no cursor, the list answers its first row.
  const isForFirst = isBeforeWords && cursorId === null && openId === undefined;
  return row && row.threadId !== openId && !isForFirst ? row.threadId : null;
}

/** The list goes on from here as if it had had the focus, but acts on nothing that nobody can have meant. */
export function pressInList({ state, list, listed }: Mailbox, event: KeyboardEvent): void {
  const { shiftKey } = event;
  const key = commandKey(event);
  const isBeforeWords = leadsToWords(event);
  focusList();
  const { shown } = listed.snapshot();
  const { cursorId } = list.snapshot();
  const unseenId = rowToPointOut({ shown, cursorId, openId: state.snapshot().open?.threadId }, isBeforeWords);
  if (unseenId !== null) {
    list.moveTo(unseenId, true);
    list.awaitReturn(unseenId);
    if (isBeforeWords) typedAhead.postpone();
    return;
  }
  listOfPage()?.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }));
}
