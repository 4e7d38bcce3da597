/** What the sidebar has to know of a mailbox beyond its folders. Reading it is costly, so it may trail by some seconds. */
import { useEffect, useState } from 'react';
import type { LabelCatalogResult } from '../../../data/readerPort.ts';
import type { FolderDiscoveryMeta, ViewCounts } from '../../../data/threadLists.ts';
import type { AccountId } from '../../../engine/accounts.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { accountIdsOf, isAboutOneOf, keyOfAccountIds } from './accountSet.ts';
import { keepEqual } from './keepEqual.ts';
import { createThrottledRefresher } from './throttledRefresher.ts';

export type LabelCatalogKind = LabelCatalogResult['kind'];

/** What is missing could not be read. */
export interface SidebarAccountMeta {
  snoozedCount?: number;
  /** Only of Gmail: nobody else has these views. */
  viewCounts?: ViewCounts[];
  labelCatalogKind?: LabelCatalogKind;
  /** Null before the engine has looked for folders. */
  discovery?: FolderDiscoveryMeta | null;
}

/**
 * The key is the account id. Null in a meta's `discovery` and a field that is absent mean
 * different things to the reader.
 */
export type SidebarAccountMetas = Readonly<Record<AccountId, SidebarAccountMeta>>;

export const CATALOG_RETRY_MS = 60_000;

/**
 * One shared object, so renders that know nothing yet hand out the same reference each time.
 */
const NOTHING_KNOWN: SidebarAccountMetas = {};
const unread = () => undefined;

/**
 * Turns a failure into undefined instead of rejecting. `createCatalogKinds` relies on that to note
 * when the read failed.
 */
async function readLabelCatalogKind(accountId: AccountId): Promise<LabelCatalogKind | undefined> {
  try {
    return (await getBridge().live.listLabelCatalog(accountId)).kind;
  } catch {
    return undefined;
  }
}

async function readSidebarAccountMeta(
  accountId: AccountId,
  catalog: Promise<LabelCatalogKind | undefined>,
  discovery: SidebarAccountMeta['discovery'],
): Promise<SidebarAccountMeta> {
  const { live } = getBridge();
  // View counts wait for the catalog, as only a "gmail" account is asked for them; the snoozed
  // list does not wait. Each read catches its own failure, so one that fails leaves the others'
  // results in place.
  const [labelCatalogKind, snoozed, viewCounts] = await Promise.all([
    catalog,
    live.listSnoozed(accountId).catch(unread),
    catalog.then((kind) => (kind === 'gmail' ? live.viewCountsForAccount(accountId) : undefined)).catch(unread),
  ]);
  // An empty snoozed list is still truthy, so it gives `snoozedCount: 0`, while a failed read
  // leaves the field out. A null `discovery` is kept for the same reason: it says something that
  // undefined does not.
  return {
    ...(snoozed && { snoozedCount: snoozed.length }),
    ...(viewCounts && { viewCounts }),
    ...(labelCatalogKind && { labelCatalogKind }),
    ...(discovery !== undefined && { discovery }),
  };
}

interface CatalogRead {
  kind: Promise<LabelCatalogKind | undefined>;
  failedAtMs?: number;
  /** The folders were known, and without them nobody can tell. */
  isDiscovered: boolean;
}

/** An account's kind never changes, so it is asked for once, and again only some time after a failure. */
function createCatalogKinds() {
  // Holds promises rather than results, so a caller that comes while a read is under way shares
  // it.
  const reads = new Map<AccountId, CatalogRead>();
  return (accountId: AccountId, isDiscovered: boolean) => {
    const known = reads.get(accountId);
    // A read that is pending or succeeded has no `failedAtMs` and is never repeated. One that
    // failed at 10,000 ms is repeated from 70,000 ms on, or sooner if the folders have been
    // discovered since it began.
    const mayTellNow = ({ failedAtMs, isDiscovered: wasDiscovered }: CatalogRead) =>
      failedAtMs !== undefined && (Date.now() - failedAtMs >= CATALOG_RETRY_MS || (isDiscovered && !wasDiscovered));
    if (known && !mayTellNow(known)) return known.kind;
    const read: CatalogRead = {
      isDiscovered,
      kind: readLabelCatalogKind(accountId).then((kind) => {
        // `read` is already assigned here, because a promise's callback runs only after the
        // current code has finished.
        if (kind === undefined) read.failedAtMs = Date.now();
        return kind;
      }),
    };
    reads.set(accountId, read);
    return read.kind;
  };
}

