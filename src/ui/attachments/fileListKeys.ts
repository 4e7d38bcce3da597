/** What a key does in the list of files. It acts on the files that are shown, and on nothing else. */
import type { KeyboardEvent } from 'react';
import { commandKey } from '../../shared/commandKey.ts';
import { isInField } from '../focus.ts';
import type { ThreadListStore } from '../mailbox/threadList/listState.ts';
import type { AttachmentRow } from './attachmentsModel.ts';

export interface FileListKeysContext {
  rows: readonly AttachmentRow[];
  list: ThreadListStore;
  /** The file whose details are open. */
  peekId: string | null;
  onPeek(id: string): void;
  onClosePeek(): void;
  /** For whoever wants more of a file than to look at it. */
  onEnterPeek(): void;
}

const STEPS: Partial<Record<string, (at: number, last: number) => number>> = {
  ArrowDown: (at) => at + 1,
  j: (at) => at + 1,
  ArrowUp: (at) => at - 1,
  k: (at) => at - 1,
  Home: () => 0,
  End: (_at, last) => last,
};

/** Until the cursor was moved it stands on the first file. */
export const cursorPlace = (rows: readonly AttachmentRow[], cursorId: string | null): number =>
  Math.max(
    0,
    rows.findIndex(({ id }) => id === cursorId),
  );

/** Undefined for a key that means nothing here. */
export function fileListKeyAction(event: KeyboardEvent, context: FileListKeysContext): (() => void) | undefined {
  const { rows, list, peekId, onPeek } = context;
  const { shiftKey } = event;
  const key = commandKey(event);
  const target = event.target as Element;
  // The keys of an open menu arrive here too, though it stands elsewhere in the page.
  const isOwnKey = event.currentTarget.contains(target) && !event.defaultPrevented && !isInField(target);
  const cursorAt = cursorPlace(rows, list.snapshot().cursorId);
  const cursorRow = rows[cursorAt];
  if (!isOwnKey || !cursorRow) return undefined;

  const ids = () => rows.map(({ id }) => id);
  if (key.toLowerCase() === 'a') return () => list.selectAll(ids());
  if (event.ctrlKey || event.metaKey || event.altKey) return undefined;
  if (key === 'Escape') {
    if (peekId !== null) return context.onClosePeek;
    return list.snapshot().selected.size > 0 ? list.clearSelection : undefined;
  }

  const step = STEPS[key.length === 1 ? key.toLowerCase() : key];
  if (step) {
    const next = rows[Math.min(Math.max(step(cursorAt, rows.length - 1), 0), rows.length - 1)]!;
    return () => {
      if (shiftKey) {
        // A range begins at the cursor, also where that was never moved.
        list.moveTo(cursorRow.id, true);
        list.selectRange(ids(), next.id);
      }
      list.moveTo(next.id, true);
      if (peekId !== null) onPeek(next.id);
    };
  }
  if (key === 'x') return () => list.toggleId(cursorRow.id);
  // A button under the focus has its own Space and Enter.
  if (target.closest('button')) return undefined;
  if (key === ' ') return () => list.toggleId(cursorRow.id);
  if (key !== 'Enter') return undefined;
  return peekId === cursorRow.id ? context.onEnterPeek : () => onPeek(cursorRow.id);
}
