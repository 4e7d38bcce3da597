/** The menu of a right click, made from what lies under the pointer. */
import type { ContextMenuFacts, MenuItemTemplate } from '../../runtime/desktop.ts';
import { isSafeExternalUrl } from '../../shared/externalUrl.ts';

const MAX_SUGGESTIONS = 5;
const separator: MenuItemTemplate = { type: 'separator' };

export interface ContextMenuPorts {
  replaceMisspelling(word: string): void;
  copyText(text: string): void;
}

/**
 * Selected text on a link gives Copy, a separator and Copy Link; a link alone gets no separator.
 * With nothing to offer the list is empty, and `guardAppPage` then opens no menu.
 */
export function contextMenuFor(facts: ContextMenuFacts, ports: ContextMenuPorts): MenuItemTemplate[] {
  const items = facts.isEditable ? editingItems(facts, ports) : [];
  // In an editable field `editingItems` has already added a copy item.
  if (!facts.isEditable && facts.selectionText !== '') items.push({ role: 'copy' });
  if (isSafeExternalUrl(facts.linkUrl)) {
    if (items.length > 0) items.push(separator);
    items.push({ label: 'Copy Link', click: () => ports.copyText(facts.linkUrl) });
  }
  return items;
}

/**
 * Cut, copy and paste are listed even when they can't be used, only disabled, so the menu of an
 * editable field is never empty.
 */
function editingItems(
  { spellingSuggestions, editFlags }: ContextMenuFacts,
  { replaceMisspelling }: ContextMenuPorts,
): MenuItemTemplate[] {
  const suggestions = spellingSuggestions
    .slice(0, MAX_SUGGESTIONS)
    .map((word): MenuItemTemplate => ({ label: word, click: () => replaceMisspelling(word) }));
  return [
    ...suggestions,
    ...(suggestions.length > 0 ? [separator] : []),
    { role: 'cut', enabled: editFlags.canCut },
    { role: 'copy', enabled: editFlags.canCopy },
    { role: 'paste', enabled: editFlags.canPaste },
  ];
}
