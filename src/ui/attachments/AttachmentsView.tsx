/** Every file of every mailbox in one list, so that one can be found without knowing which message it came with. */
import {
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type DragEvent,
  type FocusEvent,
  type KeyboardEvent,
} from 'react';
import { flushSync } from 'react-dom';
import { useDataSource, useMockFallbackAllowed } from '../../data/live/DataSourceProvider.tsx';
import type { AccountId } from '../../engine/accounts.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { Button, IconButton } from '../design/Button.tsx';
import { EmptyState, ReadFailure } from '../design/EmptyState.tsx';
import { Menu } from '../design/Menu.tsx';
import { DirectedIcon } from '../graphics/direction.tsx';
import { isReadInCloud } from '../mailbox/accountLoad.ts';
import { LeftOutMailboxes } from '../mailbox/threadList/LeftOutMailboxes.tsx';
import { leftOutNotice } from '../mailbox/threadList/listStanding.ts';
import { DRAG_SET_MAX } from '../message/attachmentDragSource.ts';
import {
  ATTACHMENT_INDEX_PAGE_SIZE,
  getAttachmentsIndexBridge,
  harvestAttachmentsForAccounts,
  loadIndexPage,
  resolveAttachmentsIndex,
  type AccountLabels,
} from './attachmentsData.ts';
import {
  arrangeFiles,
  NO_CHOICES,
  SORTS,
  toggleChoice,
  type AttachmentRow,
  type AttachmentSourceRef,
  type FacetChoices,
  type SortKey,
} from './attachmentsModel.ts';
import {
  createAttachmentsStore,
  type AttachmentsState,
  type AttachmentsStore,
  type FileReads,
} from './attachmentsStore.ts';
import { FacetPane } from './FacetPane.tsx';
import { fileListKeyAction } from './fileListKeys.ts';
import { FileList } from './FileList.tsx';
import { FilePeek } from './FilePeek.tsx';
import { filesCursor as list, filesPlace } from './filesPlace.ts';
import { renderThumbnail as defaultThumbnail, type RenderThumbnail } from './renderThumbnail.tsx';
import './attachments.css';
import { moveFocus } from '../focus.ts';

export interface AttachmentsViewProps {
  /** Shown as they are; nothing is read then. */
  items?: readonly AttachmentRow[];
  /** In place of the mailboxes' own names. */
  accountLabels?: AccountLabels;
  /** Without it no file can be dragged. */
  onDragStartAttachment?: ((file: AttachmentSourceRef, event: DragEvent<HTMLElement>) => void) | undefined;
  /**
   * Without it the row's button for the message stays in place, marked as disabled.
   */
  onOpenInThread?: (file: AttachmentSourceRef) => void;
  renderThumbnail?: RenderThumbnail;
}

/**
 * The store made by useFiles says which of four states is drawn; once it is ready, its rows go to
 * Files along with the part of the state that is about reading more.
 */
export function AttachmentsView(props: AttachmentsViewProps) {
  const store = useFiles(props);
  const state = useSyncExternalStore(store.subscribe, store.snapshot);
  const { accounts } = useAccounts();
  // Given items were read from no mailbox, so none can be reported as left out.
  const leftOut = props.items ? [] : accounts.filter(({ accountId }) => isReadInCloud(accountId));
  const { load } = state;
  switch (load.kind) {
    case 'loading':
      return <FilesSkeleton />;
    case 'empty':
      return (
        <EmptyState
          title="No attachments"
          hint={
            leftOut.length > 0
              ? leftOutNotice(leftOut)
              : 'Nothing with a downloadable file showed up in this mailbox. Inline images (signatures, tracking pixels) are intentionally excluded.'
          }
          visual={{ state: 'files_empty' }}
        />
      );
    case 'error':
      return <ReadFailure what="your attachments" message={loadFailureText(load.reason)} onRetry={store.reload} />;
    case 'ready':
      return <Files {...props} rows={load.rows} state={state} leftOut={leftOut} onLoadMore={store.loadMore} />;
  }
}

/**
 * Turns a reason code into a sentence for the reader. Codes starting with engine_ share one text,
 * and a code that is not known here gets the last one, so the raw code is not shown.
 */
function loadFailureText(reason: string): string {
  if (reason === 'no_source') return 'There is no mailbox to look in. Connect one first.';
  if (reason.startsWith('engine_')) return 'The mail engine isn’t running. Your mail is safe.';
  if (reason === 'bad_response') return 'None of your mailboxes could be read. Your mail is safe.';
  return 'The list of files couldn’t be read. Your mail is safe.';
}

