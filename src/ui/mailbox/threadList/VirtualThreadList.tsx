/** The conversations of a folder. Only those in view exist as elements; keys and selection know all of them. */
import { useVirtualizer } from '@tanstack/react-virtual';
import {
  useCallback,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type MouseEvent,
} from 'react';
import { Button } from '../../design/Button.tsx';
import { Menu } from '../../design/Menu.tsx';
import { DirectedIcon } from '../../graphics/direction.tsx';
import type { ThreadRowVM } from '../viewModels.ts';
import { normalizeVipEmail } from '../viewPrefs/vipSenders.ts';
import { BulkBar } from './BulkBar.tsx';
import {
  findNextUnreadIndex,
  findPrevUnreadIndex,
  FOLDER_LIST_FILTERS,
  LIST_FILTER_LABELS,
  listFilterEmptyMessage,
  type FolderListFilter,
} from './listFilters.ts';
import { createThreadListState } from './listState.ts';
import { ThreadRow, type AccountChip, type RowActions } from './ThreadRow.tsx';

export type ThreadSortKey = 'date' | 'sender' | 'subject' | 'unread-first';

const SORTS: [key: ThreadSortKey, label: string][] = [
  ['date', 'Newest first'],
  ['sender', 'Sender'],
  ['subject', 'Subject'],
  ['unread-first', 'Unread first'],
];

export interface VirtualThreadListProps extends RowActions {
  /** In the order in which they are shown. */
  rows: readonly ThreadRowVM[];
  activeId: string | null;
  label?: string;
  onBulkArchive(threadIds: string[]): void;
  onBulkStar(threadIds: string[]): void;
  onBulkMarkRead(threadIds: string[]): void;
  pinnedIds?: readonly string[];
  mutedIds?: readonly string[];
  vipEmails?: readonly string[];
  sortKey?: ThreadSortKey;
  onSortChange?(key: ThreadSortKey): void;
  listFilter?: FolderListFilter;
  onListFilterChange?(filter: FolderListFilter): void;
  /** Given while the rows come from several mailboxes. */
  accountChipFor?: ((accountId: string) => AccountChip) | undefined;
  gmailShortcuts?: boolean;
  estimateRowHeight?: number;
  /** The keyboard stands on it: it may be opened next. */
  onPointAt?(threadId: string): void;
  /** The row after the last one in view. */
  onShownUpTo?(end: number): void;
}

const NOBODY: readonly string[] = [];
const ROWS_AROUND = 8;

