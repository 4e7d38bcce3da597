/** One folder's counts, as they are now. They lie ready in the store, so each change of the list reads them again. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { createStore } from '../../ui/createStore.ts';
import type { FolderCounts } from '../threadLists.ts';
import type { ThreadBodyReaderSeam } from './dataSource.ts';
import type { ThreadCollection } from './threadCollection.ts';

/** With `unknown` the read failed, and the numbers say nothing. */
export type ShownFolderCounts = FolderCounts & { unknown?: true };

type CountsReader = Pick<ThreadBodyReaderSeam, 'folderCounts'>;

export const unknownFolderCounts = (folder: string): ShownFolderCounts => ({
  folder,
  total: 0,
  unread: 0,
  unknown: true,
});

export function createFolderCountsStore(reader: CountsReader, collection: ThreadCollection, folder: string) {
  const { snapshot, subscribe, set } = createStore<ShownFolderCounts>({ folder, total: 0, unread: 0 });
  let readVersion: number;

  function read(): void {
    const version = collection.version();
    readVersion = version;
    // The counts before stand until the next are here, and an answer to an older question is dropped.
    const show = (counts: ShownFolderCounts) => readVersion === version && set(counts);
    try {
      const answer = reader.folderCounts(folder);
      if (answer instanceof Promise) answer.then(show, () => show(unknownFolderCounts(folder)));
      else show(answer);
    } catch {
      show(unknownFolderCounts(folder));
    }
  }
  read();

  return {
    snapshot,
    subscribe,
    /** Until the function that it returns is called. */
    follow(): () => void {
      if (readVersion !== collection.version()) read();
      return collection.subscribe(read);
    },
  };
}

export function useFolderCounts(reader: CountsReader, collection: ThreadCollection, folder: string): ShownFolderCounts {
  const counts = useMemo(() => createFolderCountsStore(reader, collection, folder), [reader, collection, folder]);
  useEffect(() => counts.follow(), [counts]);
  return useSyncExternalStore(counts.subscribe, counts.snapshot);
}