/**
 * Keeps one store for as long as the view is mounted and fills it either with the given items or
 * by reading. The effect runs again when the items, the source, the live state or the mailboxes'
 * names change.
 */
function useFiles({ items, accountLabels }: AttachmentsViewProps): AttachmentsStore {
  const [store] = useState(createAttachmentsStore);
  const { accounts } = useAccounts();
  const isLive = !useMockFallbackAllowed();
  // An account with a blank id does not count as a mailbox; if there are no others, the single
  // data source is asked for instead.
  const hasMailboxes = isLive && accounts.some(({ accountId }) => accountId.trim() !== '');
  // The flag is true only if there are no given items, no index and no mailbox to read.
  const source = useDataSource(!items && !getAttachmentsIndexBridge() && !hasMailboxes);
  // The same mailboxes under the same names are no reason to read again.
  const labelsKey = JSON.stringify([
    accounts.map(({ accountId, displayName }) => [accountId, accountLabels?.[accountId] ?? displayName]),
    accountLabels,
  ]);
  useEffect(() => {
    if (items) store.provide(items);
    else {
      // Everything is read back from the string, so the effect depends on its content and not on
      // arrays that may be new at each render. A missing accountLabels becomes null within the
      // JSON, and spreading null adds nothing.
      const [ofAccounts, given] = JSON.parse(labelsKey) as [[AccountId, string][], AccountLabels | null];
      // The later entries cannot cover a given name, because they were built with it: for an
      // account a called Ann and a given name Work, the pair is already a and Work. Given names of
      // accounts that are not in the list stay too.
      const labels = { ...given, ...Object.fromEntries(ofAccounts) };
      const accountIds = ofAccounts.map(([accountId]) => accountId);
      // Outside live mode the list of ids is empty, which makes readFirst pass over the mailboxes.
      void store.load(readsOfFiles(labels, isLive ? accountIds : [], source));
    }
    // As the effect's cleanup this runs before each further provide or load, and when the view
    // goes.
    return store.stop;
  }, [store, items, source, isLive, labelsKey]);
  return store;
}

/** The first that there is: a failure of the index must show, and not be covered by a slower way round it. */
function readsOfFiles(
  labels: AccountLabels,
  accountIds: readonly AccountId[],
  source: ReturnType<typeof useDataSource>,
): FileReads {
  // Looked up once, so that the first page and the later ones come from the same index.
  const index = getAttachmentsIndexBridge();
  // A first page is asked for without any cursor key, since spreading false adds nothing. The
  // assertion on index holds in readFirst, which checks it beforehand; readMore has no check of
  // its own and counts on an index being there.
  const readPage = (cursor?: string) =>
    loadIndexPage(index!, { limit: ATTACHMENT_INDEX_PAGE_SIZE, ...(cursor !== undefined && { cursor }) }, labels);
  return {
    readFirst() {
      if (index) return readPage();
      // One id that is not blank is enough to take this way; the list is then handed over whole.
      if (accountIds.some((accountId) => accountId.trim() !== '')) {
        return harvestAttachmentsForAccounts({ accountIds, accountLabels: labels });
      }
      // The last resort, which may also have no source; the label is then undefined as well.
      return resolveAttachmentsIndex({ source, accountLabel: source ? labels[source.accountId] : undefined });
    },
    readMore: readPage,
  };
}

interface FilesProps extends AttachmentsViewProps {
  rows: readonly AttachmentRow[];
  state: AttachmentsState;
  /** Mailboxes whose files nobody can list. */
  leftOut: readonly AccountSummary[];
  onLoadMore: () => void;
}

const numberText = new Intl.NumberFormat();
/**
 * 1 gives "1 file", while 0 and 2 give "0 files" and "2 files".
 */
const filesText = (count: number) => `${numberText.format(count)} ${count === 1 ? 'file' : 'files'}`;

/** With what several selected files are good for. */
function selectionText(count: number, canDrag: boolean): string {
  const text = `${numberText.format(count)} selected`;
  // A single file needs no hint about dragging several, and without a drag handler there is
  // nothing to promise.
  if (!canDrag || count < 2) return text;
  return `${text} · drag ${count > DRAG_SET_MAX ? `up to ${DRAG_SET_MAX} of them` : 'them'} out together`;
}

/**
 * Replaces only the named parts: a new sort order keeps the filters and the open file. It starts
 * from the snapshot at the time of the call, not from the one a render saw.
 */
