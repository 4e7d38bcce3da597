/** The middle of the window: the search box, the conversations of the open list, and what is done to those selected. */
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type ReactNode,
  type Ref,
} from 'react';
import { flushSync } from 'react-dom';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { commandKey } from '../../shared/commandKey.ts';
import { accountAccentColor, accountInitials } from '../accountsHub/accountLooks.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { useAppearance } from '../appearance.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { OnCompose } from '../composer/draft.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { announce } from '../design/Announcer.tsx';
import { ErrorBoundary } from '../design/ErrorBoundary.tsx';
import { ListStatus } from '../design/ListStatus.tsx';
import { inventoryOf } from '../graphics/visualState.ts';
import { isReadInCloud } from './accountLoad.ts';
import { useListSearch } from './data/listSearch.ts';
import { useMailList } from './data/mailList.ts';
import { useReadAhead } from './data/readAhead.ts';
import type { FolderTrees } from './folders/folderModel.ts';
import { keepEqual } from './folders/keepEqual.ts';
import { folderOfScope, listHeading } from './listScope.ts';
import { listKeyOf, type Mailbox } from './mailbox.ts';
import { GreyRows } from './MailStates.tsx';
import { createDraftOpener } from './openDraft.ts';
import { SelectionBar } from './SelectionBar.tsx';
import { BriefLane } from './threadList/BriefLane.tsx';
import { FirstSync } from './threadList/FirstSync.tsx';
import { useHeldOrder } from './threadList/heldOrder.ts';
import { LeftOutMailboxes, leftOutNotice, untoldStarsNotice } from './threadList/LeftOutMailboxes.tsx';
import { fetchedMailboxes, listedMailboxes, unreadMailboxes, unsyncedMailboxes } from './threadList/listCondition.ts';
import type { ListPrefs } from './threadList/listPrefs.ts';
import { ListSearchBox, SearchScopeLine } from './threadList/ListSearchBox.tsx';
import { ListState, MailboxFailure, OldMailboxes } from './threadList/ListState.tsx';
import { VirtualThreadList } from './threadList/VirtualThreadList.tsx';
import { leadsToWords, MAIL_ACTIONS, type MailActionId } from './triage/mailActions.ts';
import { nameOfOpen, ToOpenLetter } from './ToOpenLetter.tsx';
import { applyPendingChanges } from './triage/pendingChanges.ts';
import { leaveFocus, moveFocus } from '../focus.ts';

const ROW_HEIGHT_PX = { comfortable: 56, compact: 28 };

export interface ListPaneProps {
  mailbox: Mailbox;
  /** All of them. */
  accounts: readonly AccountSummary[];
  accountIds: readonly AccountId[];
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
  children: ReactNode;
}

