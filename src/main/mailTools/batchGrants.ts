/** Which changes the user may allow for a while, in one chat: the same one again, to the same place, and never one that hides mail. */
import { isFilledText, isRecord } from '../../../bridge/values.ts';
import type { FolderTreeNode } from '../../data/threadLists.ts';
import { QUARANTINE_FOLDER } from '../../engine/tasks.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';
import type { BatchScope } from './mailTool.ts';

export const NEVER_BATCH_ROLES: ReadonlySet<string> = new Set(['trash', 'spam', 'junk']);
/** Folders that other programs made may tell what they are by their name alone. */
const NEVER_BATCH_FOLDER_NAME =
  /\b(?:trash|spam|junk|deleted (?:items|messages)|bin|papelera|cestino|papierkorb|corbeille|lixeira|prullenbak|no deseado|ind[ée]sirables?)\b/i;

/** What is set aside hides mail too. */
const isNeverBatched = (name: string) => name.includes(QUARANTINE_FOLDER) || NEVER_BATCH_FOLDER_NAME.test(name);

export interface Batch {
  scope: BatchScope;
  /** The same for the same change alone. */
  key: string;
}

export const isLabelRemoved = ({ action, remove }: ToolArguments): boolean => action === 'remove' || remove === true;

/** The folder or label that a change names. */
export const placeOf = (tool: string, args: ToolArguments): unknown =>
  tool === 'mail_move' ? args['to'] : tool === 'mail_label' ? args['label'] : undefined;

/** As the store would look for it. */
export function placeName(place: unknown): string {
  const name = isRecord(place) ? place['custom'] : place;
  return isFilledText(name) ? name : '';
}

/** Some servers name a folder by its path, others by a text that says nothing. */
export const foldersNamed = (place: unknown, folders: readonly FolderTreeNode[]): FolderTreeNode[] => {
  const name = placeName(place);
  return folders.filter(
    ({ scope_key, display_name, role }) =>
      scope_key === name || display_name === name || (typeof place === 'string' && role === name),
  );
};

/** Some servers empty the folders within a bin along with it. */
export const isInBin = ({ role, parent }: FolderTreeNode, folders: readonly FolderTreeNode[]): boolean =>
  NEVER_BATCH_ROLES.has(role) || folders.some((folder) => folder.scope_key === parent && isInBin(folder, folders));

function destinationOf(place: unknown): { key: string; label: string } | null {
  const name = placeName(place);
  const label = name.trim();
  if (!label || isNeverBatched(label)) return null;
  if (typeof place !== 'string') return { key: JSON.stringify({ custom: name }), label };
  if (NEVER_BATCH_ROLES.has(label.toLowerCase())) return null;
  return { key: JSON.stringify(name), label: label[0]!.toUpperCase() + label.slice(1) };
}

const SEPARATOR = '\0';

export function batchScopeOf(tool: string, args: ToolArguments): Batch | null {
  const account = typeof args['account_id'] === 'string' ? args['account_id'] : '';
  if (tool === 'mail_archive') {
    return { scope: { action: 'archive', target: 'Archive' }, key: [account, 'archive'].join(SEPARATOR) };
  }
  const destination = destinationOf(placeOf(tool, args));
  if (!destination) return null;
  const action = tool === 'mail_move' ? 'move' : isLabelRemoved(args) ? 'remove_label' : 'add_label';
  return {
    scope: { action, target: destination.label },
    key: [account, action, destination.key].join(SEPARATOR),
  };
}

/** Only for a folder about which there is no doubt. */
export function batchFolderAllowed(place: unknown, folders: readonly FolderTreeNode[]): boolean {
  const [folder, ...others] = foldersNamed(place, folders);
  if (!folder || others.length > 0 || !placeName(place)) return false;
  const { selectable, role, scope_key, display_name } = folder;
  return (
    selectable === 1 &&
    typeof role === 'string' &&
    !NEVER_BATCH_ROLES.has(role) &&
    ![scope_key, display_name].some(isNeverBatched)
  );
}

/** Kept in memory alone. */
export function createBatchGrants(now: () => number) {
  const expiries = new Map<string, number>();
  return {
    holds(key: string): boolean {
      const isValid = (expiries.get(key) ?? 0) > now();
      if (!isValid) expiries.delete(key);
      return isValid;
    },
    allow: (key: string, forMs: number) => void expiries.set(key, now() + forMs),
    revoke: (key: string) => void expiries.delete(key),
    revokeAll: () => expiries.clear(),
  };
}

export const grantKey = (conversation: string, tool: string, { key }: Batch): string =>
  [conversation, tool, key].join(SEPARATOR);
