/** Search over 100,000 conversations, and the list that a page keeps of 50,000. */
import { createRealDataSource } from '../../src/data/live/dataSource.ts';
import type { ThreadHeader } from '../../src/engine/mail.ts';
import { createReaderPortFromReader } from '../../src/main/reader/readerPort.ts';
import { benchStore, openBenchReader } from './benchStore.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';
import { findGarbageCollector } from './garbage.ts';

const ROUNDS = 100;
const CHANGES = 1000;
const MB = 1024 * 1024;

export async function benchLists(): Promise<Figure[]> {
  return [...(await benchSearch()), ...(await benchLiveList())];
}

async function benchSearch(): Promise<Figure[]> {
  const { accountId, rareWord, commonWords } = benchStore();
  const reader = openBenchReader();
  const port = createReaderPortFromReader(reader, accountId, null);
  const p95Ms = async (query: string) => {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      times.push(
        await timed(async () => {
          // A search that finds nothing would be quick and look like a good result, so it ends the
          // benchmark.
          if ((await port.search({ accountId, query })).length === 0) throw new Error('nothing found');
        }),
      );
    }
    return percentile(times, 0.95);
  };
  const wholeMs = await p95Ms([rareWord, ...commonWords].join(' '));
  // Three letters match every word that begins with them, which is other work than looking up
  // whole words.
  const begunMs = await p95Ms(commonWords[0].slice(0, 3));
  reader.close();
  return [
    figure('search: one rare and two common words, 95th percentile', wholeMs, 'ms', 50),
    figure('search: the beginning of a common word, 95th percentile', begunMs, 'ms', 50),
  ];
}

async function benchLiveList(): Promise<Figure[]> {
  const { path, accountId, inboxTotal } = benchStore();
  const usedBytes = createMemoryGauge();
  const open = () =>
    createRealDataSource({ dbPath: path, accountId, folder: 'inbox', initialPageSize: inboxTotal }, openBenchReader);
  // Memory and time are taken from separate openings, so that collecting garbage is not part of
  // the time.
  const before = usedBytes();
  let source = open();
  // The source is still open and closed only afterwards; otherwise its conversations could be
  // freed before they are counted.
  const after = usedBytes();
  source.close();
  const hydrateMs = await timed(() => (source = open()));
  const { collection, bridge } = source;
  // A list that was read in part would be faster and smaller than the figures claim.
  if (collection.size() !== inboxTotal) throw new Error(`${collection.size()} conversations instead of ${inboxTotal}`);

  // The empty lists are defaults that the given change replaces. Flushing applies the change
  // within the measured time instead of leaving it for later.
  const apply = (change: { added?: ThreadHeader[]; updated?: ThreadHeader[] }) =>
    timed(() => {
      bridge.ingest({ event: 'delta', account_id: accountId, added: [], updated: [], removed: [], ...change });
      bridge.flush();
    });
  const changes: number[] = [];
  const additions: number[] = [];
  // The highest place read is 999 * 50 + 19 = 49,969, just inside a list of 50,000.
  for (let round = 0; round < 20; round++) {
    // Spread over the whole list, as a "mark all as read" or an old mailbox that is being read would be.
    const spread = Array.from({ length: CHANGES }, (_, nth) => collection.list()[nth * 50 + round]!);
    // Changes copies, because the headers belong to the collection and must not change behind its
    // back.
    changes.push(await apply({ updated: spread.map((header) => Object.assign({}, header, { unread_count: round })) }));
    // An id such as new-3-17 occurs once, so these are additions and not updates of known
    // conversations.
    const added = spread.map((header, nth) => Object.assign({}, header, { thread_id: `new-${round}-${nth}` }));
    additions.push(await apply({ added }));
  }
  source.close();
  return [
    figure('live list: 50,000 conversations read and ordered', hydrateMs / 1000, 's', 1.5),
    figure('live list: memory of 50,000 conversations', (after - before) / MB, 'MB', 100),
    figure('live list: 1,000 changes', percentile(changes, 0.5), 'ms', 25),
    figure('live list: 1,000 new conversations', percentile(additions, 0.5), 'ms', 75),
  ];
}

/** Only what is still in use counts. */
function createMemoryGauge(): () => number {
  const collectGarbage = findGarbageCollector();
  return () => {
    // Without this the difference between two readings would include garbage that happened to be
    // lying about.
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
}
