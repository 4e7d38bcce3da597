/** How the list of files was left. Whoever comes back from a message goes on there; the files themselves are read anew. */
import { createStore } from '../createStore.ts';
import { createThreadListState } from '../mailbox/threadList/listState.ts';
import { NO_CHOICES, type FacetChoices, type SortKey } from './attachmentsModel.ts';

export interface FilesPlace {
  choices: FacetChoices;
  sort: SortKey;
  /** The file whose details are open. */
  peekId: string | null;
}

export const FIRST_FILES_PLACE: FilesPlace = { choices: NO_CHOICES, sort: 'newest', peekId: null };

export const filesPlace = createStore(FIRST_FILES_PLACE);
export const filesCursor = createThreadListState();
