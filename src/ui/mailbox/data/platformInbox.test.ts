/*
 * Drives createPlatformInbox with scripted answers in place of the cloud and compares its rows,
 * states and requests with what is expected. Most tests go through one helper, which builds a
 * list, opens it as a viewer and records the offsets asked for and the results reported. Answers
 * are worked out when a request arrives, so a test changes a variable between two reads to play a
 * mailbox that has changed. Tests that share maps between lists, or hold answers back, bring their
 * own ports.
 */
import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { PlatformThreadPage } from '../../../../bridge/cloud.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import { inboxNews } from './inboxNews.ts';
import { createPlatformInbox, type KnownInboxes, type PlatformPageRequest, type RecentReads } from './platformInbox.ts';

const CLOUD = 'platform:7';

/** The higher the minute, the newer the conversation. */
const mail = (thread_id: string, minute: number, fields = {}) =>
  exampleHeader(thread_id, {
    account_id: CLOUD,
    last_message_at: new Date(minute * 60_000).toISOString(),
    labels: ['inbox'],
    ...fields,
  });

function open(
  answer: (request: PlatformPageRequest) => Partial<PlatformThreadPage>,
  known?: KnownInboxes,
  search = '',
) {
  const asked: number[] = [];
  const told: (string | undefined)[] = [];
  const ports = {
    async listThreads(request: PlatformPageRequest) {
      asked.push(request.offset);
      return answer(request);
    },
    // A success is reported without a reason, so [undefined] means one good answer and an empty
    // array means that nothing was reported.
    reportResult: (reason?: string) => void told.push(reason),
  };
  const inbox = createPlatformInbox(ports, [CLOUD], search, known);
  // Counts as one viewer. Without it a failed page would set no timer for another try, and reading
  // on would stop at the first empty page.
  inbox.open();
  return {
    asked,
    told,
    inbox,
    // The inbox's own refresh returns nothing to wait for. The answers here settle in microtasks,
    // so a single timer turn is enough for them to reach the snapshot.
    async refresh() {
      inbox.refresh();
      await new Promise((done) => setTimeout(done));
    },
    rows: () =>
      inbox
        .snapshot()
        .mailboxes[CLOUD]!.headers.map(({ thread_id }) => thread_id)
        .join(' '),
    state: () => inbox.snapshot().mailboxes[CLOUD]!,
  };
}

test('a mailbox that the engine has taken over lists the same mail by other names, and tells nothing of the cloud', async () => {
  let page: Partial<PlatformThreadPage> = { headers: [mail('c2', 2), mail('c1', 1)], total: 2 };
  const list = open(() => page);
  await list.refresh();
  page = { headers: [mail('e2', 2)], nextOffset: 1, isLocal: true };
  await list.refresh();
  // Had the old rows been kept, c2 and c1 would stand behind e2, since neither is newer than the
  // end of the new page. The change of isLocal discards them. The second answer, being local, adds
  // nothing to what was told.
  assert.deepEqual([list.rows(), list.told], ['e2', [undefined]]);
});

test('the cloud says where to go on, also past pages on which there is nothing of this mailbox', async () => {
  const pages: Record<number, Partial<PlatformThreadPage>> = {
    0: { headers: [], nextOffset: 200 },
    200: { headers: [], nextOffset: 400 },
    400: { headers: [mail('b', 2)], nextOffset: 600 },
    600: { headers: [mail('a', 1)] },
  };
  const list = open(({ offset }) => pages[offset]!);
  await list.refresh();
  assert.equal(list.state().status, 'loading', 'it is not empty yet');
  await list.inbox.loadMore();
  // One call reads twice: the page at 200 is empty but names a next offset, so 400 is asked for at
  // once. There a row turns up and the reading stops.
  assert.deepEqual([list.rows(), list.asked], ['b', [0, 200, 400]]);
  await list.inbox.loadMore();
  assert.deepEqual([list.rows(), list.state().hasMore, list.asked.at(-1)], ['b a', false, 600]);
});

const FAILURES = [
  ['network:ECONNREFUSED', 'network'],
  ['no_jwt', 'signed_out'],
  ['http_403', 'access_ended'],
  ['http_503', 'cloud_fault'],
  ['store_unreadable', 'unavailable'],
] as const;

