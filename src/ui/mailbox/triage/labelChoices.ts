/** What can be put on a conversation as a label, in the provider's own sense of the word. */
import type { FolderTreeItem } from '../../../data/live/folderNavigation.ts';
import type { LabelCatalogResult } from '../../../data/readerPort.ts';
import type { FolderRole } from '../../../engine/mail.ts';
import { isGmailFolderTree } from '../folders/unifiedFolders.ts';

export interface LabelChoice {
  key: string;
  name: string;
  role: FolderRole;
  /** No folder, whatever it is called. */
  isCategory?: true;
}

export interface LabelChoices {
  title: string;
  choices: LabelChoice[];
}

export interface LabelledAccount {
  catalog: LabelCatalogResult;
  folders: readonly FolderTreeItem[];
}

/** Null for a mailbox that has folders only. */
export function labelChoicesFor({ catalog, folders }: LabelledAccount): LabelChoices | null {
  const ownLabels = () => ({ title: 'Apply label', choices: labelsIn(folders, []) });
  switch (catalog.kind) {
    case 'none':
      // Over IMAP, Google's labels are folders.
      return isGmailFolderTree(folders) ? ownLabels() : null;
    case 'categories':
      return {
        title: 'Apply category',
        choices: catalog.labels.map(({ id, name }) => ({
          key: `cat:${id}`,
          name,
          role: { custom: name },
          isCategory: true,
        })),
      };
    case 'gmail':
      return ownLabels();
  }
}

function labelsIn(folders: readonly FolderTreeItem[], above: readonly string[]): LabelChoice[] {
  return folders.flatMap(({ key, role, label, system, selectable, children }) => {
    const path = [...above, label];
    const choice = { key: `lbl:${key}`, name: path.join(' / '), role: { custom: role } };
    return [...(system || !selectable ? [] : [choice]), ...labelsIn(children, path)];
  });
}
