/** Asks for the name under which a search stands beside the mailboxes. */
import { useState } from 'react';
import { NameDialog } from './NameDialog.tsx';
import { MAX_SAVED_SEARCHES, useSavedSearches, type ClassicSavedSearch } from './savedSearches.ts';

export interface SavedSearchDialogProps {
  /** A new one has neither an id nor a name. */
  search: Pick<ClassicSavedSearch, 'query'> & Partial<ClassicSavedSearch>;
  onClose(): void;
}

export function SavedSearchDialog({ search: { id, name: known, query }, onClose }: SavedSearchDialogProps) {
  const { add, rename } = useSavedSearches();
  const [fault, setFault] = useState<string>();

  const save = (name: string) => {
    if (!name.trim()) return setFault('Give the search a name.');
    if (id !== undefined) rename(id, name);
    else if (!add(name, query)) return setFault(`${MAX_SAVED_SEARCHES} searches are saved already: remove one first.`);
    onClose();
  };

  return (
    <NameDialog
      {...(id === undefined ? { title: 'Save search', action: 'Save' } : { title: 'Rename search', action: 'Rename' })}
      known={known ?? query}
      hint={`Finds “${query}”`}
      fault={fault}
      onName={save}
      onClose={onClose}
    />
  );
}
