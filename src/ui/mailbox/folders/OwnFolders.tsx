/** The folders or labels that the users of the mailboxes made, and which mailbox would not tell of its own. */
import { DirectedIcon } from '../../graphics/direction.tsx';
import { isPlatformAccountId } from '../accountLoad.ts';
import type { AccountFolderSource, FolderTrees, UnifiedFolders } from './folderModel.ts';
import { FolderRows, type FolderRowsProps } from './FolderRows.tsx';
import type { SidebarAccountMetas } from './sidebarMeta.ts';
import { formatSidebarCount } from './sidebarViews.ts';
import { staysInCloud, whyNoFolders } from './unifiedFolders.ts';

/**
 * The props taken from `FolderRows` are passed on to it as they are. The three left out are
 * decided here, or don't apply to own folders.
 */
export interface OwnFoldersProps extends Omit<FolderRowsProps, 'items' | 'isMain' | 'areLabels'> {
  rowKey: string;
  folders: UnifiedFolders;
  sources: readonly AccountFolderSource[];
  trees: FolderTrees;
  metas: SidebarAccountMetas;
  isOpen: boolean;
}

/**
 * Holds no state. The heading carries the same class and data attributes as a folder row, so the
 * sidebar's listeners find its key and handle its toggle and menu.
 */
export function OwnFolders({ rowKey, folders, sources, trees, metas, isOpen, ...rows }: OwnFoldersProps) {
  // One mailbox without labels is enough to call them all folders. The length is checked because
  // `every` is true for an empty list, which would give the title Labels before there is any
  // account.
  const areLabels = folders.accounts.length > 0 && folders.accounts.every(({ gmail }) => gmail);
  const title = areLabels ? 'Labels' : 'Folders';
  // One mailbox that has folders or has finished answering is enough for a count. Until then the
  // heading shows a dash, since a zero would claim that there are none.
  const isAnswered = sources.some(({ accountId, items }) => {
    const status = trees.statusByAccount[accountId];
    return items.length > 0 || status === 'loaded' || status === 'empty';
  });
  // Only a discovery that is exactly null counts as under way; a mailbox without meta gives
  // undefined and doesn't. As soon as one folder is known, the count is shown instead.
  const isLooking = folders.customCount === 0 && sources.some(({ accountId }) => metas[accountId]?.discovery === null);
  // False when all mailboxes are read-only, or when there are none. The heading then has no
  // `data-menu`.
  const canAdd = sources.some(({ accountId }) => !rows.isReadOnly(accountId));
  // Keeps the list on screen even while the section is closed, so that a failure and its reload
  // button are not hidden.
  const hasFailure = sources.some(({ failed }) => failed);
  return (
    <section aria-label={title} className="folders-own">
      <h3
        className="folder-line"
        data-row={rowKey}
        data-menu={canAdd ? 'new' : undefined}
        data-menu-label={areLabels ? 'New label' : 'New folder'}
      >
        <button type="button" className="folder folder--heading" tabIndex={-1} aria-expanded={isOpen} data-in-passing>
          {title} <DirectedIcon name={isOpen ? 'chevron-down' : 'chevron-end'} />
          <span className="folder-mark folder-mark--quiet">
            {isAnswered && !isLooking ? formatSidebarCount(folders.customCount) : '—'}
          </span>
        </button>
      </h3>
      {(isOpen || hasFailure) && (
        <ul>
          {sources.map(({ accountId, label, failed, items }) => {
            // False while closed, so that only failed mailboxes remain: of three with one failure,
            // the closed section lists just that one, with its note and no rows.
            const section = isOpen && folders.sections.find((one) => one.accountId === accountId);
            if (!section && !failed) return null;
            return (
              <li key={accountId}>
                {sources.length > 1 && <h4>{label}</h4>}
                {failed && (
                  <div className="folder-note" role="note">
                    {isPlatformAccountId(accountId) && items.length === 0
                      ? whyNoFolders(accountId)
                      : 'Folders couldn’t be read'}
                    {!(isPlatformAccountId(accountId) && staysInCloud(accountId)) && (
                      <button type="button" className="text-button" onClick={() => trees.refresh(accountId)}>
                        Reload folders
                      </button>
                    )}
                  </div>
                )}
                {section && (
                  <FolderRows
                    {...rows}
                    items={section.items}
                    areLabels={folders.accounts.find((one) => one.accountId === accountId)?.gmail ?? false}
                  />
                )}
              </li>
            );
          })}
        </ul>
      )}
      {isOpen && isAnswered && !hasFailure && folders.sections.length === 0 && (
        <p className="folder-note">
          {isLooking ? `Looking for ${title.toLowerCase()}…` : `No ${title.toLowerCase()} yet`}
        </p>
      )}
    </section>
  );
}
