/** The files as a list. Only those in view exist as elements; keys and selection know all of them. */
import { defaultRangeExtractor, useVirtualizer, type Range } from '@tanstack/react-virtual';
import {
  memo,
  useCallback,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useSyncExternalStore,
  type MouseEvent,
  type RefObject,
} from 'react';
import { sizeRefusal } from '../../shared/fileFailure.ts';
import { formatBytes } from '../../shared/formatBytes.ts';
import { useAppearance } from '../appearance.ts';
import { RowButton, type RowButtonProps } from '../design/RowButton.tsx';
import type { IconName } from '../graphics/names.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import type { ThreadListStore } from '../mailbox/threadList/listState.ts';
import { bringIntoView } from '../mailbox/threadList/steadyRows.ts';
import { absoluteTimeTitle, relativeTime } from '../message/viewModels.ts';
import { DRAG_SET_MAX } from '../message/attachmentDragSource.ts';
import { sourceRefOf, type AttachmentRow } from './attachmentsModel.ts';
import type { AttachmentsViewProps } from './AttachmentsView.tsx';
import { forwardFile, openFile, openingFile, saveFile } from './fileActions.ts';
import { cursorPlace } from './fileListKeys.ts';
import { sourceMessageTitle } from './FilePeek.tsx';
import type { RenderThumbnail } from './renderThumbnail.tsx';
import { leaveFocus, moveFocus } from '../focus.ts';

/**
 * FileList only hands these on to its rows, except that a missing drag handler also stops it from
 * keeping selected rows drawn.
 */
type RowHandlers = Pick<AttachmentsViewProps, 'onDragStartAttachment' | 'onOpenInThread'>;

export interface FileListProps extends RowHandlers {
  listRef: RefObject<HTMLDivElement | null>;
  list: ThreadListStore;
  rows: readonly AttachmentRow[];
  /** Tells one list from another: each begins at its top. */
  listKey: string;
  /**
   * Null also when a file is remembered but its details are not drawn.
   */
  peekId: string | null;
  renderThumbnail: RenderThumbnail;
  onPeek(id: string): void;
  /** Given while there are more files to be had. */
  onNearEnd: (() => void) | undefined;
}

/**
 * Rows are placed by these numbers and never measured, so a row must really be this high. In the
 * comfortable density the row at index 10 starts at 560 pixels.
 */
const ROW_HEIGHT_PX = { comfortable: 56, compact: 28 };
const ROWS_AROUND = 5;
/**
 * With 200 rows, more are asked for once the range in view reaches index 150.
 */
const ROWS_BEFORE_END = 50;

