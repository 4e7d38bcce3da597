/**
 * What an agent may do to mail. It may sort it, and never delete or hide it: letters can give an agent orders. Folders are
 * judged by what they are for, whatever they are called.
 */
import { AGENT_REFUSALS } from '../../src/engine/failures.ts';
import { folderKey, isWellKnownRole, type FolderRole } from '../../src/engine/mail.ts';
import { SNOOZED_PREFIX, type MailTaskOp, type MailTaskWire } from '../../src/engine/tasks.ts';
import { IMPORTED_PATH } from '../import/importedMail.ts';
import { isBin } from '../store/wishes.ts';
import type { MailStore } from '../store/types.ts';

const ALLOWED: ReadonlySet<MailTaskOp> = new Set([
  'save_draft',
  'set_unread',
  'set_starred',
  'archive',
  'move',
  'add_label',
  'remove_label',
  'create_folder',
  'rename_folder',
  'delete_folder',
  'set_focused_override',
] as const);

/** Why an agent may not do this, if it may not. A label is told apart from a category by `as`. */
export function refusalToAgent(
  store: Pick<MailStore, 'folders' | 'copies'>,
  accountId: string,
  task: MailTaskWire,
): string | undefined {
  if (!ALLOWED.has(task.op)) return AGENT_REFUSALS.not_for_agents;
  const folders = store.folders(accountId);
  const folderAt = (path: string | null) => folders.find((folder) => folder.path === path);
  /** Some servers empty the folders within a bin along with it. */
  const isWithinBin = (path: string | null): boolean => {
    const folder = folderAt(path);
    return folder !== undefined && (isBin(folder.key) || isWithinBin(folder.parentPath));
  };
  const find = (key: string) => folders.find((folder) => folder.key === key) ?? folderAt(key);

  const destinationRefusal = (to: FolderRole): string | undefined => {
    const key = folderKey(to);
    if (key.startsWith(SNOOZED_PREFIX)) return AGENT_REFUSALS.no_snooze;
    const folder = find(key);
    if (isBin(key) || isWithinBin(folder?.path ?? null)) return AGENT_REFUSALS.no_bin;
    // A server may take another spelling of a name for the same folder, so only names that it has told count.
    return folder || isWellKnownRole(key) || key === IMPORTED_PATH ? undefined : AGENT_REFUSALS.no_folder;
  };

  switch (task.op) {
    case 'move':
      return destinationRefusal(task.to);
    case 'add_label':
      return task.as === 'category' ? undefined : destinationRefusal(task.label);
    case 'remove_label': {
      if (task.as === 'category') return undefined;
      const key = folderKey(task.label);
      const path = find(key)?.path ?? key;
      const others = store.copies(task.message_id).filter((copy) => copy.path !== path);
      return others.length > 0 && others.every((copy) => isWithinBin(copy.path)) ? AGENT_REFUSALS.no_bin : undefined;
    }
    case 'rename_folder':
    case 'delete_folder': {
      const folder = folderAt(task.key);
      return folder && isWellKnownRole(folder.key) ? AGENT_REFUSALS.system_folder : undefined;
    }
    default:
      return undefined;
  }
}