export function VirtualThreadList(props: VirtualThreadListProps) {
  const { rows, activeId, label = 'All mail', listFilter = 'all', estimateRowHeight = 56, onShownUpTo } = props;
  const { pinnedIds = NOBODY, mutedIds = NOBODY, vipEmails = NOBODY, accountChipFor } = props;
  const [list] = useState(createThreadListState);
  const cursorId = useSyncExternalStore(list.subscribe, () => list.snapshot().cursorId);
  const scrollerRef = useRef<HTMLDivElement>(null);
  const idPrefix = useId();
  const vips = useMemo(() => new Set(vipEmails.map(normalizeVipEmail)), [vipEmails]);

  // oxlint-disable-next-line react/incompatible-library -- the list itself draws at every change; its rows do not
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scrollerRef.current,
    estimateSize: () => estimateRowHeight,
    overscan: ROWS_AROUND,
    // Before anything was measured: the first rows are there with the first paint.
    initialRect: { width: 0, height: window.innerHeight },
    getItemKey: (index) => rows[index]!.threadId,
  });
  useEffect(() => virtualizer.measure(), [virtualizer, estimateRowHeight]);
  const shown = virtualizer.getVirtualItems();
  const end = (shown.at(-1)?.index ?? -1) + 1;
  useEffect(() => onShownUpTo?.(end), [onShownUpTo, end]);

  const latest = useRef(props);
  useEffect(() => {
    latest.current = props;
  });
  const actions = useStableActions(latest);

  const cursorAt = Math.max(
    0,
    rows.findIndex(({ threadId }) => threadId === cursorId),
  );
  const moveTo = (index: number | null) => {
    const row = index === null ? undefined : rows[index];
    if (!row) return;
    list.moveTo(row.threadId, true);
    props.onPointAt?.(row.threadId);
    virtualizer.scrollToIndex(index!);
    // From a button of the row that is left
    scrollerRef.current?.focus({ preventScroll: true });
  };

  function handleKey(event: KeyboardEvent): void {
    const target = event.target as Element;
    // A row's menu lies elsewhere, but its keys arrive here too.
    if (event.defaultPrevented || !event.currentTarget.contains(target)) return;
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === 'Enter' && target.closest('button')) return;
    const row = rows[cursorAt];
    const keys: Record<string, (() => void) | undefined> = {
      j: () => moveTo(Math.min(cursorAt + 1, rows.length - 1)),
      k: () => moveTo(Math.max(cursorAt - 1, 0)),
      n: () => moveTo(findNextUnreadIndex(rows, cursorAt)),
      p: () => moveTo(findPrevUnreadIndex(rows, cursorAt)),
      Home: () => moveTo(0),
      End: () => moveTo(rows.length - 1),
      Enter: row && (() => props.onOpen(row.threadId)),
      x: row && (() => list.toggleId(row.threadId)),
      e: row && (() => archiveAt(cursorAt)),
      s: row && props.gmailShortcuts ? () => props.onToggleStar(row.threadId) : undefined,
    };
    const key = event.key === 'ArrowDown' ? 'j' : event.key === 'ArrowUp' ? 'k' : event.key;
    const run = keys[key];
    if (!run) return;
    event.preventDefault();
    run();
  }
  function archiveAt(index: number): void {
    const next = rows[index + 1] ?? rows[index - 1];
    props.onArchive(rows[index]!.threadId);
    if (!next) return;
    list.moveTo(next.threadId, true);
    props.onOpen(next.threadId);
  }

  const press = useCallback(
    (event: MouseEvent, threadId: string) => {
      if (event.shiftKey)
        return list.selectRange(
          latest.current.rows.map((row) => row.threadId),
          threadId,
        );
      if (event.ctrlKey || event.metaKey) return list.toggleId(threadId);
      list.moveTo(threadId, false);
      latest.current.onOpen(threadId);
    },
    [list],
  );

  const rowId = (threadId: string) => `${idPrefix}${threadId}`;
  const cursorRow = rows[cursorAt];
  const isCursorShown = shown.some(({ index }) => index === cursorAt);
  return (
    <>
      <div className="list-head">
        <h2 aria-hidden="true">{label}</h2>
        <SortMenu {...props} />
      </div>
      <div className="list-filters" role="group" aria-label="Filter">
        {FOLDER_LIST_FILTERS.map((filter) => (
          <button
            key={filter}
            type="button"
            aria-pressed={filter === listFilter}
            onClick={() => props.onListFilterChange?.(filter)}
          >
            {LIST_FILTER_LABELS[filter]}
          </button>
        ))}
      </div>
      <div
        ref={scrollerRef}
        className="threads"
        role="listbox"
        aria-label={label}
        aria-multiselectable="true"
        aria-activedescendant={cursorRow && isCursorShown ? rowId(cursorRow.threadId) : undefined}
        tabIndex={0}
        onKeyDown={handleKey}
        onPointerDown={list.usePointer}
        onMouseMove={list.usePointer}
      >
        {rows.length === 0 && listFilter !== 'all' && (
          <p className="thread-none" role="note">
            {listFilterEmptyMessage(listFilter)}
          </p>
        )}
        <div className="thread-extent" aria-hidden="true" style={{ height: virtualizer.getTotalSize() }} />
        {shown.map(({ index, start, key }) => {
          const row = rows[index]!;
          return (
            <ThreadRow
              key={key}
              row={row}
              id={rowId(row.threadId)}
              offsetPx={start}
              position={index + 1}
              count={rows.length}
              isOpen={row.threadId === activeId}
              isPinned={pinnedIds.includes(row.threadId)}
              isMuted={mutedIds.includes(row.threadId)}
              isVip={vips.has(normalizeVipEmail(row.fromEmail))}
              chip={accountChipFor?.(row.accountId)}
              list={list}
              actions={actions}
              onPress={press}
            />
          );
        })}
      </div>
      <BulkBar list={list} {...props} />
    </>
  );
}

/** The same functions for as long as the list stands, so that no row is drawn anew for them. */
function useStableActions(latest: { current: VirtualThreadListProps }): RowActions {
  const { onTogglePin, onToggleMute, onToggleVip } = latest.current;
  const [hasPin, hasMute, hasVip] = [onTogglePin, onToggleMute, onToggleVip].map(Boolean);
  return useMemo(
    () => ({
      onOpen: (threadId) => latest.current.onOpen(threadId),
      onArchive: (threadId) => latest.current.onArchive(threadId),
      onToggleStar: (threadId) => latest.current.onToggleStar(threadId),
      onTogglePin: hasPin ? (threadId) => latest.current.onTogglePin?.(threadId) : undefined,
      onToggleMute: hasMute ? (threadId) => latest.current.onToggleMute?.(threadId) : undefined,
      onToggleVip: hasVip ? (threadId, email) => latest.current.onToggleVip?.(threadId, email) : undefined,
    }),
    [latest, hasPin, hasMute, hasVip],
  );
}

function SortMenu({ sortKey = 'date', onSortChange }: VirtualThreadListProps) {
  const current = SORTS.find(([key]) => key === sortKey)![1];
  const trigger = (
    <Button look="quiet" size="small" aria-label={`Sort: ${current}`}>
      {current}
      <DirectedIcon name="chevron-down" />
    </Button>
  );
  const entries = SORTS.map(([key, label]) => ({
    label,
    isChecked: key === sortKey,
    onSelect: () => onSortChange?.(key),
  }));
  return <Menu trigger={trigger} entries={entries} align="end" />;
}
