import { useSyncExternalStore } from 'react';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { ThreadCollection } from './threadCollection.ts';

/** Newest first. A header that did not change is the same object as before. */
export function useThreadList(collection: ThreadCollection): readonly ThreadHeader[] {
  return useSyncExternalStore(collection.subscribe, collection.list);
}
