/** Asks for the name under which a search stands beside the mailboxes. */
import { useId, useState, type FormEvent } from 'react';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { TextField, useMarkedOnce } from '../../design/Field.tsx';
import { MAX_SAVED_SEARCHES, useSavedSearches, type ClassicSavedSearch } from './savedSearches.ts';

export interface SavedSearchDialogProps {
  /** A new one has neither an id nor a name. */
  search: Pick<ClassicSavedSearch, 'query'> & Partial<ClassicSavedSearch>;
  onClose(): void;
}

export function SavedSearchDialog({ search: { id, name: known, query }, onClose }: SavedSearchDialogProps) {
  const { add, rename } = useSavedSearches();
  const [name, setName] = useState(known ?? query);
  const [fault, setFault] = useState<string>();
  const formId = useId();
  const mark = useMarkedOnce();

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (!name.trim()) return setFault('Give the search a name.');
    if (id !== undefined) rename(id, name);
    else if (!add(name, query)) return setFault(`${MAX_SAVED_SEARCHES} searches are saved already: remove one first.`);
    onClose();
  };

  return (
    <Dialog
      title={id === undefined ? 'Save search' : 'Rename search'}
      width="narrow"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form={formId} look="primary">
            {id === undefined ? 'Save' : 'Rename'}
          </Button>
        </>
      }
    >
      <form id={formId} className="tavren-dialog-form" onSubmit={save}>
        <TextField
          onFocus={mark}
          label="Name"
          hint={`Finds “${query}”`}
          error={fault}
          value={name}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => setName(event.target.value)}
        />
      </form>
    </Dialog>
  );
}
