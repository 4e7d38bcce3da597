/**
 * Where the mail of all mailboxes in scope lies: system folders, views, saved searches, each mailbox alone, and the
 * folders that users made. One listener on the list serves all rows, so that hundreds of them cost nothing.
 */
import { useEffect, useMemo, useRef, useState, useSyncExternalStore, type DragEvent, type MouseEvent } from 'react';
import type { ExecuteTaskCommand } from '../../../../bridge/gates.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import { onMailboxRemoved } from '../../mailboxRemovals.ts';
import type { MenuEntry } from '../../design/Menu.tsx';
import type { TaskOutcome } from '../../mailTasks.ts';
import { toasts } from '../../toast/toasts.ts';
import { isPlatformAccountId } from '../accountLoad.ts';
import type { ListScopeSelection } from '../listScope.ts';
import { markOfCount, markOfFolder } from './countMark.ts';
import { createDisclosures } from './disclosures.ts';
import { FolderDialog, type FolderQuestion } from './FolderDialogs.tsx';
import type { AccountFolderSource, FolderTrees, UnifiedFolderItem } from './folderModel.ts';
import { FolderRows } from './FolderRows.tsx';
import { keepEqual } from './keepEqual.ts';
import { OwnFolders } from './OwnFolders.tsx';
import { QuotaMeter } from './QuotaMeter.tsx';
import type { QuotaStore } from './quotaStore.ts';
import { createRowDrops } from './rowDrops.ts';
import { handleRowKey, useRowTabStop } from './rowFocus.ts';
import { useRowMenu } from './RowMenu.tsx';
import { RowMenuButton } from './RowMenuButton.tsx';
import { folderMenu, newFolderMenu } from './rowMenus.ts';
import { SavedSearchDialog } from './SavedSearchDialog.tsx';
import { useSavedSearches, type ClassicSavedSearch } from './savedSearches.ts';
import { useSidebarAccountMeta } from './sidebarMeta.ts';
import { currentRowKey, findFolder, INBOX_ROW, mainFolders, systemFoldersOf } from './sidebarModel.ts';
import { SidebarRow } from './SidebarRow.tsx';
import { buildSidebarViews, type SidebarViewRow } from './sidebarViews.ts';
import { unifyFolderTrees } from './unifiedFolders.ts';
import { useClassicPrefs } from './useClassicPrefs.ts';
import { moveFocus } from '../../focus.ts';

