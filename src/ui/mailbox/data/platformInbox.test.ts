import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { PlatformThreadPage } from '../../../../bridge/cloud.ts';
import { exampleHeader } from '../../../data/search/exampleHeader.ts';
import type { EngineEvent, EventOf } from '../../../engine/events.ts';
import { createPlatformInbox, type KnownInboxes, type PlatformPageRequest } from './platformInbox.ts';

const CLOUD = 'platform:7';

/** The higher the minute, the newer the conversation. */
const mail = (thread_id: string, minute: number, fields = {}) =>
  exampleHeader(thread_id, {
    account_id: CLOUD,
    last_message_at: new Date(minute * 60_000).toISOString(),
    labels: ['inbox'],
    ...fields,
  });

function follow(
  answer: (request: PlatformPageRequest) => Partial<PlatformThreadPage>,
  known?: KnownInboxes,
  search = '',
) {
  let listener: (event: EngineEvent) => void = () => {};
  const asked: number[] = [];
  const told: (string | undefined)[] = [];
  const ports = {
    async listThreads(request: PlatformPageRequest) {
      asked.push(request.offset);
      return answer(request);
    },
    reportResult: (reason?: string) => void told.push(reason),
    onEngineEvent(heard: typeof listener) {
      listener = heard;
      return () => {};
    },
  };
  const inbox = createPlatformInbox(ports, [CLOUD], search, known);
  inbox.follow();
  return {
    asked,
    told,
    inbox,
    tell: (change: Partial<EventOf<'delta'>>) =>
      listener({ event: 'delta', account_id: CLOUD, added: [], updated: [], removed: [], ...change }),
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

test('a mailbox that the engine holds shows its changes at once, and one that is read in the cloud does not mix with them', async () => {
  let page: Partial<PlatformThreadPage> = { headers: [mail('c2', 2), mail('c1', 1)], total: 2 };
  const list = follow(() => page);
  await list.refresh();
  list.tell({ added: [mail('e3', 3)] });
  assert.deepEqual([list.rows(), list.told], ['c2 c1', [undefined]]);

  page = { headers: [mail('e3', 3), mail('e2', 2)], nextOffset: 2, isLocal: true };
  await list.refresh();
  assert.deepEqual([list.rows(), list.told], ['e3 e2', [undefined]], 'the same mail has other names there');
  list.tell({ added: [mail('e4', 4), mail('e1', 1)], updated: [mail('e2', 2, { labels: ['archive'] })] });
  assert.deepEqual([list.rows(), list.state().nextOffset], ['e4 e3', 2]);
  list.tell({ removed: ['e3'] });
  assert.deepEqual([list.rows(), list.state().nextOffset], ['e4', 1]);
});

test('the cloud says where to go on, also past pages on which there is nothing of this mailbox', async () => {
  const pages: Record<number, Partial<PlatformThreadPage>> = {
    0: { headers: [], nextOffset: 200 },
    200: { headers: [], nextOffset: 400 },
    400: { headers: [mail('b', 2)], nextOffset: 600 },
    600: { headers: [mail('a', 1)] },
  };
  const list = follow(({ offset }) => pages[offset]!);
  await list.refresh();
  assert.equal(list.state().status, 'loading', 'it is not empty yet');
  await list.inbox.loadMore();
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
    const list = follow(() => page);
    await list.refresh();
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
  const list = follow(() => ({ headers: [found, mail('a', 1)] }), known);
  assert.deepEqual([list.rows(), list.state().status], ['', 'loading']);
  await list.refresh();
  const again = follow(() => ({ headers: [] }), known);
  assert.deepEqual([again.rows(), again.state().status], ['b a', 'loaded']);

  const search = follow(() => ({ headers: [mail('old', 0)] }), known, 'boat');
  assert.deepEqual([search.rows(), search.state().status], ['b', 'loading']);
  await search.refresh();
  assert.equal(search.rows(), 'old');
  assert.equal(follow(() => ({}), known).rows(), 'b a');
});
