/** The mail window: mailboxes on the left, the open list in the middle, the conversation that is read on the right. */
import {
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react';
import { flushSync } from 'react-dom';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { isNamedByCloud } from '../../shared/cloudIds.ts';
import { accountAccentColor } from '../accountsHub/accountLooks.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import type { OnCompose } from '../composer/draft.ts';
import { goToNextBar } from '../composer/letterBars.ts';
import { getBridge } from '../bridge/bridge.ts';
import { mailboxListScope } from './mailboxListScope.ts';
import { IconButton } from '../design/Button.tsx';
import type { CommandSink } from '../mailTasks.ts';
import { useSettings } from '../settingsStore.ts';
import { toasts } from '../toast/toasts.ts';
import { isPlatformAccountId } from './accountLoad.ts';
import { ConversationPane } from './ConversationPane.tsx';
import type { AccountFolderSource } from './folders/folderModel.ts';
import { useFolderTreesForAccounts } from './folders/folderTrees.ts';
import { chooseList, focusList, ListPane, pressInList } from './ListPane.tsx';
import { unreadInInboxes } from './folders/unifiedFolders.ts';
import { folderKeyOfScope } from './listScope.ts';
import { createMailbox, mailboxOfPage, type Mailbox } from './mailbox.ts';
import { MailboxNav } from './MailboxNav.tsx';
import { goToReading } from './readingFocus.ts';
import { useNavigationPane } from './panes/navigationPane.ts';
import { useSteadyClicks } from './panes/steadyClicks.ts';
import { NAV_COLUMN, PaneResizer, useResizableColumns } from './panes/PaneResizer.tsx';
import { useListPrefs } from './threadList/listPrefs.ts';
import { shortcutsSheet } from './triage/KeyboardShortcuts.tsx';
import { useMailboxKeys } from './useMailboxKeys.ts';
import { useMinuteClock } from './useMinuteClock.ts';
import { leaveFocus, selectWords } from '../focus.ts';
import type { WrittenLettersStore } from './writtenLetters.ts';

export interface ClassicViewProps {
  /** The active mailbox. */
  accountId?: AccountId | null;
  /** Without them, those that the page knows. */
  accounts?: readonly AccountSummary[];
  /** How many a complete read found; unknown without it, and never zero. */
  knownAccountCount?: number | undefined;
  /** False when the cloud session is known to have lapsed. */
  sessionUsable?: boolean;
  /** Without it nothing can be written, and nothing offers to. */
  onCompose?: OnCompose;
  onCommand?: CommandSink;
  initialSelectedThreadId?: string | null;
  initialSearch?: string | null;
  /** Another number applies the two above again. */
  navNonce?: number;
  onAddAccount?: () => void;
  onOpenAccountSettings?: (accountId: AccountId) => void;
  /** Shows the files of all mailboxes. */
  onOpenAttachments?: () => void;
  /** Over the reading pane lies the letter that is being written, and at its foot stand the others. */
  letters?: ReactNode;
  /** How the mailboxes are, at the foot of the list. */
  status?: ReactNode;
  written?: WrittenLettersStore;
  /** What is loaded, for whoever searches it too. */
  onHeaders?: (headers: readonly ThreadHeader[]) => void;
  /** How many conversations are unread in the Inboxes, as far as that is known. */
  onUnread?: (count: number) => void;
}

export function ClassicView(props: ClassicViewProps) {
  const hub = useAccounts();
  const { accountId = hub.activeAccountId, accounts = hub.accounts, onCompose } = props;
  const { gmailShortcuts } = useSettings().settings;
  const [mailbox] = useState(() =>
    props.onCommand ? createMailbox(getBridge().live, props.onCommand) : mailboxOfPage(),
  );
  const { state } = mailbox;
  useEffect(() => mailbox.follow(), [mailbox]);

  // Only these: opening a conversation must not draw the whole window anew.
  const accountFilter = useSyncExternalStore(state.subscribe, () => state.snapshot().accountFilter);
  const selection = useSyncExternalStore(state.subscribe, () => state.snapshot().selection);
  const dataAccountId = accountFilter ?? accountId ?? accounts[0]?.accountId ?? null;
  useLayoutEffect(() => mailbox.know(accounts, dataAccountId), [mailbox, accounts, dataAccountId]);
  const allIds = useMemo(() => accounts.map((account) => account.accountId), [accounts]);
  const accountIds = useMemo(() => (accountFilter === null ? allIds : [accountFilter]), [allIds, accountFilter]);

  const trees = useFolderTreesForAccounts(allIds);
  const sources = useMemo(
    () =>
      accounts.map((account): AccountFolderSource => ({
        accountId: account.accountId,
        label: account.displayName,
        color: accountAccentColor(account.accountId),
        items: trees.byAccount[account.accountId] ?? [],
        failed: trees.statusByAccount[account.accountId] === 'error',
      })),
    [accounts, trees],
  );
  const { onUnread } = props;
  useEffect(() => onUnread?.(unreadInInboxes(sources)), [onUnread, sources]);
  useEffect(() => state.reconcile(sources, trees.statusByAccount), [state, sources, trees]);
  // A mailbox that was removed takes its filter along.
  useEffect(() => {
    if (accountFilter !== null && accounts.length > 0 && !allIds.includes(accountFilter)) {
      state.filterAccount(null, sources);
    }
  }, [state, accountFilter, accounts, allIds, sources]);
  useEffect(
    () =>
      mailboxListScope.publish({
        filter: accountFilter,
        accounts: accounts.map((account) => ({ accountId: account.accountId, displayName: account.displayName })),
      }),
    [accountFilter, accounts],
  );
  useHandOff(mailbox, props);
  useFirstConversation(mailbox);

  const ownerId = selection?.accountId;
  const prefs = useListPrefs(ownerId ? [ownerId] : accountIds, folderKeyOfScope(selection));
  const now = useMinuteClock(true) ?? 0;
  const gridRef = useRef<HTMLDivElement>(null);
  const nav = useNavigationPane(gridRef);
  const navId = useId();
  useSteadyClicks(gridRef);
  const searchRef = useRef<HTMLInputElement>(null);
  const listColumn = useResizableColumns(gridRef);
  const navColumn = useResizableColumns(gridRef, NAV_COLUMN);
  const composeNew = onCompose && (() => onCompose({ kind: 'new' }));

  useMailboxKeys(
    {
      onGoToInbox: () => chooseList(mailbox, () => state.select(null)),
      onGoToStarred() {
        const view = { key: 'view::starred', view: 'starred', label: 'Starred' } as const;
        chooseList(mailbox, () => state.selectView({ ...view, accountIds }, dataAccountId));
      },
      onShowShortcuts: () => shortcutsSheet.set(true),
      onCompose: composeNew,
      onSearch: () => selectWords(searchRef.current),
      onUndo: mailbox.triage.undoLast,
      onFoldedLetters: goToNextBar,
      onBackToList() {
        mailbox.close();
        focusList();
      },
      isReading: () => state.snapshot().open !== null,
      onListKey: (event) => pressInList(mailbox, event),
    },
    gmailShortcuts,
  );

  const isOverlay = nav.isNarrow && nav.isShown;
  const toggleRef = useFocusAlong(isOverlay);
  const toggle = (
    <IconButton
      ref={toggleRef}
      className="nav-toggle"
      icon="sidebar"
      label={nav.isShown ? 'Hide mailboxes' : 'Show mailboxes'}
      aria-expanded={nav.isShown}
      aria-controls={navId}
      data-in-passing
      onClick={nav.toggle}
    />
  );
  return (
    <div
      ref={gridRef}
      className={isOverlay ? 'mail nav-open' : 'mail'}
      data-nav={nav.isShown && !nav.isNarrow ? 'shown' : 'collapsed'}
    >
      <MailboxNav
        id={navId}
        mailbox={mailbox}
        accounts={accounts}
        dataAccountId={dataAccountId}
        sources={sources}
        trees={trees}
        onRename={hub.renameAccount}
        onCompose={composeNew}
        onOpenAttachments={
          props.onOpenAttachments &&
          (() => {
            flushSync(nav.closeOverlay);
            props.onOpenAttachments!();
          })
        }
        onChoose={(choose) =>
          chooseList(mailbox, () => {
            choose();
            nav.closeOverlay();
          })
        }
        isHidden={!nav.isShown}
        before={isOverlay && toggle}
      >
        {!isOverlay && <PaneResizer {...navColumn} label="Resize mailboxes" />}
      </MailboxNav>
      <ListPane
        mailbox={mailbox}
        accounts={accounts}
        accountIds={accountIds}
        dataAccountId={dataAccountId}
        knownAccountCount={props.knownAccountCount}
        sessionUsable={props.sessionUsable}
        trees={trees}
        prefs={prefs}
        now={now}
        gmailShortcuts={gmailShortcuts}
        searchRef={searchRef}
        onCompose={onCompose}
        onAddAccount={props.onAddAccount}
        onHeaders={props.onHeaders}
        status={props.status}
        before={!isOverlay && toggle}
        after={
          !nav.isShown && composeNew && <IconButton icon="compose" look="plain" label="Compose" onClick={composeNew} />
        }
      >
        <PaneResizer {...listColumn} />
      </ListPane>
      {/* Here the keyboard comes to them before the mail that they lie over. */}
      {props.letters}
      <ConversationPane
        mailbox={mailbox}
        accounts={accounts}
        trees={trees}
        now={now}
        gmailShortcuts={gmailShortcuts}
        isMarked={prefs.isMarked}
        onCompose={onCompose}
        onOpenAccountSettings={props.onOpenAccountSettings}
        written={props.written}
      />
    </div>
  );
}

/** A button that changes its place is another element to the browser, which would lose the focus. */
function useFocusAlong(place: boolean) {
  const ref = useRef<HTMLButtonElement>(null);
  const lastPlace = useRef(place);
  useLayoutEffect(() => {
    if (lastPlace.current !== place) leaveFocus(null, ref.current);
    lastPlace.current = place;
  }, [place]);
  return ref;
}

/** What the command bar found is opened here. */
function useHandOff(mailbox: Mailbox, { initialSelectedThreadId, initialSearch, navNonce }: ClassicViewProps): void {
  const apply = () => {
    if (initialSelectedThreadId) void openFound(mailbox, initialSelectedThreadId);
    if (initialSearch) {
      mailbox.state.search(initialSearch);
      // Whoever was in the open conversation now means what is found.
      focusList();
    }
  };
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the same conversation may be asked for again
  useEffect(apply, [mailbox, initialSelectedThreadId, initialSearch, navNonce]);
}

/** At the given message, or else where reading goes on. The keyboard goes along. */
export async function openFound(mailbox: Mailbox, threadId: string, messageId?: string): Promise<void> {
  const arrive = goToReading();
  const isFound = await mailbox.visit(threadId, true, messageId);
  const wanted = arrive();
  const isOpen = mailbox.state.snapshot().open?.threadId === threadId;
  if (isOpen && wanted) mailbox.answer(threadId, wanted);
  if (isFound) return;
  const isInCloud = isNamedByCloud(threadId);
  toasts.info(`This conversation couldn’t be ${isInCloud ? 'read from the Tavren cloud' : 'found any more'}.`);
}

/** The first conversation is open from the start, and nobody has read it for that. */
function useFirstConversation({ listed, state, openRow }: Mailbox): void {
  useEffect(() => {
    let frame = 0;
    const open = () => {
      const [first] = listed.snapshot().shown;
      if (first && !state.snapshot().open) openRow(first, false);
    };
    const begin = () => {
      const [first] = listed.snapshot().shown;
      if (!first) return;
      stop();
      // The cloud takes its time over the letter, and the list need not wait for an empty pane.
      if (isPlatformAccountId(first.accountId)) frame = requestAnimationFrame(() => setTimeout(open));
      else open();
    };
    const stop = listed.subscribe(begin);
    begin();
    return () => {
      stop();
      cancelAnimationFrame(frame);
    };
  }, [listed, state, openRow]);
}