export interface MailboxSidebarProps {
  /** Those in scope, as are `sources`. */
  accounts: readonly AccountSummary[];
  accountFilter: AccountId | null;
  /**
   * Null means the Inbox of the scope, as in `onSelect`. The parent owns it: a click only reports,
   * and the mark moves when a new value comes down.
   */
  selection: ListScopeSelection | null;
  sources: readonly AccountFolderSource[];
  /**
   * While its status is loading, only the main rows are drawn.
   */
  trees: FolderTrees;
  quotas?: QuotaStore;
  isReadOnly(accountId: AccountId): boolean;
  /** Null for the Inbox of the scope. */
  onSelect(selection: ListScopeSelection | null): void;
  /** The Inbox of one that has no folders here. */
  onSelectMailbox(accountId: AccountId): void;
  onSelectView(row: SidebarViewRow): void;
  onSelectSavedSearch(query: string): void;
  /** The ids of the dragged conversations, one a line. */
  onDropThread(threadId: string, target: UnifiedFolderItem): void;
  runTask(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome>;
  /**
   * Without it the Attachments row is left out.
   */
  onOpenAttachments?(): void;
}

/** Rows that stand for no folder. */
const MORE_ROW = 'sidebar::more';
const ATTACHMENTS_ROW = 'sidebar::attachments';
const OWN_FOLDERS_ROW = 'sidebar::folders';
/**
 * The account id follows this prefix. `toggle` and `open` cut it off again, so "account::a1"
 * becomes "a1".
 */
const ACCOUNT_ROW = 'account::';
const SEARCH_ROW = 'search::';

/**
 * Empty for an element outside the rows, which `handleClick` takes as nothing to do.
 */
const keyOfLine = (element: Element): string => element.closest<HTMLElement>('.folder-line')?.dataset['row'] ?? '';
/**
 * The row's main button, found from anything in the same line, such as its menu button. Menus are
 * tied to this one.
 */
const rowOf = (element: Element) => element.closest('.folder-line')?.querySelector<HTMLElement>('.folder') ?? null;

/**
 * Each row carries its key in `data-row`, and the handlers on the list turn an event's target back
 * into that key. `toggle`, `open` and `menuOf` then look up what the key stands for, so a new kind
 * of row needs a key that clashes with no other and a branch in these functions.
 */
export function MailboxSidebar(props: MailboxSidebarProps) {
  const { accounts, selection, sources, trees, quotas, isReadOnly, onOpenAttachments } = props;
  const listRef = useRef<HTMLDivElement>(null);
  const folders = useUnifiedFolders(sources);
  // Kept while `accounts` is the same, since the views are built again whenever this array is a
  // new one.
  const accountIds = useMemo(() => accounts.map(({ accountId }) => accountId), [accounts]);
  const metas = useSidebarAccountMeta(accountIds);
  const views = useMemo(
    () => buildSidebarViews(accountIds.map((accountId) => ({ accountId, meta: metas[accountId] ?? {} }))),
    [accountIds, metas],
  );
  const searches = useSavedSearches();
  // Made once for each mounted sidebar. `subscribe` and `snapshot` must stay the same functions,
  // or React would subscribe again after each drawing.
  const [disclosures] = useState(() => createDisclosures());
  const { isMoreOpen, openAccountIds, turnedKeys } = useSyncExternalStore(disclosures.subscribe, disclosures.snapshot);
  // What `onMailboxRemoved` returns is the effect's cleanup, so the listener goes when the sidebar
  // does.
  useEffect(() => onMailboxRemoved(disclosures.forgetAccount), [disclosures]);
  const { isOwnOpen, toggleOwn, pinnedKeys, togglePin } = useClassicPrefs(accounts.length > 0);
  const [question, setQuestion] = useState<FolderQuestion | null>(null);
  const [renamed, setRenamed] = useState<ClassicSavedSearch | null>(null);
  const rowMenu = useRowMenu();
  const [drops] = useState(createRowDrops);
  const followFocus = useRowTabStop(listRef);

  const turned = useMemo(() => new Set(turnedKeys), [turnedKeys]);
  const own = useMemo(() => folders.sections.flatMap(({ items }) => items), [folders]);
  // Pins keep the order of `pinnedKeys`. A key whose folder is not among the own folders yields no
  // row but stays in the preferences, so the pin shows again when the folder comes back. The copy
  // has depth 0 and no children, because a pin is one flat row without its subtree.
  const pinned = useMemo(
    () =>
      pinnedKeys.flatMap((key) => {
        const folder = findFolder(own, key);
        return folder ? [{ ...folder, depth: 0, children: [] }] : [];
      }),
    [pinnedKeys, own],
  );
  // With a single mailbox this is empty, so the Accounts section is not drawn: its folders would
  // only repeat the main rows. From two on, each gets its own system folders.
  const mailboxes = useMemo(
    () =>
      accounts.length < 2
        ? []
        : accounts.map((account) => ({ account, items: systemFoldersOf(folders, account.accountId) })),
    [accounts, folders],
  );
  const main = mainFolders(folders, sources, trees.status === 'loading');
  const currentKey = currentRowKey(selection, accounts.length);
  // Asks for pins that are drawn, not for keys in the preferences. If the current folder has a pin
  // on screen, the own folders below get no current key, so it isn't marked twice.
  const isPinned = (key: string) => pinned.some((folder) => folder.key === key);
  const isViewCurrent = selection?.view !== undefined;
  const rows = { turnedKeys: turned, isReadOnly };

  // The first match wins, in the order main, own, single mailboxes. A pinned row has the key of
  // its original, so this returns the original with its children and depth, not the flat copy.
  const folderAt = (key: string) => findFolder([...main, ...own, ...mailboxes.flatMap(({ items }) => items)], key);

  /** Read in the cloud, it has its Inbox alone. */
  const isFolderless = (accountId: AccountId) =>
    isPlatformAccountId(accountId) && mailboxes.some((one) => one.account.accountId === accountId && !one.items.length);

  // Fixed keys and the account prefix are tested first, because whatever is left is taken for a
  // folder's key.
  function toggle(key: string): void {
    if (key === MORE_ROW) disclosures.toggleMore();
    else if (key === OWN_FOLDERS_ROW) toggleOwn();
    else if (key.startsWith(ACCOUNT_ROW)) disclosures.toggleAccount(key.slice(ACCOUNT_ROW.length));
    else disclosures.toggleFolder(key);
  }

  // The cases go from the most specific to the least, and toggling is what remains. A folder that
  // can't be selected and opens no merged list, such as one that only holds others, opens or
  // closes its rows instead. So does the row of a mailbox that has folders here, while one without
  // any goes to its Inbox.
  function open(key: string): void {
    const view = views.find((row) => row.key === key);
    const search = searches.list.find(({ id }) => SEARCH_ROW + id === key);
    const folder = folderAt(key);
    if (view) props.onSelectView(view);
    else if (search) props.onSelectSavedSearch(search.query);
    else if (key === INBOX_ROW) props.onSelect(null);
    else if (key === ATTACHMENTS_ROW) onOpenAttachments?.();
    else if (folder && (folder.selectable || folder.opensMergedList)) {
      // For a merged list the account id is null, as no single mailbox holds it.
      props.onSelect({ item: folder, accountId: folder.accountId });
    } else if (isFolderless(key.slice(ACCOUNT_ROW.length))) props.onSelectMailbox(key.slice(ACCOUNT_ROW.length));
    else toggle(key);
  }

  // An empty result means that the row has no menu. `handleContextMenu` relies on this to leave
  // the browser's own menu alone.
  function menuOf(key: string): MenuEntry[] {
    const ports = { ask: setQuestion, isReadOnly, togglePin };
    if (key === OWN_FOLDERS_ROW) {
      // The unified accounts are given their labels from the sources here, matched by account id,
      // with an empty label where no source fits.
      const labels = new Map(sources.map(({ accountId, label }) => [accountId, label]));
      const holders = folders.accounts.map((one) => ({ ...one, label: labels.get(one.accountId) ?? '' }));
      return newFolderMenu(holders, ports);
    }
    const search = searches.list.find(({ id }) => SEARCH_ROW + id === key);
    if (search) {
      return [
        { label: 'Rename…', icon: 'edit', onSelect: () => setRenamed(search) },
        { label: 'Remove', icon: 'delete', onSelect: () => removeSearch(search) },
      ];
    }
    const folder = folderAt(key);
    // A merged folder has no account id, so it finds no holder and gets no menu.
    const holder = folders.accounts.find(({ accountId }) => accountId === folder?.accountId);
    return folder && holder ? folderMenu(folder, { noun: holder.noun, isPinned: pinnedKeys.includes(key) }, ports) : [];
  }

  // Undo adds the search anew from its name and query. The old id is not handed back, so nothing
  // should hold on to it.
  function removeSearch({ id, name, query }: ClassicSavedSearch): void {
    searches.remove(id);
    toasts.success(`Removed “${name}”`, { undo: { onUndo: () => void searches.add(name, query) } });
  }

  // The target may be an icon or a text element inside a button, hence the search upwards. Clicks
  // between rows, on headings or on notes find no key or no button and do nothing.
  function handleClick({ target }: MouseEvent): void {
    if (!(target instanceof Element)) return;
    const key = keyOfLine(target);
    const button = target.closest<HTMLElement>('button');
    if (!key || !button) return;
    // `data-does` tells the small buttons of a line from the row itself, which has neither value
    // and so opens.
    if (button.dataset['does'] === 'toggle') toggle(key);
    else if (button.dataset['does'] === 'menu') openMenu(button, key);
    else open(key);
  }

  // The menu belongs to the row but is placed at the button that was pressed. On the heading of
  // the own folders, a menu with a single entry would be a needless step, so that entry runs at
  // once. Elsewhere a lone entry still shows as a menu.
  function openMenu(button: HTMLElement, key: string): void {
    const row = rowOf(button) ?? button;
    const entries = menuOf(key);
    const [only] = entries;
    // The last two checks also narrow the type: an entry without `onSelect` has nothing to run and
    // must go through the menu.
    if (entries.length !== 1 || key !== OWN_FOLDERS_ROW || !only || !('onSelect' in only)) {
      return rowMenu.open(row, entries, button.getBoundingClientRect());
    }
    // The button hides once the focus has left its row, so the row is what a dialog gives it back to.
    moveFocus(row);
    // Runs after the focus has moved, since a dialog opened from here notes where the focus was.
    only.onSelect();
  }

  /** Also what the keyboard's menu key and Shift+F10 cause. */
  function handleContextMenu(event: MouseEvent): void {
    const row = event.target instanceof Element ? rowOf(event.target) : null;
    const entries = row ? menuOf(keyOfLine(row)) : [];
    if (!row || entries.length === 0) return;
    // Comes after the check for entries, so that rows without a menu keep the browser's.
    event.preventDefault();
    // Button 2 is the right one. From the keyboard the event's position says nothing about a
    // pointer, so the menu is placed at the row. A DOMRect made from two numbers has no width or
    // height, which makes it a point.
    const isByPointer = event.button === 2;
    rowMenu.open(row, entries, isByPointer ? new DOMRect(event.clientX, event.clientY) : row.getBoundingClientRect());
  }

  /** A refusal, too, may come from folders that were made on another device, of which the engine doesn't tell. */
  const runTask: MailboxSidebarProps['runTask'] = async (accountId, task) => {
    // Awaited first, so that the folders are read again only after the task has had its effect.
    // The dialog gets the outcome unchanged.
    const outcome = await props.runTask(accountId, task);
    trees.refresh(accountId);
    return outcome;
  };

  // Views, saved searches and headings have keys that belong to no folder, so a drop on them ends
  // here.
  function dropOn(line: HTMLElement, threadId: string): void {
    const folder = folderAt(keyOfLine(line));
    if (folder) props.onDropThread(threadId, folder);
  }

  // Serves both entering and moving over a row. The callback toggles the line it is given, so
  // closed folders can be opened during a drag.
  const holdOver = (event: DragEvent<HTMLElement>) => drops.hold(event, (line) => toggle(keyOfLine(line)));
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- the rows are buttons */}
      <div
        ref={listRef}
        className="folders"
        onClick={handleClick}
        onContextMenu={handleContextMenu}
        onFocus={(event) => followFocus(event.target)}
        onKeyDown={(event) => handleRowKey(event, (row) => toggle(keyOfLine(row)))}
        // A quick hand enters a row and lets go there, without another move over it.
        onDragEnter={holdOver}
        onDragOver={holdOver}
        onDragLeave={drops.leave}
        onDrop={(event) => drops.drop(event, dropOn)}
      >
        <FolderRows {...rows} items={main} currentKey={currentKey} isMain />
        {/* The folders that come would push it away from under the pointer. */}
        {trees.status !== 'loading' && (
          <>
            {pinned.length > 0 && <FolderRows {...rows} items={pinned} currentKey={currentKey} />}
            <ul>
              {onOpenAttachments && (
                <li>
                  <SidebarRow rowKey={ATTACHMENTS_ROW} label="Attachments" icon="attachments" />
                </li>
              )}
              {views.length > 0 && (
                <li>
                  <SidebarRow
                    rowKey={MORE_ROW}
                    label="More"
                    icon={isMoreOpen ? 'chevron-down' : 'chevron-end'}
                    isOpen={isMoreOpen}
                    opensOnlyRows
                    isCurrent={isViewCurrent && !isMoreOpen}
                  />
                  {isMoreOpen && <ViewRows views={views} currentKey={currentKey} />}
                </li>
              )}
            </ul>
            {searches.list.length > 0 && (
              <section aria-label="Saved searches">
                <h3>Saved searches</h3>
                <ul>
                  {searches.list.map(({ id, name }) => (
                    <li key={id}>
                      <SidebarRow
                        rowKey={SEARCH_ROW + id}
                        label={name}
                        icon="search"
                        menuLabel={`Actions for ${name}`}
                      />
                    </li>
                  ))}
                </ul>
              </section>
            )}
            {mailboxes.length > 0 && (
              <section aria-label="Accounts">
                <h3>Accounts</h3>
                <ul>
                  {mailboxes.map(({ account: { accountId, displayName }, items }) => {
                    // A folderless mailbox gets no toggle, and a stored open state for it is
                    // ignored.
                    const hasRows = !isFolderless(accountId);
                    const isOpen = hasRows && openAccountIds.includes(accountId);
                    const source = sources.find((one) => one.accountId === accountId);
                    const inbox = items.find(({ role }) => role === 'inbox');
                    // A failed reading counts as unread only if no Inbox is at hand. If folders
                    // are still there despite the failure, the Inbox keeps its own mark.
                    const isUnread = source?.failed === true && !inbox;
                    // The mark is for the closed row only. Once open, the Inbox row inside shows
                    // its own, and the mailbox row passes null.
                    const mark = isUnread
                      ? markOfCount('unknown', 'quiet', '')
                      : inbox
                        ? markOfFolder(inbox, false)
                        : null;
                    return (
                      <li key={accountId}>
                        <SidebarRow
                          rowKey={ACCOUNT_ROW + accountId}
                          label={displayName}
                          accountColor={source?.color ?? 'currentcolor'}
                          isOpen={hasRows ? isOpen : undefined}
                          opensOnlyRows
                          isCurrent={!isOpen && items.some(({ key }) => key === currentKey)}
                          mark={isOpen ? null : mark}
                        />
                        {isOpen && <FolderRows {...rows} items={items} currentKey={currentKey} />}
                        {isOpen && quotas && <QuotaMeter store={quotas} accountId={accountId} />}
                      </li>
                    );
                  })}
                </ul>
              </section>
            )}
            <OwnFolders
              {...rows}
              rowKey={OWN_FOLDERS_ROW}
              folders={folders}
              sources={sources}
              trees={trees}
              metas={metas}
              isOpen={isOwnOpen}
              currentKey={isPinned(currentKey) ? null : currentKey}
            />
          </>
        )}
        <RowMenuButton listRef={listRef} />
      </div>
      {rowMenu.menu}
      {question && <FolderDialog question={question} runTask={runTask} onClose={() => setQuestion(null)} />}
      {renamed && <SavedSearchDialog search={renamed} onClose={() => setRenamed(null)} />}
    </>
  );
}