const changePlace = (part: Partial<ReturnType<typeof filesPlace.snapshot>>) =>
  filesPlace.set({ ...filesPlace.snapshot(), ...part });
/**
 * Defined outside the component so that it stays the same function; FileList's press handler
 * depends on it and would otherwise be made anew at each render.
 */
const setPeekId = (peekId: string | null) => changePlace({ peekId });

function Files({ rows, state, onLoadMore, renderThumbnail = defaultThumbnail, ...props }: FilesProps) {
  const { nextCursor, isLoadingMore, loadMoreError } = state;
  // The snapshot is a plain number, so a moving cursor does not redraw this component as long as
  // the count stays the same.
  const selectedCount = useSyncExternalStore(list.subscribe, () => list.snapshot().selected.size);
  // These live outside the component, so filters, order and open file outlast it.
  const { choices, sort, peekId } = useSyncExternalStore(filesPlace.subscribe, filesPlace.snapshot);
  const [areFiltersShown, setFiltersShown] = useState(false);
  // Taken once, because a new time at each render would defeat the memo below.
  const [openedAt] = useState(Date.now);
  const rootRef = useRef<HTMLDivElement>(null);
  const listRef = useRef<HTMLDivElement>(null);
  const filterButtonRef = useRef<HTMLButtonElement>(null);
  // The function is returned, not called: the selection is dropped when the view goes, not when it
  // comes.
  useEffect(() => list.clearSelection, []);

  const { visible, groups } = useMemo(
    () => arrangeFiles(rows, choices, sort, openedAt),
    [rows, choices, sort, openedAt],
  );
  // Looked for among the visible files only. A filter that hides the open file closes its details
  // but leaves peekId alone, so they return when the filter is taken back.
  const peeked = visible.find(({ id }) => id === peekId);
  // Sets with 2, 0 and 1 chosen values make 3, shown as "Filters · 3".
  const chosenCount = Object.values(choices).reduce((sum, { size }) => sum + size, 0);
  const hasMore = nextCursor !== null;

  const focusList = () => moveFocus(listRef.current, { preventScroll: true });
  const focusFilters = () => moveFocus(rootRef.current?.querySelector<HTMLElement>('.file-facet'));
  const choose = (next: FacetChoices) => {
    // The page must be up to date before the focus is looked at below. Without flushSync a button
    // about to vanish would still hold the focus, and its loss would go unnoticed.
    flushSync(() => {
      changePlace({ choices: next });
      // What nobody sees must not stay selected.
      list.reset();
    });
    // A filter that was taken back may leave nothing, and goes with the focus.
    if (document.activeElement === document.body) (areFiltersShown ? focusFilters : focusList)();
  };
  const clearFilters = () => {
    // This may have just put the focus on a filter; the call below moves it to the list in any
    // case.
    choose(NO_CHOICES);
    // The button goes with them.
    focusList();
  };
  // The close button disappears together with the details, so the focus needs a new place.
  const closePeek = () => {
    setPeekId(null);
    focusList();
  };

  const toggleFilters = () => {
    // Only what is shown takes the focus.
    flushSync(() => setFiltersShown(!areFiltersShown));
    // Still the value from before the toggle: false here means that the filters have just been
    // shown.
    if (!areFiltersShown) focusFilters();
  };
  const hideFilters = () => {
    setFiltersShown(false);
    moveFocus(filterButtonRef.current);
    // In a window that has become wide there is no such button.
    if (document.activeElement !== filterButtonRef.current) focusList();
  };
  // The button counts as part of the filters. Otherwise focusing it by a click would hide them,
  // and the click itself would then show them again.
  const isOfFilters = (target: Element) =>
    target === filterButtonRef.current || target.closest('.file-facets') !== null;
  /** They lie over the list, which must not be used unseen. */
  function hideLeftFilters({ target }: FocusEvent<HTMLElement>): void {
    // React's focus events bubble, so the one handler on the root hears of every element inside.
    if (areFiltersShown && !isOfFilters(target)) setFiltersShown(false);
  }

  // Returns what to do instead of doing it, so that handleKey can tell a key that is used from one
  // that keeps its normal effect.
  function keyAction(event: KeyboardEvent<HTMLElement>): (() => void) | undefined {
    const isInFilters = isOfFilters(event.target as Element);
    // An Escape that something further in has already used must not close a second thing.
    const isEscape = event.key === 'Escape' && !event.defaultPrevented;
    // While the filters lie over the list, its keys are off for them: Escape closes them, and all
    // else is left to the browser.
    if (areFiltersShown && isInFilters) return isEscape ? hideFilters : undefined;
    // The keys work on the filtered and sorted rows, and on an open file only if its details are
    // really drawn.
    const action = fileListKeyAction(event, {
      rows: visible,
      list,
      peekId: peeked ? peekId : null,
      onPeek: setPeekId,
      onClosePeek: closePeek,
      onEnterPeek: () => moveFocus(rootRef.current?.querySelector<HTMLElement>('.file-peek button')),
    });
    // The list's own action goes first. If it has none, Escape leads from a filter back to the
    // list, with the choices kept.
    return action ?? (isEscape && isInFilters && chosenCount > 0 ? focusList : undefined);
  }

  function handleKey(event: KeyboardEvent<HTMLElement>): void {
    const action = keyAction(event);
    if (!action) return;
    event.preventDefault();
    action();
  }

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the list's keys also work from the filters beside it
    <div
      ref={rootRef}
      className="files"
      data-filters={areFiltersShown ? 'shown' : undefined}
      data-peek={peeked ? 'open' : undefined}
      onFocus={hideLeftFilters}
      onKeyDown={handleKey}
    >
      <FacetPane
        groups={groups}
        choices={choices}
        isComplete={!hasMore}
        onToggle={(name, value) => choose(toggleChoice(choices, name, value))}
      />
      <section className="files-pane" aria-label="Files">
        <div className="files-head">
          <Button
            ref={filterButtonRef}
            className="files-filter-button"
            look="quiet"
            size="small"
            icon="filter"
            aria-expanded={areFiltersShown}
            onClick={toggleFilters}
          >
            {chosenCount > 0 ? `Filters · ${chosenCount}` : 'Filters'}
          </Button>
          <p role="status">
            {selectedCount > 0
              ? selectionText(selectedCount, props.onDragStartAttachment !== undefined)
              : filesText(visible.length) + (hasMore ? ' so far' : '')}
          </p>
          {chosenCount > 0 && (
            <Button look="quiet" size="small" onClick={clearFilters}>
              Clear filters
            </Button>
          )}
          <Menu
            align="end"
            trigger={
              <Button look="quiet" size="small" aria-label={`Sort: ${SORTS[sort].label}`}>
                {SORTS[sort].label}
                <DirectedIcon name="chevron-down" />
              </Button>
            }
            entries={Object.entries(SORTS).map(([key, { label }]) => ({
              label,
              isChecked: key === sort,
              // Object.entries gives its keys as plain strings, hence the cast.
              onSelect: () => changePlace({ sort: key as SortKey }),
            }))}
          />
        </div>
        <FileList
          listRef={listRef}
          list={list}
          rows={visible}
          listKey={`${sort} ${groupsKey(choices)}`}
          peekId={peeked ? peekId : null}
          renderThumbnail={renderThumbnail}
          onPeek={setPeekId}
          onNearEnd={hasMore && !isLoadingMore && loadMoreError === null ? onLoadMore : undefined}
          {...props}
        />
        {visible.length === 0 && !hasMore && <p className="files-none">No file fits all of these filters.</p>}
        {loadMoreError !== null && (
          <p className="files-more" role="alert">
            Older files couldn’t be read. Those above are all that is known so far.
            <Button size="small" onClick={onLoadMore}>
              Try again
            </Button>
          </p>
        )}
        <LeftOutMailboxes mailboxes={props.leftOut} />
      </section>
      {peeked && (
        <FilePeek
          row={peeked}
          renderThumbnail={renderThumbnail}
          onOpenInThread={props.onOpenInThread}
          closeButton={
            <IconButton icon="close" size="small" label="Close details" shortcut="Esc" onClick={closePeek} />
          }
        />
      )}
    </div>
  );
}

/**
 * The sets are spread into arrays because JSON writes a Set as an empty object, which would make
 * all choices look alike. One set holding pdf and one empty set give [["pdf"],[]]. Together with
 * the sort order this tells FileList when to begin at the top.
 */
const groupsKey = (choices: FacetChoices) => JSON.stringify(Object.values(choices).map((chosen) => [...chosen]));

function FilesSkeleton() {
  return (
    <div className="files-skeleton" role="status" aria-label="Loading attachments" aria-live="polite">
      {Array.from({ length: 6 }, (_, row) => (
        // oxlint-disable-next-line react/no-array-index-key -- grey shapes, all alike
        <div key={row} aria-hidden="true">
          <i />
          <b />
          <b />
        </div>
      ))}
    </div>
  );
}