export function FileList(props: FileListProps) {
  const { listRef, list, rows, listKey, peekId, onPeek, onNearEnd, ...rowProps } = props;
  const rowHeight = ROW_HEIGHT_PX[useAppearance().appearance.density];
  const cursorId = useSyncExternalStore(list.subscribe, () => list.snapshot().cursorId);
  const isByKeyboard = useSyncExternalStore(list.subscribe, () => list.snapshot().isByKeyboard);
  const cursorAt = cursorPlace(rows, cursorId);
  // Makes the rows' element ids unique on the page; the list uses the same prefix to name the row
  // with the cursor.
  const idPrefix = useId();

  // oxlint-disable-next-line react/incompatible-library -- the list itself draws at every change; its rows do not
  const virtualizer = useVirtualizer({
    count: rows.length,
    // Read at the time of the call, since the ref is still empty during the first render.
    getScrollElement: () => listRef.current,
    estimateSize: () => rowHeight,
    overscan: ROWS_AROUND,
    rangeExtractor: useDraggedRows(list, rows, props.onDragStartAttachment !== undefined),
    initialRect: { width: 0, height: window.innerHeight },
    // Keyed by file, so that a row's element stays with its file when others join above it.
    getItemKey: (index) => rows[index]!.id,
  });
  // The virtualizer keeps the sizes it has worked out, so a change of density has to discard them.
  useEffect(() => virtualizer.measure(), [virtualizer, rowHeight]);
  // Files that join must not scroll back to the cursor.
  const showCursor = useEffectEvent(() => {
    // As part of an effect event this sees the latest place and height without making the effect
    // below run when they change.
    bringIntoView(virtualizer, cursorAt, rowHeight);
    // From a filter beside it
    moveFocus(listRef.current, { preventScroll: true });
  });
  useLayoutEffect(() => {
    // A cursor that was not moved by keyboard neither scrolls the list nor takes the focus.
    if (isByKeyboard && cursorId !== null) showCursor();
  }, [cursorId, isByKeyboard]);
  useSamePlace(virtualizer, rows, listKey, rowHeight);
  // Only an exact match counts as found; -1 stands for a cursor whose file is not among the rows,
  // or for no cursor.
  useWayBack(virtualizer, cursorId, rows[cursorAt]?.id === cursorId ? cursorAt : -1, rowHeight);

  const shown = virtualizer.getVirtualItems();
  // Before the first measurement there is no range and 0 is used. A list of up to 50 rows is near
  // its end from the start: for 30 rows, 0 is compared with -20. So a strict filter goes on
  // reading until enough files fit or there are no more.
  const isNearEnd = (virtualizer.range?.endIndex ?? 0) >= rows.length - ROWS_BEFORE_END;
  // onNearEnd is missing while a page is being read and returns afterwards, which runs this again
  // even if isNearEnd stayed true. After a failure it stays missing, so nothing is repeated
  // unasked.
  useEffect(() => {
    if (isNearEnd) onNearEnd?.();
  }, [isNearEnd, onNearEnd]);
  useEffect(() => {
    // Whoever opened the view goes on with the keyboard here.
    const { activeElement } = document;
    // Only an element that encloses the list, such as the body, gives up the focus; a field
    // elsewhere on the page keeps it.
    if (activeElement?.contains(listRef.current)) leaveFocus(activeElement, listRef.current);
  }, [listRef]);

  // Lets press see the current order without depending on rows; otherwise each new page of files
  // would give all rows a new handler and redraw them.
  const latestRows = useRef(rows);
  useEffect(() => {
    latestRows.current = rows;
  });
  const press = useCallback(
    (event: MouseEvent, { id }: AttachmentRow) => {
      // Shift is looked at first, so together with Ctrl it still selects a range. Only a plain
      // press opens the details, while the cursor moves in all three cases.
      if (event.shiftKey) {
        list.selectRange(
          latestRows.current.map((row) => row.id),
          id,
        );
      } else if (event.ctrlKey || event.metaKey) list.toggleId(id);
      else onPeek(id);
      list.moveTo(id, false);
    },
    [list, onPeek],
  );

  // The focus stays on the list itself, and the cursor is announced through aria-activedescendant,
  // which is set only while that row is drawn, as an id without an element would point nowhere.
  // The empty div gives the scroll area its full height, and the rows are moved to their places
  // over it.
  return (
    <div
      ref={listRef}
      className="files-list"
      role="listbox"
      aria-label="Attachments"
      aria-multiselectable="true"
      aria-activedescendant={
        shown.some(({ index }) => index === cursorAt) ? `${idPrefix}${rows[cursorAt]?.id}` : undefined
      }
      tabIndex={0}
      onPointerDown={list.usePointer}
    >
      <div aria-hidden="true" style={{ height: virtualizer.getTotalSize() }} />
      {shown.map(({ index, start, key }) => {
        const row = rows[index]!;
        return (
          <FileRow
            key={key}
            {...rowProps}
            row={row}
            id={`${idPrefix}${row.id}`}
            offsetPx={start}
            position={index + 1}
            count={rows.length}
            isPeeked={row.id === peekId}
            hasCursor={index === cursorAt}
            list={list}
            onPress={press}
          />
        );
      })}
    </div>
  );
}

