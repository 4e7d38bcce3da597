/** The list's name, what is new in it, its order and its filter. */
import { useEffect, useEffectEvent } from 'react';
import type { ThreadListSort } from '../../../data/threadLists.ts';
import { announce } from '../../design/Announcer.tsx';
import { Button } from '../../design/Button.tsx';
import { Menu } from '../../design/Menu.tsx';
import { leaveFocus } from '../../focus.ts';
import { DirectedIcon } from '../../graphics/direction.tsx';
import { countText } from '../folders/sidebarViews.ts';
import { listOfPage } from '../listFocus.ts';
import { FOLDER_LIST_FILTERS, LIST_FILTER_LABELS, type FolderListFilter } from './listFilters.ts';

const SORTS: [sort: ThreadListSort, label: string][] = [
  ['date', 'Newest first'],
  ['sender', 'Sender'],
  ['subject', 'Subject'],
  ['unread-first', 'Unread first'],
];

export interface ListHeadProps {
  label: string;
  /** New conversations out of sight: above the rows in view, or waiting until nobody points at these. */
  newCount?: number;
  onShowNew?: (() => void) | undefined;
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
  onShowNew,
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
        {newCount > 0 && <NewMail count={newCount} onShow={onShowNew} />}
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

/** What is gone a moment later, as below a pointer that moves on, is not worth a word. */
const TOLD_AFTER_MS = 2000;
/** Whoever has it goes on in the list when there is nothing new any more. */
const handOnFocus = (button: HTMLElement | null) => () => leaveFocus(button, listOfPage());

function NewMail({ count, onShow }: { count: number; onShow: (() => void) | undefined }) {
  const text = `${countText(count)} new`;
  const tell = useEffectEvent(() => announce(`${text} at the top of the list`));
  // Once, and not again for each that follows.
  useEffect(() => {
    const timer = setTimeout(() => tell(), TOLD_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <Button
      ref={handOnFocus}
      className="list-news"
      look="quiet"
      size="small"
      aria-label={`${text}, go to the top of the list`}
      onClick={onShow}
    >
      {text}
      <DirectedIcon name="chevron-up" />
    </Button>
  );
}