/** Runs once, and again while the engine works on these mailboxes. Returns what ends it. */
function repeatWhileSyncing(accountIds: readonly AccountId[], run: () => Promise<unknown>): () => void {
  const refresher = createThrottledRefresher(run);
  const stop = getBridge().live.onEngineEvent((event) => {
    if (isAboutOneOf(accountIds, event)) refresher.request();
  });
  // Asked for after subscribing, so that no event falls between the first read and the listening.
  refresher.request();
  // Ending does not abort a run that is already under way. Callers therefore keep an `isOver` flag
  // and check it before they set state.
  return () => {
    stop();
    refresher.dispose();
  };
}

export function useSidebarAccountMeta(accountIds: readonly AccountId[]): SidebarAccountMetas {
  // The ids travel as one key, from which the effect gets them back. So the effect depends on the
  // key and not on the identity of the array passed in.
  const key = keyOfAccountIds(accountIds);
  const [known, setKnown] = useState({ key, metas: NOTHING_KNOWN });
  useEffect(() => {
    const ids = accountIdsOf(key);
    if (ids.length === 0) return;
    // Made anew in each effect, so the kinds found so far last only as long as this set of
    // mailboxes.
    const kindOf = createCatalogKinds();
    let isOver = false;
    const end = repeatWhileSyncing(ids, async () => {
      const read = await Promise.all(
        ids.map(async (accountId) => {
          const discovery = await getBridge().live.folderDiscoveryForAccount(accountId).catch(unread);
          // Both null and a failed read count as not discovered.
          const kind = kindOf(accountId, typeof discovery?.discoveredAtMs === 'number');
          return readSidebarAccountMeta(accountId, kind, discovery);
        }),
      );
      if (isOver) return false;
      // `Promise.all` keeps the order of its input, so `read[at]` belongs to `ids[at]`.
      setKnown((before) => keepEqual(before, { key, metas: Object.fromEntries(ids.map((id, at) => [id, read[at]!])) }));
      // True lets the refresher start its next run after a second instead of the full interval. A
      // discovery that could not be read is undefined and does not shorten it.
      return read.some(({ discovery }) => discovery === null);
    });
    return () => {
      isOver = true;
      end();
    };
  }, [key]);
  // After the ids change, the state holds the former mailboxes' metas until the first new run
  // ends. Comparing keys keeps them from being shown for the wrong set.
  return known.key === key ? known.metas : NOTHING_KNOWN;
}

export function useInboxCategoryCounts(accountId: AccountId): ViewCounts[] | null {
  const [known, setKnown] = useState<{ accountId: AccountId; counts: ViewCounts[] | null }>({
    accountId,
    counts: null,
  });
  useEffect(() => {
    const { live } = getBridge();
    // Without a usable id or this method on the bridge nothing is subscribed, and the result stays
    // null.
    if (accountId.trim() === '' || typeof live.viewCountsForAccount !== 'function') return;
    let isOver = false;
    const end = repeatWhileSyncing([accountId], async () => {
      // This run returns nothing, so the refresher keeps its full interval here even for a new
      // mailbox.
      const counts = await live.viewCountsForAccount(accountId).catch(() => null);
      if (!isOver)
        setKnown((before) => keepEqual(before, { accountId, counts: Array.isArray(counts) ? counts : null }));
    });
    return () => {
      isOver = true;
      end();
    };
  }, [accountId]);
  // Counts of the account shown before are withheld until those of the present one arrive.
  return known.accountId === accountId ? known.counts : null;
}
