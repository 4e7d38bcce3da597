/*
 * Checks the command bar's search from a single request up to the list that grows while someone
 * types. The first tests call the search functions with small made-up ports and look at the merged
 * rows, the warnings and the fallback on loaded mail. The later ones drive the palette through
 * `openSearch`, which holds each answer back until the test releases it by its index. Those
 * indexes follow the order in which the palette asks, so one request more or less in the code
 * shifts them.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { routeInput } from './commandInput.ts';
import {
  PALETTE_SEARCH_LIMIT,
  runMailboxSearch,
  searchedFolders,
  searchPortFor,
  searchTargetOf,
  type MailboxSearchPortResult,
} from './mailboxSearch.ts';
import { rootSearchPort } from './rootPorts.ts';
import { createPaletteSearch, threadValue, type SearchedMail } from './paletteSearch.ts';

/**
 * The day decides the order of results, newest first. It must be a single digit, as a 0 is put
 * before it.
 */
const at = (thread_id: string, day: number, fields: Partial<ThreadHeader> = {}) =>
  exampleHeader(thread_id, { subject: 'boards', last_message_at: `2030-01-0${day}T12:00:00.000Z`, ...fields });
const idsOf = (rows: readonly { threadId: string }[]) => rows.map(({ threadId }) => threadId).join(' ');

test('a search that fails falls back on the loaded mail', async () => {
  const loaded = [at('here', 1), at('other', 1, { subject: 'lunch' })];
  const parsed = routeInput('boards');
  const scope = { accountLabel: 'work', folderLabel: 'All folders' };
  const run = async (port: Parameters<typeof runMailboxSearch>[0]) => {
    const { results, ...outcome } = await runMailboxSearch(port, 'work', parsed, loaded);
    return [idsOf(results), outcome];
  };
  const answering = (answer: unknown) => ({ search: async () => answer as ThreadHeader[] });
  // Without a port the loaded headers are filtered by the text: 'here' has "boards" as its
  // subject, 'other' has "lunch".
  assert.deepEqual(await run(null), ['here', { source: 'local', scope }]);
  assert.deepEqual(await run({ search: () => Promise.reject(new Error('no')) }), ['here', { source: 'local', scope }]);
  // An answer replaces the loaded mail instead of joining it, so 'here' is gone.
  assert.deepEqual(await run(answering([at('far', 1)])), ['far', { source: 'fts', scope }]);
  // An answer of an unknown shape still counts as an answer: no rows, and no fallback, which is
  // for a missing port or a failure.
  assert.deepEqual(await run(answering('?')), ['', { source: 'fts', scope }]);
  assert.deepEqual(await run(answering({ headers: [], serverWarning: 'timed out' })), [
    '',
    { source: 'fts', scope, serverWarning: 'timed out' },
  ]);
});

test('a mailbox that lies in the cloud alone is searched there, and only its Inbox is promised', async () => {
  const isInCloud = (accountId: string) => accountId === 'platform:7';
  const live = {
    search: async () => ({ headers: [at('here', 1)] }),
    platformListThreads: async ({ accountId, search }: { accountId: string; search?: string }) =>
      search === 'gone'
        ? { accountId, headers: [], total: 0, unavailable: true, reason: 'http_503' }
        : { accountId, headers: [at('cloud', 2)], total: 1 },
  };
  const accounts = ['a', 'platform:7'].map((accountId) => ({ accountId, displayName: accountId }));
  const target = searchTargetOf({ filter: null, accounts }, 'a');
  const port = searchPortFor(target, rootSearchPort(live as never, isInCloud));
  const find = async (words: string) => (await port.search(words, 'a', 8)) as MailboxSearchPortResult;
  // Both mailboxes answered and were merged by date: day 2 comes before day 1.
  assert.equal((await find('x')).headers.map(({ thread_id }) => thread_id).join(), 'cloud,here');
  // An answer marked `unavailable` has to count as a failure, or the empty list would pass for
  // "nothing found".
  assert.deepEqual((await find('gone')).unsearched, ['platform:7']);
  assert.equal(searchedFolders(target, isInCloud), 'All folders, of platform:7 the Inbox');
  const alone = searchTargetOf({ filter: 'platform:7', accounts }, 'a');
  assert.deepEqual([searchedFolders(alone, isInCloud), searchedFolders(alone, () => false)], ['Inbox', 'All folders']);
});