export function ListPane(props: ListPaneProps) {
  const { mailbox, accounts, accountIds, dataAccountId, trees, prefs, now, gmailShortcuts, onHeaders } = props;
  const { state, list, listed, triage } = mailbox;
  const open = useSyncExternalStore(state.subscribe, state.snapshot);
  const { selection, accountFilter, term } = open;
  const { density } = useAppearance().appearance;
  const { accountStatuses } = useAccounts();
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
  useEffect(() => onHeaders?.(mail.headers), [onHeaders, mail.headers]);

  const listKey = listKeyOf(open);
  const isFromEnd = mail.ends?.isFromEnd === true;
  const changes = useSyncExternalStore(triage.subscribe, triage.snapshot);
  const takenBack = useSyncExternalStore(list.subscribe, () => list.snapshot().takenBack);
  const heldKey = [listKey, prefs.sort, prefs.filter, isFromEnd].join();
  const wishes = { takenBack, hidden: changes.hidden };
  const { order, rows: stored, newCount } = useHeldOrder(search.rows ?? mail.rows, heldKey, wishes);
  const rows = useMemo(
    () => prefs.pinnedFirst(applyPendingChanges(stored, changes, listKey)),
    [prefs, stored, changes, listKey],
  );
  const { statusByAccount } = mail;
  useLayoutEffect(() => {
    const before = listed.snapshot();
    const next = { rows: stored, shown: rows, statusByAccount: keepEqual(before.statusByAccount, statusByAccount) };
    // Opening a conversation draws the list anew, and must not draw the sidebar too.
    const isSame = (Object.keys(next) as (keyof typeof next)[]).every((part) => next[part] === before[part]);
    if (!isSame) listed.set(next);
  }, [listed, stored, rows, statusByAccount]);
  const isRead = [mail.status, ...Object.values(statusByAccount)].some((one) => one === 'loaded' || one === 'empty');
  // A mailbox in the cloud may never answer, and has nothing to do with what was changed in the others.
  const isPart = (isFromEnd && mail.hasMore) || mail.status === 'loading';
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another list may have read the same rows
  useEffect(() => (isRead ? triage.retire(stored, isPart) : undefined), [triage, stored, isRead, isPart, listKey]);

  const { pool, preparation } = mailbox;
  const readAhead = useReadAhead({ rows, openId: open.open?.threadId ?? null, pool, preparation });
  const openThread = useCallback(
    (threadId: string) => {
      const row = mailbox.rowOf(threadId);
      if (!row) return;
      mailbox.openRow(row);
      announce(`Open: ${nameOfOpen(row)}. Tab, then Enter, leads to its text.`);
    },
    [mailbox],
  );
  const isDrafts = !term.trim() && folderOfScope(selection) === 'drafts';
  const editDraft = useDraftEditing(mailbox, isDrafts ? props.onCompose : undefined);
  const act = useCallback(
    (action: MailActionId, threadIds: string[]) => {
      const { asks } = MAIL_ACTIONS[action];
      if (asks === 'folder' || asks === 'label') list.askAbout(threadIds, asks);
      else triage.run(action, threadIds);
      const { hidden } = triage.snapshot();
      return threadIds.some((threadId) => hidden.has(threadId));
    },
    [triage, list],
  );

  const inScope = accounts.filter(({ accountId }) => accountIds.includes(accountId));
  const isSeveral = new Set(stored.slice(0, 500).map(({ accountId }) => accountId)).size > 1;
  const chipFor = useAccountChips(accounts);
  const { listed: listedAccounts, leftOut } =
    selection && selection.accountId === null
      ? listedMailboxes(inScope, statusByAccount)
      : { listed: inScope, leftOut: [] };
  const starless =
    !selection && prefs.filter === 'flagged' ? inScope.filter(({ accountId }) => isReadInCloud(accountId)) : [];
  const untoldStars = starless.length > 0 ? untoldStarsNotice(starless) : undefined;
  const areAllLeftOut = leftOut.length > 0 && leftOut.length === inScope.length;
  const fetching = fetchedMailboxes(inScope, accountStatuses);
  const isMoreToCome =
    Object.values(fetching).includes(null) && !mail.hasMore && !search.rows && prefs.filter === 'all';
  const facts = {
    accounts: selection?.accountId
      ? accounts.filter(({ accountId }) => accountId === selection.accountId)
      : listedAccounts,
    inventory: inventoryOf(accounts.length, props.knownAccountCount ?? 'unknown'),
    statusByAccount,
    failureKindByAccount: mail.failureKindByAccount,
    unsynced: unsyncedMailboxes(inScope, accountStatuses, now),
    fetching,
    ...(props.sessionUsable !== undefined && { isSessionUsable: props.sessionUsable }),
    notice: mail.notice ?? (areAllLeftOut ? leftOutNotice(leftOut) : null),
    folder: { label: selection?.item.label ?? 'Inbox', role: selection?.item.role ?? 'inbox' },
    filter: prefs.filter,
    filterNotice: untoldStars,
    isAccountChosen: accountFilter !== null && accounts.length > 1,
    search: search.rows && { term: term.trim(), isOver: search.isOver },
  };

  // Of a mailbox that could not be read the list tells, and nobody knows what is in it.
  const isFound = search.rows !== null && search.isOver && (rows.length > 0 || unreadMailboxes(facts).length === 0);
  const foundCount = isFound ? rows.length : null;
  const goToFound = useWayToFound(foundCount);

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
        <BriefLane rows={mail.brief} activeId={open.open?.threadId ?? null} onOpen={openThread} />
        <VirtualThreadList
          list={list}
          rows={rows}
          order={order}
          newCount={search.rows ? 0 : newCount}
          // What a filter takes out of view must not stay selected.
          listKey={`${listKey}${prefs.filter}`}
          activeId={open.open?.threadId ?? null}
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
        {!search.rows && !areAllLeftOut && <LeftOutMailboxes mailboxes={leftOut} />}
        {rows.length > 0 && untoldStars && (
          <ListStatus tone="progress" title="Stars may be missing" text={untoldStars} />
        )}
        <FirstSync accounts={accounts} statuses={accountStatuses} />
      </ErrorBoundary>
      {props.status}
      {props.children}
    </section>
  );
}