/** A drag takes what the page shows as selected, so that stays drawn also where it is out of view. */
function useDraggedRows(list: ThreadListStore, rows: readonly AttachmentRow[], canDrag: boolean) {
  const selected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected);
  const places = useMemo(() => {
    const found: number[] = [];
    // Without dragging nothing is wanted and the loop does not start. Otherwise it ends at the
    // limit, so the first selected files in list order are the ones kept.
    const wantedCount = canDrag ? Math.min(selected.size, DRAG_SET_MAX) : 0;
    for (let at = 0; at < rows.length && found.length < wantedCount; at++) {
      if (selected.has(rows[at]!.id)) found.push(at);
    }
    return found;
  }, [rows, selected, canDrag]);
  // A selected row may also be in view, so the set removes doubles. The numeric sort restores list
  // order: places 2 and 40 with a range of 38 to 42 give 2, 38, 39, 40, 41, 42.
  return useCallback(
    (range: Range) => [...new Set([...places, ...defaultRangeExtractor(range)])].sort((a, b) => a - b),
    [places],
  );
}

/** Files that join above the first one in view must not push it away. */
function useSamePlace(
  virtualizer: ReturnType<typeof useVirtualizer<HTMLDivElement, Element>>,
  rows: readonly AttachmentRow[],
  listKey: string,
  rowHeight: number,
): void {
  const before = useRef({ rows, listKey });
  // A layout effect, so that the position is corrected before the browser paints and no jump is
  // seen.
  useLayoutEffect(() => {
    const last = before.current;
    // Stored ahead of the early returns, so that the next run compares with these rows even if
    // nothing is done now.
    before.current = { rows, listKey };
    const scrollTop = virtualizer.scrollOffset ?? 0;
    // At the very top there is no place to hold, and files that join there come into view.
    if (scrollTop <= 0 || (last.rows === rows && last.listKey === listKey)) return;
    if (last.listKey !== listKey) return virtualizer.scrollToOffset(0);
    // With rows of 56 pixels and a scroll position of 590, the first row in view is index 10. If
    // three files join above it, its place becomes 13 and the list scrolls to 758, still 30 pixels
    // into the same row.
    const first = Math.floor(scrollTop / rowHeight);
    // Compares the row objects themselves; a file whose object was made anew is not found, and the
    // list then stays where it is.
    const place = last.rows[first] ? rows.indexOf(last.rows[first]) : -1;
    if (place >= 0 && place !== first) virtualizer.scrollToOffset(scrollTop + (place - first) * rowHeight);
  }, [virtualizer, rows, listKey, rowHeight]);
}

/** The file at which the list was left may be among those that are read last. Whoever scrolls or moves on stays there. */
function useWayBack(
  virtualizer: ReturnType<typeof useVirtualizer<HTMLDivElement, Element>>,
  cursorId: string | null,
  place: number,
  rowHeight: number,
): void {
  // The cursor as it was when the list was mounted; null once the search for it is over.
  const soughtId = useRef(cursorId);
  useLayoutEffect(() => {
    if (soughtId.current === null) return;
    const isLeftAlone = soughtId.current === cursorId && (virtualizer.scrollOffset ?? 0) <= 0;
    // The file has not been read yet, so the search stays open for the next rows.
    if (isLeftAlone && place < 0) return;
    // Ends the search for good, whether the file was found or the reader has moved on, so that
    // later pages cannot pull the list away.
    soughtId.current = null;
    if (isLeftAlone) bringIntoView(virtualizer, place, rowHeight);
  }, [virtualizer, cursorId, place, rowHeight]);
}

interface FileRowProps extends RowHandlers {
  row: AttachmentRow;
  id: string;
  /** From the top of the list, in pixels. */
  offsetPx: number;
  /**
   * Counted from 1, as aria-posinset expects; together with count it tells the true size of a list
   * that is only partly drawn.
   */
  position: number;
  count: number;
  isPeeked: boolean;
  hasCursor: boolean;
  /**
   * Each row asks the store about itself, so the selection need not be passed down.
   */
  list: ThreadListStore;
  renderThumbnail: RenderThumbnail;
  onPress(event: MouseEvent, row: AttachmentRow): void;
}

