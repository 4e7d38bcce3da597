/** The list's name, its order and its filter. */
import type { ThreadListSort } from '../../../data/threadLists.ts';
import { Button } from '../../design/Button.tsx';
import { Menu } from '../../design/Menu.tsx';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { countText } from '../folders/sidebarViews.ts';
import { FOLDER_LIST_FILTERS, LIST_FILTER_LABELS, type FolderListFilter } from './listFilters.ts';

const SORTS: [sort: ThreadListSort, label: string][] = [
  ['date', 'Newest first'],
  ['sender', 'Sender'],
  ['subject', 'Subject'],
  ['unread-first', 'Unread first'],
];

export interface ListHeadProps {
  label: string;
  /** New conversations that wait until nobody points at the rows: who turns to this line sees them. */
  newCount?: number;
  sortKey?: ThreadListSort | undefined;
  /** How the order by date is called here. */
  dateSortLabel?: string | undefined;
  onSortChange?: ((sort: ThreadListSort) => void) | undefined;
  listFilter?: FolderListFilter | undefined;
  onListFilterChange?: ((filter: FolderListFilter) => void) | undefined;
}

export function ListHead({
  label,
  newCount = 0,
  sortKey = 'date',
  dateSortLabel,
  onSortChange,
  listFilter = 'all',
  onListFilterChange,
}: ListHeadProps) {
  const labelOf = ([sort, name]: (typeof SORTS)[number]) => (sort === 'date' && dateSortLabel) || name;
  const current = labelOf(SORTS.find(([sort]) => sort === sortKey)!);
  const trigger = (
    <Button look="quiet" size="small" aria-label={`Sort: ${current}`}>
      {current}
      <DirectedIcon name="chevron-down" />
    </Button>
  );
  const entries = SORTS.map((one) => ({
    label: labelOf(one),
    isChecked: one[0] === sortKey,
    onSelect: () => onSortChange?.(one[0]),
  }));
  return (
    <>
      <div className="list-head">
        <h2 aria-hidden="true">{label}</h2>
        {newCount > 0 && <span className="list-news">{`${countText(newCount)} new`}</span>}
        <Menu trigger={trigger} entries={entries} align="end" />
      </div>
      <div className="list-filters" role="group" aria-label="Filter" data-in-passing>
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