export const listOfPage = () => document.querySelector<HTMLElement>('[aria-label="Message list"] [role="listbox"]');

export const focusList = (): void => moveFocus(listOfPage());

/** Leads from the search to what it found. Where that is nothing, the next words are for the search, and no keys of the list. */
function useWayToFound(foundCount: number | null): (field: HTMLInputElement) => void {
  /** Left before the search was over. */
  const leftField = useRef<HTMLInputElement>(null);
  const end = useEffectEvent(() => {
    if (foundCount === 0) leaveFocus(listOfPage(), leftField.current);
    leftField.current = null;
  });
  const isOver = foundCount !== null;
  useEffect(() => {
    if (isOver) end();
  }, [isOver]);
  return (field) => {
    if (foundCount === 0) return;
    if (!isOver) leftField.current = field;
    focusList();
  };
}

/** Whoever chooses a list goes on there. */
export function chooseList({ enterList }: Mailbox, choose: () => void): void {
  flushSync(choose);
  enterList();
  focusList();
}

/** The list goes on from here as if it had had the focus, but acts on nothing that nobody can have meant. */
export function pressInList({ state, list, listed }: Mailbox, event: KeyboardEvent): void {
  const { shiftKey } = event;
  const key = commandKey(event);
  const isBeforeWords = leadsToWords(event);
  focusList();
  const openId = state.snapshot().open?.threadId;
  const { shown } = listed.snapshot();
  const { cursorId } = list.snapshot();
  const marked = shown.find(({ threadId }) => threadId === (cursorId ?? openId));
  // Where the cursor's row has gone, the list knows what was beside it.
  const row = cursorId === null ? (marked ?? shown[0]) : marked;
  // With nothing open and no cursor, the list answers its first row.
  const isForFirst = isBeforeWords && cursorId === null && openId === undefined;
  if (row && row.threadId !== openId && !isForFirst) {
    // Until now its ring was not drawn, and only the open conversation could be seen.
    list.moveTo(row.threadId, true);
    list.awaitReturn(row.threadId);
    if (isBeforeWords) typedAhead.interrupt();
    return;
  }
  listOfPage()?.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }));
}

/** In Drafts, whoever opens a row in earnest wants to write on. */
function useDraftEditing({ rowOf }: Mailbox, onCompose: OnCompose | undefined) {
  return useMemo(() => {
    if (!onCompose) return undefined;
    const { live, compose } = getBridge();
    const drafts = createDraftOpener({ ...live, readSavedDraft: compose.readSavedDraft });
    return (threadId: string) => {
      const row = rowOf(threadId);
      if (!row) return;
      typedAhead.await();
      void drafts.openOf(row, onCompose);
    };
  }, [rowOf, onCompose]);
}

function useAccountChips(accounts: readonly AccountSummary[]) {
  // Under a pointer, the rows of a mailbox that has gone stay a moment longer.
  const [chips] = useState(() => new Map<AccountId, { initials: string; color: string; label: string }>());
  return useMemo(() => {
    for (const { accountId, displayName } of accounts) {
      const initials = accountInitials(displayName);
      chips.set(accountId, { initials, color: accountAccentColor(accountId), label: displayName });
    }
    return (accountId: AccountId) => chips.get(accountId) ?? { initials: '?', color: 'currentColor', label: accountId };
  }, [accounts, chips]);
}
