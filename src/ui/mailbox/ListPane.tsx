/** The middle of the window: the search box, the conversations of the open list, and what is done to those selected. */
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore, type ReactNode, type Ref } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { useAppearance } from '../appearance.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { OnCompose } from '../composer/draft.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { announce } from '../design/Announcer.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { useListSearch } from './data/listSearch.ts';
import { useMailList } from './data/mailList.ts';
import { useReadAhead } from './data/readAhead.ts';
import type { FolderTrees } from './folders/folderModel.ts';
import { chooseList } from './listFocus.ts';
import { folderOfScope, listHeading } from './listScope.ts';
import { listKeyOf, type Mailbox } from './mailbox.ts';
import { GreyRows } from './MailStates.tsx';
import { createDraftOpener } from './openDraft.ts';
import { SelectionBar } from './SelectionBar.tsx';
import { useAccountChips } from './threadList/accountChips.ts';
import { BriefLane } from './threadList/BriefLane.tsx';
import { FirstSync } from './threadList/FirstSync.tsx';
import { HiddenAllMail, MissingMailNote } from './threadList/LeftOutMailboxes.tsx';
import type { ListPrefs } from './threadList/listPrefs.ts';
import { ListSearchBox, SearchScopeLine } from './threadList/ListSearchBox.tsx';
import { standingOfList } from './threadList/listStanding.ts';
import { ListState, MailboxFailure, MissingRest, OldMailboxes } from './threadList/ListState.tsx';
import { useShownRows } from './threadList/shownRows.ts';
import { VirtualThreadList } from './threadList/VirtualThreadList.tsx';
import { useWayToFound } from './threadList/wayToFound.ts';
import { MAIL_ACTIONS, type MailActionId } from './triage/mailActions.ts';
import { nameOfOpen, ToOpenLetter } from './ToOpenLetter.tsx';

/**
 * Only a first estimate for the virtual list, looked up by the density of the appearance settings;
 * a further density needs an entry here.
 */
const ROW_HEIGHT_PX = { comfortable: 56, compact: 28 };

export interface ListPaneProps {
  mailbox: Mailbox;
  /** All of them. */
  accounts: readonly AccountSummary[];
  accountIds: readonly AccountId[];
  /**
   * Goes to both the list and the search as their active account; null is allowed.
   */
  dataAccountId: AccountId | null;
  knownAccountCount: number | undefined;
  sessionUsable: boolean | undefined;
  trees: FolderTrees;
  prefs: ListPrefs;
  now: number;
  gmailShortcuts: boolean;
  searchRef: Ref<HTMLInputElement>;
  onCompose?: OnCompose | undefined;
  onAddAccount?: (() => void) | undefined;
  onHeaders?: ((headers: readonly ThreadHeader[]) => void) | undefined;
  /** Beside the search box. */
  before: ReactNode;
  after: ReactNode;
  /** At the foot. */
  status?: ReactNode;
  /**
   * Drawn after the error boundary, as status is, so both stay in place when the list itself
   * fails.
   */
  children: ReactNode;
}

/**
 * Rows pass through several hooks whose order matters: useMailList loads, useListSearch works on
 * what was loaded, useShownRows merges both into the rows to draw, and standingOfList judges from
 * their number what to say around them. The virtual list reports back how far it is shown, which
 * feeds the loading again. Opening, selecting and acting go to the mailbox and not into state of
 * this component.
 */
