/** Turns a server's list of mailboxes into the folders of an account, whatever the server calls them. */
import type { ListResponse } from 'imapflow';
import { areGoogleLabels, isWellKnownRole, type WellKnownRole } from '../../src/engine/mail.ts';
import { LOCAL_MAILBOX_PREFIX, type DiscoveredFolder } from '../store/types.ts';

const ROLE_OF_USE: Record<string, WellKnownRole> = {
  '\\Inbox': 'inbox',
  '\\Sent': 'sent',
  '\\Drafts': 'drafts',
  '\\Junk': 'spam',
  '\\Trash': 'trash',
  '\\Archive': 'archive',
};

/** Searches that some servers show as mailboxes: every message in them lies in another mailbox too. */
const VIRTUAL_USES = ['\\Flagged', '\\Important', '\\All'];

/** The order in which folders are shown, and in which their mail is fetched. */
const ROLE_ORDER: WellKnownRole[] = ['inbox', 'drafts', 'sent', 'archive', 'spam', 'trash'];
const FIRST_CUSTOM = 100;
/** From here on a folder counts as one that the user has hidden at the provider. */
const FIRST_HIDDEN = 100_000;

/** `hidden` are the names of the user's hidden folders, where the provider tells them. Else the subscriptions do. */
export function describeFolders(listed: ListResponse[], hidden?: readonly string[]): DiscoveredFolder[] {
  // Where the server says nothing of a folder, the library goes by its name.
  const isTold = ({ specialUseSource }: ListResponse) => specialUseSource === 'extension';
  const keyOfUse = (use = '') => (use === '\\All' ? 'all' : (ROLE_OF_USE[use] ?? ''));
  const areLabels = areGoogleLabels(
    listed.filter(isTold).map(({ path, specialUse }) => ({ path, key: keyOfUse(specialUse) })),
  );
  // Archiving only takes a label away there, so archived mail lies in the mailbox of all mail and nowhere else.
  const isArchive = ({ specialUse }: ListResponse) => areLabels && specialUse === '\\All';
  const isVirtual = ({ flags, specialUse }: ListResponse) =>
    VIRTUAL_USES.some((use) => specialUse === use || flags.has(use));
  const roleOf = (entry: ListResponse): WellKnownRole | undefined => {
    if (entry.path.toUpperCase() === 'INBOX') return 'inbox';
    if (isArchive(entry)) return 'archive';
    return areLabels && !isTold(entry) ? undefined : ROLE_OF_USE[entry.specialUse ?? ''];
  };
  const shown = listed.filter(
    (entry) => (isArchive(entry) || !isVirtual(entry)) && !entry.path.startsWith(LOCAL_MAILBOX_PREFIX),
  );
  const paths = new Set(shown.map(({ path }) => path));
  const custom = shown.filter((entry) => !roleOf(entry)).sort((a, b) => a.path.localeCompare(b.path));
  // Servers subscribe to their own folders. Where the user never did to one of his, subscriptions say nothing.
  const hasSubscriptions = custom.some(({ subscribed }) => subscribed);
  const isHiddenByUser = ({ parent, name, subscribed }: ListResponse) =>
    hidden ? hidden.includes([...parent, name].join('/')) : hasSubscriptions && !subscribed;
  return shown.map((entry): DiscoveredFolder => {
    const { path, parentPath, name, flags } = entry;
    const role = roleOf(entry);
    const place = role ? ROLE_ORDER.indexOf(role) : FIRST_CUSTOM + custom.indexOf(entry);
    const isHidden = !role && isHiddenByUser(entry);
    return {
      path,
      // Many servers keep every folder below the Inbox; to the user those stand beside it.
      parentPath: parentPath && parentPath.toUpperCase() !== 'INBOX' && paths.has(parentPath) ? parentPath : null,
      displayName: role === 'inbox' ? 'Inbox' : name,
      key: role ?? customKey(path),
      selectable: !flags.has('\\Noselect') && !flags.has('\\NonExistent'),
      sortOrder: isHidden ? FIRST_HIDDEN + place : place,
    };
  });
}

/** A folder that merely has the name of a role must not be taken for it. */
function customKey(path: string): string {
  return isWellKnownRole(path) ? `folder:${path}` : path;
}

/** Inbox first, then what people look at, and last what they threw away. */
export function inFetchOrder(folders: DiscoveredFolder[]): DiscoveredFolder[] {
  const rank = ({ key, sortOrder }: DiscoveredFolder) =>
    key === 'spam' || key === 'trash' ? 2 * FIRST_HIDDEN + sortOrder : sortOrder;
  return folders.filter(({ selectable }) => selectable).sort((a, b) => rank(a) - rank(b));
}
