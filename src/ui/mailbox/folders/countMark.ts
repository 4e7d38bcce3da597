/** What stands at the end of a folder's row. Only the Inbox says how much is new: everywhere else a number would nag. */
import type { UnifiedFolderItem } from './folderModel.ts';
import { countText, type SidebarCount } from './sidebarViews.ts';

export interface CountMark {
  look: 'loud' | 'quiet' | 'dot';
  text: string;
  /** For screen readers. */
  name: string;
}

type Counted = Pick<UnifiedFolderItem, 'role' | 'total' | 'unread' | 'countUnknown' | 'wellKnown' | 'selectable'>;

export function markOfCount(count: SidebarCount, look: CountMark['look'], noun: string): CountMark | null {
  const text = countText(count);
  if (text === '') return null;
  if (count === 'unknown') return { look: 'quiet', text, name: 'count unavailable' };
  return { look, text: look === 'dot' ? '' : text, name: `${text} ${noun}` };
}

/** `isMain` for the row that stands for all mailboxes in scope. */
export function markOfFolder(folder: Counted, isMain: boolean): CountMark | null {
  const { role, total, unread, countUnknown, wellKnown, selectable } = folder;
  const known = (count: number): SidebarCount => (countUnknown ? 'unknown' : count);
  if (role === 'inbox') return markOfCount(known(unread), isMain ? 'loud' : 'quiet', 'unread');
  if (role === 'drafts') return markOfCount(known(total), 'quiet', total === 1 ? 'draft' : 'drafts');
  return wellKnown || !selectable ? null : markOfCount(known(unread), 'dot', 'unread');
}