/**
 * Three marks are independent here: the cursor, the file whose details are open, and the
 * selection.
 */
const FileRow = memo(function FileRow(props: FileRowProps) {
  const { row, id, offsetPx, position, count, isPeeked, hasCursor, list, renderThumbnail, onPress } = props;
  const { onDragStartAttachment, onOpenInThread } = props;
  const { filename, sizeBytes, senderName, subject, iso, accountLabel } = row;
  // The snapshot is a yes or no for this one row, so a change of selection redraws just the rows
  // whose own answer changes.
  const isSelected = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.has(row.id));
  const isOpening = useSyncExternalStore(openingFile.subscribe, () => openingFile.snapshot() === row.id);
  const size = formatBytes(sizeBytes);
  // If there is a refusal, the row cannot be dragged and its open and save buttons are disabled,
  // with the refusal as their title. Forwarding stays possible.
  const refusal = sizeRefusal(sizeBytes);
  const time = relativeTime(iso);
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the list has the keys and the focus
    <div
      id={id}
      className={hasCursor ? 'file-row cursor' : 'file-row'}
      role="option"
      aria-label={[filename, senderName, subject, size, time, accountLabel, refusal].filter(Boolean).join(', ')}
      aria-selected={isSelected}
      aria-current={isPeeked || undefined}
      aria-posinset={position}
      aria-setsize={count}
      aria-busy={isOpening || undefined}
      data-account-id={row.accountId}
      data-message-id={row.messageId}
      data-attachment-id={row.attachmentId}
      draggable={onDragStartAttachment !== undefined && !refusal}
      style={{ transform: `translateY(${offsetPx}px)` }}
      onDragStart={(event) => onDragStartAttachment?.(sourceRefOf(row), event)}
      onClick={(event) => onPress(event, row)}
      onDoubleClick={() => void openFile(row)}
    >
      {renderThumbnail(row, { size: 'sm' })}
      {isSelected && (
        <span className="file-row-check">
          <TavrenIcon name="select" isFilled />
        </span>
      )}
      <span className="att2-row-filename" title={filename}>
        {filename}
      </span>{' '}
      <span className="file-row-source">
        <bdi>{senderName}</bdi>
        {'\u00a0 '}
        {subject && <small>{subject}</small>}
      </span>
      <span className="file-row-size">{` ${size} `}</span>
      <time dateTime={iso} title={absoluteTimeTitle(iso)}>
        {time}
      </time>
      <span className="file-row-actions">
        <FileButton
          icon="open-external"
          label={`Open ${filename}`}
          title={refusal ?? 'Open'}
          onPress={refusal ? undefined : () => void openFile(row)}
        />
        <FileButton
          icon="download"
          label={`Save ${filename}`}
          title={refusal ?? 'Save'}
          onPress={refusal ? undefined : () => void saveFile(row)}
        />
        <FileButton icon="forward" label={`Forward ${filename}`} title="Forward" onPress={() => forwardFile(row)} />
        <FileButton
          icon="mail"
          label={`Open the message with ${filename}`}
          title={sourceMessageTitle(onOpenInThread !== undefined)}
          onPress={onOpenInThread && (() => onOpenInThread(sourceRefOf(row)))}
        />
      </span>
    </div>
  );
});

interface FileButtonProps extends Pick<RowButtonProps, 'label' | 'title' | 'onPress'> {
  icon: IconName;
}

/**
 * A button without an action is marked by aria-disabled and not by the disabled attribute. Double
 * clicks stop here, as they would otherwise reach the row and open the file.
 */
const FileButton = ({ icon, ...rest }: FileButtonProps) => (
  <RowButton
    {...rest}
    icon={{ name: icon }}
    aria-disabled={!rest.onPress || undefined}
    onDoubleClick={(event) => event.stopPropagation()}
  />
);
