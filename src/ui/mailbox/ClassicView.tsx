/** The mail window: mailboxes on the left, the open list in the middle, the conversation that is read on the right. */
import { useEffect, useId, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import type { AccountId } from '../../engine/accounts.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import type { OnCompose } from '../composer/draft.ts';
import { IconButton } from '../design/Button.tsx';
import { leaveFocus, selectWords } from '../focus.ts';
import type { CommandSink } from '../mailTasks.ts';
import { useSettings } from '../settingsStore.ts';
import { ConversationPane } from './ConversationPane.tsx';
import { unreadInInboxes } from './folders/unifiedFolders.ts';
import { keysOfMail } from './keysOfMail.ts';
import { chooseList } from './listFocus.ts';
import { ListPane } from './ListPane.tsx';
import { folderKeyOfScope } from './listScope.ts';
import { createMailbox, mailboxOfPage } from './mailbox.ts';
import { MailboxNav } from './MailboxNav.tsx';
import { useMailScope } from './mailScope.ts';
import { useFirstConversation, useHandOff, type HandOff } from './openings.ts';
import { useNavigationPane } from './panes/navigationPane.ts';
import { NAV_COLUMN, PaneResizer, useResizableColumns } from './panes/PaneResizer.tsx';
import { useSteadyClicks } from './panes/steadyClicks.ts';
import { useListPrefs, useToldMarks } from './threadList/listPrefs.ts';
import { useMailboxKeys } from './useMailboxKeys.ts';
import { useMinuteClock } from './useMinuteClock.ts';
import type { WrittenLettersStore } from './writtenLetters.ts';

export interface ClassicViewProps extends HandOff {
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
  useEffect(() => mailbox.follow(), [mailbox]);

  const scope = useMailScope(mailbox, accounts, accountId);
  const { accountIds, dataAccountId, selection, trees, sources } = scope;
  const { onUnread } = props;
  useEffect(() => onUnread?.(unreadInInboxes(sources)), [onUnread, sources]);
  useHandOff(mailbox, props);
  useFirstConversation(mailbox);

  const ownerId = selection?.accountId;
  const prefs = useListPrefs(ownerId ? [ownerId] : accountIds, folderKeyOfScope(selection));
  useToldMarks(accounts);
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
    { ...keysOfMail(mailbox, scope), onCompose: composeNew, onSearch: () => selectWords(searchRef.current) },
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