test('all mailboxes are searched as one, and one that fails takes no other along', async () => {
  const accounts = ['a', 'b', 'c'].map((accountId) => ({ accountId, displayName: accountId.toUpperCase() }));
  // 'c' has no entry, so the port below rejects for it.
  const answers: Record<string, MailboxSearchPortResult> = {
    a: { headers: [at('both', 2, { account_id: 'a' }), at('old', 1)], serverWarning: 'slow' },
    b: { headers: [at('new', 3), at('both', 2, { account_id: 'b' })], serverWarning: 'slow' },
  };
  const asked: unknown[][] = [];
  const port = {
    async search(...args: [string, string, number]) {
      asked.push(args);
      return answers[args[1]] ?? Promise.reject(new Error('locked'));
    },
  };
  const target = searchTargetOf({ filter: null, accounts }, 'a');
  const { headers, ...notes } = (await searchPortFor(target, port).search('x', 'a', 2)) as MailboxSearchPortResult;
  // Each mailbox is asked for the full limit, since the newest rows might all lie in one of them.
  assert.deepEqual(asked, [
    ['x', 'a', 2],
    ['x', 'b', 2],
    ['x', 'c', 2],
  ]);
  // Four rows came in. 'both' is kept once, from 'a', which is listed first; sorted by day that
  // gives new 3, both 2, old 1, and the limit of 2 cuts 'old'.
  assert.deepEqual(
    headers.map(({ thread_id, account_id }) => [thread_id, account_id]),
    [
      ['new', 'acc:me@mail.example'],
      ['both', 'a'],
    ],
  );
  // The same warning from two mailboxes is told once.
  assert.deepEqual(notes, { serverWarning: 'slow; C couldn’t be searched.', unsearched: ['C'] });
  // With 'c' alone there is no answer left to show, so the search as a whole rejects, which lets
  // `runMailboxSearch` fall back.
  await assert.rejects(async () => searchPortFor({ ...target, accounts: [accounts[2]!] }, port).search('x', 'a', 2));
  assert.equal(searchTargetOf({ filter: 'b', accounts }, 'a').accountLabel, 'B');
  assert.equal(searchTargetOf(null, 'acc:me@mail.example').accountLabel, 'me@mail.example');
});

/** Each answer comes when the test says so. */
function openSearch(headers: ThreadHeader[]) {
  const answers: ((headers: ThreadHeader[]) => Promise<void>)[] = [];
  // Serves as both `searchHere` and `search`, so one text can take two places in `answers`: first
  // this computer, then the providers.
  const ask = () =>
    new Promise<ThreadHeader[]>((done) => {
      answers.push(async (found) => {
        done(found);
        await settle();
      });
    });
  // `setImmediate` fires after the promise callbacks that are waiting, so the palette has taken
  // its next steps by then.
  const settle = () => new Promise((done) => setImmediate(done));
  // The waits end at once, so no test depends on real time.
  const palette = createPaletteSearch(async () => {});
  const mail: SearchedMail = {
    headers,
    port: { search: ask, searchHere: ask },
    target: { accountId: 'a', accountLabel: 'A' },
  };
  return {
    answers,
    palette,
    rows: () => idsOf(palette.snapshot().found.rows),
    async type(text: string) {
      palette.look(routeInput(text), mail);
      await settle();
    },
  };
}

test('results come together without moving the highlighted one, and none from an older text', async () => {
  const { palette, type, rows, answers } = openSearch([at('b', 4), at('a', 2)]);
  await type('boa');
  await type('boards');
  assert.equal(rows(), 'b a');
  palette.highlight(threadValue('a'));
  // Index 0 belongs to 'boa', which 'boards' has overtaken, so its row must not appear.
  await answers[0]!([at('stale', 5)]);
  assert.equal(rows(), 'b a');
  await answers[1]!([at('a', 2), at('c', 1)]);
  // The highlighted 'a' and 'b' above it are fixed; only 'c' is placed by date.
  assert.equal(rows(), 'b a c');
  // Two rows are fewer than the limit of 8, so the providers are asked next, as index 2.
  assert.ok(palette.snapshot().found.isSearching);
  await answers[2]!([at('newest', 6), at('a', 2)]);
  // 'newest' is the latest of all but goes below the highlighted row; sorting applies only from
  // there on.
  assert.equal(rows(), 'b a newest c');
  assert.ok(!palette.snapshot().found.isSearching);

  // What was found stays in sight while the text grows.
  await type('boards ');
  // A new text lists everything afresh by date: 6, 4, 2, 1. 'newest' and 'c' are not among the
  // loaded headers and come from what was found before.
  assert.equal(rows(), 'newest b a c');
});

test('the first mail that is found is chosen, but not once the eye has settled on the next steps', async () => {
  const { palette, type, answers } = openSearch([]);
  await type('boards');
  palette.highlight('search-all');
  await answers[0]!([at('a', 1)]);
  assert.equal(palette.snapshot().highlighted, threadValue('a'));

  await type('board');
  palette.highlight('search-all');
  // Index 1 is the provider search for 'boards', left open when the text changed, so 'board'
  // starts at 2.
  await answers[2]!([]);
  await answers[3]!([at('late', 1)]);
  // The providers' answer is not the first for this text, so it leaves the highlight alone.
  assert.equal(palette.snapshot().highlighted, 'search-all');
});

test('providers are left alone when this computer has enough', async () => {
  const { type, answers } = openSearch([]);
  await type('boards');
  await answers[0]!(Array.from({ length: PALETTE_SEARCH_LIMIT }, (_, index) => at(`t${index}`, 1)));
  // Eight rows fill the limit, so the look ends there and the provider search, which would be a
  // second entry, isn't started.
  assert.equal(answers.length, 1);
});