test('a failure leaves the rows, and only the store keeps it to itself', async () => {
  for (const [reason, kind] of FAILURES) {
    let page: Partial<PlatformThreadPage> = { headers: [mail('a', 1)] };
    const list = open(() => page);
    await list.refresh();
    // An answer marked as local is not reported, so for this reason the record holds just the
    // earlier success.
    const isLocal = reason === 'store_unreadable' ? true : undefined;
    page = { headers: [], total: 0, unavailable: true, reason, ...(isLocal && { isLocal }) };
    await list.refresh();
    const { status, failureKind } = list.state();
    const told = isLocal ? [undefined] : [undefined, reason];
    assert.deepEqual([list.rows(), status, failureKind, list.told], ['a', 'error', kind, told]);
  }
});

test('whoever comes back to an Inbox sees it at once, and a search begins with what is known of it', async () => {
  const known: KnownInboxes = new Map();
  const found = mail('b', 2, { subject: 'A boat' });
  const list = open(() => ({ headers: [found, mail('a', 1)] }), known);
  assert.deepEqual([list.rows(), list.state().status], ['', 'loading']);
  await list.refresh();
  const again = open(() => ({ headers: [] }), known);
  // These rows come from the shared map before anything is asked: the empty answer of this second
  // list is not requested here.
  assert.deepEqual([again.rows(), again.state().status], ['b a', 'loaded']);

  const search = open(() => ({ headers: [mail('old', 0)] }), known, 'boat');
  assert.deepEqual([search.rows(), search.state().status], ['b', 'loading']);
  await search.refresh();
  // The first answer to a plain search replaces the guess, because rows held while the status is
  // 'loading' are not carried over.
  assert.equal(search.rows(), 'old');
  // The cloud may take it for a word that stands nowhere.
  const byField = open(() => ({ headers: [] }), known, 'subject:boat');
  await byField.refresh();
  // The colon makes the difference: for such a search, known matches are added to the answer, so b
  // stays although the cloud found nothing.
  assert.deepEqual([byField.rows(), byField.state().status], ['b', 'loaded']);
  byField.inbox.done({ accountId: CLOUD, threadId: 'b', action: 'star' });
  await byField.refresh();
  // The answer is empty again, so the row is rebuilt from the known Inbox. The star survives
  // because done() marks it there too, not just in the search's own rows.
  assert.equal(byField.state().headers[0]?.starred, true);
  assert.equal(open(() => ({}), known).rows(), 'b a');
});

test('a mailbox that joins the list has none of the others read again', async () => {
  const asked: string[] = [];
  const ports = {
    async listThreads({ accountId }: PlatformPageRequest) {
      asked.push(accountId);
      return { headers: [mail(accountId, 1)] };
    },
    reportResult() {},
  };
  const [known, recent]: [KnownInboxes, RecentReads] = [new Map(), new Map()];
  const ids = ['platform:1', 'platform:2', 'platform:3'];
  // The lists hold one, two and three mailboxes and share the recent reads, so each begin() asks
  // for just the mailbox that the list before it lacked.
  const lists = ids.map((_, index) => createPlatformInbox(ports, ids.slice(0, index + 1), '', known, recent));
  for (const list of lists) list.begin();
  await new Promise((done) => setTimeout(done));
  const listed = Object.values(lists[2]!.snapshot().mailboxes).map(({ headers }) => headers[0]?.thread_id);
  assert.deepEqual([asked, listed], [ids, ids]);
  lists[2]!.refresh();
  // A refresh passes over the recent reads and asks for all three again: 3 + 3. The requests go
  // out synchronously, so there is nothing to wait for.
  assert.equal(asked.length, 6);
});

test('what was archived further down than a new first page reaches leaves the list as well', async () => {
  const pages: Record<number, Partial<PlatformThreadPage>> = {
    0: { headers: [mail('d', 4), mail('c', 3)], nextOffset: 2 },
    2: { headers: [mail('b', 2), mail('a', 1)] },
  };
  const list = open(({ offset }) => pages[offset]!);
  await list.refresh();
  await list.inbox.loadMore();
  inboxNews.done({ accountId: CLOUD, threadId: 'b', action: 'archive' });
  await list.refresh();
  // The new first page ends at minute 3 and says nothing about b at minute 2, which would stay as
  // an older row. The note of its archiving is what removes it.
  assert.equal(list.rows(), 'd c a');
});

