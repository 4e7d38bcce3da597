/** What can be done with the selected conversations, at the foot of the list. */
import { useSyncExternalStore } from 'react';
import { IconButton } from '../../design/Button.tsx';
import type { ThreadRowVM } from '../viewModels.ts';
import type { ThreadListStore } from './listState.ts';

/**
 * Shows a toolbar while the store holds a selection, and passes the selected threadIds to the
 * action whose button is pressed. The selection lives in the store, not here, and each of the
 * three actions is followed by clearing it.
 */
export interface BulkBarProps {
  list: ThreadListStore;
  rows: readonly ThreadRowVM[];
  onBulkArchive(threadIds: string[]): void;
  onBulkStar(threadIds: string[]): void;
  onBulkMarkRead(threadIds: string[]): void;
}

const numberText = new Intl.NumberFormat();

export function BulkBar({ list, rows, onBulkArchive, onBulkStar, onBulkMarkRead }: BulkBarProps) {
  // React compares the set by identity: the bar follows only when the store puts another set in
  // its place.
  const selected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected);
  if (selected.size === 0) return null;
  const count = numberText.format(selected.size);
  const run = (action: (threadIds: string[]) => void) => () => {
    // Ids go out in the order of the rows: with a, b, c listed and c picked before a, the action
    // gets a, c.
    action(rows.map(({ threadId }) => threadId).filter((threadId) => selected.has(threadId)));
    list.clearSelection();
  };
  return (
    <div className="bulk-bar" role="toolbar" aria-label={`${count} selected`}>
      <div className="bulk-actions">
        <strong>{`${count} selected`}</strong>
        <IconButton icon="archive" label={`Archive ${count}`} onClick={run(onBulkArchive)} />
        <IconButton icon="star" label={`Star ${count}`} onClick={run(onBulkStar)} />
        <IconButton icon="mark-read" label={`Mark read ${count}`} onClick={run(onBulkMarkRead)} />
        <IconButton icon="close" label="Clear selection" onClick={list.clearSelection} />
      </div>
    </div>
  );
}