/**
 * Drawn only while More is open. When it is closed, the More row itself is marked if a view is
 * current.
 */
function ViewRows({ views, currentKey }: { views: readonly SidebarViewRow[]; currentKey: string }) {
  return (
    <ul>
      {views.map(({ key, label, icon, count }) => (
        <li key={key}>
          <SidebarRow
            rowKey={key}
            label={label}
            icon={icon}
            depth={1}
            isCurrent={key === currentKey}
            mark={markOfCount(count, 'quiet', 'unread')}
          />
        </li>
      ))}
    </ul>
  );
}

/** A new list of the same mailboxes is no news, and rows whose folder has not changed are not drawn again. */
function useUnifiedFolders(sources: readonly AccountFolderSource[]) {
  // The sources are kept beside their result, so that the next drawing can tell whether the result
  // still holds.
  const [folders, setFolders] = useState(() => ({ sources, unified: unifyFolderTrees(sources) }));
  // Compares the sources one by one by identity and in order. A new array with the same objects
  // passes; a changed order or one replaced source does not.
  const isSame =
    sources.length === folders.sources.length && sources.every((source, index) => source === folders.sources[index]);
  if (isSame) return folders.unified;
  const unified = keepEqual(folders.unified, unifyFolderTrees(sources));
  // Setting state while drawing makes React draw this component again at once, before its
  // children. That second pass finds the same sources and returns early, so the `isSame` check is
  // what prevents an endless loop.
  setFolders({ sources, unified });
  return unified;
}