test('what another device has sorted away leaves the list where a page is read anew, and what lies behind stays', async () => {
  const letters = [mail('e', 5), mail('d', 4), mail('c', 3), mail('b', 2), mail('a', 1)];
  const list = open(({ offset }) => {
    const headers = letters.slice(offset, offset + 2);
    const end = offset + headers.length;
    return { headers, ...(end < letters.length && { nextOffset: end }) };
  });
  await list.refresh();
  await list.inbox.loadMore();
  await list.inbox.loadMore();
  letters.splice(3, 1);
  await list.refresh();
  // The page read anew covers e and d, so b, though gone from the mailbox, is still held behind
  // it.
  assert.equal(list.rows(), 'e d c b a');
  await list.inbox.loadMore();
  // The page at offset 2 is now c and a, and it is the last. Whatever was held below d and is not
  // on it goes, which is b.
  assert.deepEqual([list.rows(), list.state().hasMore], ['e d c a', false]);
});

test('a page that fails is not the end: the list says so and reads on, after a longer pause each time', async () => {
  vi.useFakeTimers();
  try {
    let isFailing = true;
    const list = open(({ offset }) => {
      if (offset === 0) return { headers: [mail('b', 2)], nextOffset: 1 };
      return isFailing ? { unavailable: true, reason: 'http_503' } : { headers: [mail('a', 1)] };
    });
    list.inbox.refresh();
    await vi.advanceTimersByTimeAsync(0);
    const triesWithin = async (ms: number) => {
      const before = list.asked.length;
      await list.inbox.loadMore();
      await vi.advanceTimersByTimeAsync(ms);
      return list.asked.length - before;
    };
    const tries = [
      await triesWithin(0),
      await triesWithin(10_000),
      await triesWithin(10_000),
      await triesWithin(60_000),
    ];
    // The first try fails at 0 s, and the pauses double from 4 s: tries follow at 4, 12, 28 and 60
    // s. The windows end at 0, 10, 20 and 80 s, which gives 1, 1, 1 and 2. During a pause
    // loadMore() itself asks for nothing.
    assert.deepEqual(tries, [1, 1, 1, 2]);
    const { status, hasMore, restFailure } = list.state();
    assert.deepEqual([list.rows(), status, hasMore, restFailure], ['b', 'loaded', true, 'cloud_fault']);
    isFailing = false;
    // Reads on at once, without waiting for the timer that is still running.
    await list.inbox.retryRest();
    assert.deepEqual([list.rows(), list.state().hasMore, list.state().restFailure], ['b a', false, undefined]);
  } finally {
    // Other tests wait on real timers and would hang if the fake ones stayed.
    vi.useRealTimers();
  }
});

test('a star is in the list as soon as the cloud has taken it', async () => {
  const list = open(() => ({ headers: [mail('b', 2), mail('a', 1)] }));
  await list.refresh();
  const stars = () => list.state().headers.map(({ starred }) => starred === true);
  list.inbox.done({ accountId: CLOUD, threadId: 'a', action: 'star' });
  assert.deepEqual(stars(), [false, true]);
  list.inbox.done({ accountId: CLOUD, threadId: 'a', action: 'unstar' });
  assert.deepEqual(stars(), [false, false]);
});

test('whoever has it read again waits for the latest answer, and hears whether there was one', async () => {
  const answers: ((page: Partial<PlatformThreadPage>) => void)[] = [];
  const ports = { listThreads: () => new Promise((answer) => answers.push(answer)), reportResult() {} };
  const inbox = createPlatformInbox(ports, [CLOUD], '');
  // Both questions are sent before either is answered. The third mailbox is not in this list, so
  // it counts as read without a request.
  const outcomes = [inbox.readAgain(CLOUD), inbox.readAgain(CLOUD), inbox.readAgain('platform:8')];
  answers[0]!({ headers: [mail('a', 1)] });
  const soon = new Promise((done) => setTimeout(done, 0, 'nothing yet'));
  // The first answer has been overtaken, so its caller is handed on to the second question. Were
  // either promise settled by now, it would win the race against the timer.
  assert.equal(await Promise.race([outcomes[0], outcomes[1], soon]), 'nothing yet');
  answers[1]!({ headers: [], unavailable: true, reason: 'network:reset' });
  assert.deepEqual(await Promise.all(outcomes), [false, false, true]);
});
