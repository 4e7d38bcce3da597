/** Reading the store, each read beside the bare statement with its rows parsed. */
// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import type { DatabaseReader } from '../../src/data/store/databaseReader.ts';
import { LiveReaderHost } from '../../src/main/reader/liveReaderHost.ts';
import { benchReaderOptions, benchStore, openBenchReader } from './benchStore.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';

const ROUNDS = 1000;
const WARM_UP_ROUNDS = 100;
const OPENINGS = 9;
const PAGE = 200;
const READINGS = 10;
const COMPARED_PAGES = 30;

type Row = Record<string, unknown>;

export async function benchReader(): Promise<Figure[]> {
  const { path, accountId, longThreadId } = benchStore();
  const openedMs: number[] = [];
  for (let opening = 0; opening < OPENINGS; opening++) {
    // Declared outside the timed function so that the host can be closed after the clock has
    // stopped.
    let host: LiveReaderHost | undefined;
    openedMs.push(
      await timed(async () => {
        host = new LiveReaderHost({ env: {}, daemonDbPath: path, readerOptions: benchReaderOptions });
        const page = await host.getInitialPageForAccount(accountId);
        // An opening counts only if it delivers all 200 rows; a store with a smaller inbox ends
        // the benchmark instead of giving a flattering time.
        if (page?.headers.length !== PAGE) throw new Error('the first page is not full');
      }),
    );
    host?.close();
  }

  const reader = openBenchReader();
  const db = new Database(path, { readonly: true });
  // Has to come before the first `prepare`, because preparing a statement already reads the schema
  // from the file.
  benchReaderOptions.keyring.applyTo(db);
  // The yardstick for `listThreads`: the same account, folder and page size in a single statement.
  // The thread id breaks ties between conversations with the same last date, so the order is
  // fixed.
  const bareList = db.prepare<unknown[], Row>(
    `SELECT t.*, EXISTS (SELECT 1 FROM message m WHERE m.thread_id = t.thread_id AND m.is_starred = 1) AS starred
     FROM thread_label tl JOIN thread t ON t.thread_id = tl.thread_id
     WHERE tl.account_id = ? AND tl.folder = 'inbox' ORDER BY tl.last_message_at_ms DESC, tl.thread_id LIMIT ${PAGE}`,
  );
  const bareMessages = db.prepare<unknown[], Row>('SELECT * FROM message WHERE thread_id = ? ORDER BY date_ms');

  const list = await compare(
    () => reader.listThreads(accountId, 'inbox', PAGE, 0),
    () => parsed(bareList.all(accountId)),
  );
  const conversation = await compare(
    () => reader.getThreadMessages(longThreadId),
    () => parsed(bareMessages.all(longThreadId)),
  );
  // Runs on the reader that `compare` has already warmed up, so neither end of the inbox pays for
  // a first read.
  const furtherPage = readToTheEnd(reader, accountId);
  const viewCountsMs = await timed(() => reader.viewCountsForAccount(accountId));
  // Takes the subject of the first conversation listed, so the later search by subject has at
  // least one match. An empty inbox would fail here.
  const subject = reader.listThreads(accountId, 'inbox', 1, 0)[0]!.subject!;
  reader.close();
  db.close();
  /** Of a reader that has nothing in memory yet. */
  const firstReadMs = async (read: (reader: DatabaseReader) => unknown) => {
    // Opening and closing stay outside the clock; only the read itself is timed, on a connection
    // that has served nothing before.
    const fresh = openBenchReader();
    const ms = await timed(() => read(fresh));
    fresh.close();
    return ms;
  };
  const bySenderMs = await firstReadMs((fresh) => fresh.listThreads(accountId, 'inbox', PAGE, 0, { sort: 'sender' }));
  const alikeMs = await firstReadMs((fresh) => fresh.threadIdsMatching(accountId, 'inbox', 'subject', subject));
  return [
    figure('first page of an inbox of 50,000, 95th percentile', list.p95Ms, 'ms', 10),
    figure('first page, times the bare statement', list.times, 'x', 1.5),
    figure('a further page of that inbox, at its end times at its beginning', furtherPage, 'x', 1.2),
    figure('conversation of 20 messages, times the bare statement', conversation.times, 'x', 1.5),
    figure('six view counts of an account', viewCountsMs, 'ms', 50),
    figure('first page of the same inbox by sender, first read', bySenderMs, 'ms', 50),
    figure('all conversations of that inbox with one subject, first read', alikeMs, 'ms', 50),
    figure('opening the store until the first page', percentile(openedMs, 0.5), 'ms', 100),
  ];
}

/** Page by page, several times; the beginning and the end of each time meet the same machine. */
function readToTheEnd(reader: DatabaseReader, accountId: string): number {
  const [beginning, end]: number[][] = [[], []];
  for (let round = 0; round < READINGS; round++) {
    const pagesMs: number[] = [];
    // Goes on until a page comes back with fewer than 200 rows. An inbox of exactly 50,000 takes
    // 251 reads: 250 full pages and an empty one at offset 50,000.
    for (let offset = 0, count = PAGE; count === PAGE; offset += PAGE) {
      const started = performance.now();
      count = reader.listThreads(accountId, 'inbox', PAGE, offset).length;
      pagesMs.push(performance.now() - started);
    }
    // Leaves out the very first page and takes the 30 after it. With 251 reads these are the
    // indices 1 to 30.
    beginning!.push(...pagesMs.slice(1, 1 + COMPARED_PAGES));
    // Leaves out the last read, which is short or empty and would make the end look quick. With
    // 251 reads this takes the indices 220 to 249, all of them full pages.
    end!.push(...pagesMs.slice(-1 - COMPARED_PAGES, -1));
  }
  // Each side holds 300 times by now, 30 from each of 10 readings. A result of 1 means that a page
  // costs the same wherever it lies.
  return percentile(end!, 0.5) / percentile(beginning!, 0.5);
}

/** In turns and each first as often, so that whatever else the machine does meets both. */
async function compare(read: () => unknown, bare: () => unknown): Promise<{ p95Ms: number; times: number }> {
  const readMs: number[] = [];
  const bareMs: number[] = [];
  // Starts at -100, so 1,100 rounds run and the first 100 only warm up both sides.
  for (let round = -WARM_UP_ROUNDS; round < ROUNDS; round++) {
    const turns = [async () => readMs.push(await timed(read)), async () => bareMs.push(await timed(bare))];
    // Odd rounds time the reader first, even rounds the bare statement. The remainder of a
    // negative odd round is -1, which is also truthy, so the alternation holds during warm-up.
    // `reverse` changes the array in place, but each round builds a new one.
    for (const turn of round % 2 ? turns : turns.reverse()) await turn();
  }
  const p95Ms = percentile(readMs.slice(WARM_UP_ROUNDS), 0.95);
  // Divides one percentile by the other, not round by round: 3 ms against 2 ms gives 1.5.
  return { p95Ms, times: p95Ms / percentile(bareMs.slice(WARM_UP_ROUNDS), 0.95) };
}

/**
 * Gives the bare statement the JSON parsing that its rows need before anyone can use them. It
 * changes the rows in place and leaves null columns as they are.
 */
function parsed(rows: Row[]): Row[] {
  for (const row of rows) {
    for (const column in row)
      if (column.endsWith('_json') && row[column] !== null) row[column] = JSON.parse(row[column] as string);
  }
  return rows;
}
