/** What a key does in the list: it moves the cursor, selects, or acts on the selection or else on the cursor's row. */
import type { KeyboardEvent } from 'react';
import { commandKey } from '../../../shared/commandKey.ts';
import { typedAhead } from '../../composer/typedAhead.ts';
import { actionOfKey, leadsToWords, responseOfKey, type MailActionId, type ResponseId } from '../triage/mailActions.ts';
import type { ThreadRowVM } from '../../message/viewModels.ts';
import { findNextUnreadIndex, findPrevUnreadIndex } from './listFilters.ts';
import { placeAfter } from './goingOn.ts';
import type { ThreadListStore } from './listState.ts';

export interface ListKeysContext {
  rows: readonly ThreadRowVM[];
  /** Where the cursor stands, or goes on. */
  cursorAt: number;
  /** Whether it can be seen which row that is. */
  isMarked: boolean;
  /** False where it was scrolled away. */
  isInView(): boolean;
  openId: string | null;
  list: ThreadListStore;
  hasExtendedKeys: boolean;
  moveTo(index: number): void;
  /** False where the rows that are here reach that end of the list. */
  goTo?: ((end: 'first' | 'last') => boolean) | undefined;
  onEnter(threadId: string): void;
  act(action: MailActionId, threadIds: string[]): void;
  answer?: ((threadId: string, response: ResponseId) => void) | undefined;
}

const MOVES: Partial<Record<string, (cursorAt: number, rows: readonly ThreadRowVM[]) => number | null>> = {
  j: (at) => at + 1,
  k: (at) => at - 1,
  n: (at, rows) => findNextUnreadIndex(rows, at),
  p: (at, rows) => findPrevUnreadIndex(rows, at),
  Home: () => 0,
  End: (_at, rows) => rows.length - 1,
};
const ENDS: Partial<Record<string, 'first' | 'last'>> = { Home: 'first', End: 'last' };
const ARROWS: Partial<Record<string, string>> = { ArrowDown: 'j', ArrowUp: 'k', J: 'j', K: 'k' };

/** The selected ones in the order of the list, then those that it has not loaded. */
export function idsToActOn({ rows, cursorAt, list }: Pick<ListKeysContext, 'rows' | 'cursorAt' | 'list'>): string[] {
  const { selected } = list.snapshot();
  const row = rows[cursorAt];
  if (selected.size === 0) return row ? [row.threadId] : [];
  const listed = rows.flatMap(({ threadId }) => (selected.has(threadId) ? [threadId] : []));
  return [...new Set([...listed, ...selected])];
}

const BACKWARDS: ReadonlySet<string> = new Set(['k', 'p']);

function stepFrom(move: string, { rows, cursorAt, isMarked, list }: ListKeysContext): number {
  const next = isMarked ? placeAfter(rows, cursorAt, list) : cursorAt;
  if (next === cursorAt + 1) return cursorAt;
  return BACKWARDS.has(move) ? next : next - 1;
}

/** Undefined for a key that means nothing here. */
export function listKeyAction(event: KeyboardEvent, context: ListKeysContext): (() => void) | undefined {
  const { rows, cursorAt, isMarked, openId, list, moveTo } = context;
  const { shiftKey, altKey } = event;
  const key = commandKey(event);
  const idsOfRows = () => rows.map(({ threadId }) => threadId);
  if (altKey) return undefined;
  if (event.ctrlKey || event.metaKey) {
    return key.toLowerCase() === 'a' && !shiftKey ? () => list.selectAll(idsOfRows()) : undefined;
  }
  const { cursorId, selected } = list.snapshot();
  if (key === 'Escape') return selected.size > 0 ? list.clearSelection : undefined;

  const action = actionOfKey(event, context.hasExtendedKeys);
  const response = responseOfKey(event);
  const isForSelection = action !== undefined && selected.size > 0;
  const isForRow = (response ?? action) !== undefined || key === 'x' || key === 'Enter';
  // What is open can be seen beside the list.
  const isOutOfSight = () => isForRow && cursorId !== null && cursorId !== openId && !context.isInView();
  if (!isForSelection && (!isMarked || isOutOfSight())) {
    const isGone = cursorId !== null;
    const isBeforeWords = (response ?? action) !== undefined && leadsToWords(event);
    // What is still read is what anybody means, and it has these keys too.
    if (isBeforeWords && openId !== null && (!cursorId || cursorId === openId)) return undefined;
    if (action && isGone && cursorId === openId) return () => event.repeat || context.act(action, [cursorId]);
    const show = () => rows[0] && moveTo(Math.min(cursorAt, rows.length - 1));
    if (isBeforeWords && (isGone || !rows[cursorAt])) {
      return () => {
        show();
        typedAhead.postpone();
      };
    }
    // Nobody knows yet on what it would act: it shows that first.
    if ((action && !isBeforeWords) || (isGone && (key === 'x' || key === 'Enter'))) return show;
  }

  const row = rows[cursorAt];
  const move = ARROWS[key] ?? key;
  const wanted = MOVES[move]?.(shiftKey && isMarked ? cursorAt : stepFrom(move, context), rows);
  if (wanted !== undefined) {
    const target = wanted === null ? cursorAt : Math.max(0, Math.min(wanted, rows.length - 1));
    return () => {
      const end = ENDS[move];
      if (end && !shiftKey && context.goTo?.(end)) return;
      if (!rows[target]) return;
      if (shiftKey) list.selectRange(idsOfRows(), rows[target].threadId);
      moveTo(target);
    };
  }
  if (key === 'Enter') return row && (() => context.onEnter(row.threadId));
  // The open conversation has its own keys, and means nothing to whoever has gone on in the list.
  if (response && context.answer) return row && (() => context.answer!(row.threadId, response));
  if (key === 'x') return row && (() => list.toggleId(row.threadId));

  if (!action) return undefined;
  // A key that is held down must not clear the list row by row.
  return () => event.repeat || context.act(action, idsToActOn(context));
}