export function ListPane(props: ListPaneProps) {
  const { mailbox, accounts, accountIds, dataAccountId, trees, prefs, now, gmailShortcuts, onHeaders } = props;
  const { state, list, triage, pool, preparation } = mailbox;
  const inView = useSyncExternalStore(state.subscribe, state.snapshot);
  const { selection, accountFilter, term } = inView;
  const openId = inView.open?.threadId ?? null;
  const { density } = useAppearance().appearance;
  const { accountStatuses } = useAccounts();
  // Closes a circle: the list reports through onShownUpTo how far it is shown, and useMailList
  // takes that as visibleEnd. It starts at 0, before anything has been drawn.
  const [shownEnd, setShownEnd] = useState(0);

  const mail = useMailList({
    accountIds,
    activeAccountId: dataAccountId,
    selection,
    query: prefs.query,
    searchText: term,
    visibleEnd: shownEnd,
    now,
  });
  // Must come after useMailList, since it takes the loaded headers and cloudSearch from it. Its
  // rows are null when there is no search result to show, and the list then keeps the ends of the
  // loaded mail.
  const search = useListSearch({
    term,
    selection,
    accountIds,
    activeAccountId: dataAccountId,
    loaded: mail.headers,
    cloudSearch: mail.cloudSearch,
    query: prefs.query,
    now,
  });
  // Runs after the render and only when the headers or the callback are other objects than before,
  // so the parent may set state in it.
  useEffect(() => onHeaders?.(mail.headers), [onHeaders, mail.headers]);

  // Names the open list. The error boundary and the rows take it as it is; the virtual list gets
  // the filter appended, so a changed filter counts there as another list.
  const listKey = listKeyOf(inView);
  // rows is what gets drawn. stored is asked wherever the question is what the list holds: whether
  // it is empty, which accounts it comes from, and what a failure note refers to. What remains in
  // news goes to the virtual list unread.
  const { rows, stored, order, ...news } = useShownRows(mailbox, {
    listKey,
    mail,
    found: search.rows,
    prefs,
  });
  // The order of the spreads decides: values of the mailbox state replace props of the same name,
  // and the fields written out here replace both.
  const { facts, foundCount, isMoreToCome, missingAtFoot, withoutAllMail } = standingOfList({
    ...props,
    ...inView,
    accountStatuses,
    filter: prefs.filter,
    mail,
    search,
    rowCount: rows.length,
  });

  const readAhead = useReadAhead({ rows, openId, pool, preparation });
  // Shared by the brief lane and the list. The row is looked up at the moment of opening, so an id
  // that no longer has one neither opens nor announces anything.
  const openThread = useCallback(
    (threadId: string) => {
      const row = mailbox.rowOf(threadId);
      if (!row) return;
      mailbox.openRow(row);
      announce(`Open: ${nameOfOpen(row)}. Tab, then Enter, leads to its text.`);
    },
    [mailbox],
  );
  // A term of blanks counts as none. With a real term the rows may come from a search, so even in
  // Drafts the editor gets no onCompose and onEnter stays undefined.
  const isDrafts = !term.trim() && folderOfScope(selection) === 'drafts';
  const editDraft = useDraftEditing(mailbox, isDrafts ? props.onCompose : undefined);
  // Actions that need a folder or a label only put the question, for exactly these threads; all
  // others run at once. The result tells the caller whether at least one of the threads is hidden
  // now.
  const act = useCallback(
    (action: MailActionId, threadIds: string[]) => {
      const { asks } = MAIL_ACTIONS[action];
      if (asks === 'folder' || asks === 'label') list.askAbout(threadIds, asks);
      else triage.run(action, threadIds);
      // Read after the action, because an earlier snapshot would not show what it has just hidden.
      // If a and b were acted on and only b is hidden, the result is true.
      const { hidden } = triage.snapshot();
      return threadIds.some((threadId) => hidden.has(threadId));
    },
    [triage, list],
  );
  // Rows name their account only when the list mixes several: accounts A, A, B make a set of 2 and
  // show the chips, A, A, A make 1 and show none. Only the first 500 rows are looked at, which
  // bounds the work in each render, so a second account that begins at row 501 does not count.
  const isSeveral = new Set(stored.slice(0, 500).map(({ accountId }) => accountId)).size > 1;
  const chipFor = useAccountChips(accounts);
  const goToFound = useWayToFound(foundCount);

  // The error boundary starts anew with listKey, and the search box lies within it. Note that
  // ListState is drawn for an empty store even while more is to come, but below existing rows only
  // once nothing more is to be loaded. Answering is offered only with onCompose.
  return (
    <section className="thread-pane" aria-label="Message list">
      <h1 className="tavren-visually-hidden">Mail</h1>
      <ErrorBoundary label="The message list" shown={listKey}>
        <div className="pane-bar">
          {props.before}
          <ListSearchBox ref={props.searchRef} term={term} onChange={state.search} onDone={goToFound} />
          {props.after}
        </div>
        <SearchScopeLine term={term} scopeLine={search.scopeLine} warning={search.warning} foundCount={foundCount} />
        <BriefLane rows={mail.brief} activeId={openId} onOpen={openThread} />
        <VirtualThreadList
          list={list}
          rows={rows}
          order={order}
          {...news}
          onShowNew={() => chooseList(mailbox, () => {})}
          // What a filter takes out of view must not stay selected.
          listKey={`${listKey}${prefs.filter}`}
          activeId={openId}
          label={listHeading(selection, accountFilter, accounts, search.isFromAllFolders)}
          onOpen={openThread}
          onEnter={editDraft}
          onAction={act}
          onAnswer={props.onCompose && mailbox.answer}
          isMarked={prefs.isMarked}
          sortKey={prefs.sort}
          dateSortLabel={selection?.view?.view === 'snoozed' ? 'Soonest first' : undefined}
          onSortChange={prefs.setSort}
          listFilter={prefs.filter}
          onListFilterChange={prefs.setFilter}
          accountChipFor={isSeveral ? chipFor : undefined}
          isReadOnly={triage.isReadOnly}
          gmailShortcuts={gmailShortcuts}
          estimateRowHeight={ROW_HEIGHT_PX[density]}
          onPointAt={readAhead}
          onShownUpTo={setShownEnd}
          below={isMoreToCome && <GreyRows />}
          isSearching={search.rows !== null && !search.isOver}
          ends={search.rows ? undefined : mail.ends}
          next={<ToOpenLetter {...mailbox} />}
          above={rows.length > 0 && <MailboxFailure {...facts} rows={stored} onRetry={mail.reload} />}
        >
          {/* Where all that is loaded has just been filed, more may follow. */}
          {(stored.length === 0 || !mail.hasMore) && (
            <ListState
              {...facts}
              onRetry={mail.reload}
              onClearSearch={() => state.search('')}
              {...(props.onAddAccount && { onAddAccount: props.onAddAccount })}
            />
          )}
        </VirtualThreadList>
        <SelectionBar
          mailbox={mailbox}
          rows={rows}
          accountIds={accountIds}
          trees={trees}
          query={prefs.query}
          total={mail.total}
          onAction={act}
          gmailShortcuts={gmailShortcuts}
        />
        <OldMailboxes {...facts} rows={stored} onRetry={mail.reload} />
        <MissingRest {...facts} {...mail} onRetry={() => void mail.retryRest()} />
        {missingAtFoot && <MissingMailNote missing={missingAtFoot} />}
        <HiddenAllMail mailboxes={withoutAllMail} isOnly={accounts.length === 1} />
        <FirstSync accounts={accounts} statuses={accountStatuses} />
      </ErrorBoundary>
      {props.status}
      {props.children}
    </section>
  );
}

/** In Drafts, whoever opens a row in earnest wants to write on. */
function useDraftEditing({ rowOf }: Mailbox, onCompose: OnCompose | undefined) {
  // Returns undefined without onCompose, and the list then has no onEnter. The memo keeps one
  // draft opener for as long as rowOf and onCompose stay the same, instead of making one in each
  // render.
  return useMemo(() => {
    if (!onCompose) return undefined;
    const { live, compose } = getBridge();
    // readSavedDraft stands after the spread, so the composer's own is used even if live has one
    // of that name.
    const drafts = createDraftOpener({ ...live, readSavedDraft: compose.readSavedDraft });
    return (threadId: string) => {
      const row = rowOf(threadId);
      if (!row) return;
      // typedAhead.await() is evaluated before openOf is entered, so it begins with the key press
      // and not when the draft has been read. The promise is not awaited, and the list gets no
      // result back.
      void drafts.openOf(row, onCompose, typedAhead.await());
    };
  }, [rowOf, onCompose]);
}
