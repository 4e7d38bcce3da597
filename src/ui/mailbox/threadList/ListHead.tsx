/** The list's name, its order and its filter. */
import type { ThreadListSort } from '../../../data/threadLists.ts';
import { Button } from '../../design/Button.tsx';
import { Menu } from '../../design/Menu.tsx';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { FOLDER_LIST_FILTERS, LIST_FILTER_LABELS, type FolderListFilter } from './listFilters.ts';

const SORTS: [sort: ThreadListSort, label: string][] = [
  ['date', 'Newest first'],
  ['sender', 'Sender'],
  ['subject', 'Subject'],
  ['unread-first', 'Unread first'],
];

export interface ListHeadProps {
  label: string;
  sortKey?: ThreadListSort | undefined;
  onSortChange?: ((sort: ThreadListSort) => void) | undefined;
  listFilter?: FolderListFilter | undefined;
  onListFilterChange?: ((filter: FolderListFilter) => void) | undefined;
}

export function ListHead({
  label,
  sortKey = 'date',
  onSortChange,
  listFilter = 'all',
  onListFilterChange,
}: ListHeadProps) {
  const current = SORTS.find(([sort]) => sort === sortKey)![1];
  const trigger = (
    <Button look="quiet" size="small" aria-label={`Sort: ${current}`}>
      {current}
      <DirectedIcon name="chevron-down" />
    </Button>
  );
  const entries = SORTS.map(([sort, name]) => ({
    label: name,
    isChecked: sort === sortKey,
    onSelect: () => onSortChange?.(sort),
  }));
  return (
    <>
      <div className="list-head">
        <h2 aria-hidden="true">{label}</h2>
        <Menu trigger={trigger} entries={entries} align="end" />
      </div>
      <div className="list-filters" role="group" aria-label="Filter">
        {FOLDER_LIST_FILTERS.map((filter) => (
          <button
            key={filter}
            type="button"
            aria-pressed={filter === listFilter}
            onClick={() => onListFilterChange?.(filter)}
          >
            {LIST_FILTER_LABELS[filter]}
          </button>
        ))}
      </div>
    </>
  );
}
