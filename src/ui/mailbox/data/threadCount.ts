/** How many conversations a list holds in the store, loaded or not. */
import { useEffect, useState } from 'react';
import { requestForScope } from '../../../data/readerPort.ts';
import type { ThreadListScope } from '../../../data/threadLists.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { narrowingOf, type ListQuery } from './useFeeds.ts';

/** While a list changes, it is counted when it rests. */
const REST_MS = 300;

/** Null while nobody knows, and where it could not be counted. Another `list` or another `reloadNonce` counts anew. */
export function useThreadCount(
  scope: ThreadListScope | null,
  query: ListQuery = {},
  list?: unknown,
  reloadNonce = 0,
): number | null {
  const key = scope && JSON.stringify(requestForScope(scope, narrowingOf(query, scope.accountIds), 0, 0));
  const [counted, setCounted] = useState<{ key: string; total: number | null } | null>(null);
  const isKnown = counted !== null && counted.key === key;

  useEffect(() => {
    if (key === null) return undefined;
    let isWanted = true;
    const tell = (total: number | null) => isWanted && setCounted({ key, total });
    const { limit: _limit, offset: _offset, ...request } = JSON.parse(key) as ReturnType<typeof requestForScope>;
    const timer = setTimeout(() => {
      getBridge()
        .live.countThreads(request)
        .then(tell, () => tell(null));
    }, REST_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a list that has changed is counted anew
  }, [key, list, reloadNonce]);
  return isKnown ? counted.total : null;
}
