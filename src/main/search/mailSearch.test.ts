// oxlint-disable-next-line import/default -- its types hide the default export
import Database from 'better-sqlite3-multiple-ciphers';
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test, vi } from 'vitest';
import { createStoreWriter } from '../../../tools/storeWriter.ts';
import { MAX_PAGE } from '../../data/readerPort.ts';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import { SqliteEmbeddingStore } from '../embedding/embeddingStore.ts';
import { MemoryEmbeddingStore } from '../embedding/memoryEmbeddingStore.ts';
import type { Embedder, SemanticLaneDeps } from '../embedding/types.ts';
import { LiveReaderHost } from '../reader/liveReaderHost.ts';
import { createMailSearch, type MailSearchResult, type MailSearchSources } from './mailSearch.ts';

const ME = 'acc:me@mail.example';
const WORK = 'acc:me@work.example';
const NEWS = 'acc:news@mail.example';
const ARCHIVE = 'acc:archive@mail.example';
const folder = mkdtempSync(join(tmpdir(), 'tavren-search-'));
const storePath = join(folder, 'store.sqlite');
let host: LiveReaderHost;

beforeAll(() => {
  const { db, addThread, finish } = createStoreWriter(new Database(storePath));
  let minute = 0;
  const add = (accountId: string, threadId: string, subject: string, text: string, isStarred = false) => {
    const from = { display_name: null, email: `${threadId}@mail.example` };
    const message = { messageId: `${threadId}-1`, dateMs: Date.UTC(2030, 0, 7, 12, --minute), from, text, isStarred };
    addThread({ threadId, accountId, folders: ['inbox'], subject, messages: [message] });
  };
  add(ME, 'teeth', 'Your appointment', 'on the 22nd');
  add(ME, 'meal', 'Lunch on Sunday', 'we bring the wine', true);
  add(ME, 'deep', 'Minutes', `${'and so on '.repeat(20)} lunch`);
  add(WORK, 'canteen', 'Lunch menu', 'soup');
  add(WORK, 'tender', 'Tender', 'ferry');
  for (let nth = 0; nth < 120; nth++) add(NEWS, `news-${nth}`, 'Daily news', 'rain');
  for (let nth = 0; nth < MAX_PAGE + 200; nth++) add(ARCHIVE, `post-${nth}`, 'Post', 'rain');
  finish();
  db.close();
  host = new LiveReaderHost({ env: {}, daemonDbPath: storePath });
});
afterAll(() => {
  host.close();
  rmSync(folder, { recursive: true });
});

/** Knows two subjects, each a direction of its own. */
const embedder: Embedder = {
  modelVersion: 'topics-1',
  dims: 2,
  embed: async (texts) =>
    texts.map((text) => Float32Array.of(+/health|check-up|appointment/i.test(text), +/meal|lunch|wine/i.test(text))),
};

/** With a vector for each conversation of the account. */
function vectors(): MemoryEmbeddingStore {
  const store = new MemoryEmbeddingStore();
  const row = { accountId: ME, modelVersion: embedder.modelVersion, indexedAtMs: 0 };
  store.upsert({ ...row, messageId: 'teeth-1', threadId: 'teeth', vector: Float32Array.of(1, 0.1) });
  store.upsert({ ...row, messageId: 'meal-1', threadId: 'meal', vector: Float32Array.of(0, 1) });
  store.upsert({ ...row, messageId: 'deep-1', threadId: 'deep', vector: Float32Array.of(0, 0.1) });
  return store;
}

const fails = async () => {
  throw new Error('the disk is gone');
};
const search = (args: unknown, sources: Partial<MailSearchSources> = {}) =>
  createMailSearch({ reader: host, listAccountIds: async () => [ME, WORK], meaning: () => ({}), ...sources })(args);
const shown = ({ threads }: MailSearchResult) => threads.map((hit) => `${hit.thread_id}:${hit.match}`).join(' ');

const searches: [args: Record<string, unknown>, found: string][] = [
  [{ query: ' Lunch ', account_id: ME }, 'meal:both deep:lexical'],
  [{ query: 'lunch money', account_id: ` ${ME} ` }, 'meal:semantic'],
  [{ query: 'is:starred', account_id: ME }, 'meal:lexical'],
  [{ query: 'lunch', account_id: ME, all_accounts: 'yes', limit: '1' }, 'meal:both deep:lexical'],
  // Accounts take turns.
  [{ query: 'lunch' }, 'meal:both canteen:both deep:lexical'],
  [{ query: 'lunch', account_id: WORK, all_accounts: true, limit: 2 }, 'meal:both canteen:both'],
  [{ query: 'lunch', all_accounts: false }, 'canteen:both'],
];

for (const [args, found] of searches) {
  test(`${JSON.stringify(args)} finds ${found}`, async () => {
    const answer = await search(args, { defaultAccountId: () => WORK });
    assert.equal(shown(answer), found);
    const isEverywhere = args['all_accounts'] === true || !('account_id' in args || 'all_accounts' in args);
    assert.deepEqual(
      { ...answer, threads: [] },
      {
        threads: [],
        query: String(args['query']).trim(),
        ...(isEverywhere && { all_accounts: true }),
      },
    );
  });
}

const limits: [limit: unknown, count: number][] = [
  [undefined, 20],
  [0, 20],
  [-1, 20],
  [Number.NaN, 20],
  [2.9, 2],
  [1e9, 100],
];

test('a limit is a number of conversations, whatever somebody asks for', async () => {
  for (const [limit, count] of limits) {
    const { threads } = await search({ query: 'news', account_id: NEWS, limit });
    assert.equal(threads.length, count, `limit ${String(limit)}`);
  }
});

const meaning = () => ({ embedder, embeddingStore: vectors() });

test('mail is found by its meaning, and says how', async () => {
  const answer = await search({ query: 'medical check-up', account_id: ME }, { meaning });
  assert.deepEqual(answer, {
    threads: [
      {
        thread_id: 'teeth',
        subject: 'Your appointment',
        snippet: 'on the 22nd',
        account_id: ME,
        score: 1 / 61,
        match: 'semantic',
        match_reason: 'dense embedding cosine (embedder injected)',
        participants: [{ display_name: null, email: 'teeth@mail.example' }],
        message_count: 1,
        unread_count: 0,
        has_attachment: false,
        last_message_at: '2030-01-07T11:59:00.000Z',
        labels: ['inbox'],
      },
    ],
    query: 'medical check-up',
  });
});

test('old mail is found by its meaning below much that is newer', async () => {
  const embeddingStore = new SqliteEmbeddingStore(storePath, join(folder, 'vectors.sqlite'), undefined);
  const row = { accountId: ARCHIVE, modelVersion: embedder.modelVersion, indexedAtMs: 0 };
  const add = (threadId: string, vector: Float32Array) =>
    embeddingStore.upsert({ ...row, messageId: `${threadId}-1`, threadId, vector });
  add('post-0', Float32Array.of(0, 1));
  add(`post-${MAX_PAGE + 100}`, Float32Array.of(1, 0));
  const answer = await search(
    { query: 'medical check-up', account_id: ARCHIVE, limit: 1 },
    { meaning: () => ({ embedder, embeddingStore, lazyIndexOnSearch: false }) },
  );
  embeddingStore.close();
  assert.equal(shown(answer), `post-${MAX_PAGE + 100}:semantic`);
  assert.equal(answer.threads[0]?.subject, 'Post');
});

const broken: [what: string, sources: MailSearchSources['meaning']][] = [
  ['a model that fails', () => ({ embedder: { ...embedder, embed: fails }, embeddingStore: vectors() })],
  [
    'a model that never answers',
    () => ({
      embedder: { ...embedder, embed: () => new Promise(() => {}) },
      embeddingStore: vectors(),
      semanticTimeoutMs: 20,
    }),
  ],
  ['vectors of another model', () => ({ embedder: { ...embedder, modelVersion: 'other' }, embeddingStore: vectors() })],
  ['no vectors', () => ({ embedder, embeddingStore: null })],
  ['meaning turned off meanwhile', () => ({ embedder, embeddingStore: vectors(), isTurnedOn: () => false })],
];

for (const [what, meaning] of broken) {
  test(`with ${what} the words have to do`, async () => {
    using _warnings = vi.spyOn(console, 'warn').mockReturnValue();
    const { threads } = await search({ query: 'lunch wine', account_id: ME }, { meaning });
    assert.equal(threads[0]?.match_reason, 'FTS lexical + semantic-lite (TF-IDF cosine on subject/snippet)');
  });
}

test('where few conversations have vectors, a search has a batch of mail indexed first', async () => {
  const store = new MemoryEmbeddingStore();
  store.seedMessage('teeth-1', { threadId: 'teeth', accountId: ME, subject: 'Your appointment' });
  const found = async (more: SemanticLaneDeps = {}) =>
    shown(
      await search(
        { query: 'medical check-up', account_id: ME },
        { meaning: () => ({ embedder, embeddingStore: store, ...more }) },
      ),
    );
  assert.equal(await found({ lazyIndexOnSearch: false }), '');
  let isOn = true;
  const turnedOffMeanwhile: Embedder['embed'] = async (texts) => {
    isOn &&= !texts.includes('Your appointment');
    return embedder.embed(texts);
  };
  const slow = { ...embedder, embed: turnedOffMeanwhile };
  assert.equal(await found({ embedder: slow, isTurnedOn: () => isOn }), '');
  assert.equal(store.get('teeth-1'), undefined, 'nothing is stored once the search by meaning is off');
  assert.equal(await found(), 'teeth:semantic');
});

interface Failure {
  name: string;
  args: Record<string, unknown>;
  sources?: Partial<MailSearchSources>;
  answer: Omit<MailSearchResult, 'threads' | 'query'> & { found: string };
}

/** The real reader, of which a part is broken. */
const reader = (parts: Partial<MailSearchSources['reader']>): MailSearchSources['reader'] => ({
  isLive: true,
  search: (request) => host.search(request),
  listThreads: (request) => host.listThreads(request),
  getThreadHeader: (request) => host.getThreadHeader(request),
  ...parts,
});
const mayBeMissing = `local search failed for ${ME}: mail that matches may be missing here`;
const hung = () => new Promise<never>(() => {});

const failures: Failure[] = [
  { name: 'a blank query is none', args: { query: ' ' }, answer: { found: '', error: 'query required' } },
  {
    name: 'somebody has to name the account',
    args: { query: 'x', account_id: ' ', all_accounts: false },
    answer: { found: '', error: 'account_id required (or all_accounts:true)' },
  },
  {
    name: 'an account whose store is not there has no mail here',
    args: { query: 'lunch', account_id: ME },
    sources: { reader: reader({ search: fails }), ensureReader: async () => false },
    answer: { found: '' },
  },
  {
    name: 'without the words the meaning finds mail',
    args: { query: 'lunch', account_id: ME },
    sources: { reader: reader({ search: fails }) },
    answer: { found: 'meal:semantic' },
  },
  {
    name: 'without the newest mail the words find some',
    args: { query: 'lunch', account_id: ME },
    sources: { reader: reader({ listThreads: fails }) },
    answer: { found: 'meal:lexical deep:lexical' },
  },
  {
    name: 'an unreadable store is no sign that there is no such mail',
    args: { query: 'lunch', account_id: ME },
    sources: { reader: reader({ search: fails, listThreads: fails }) },
    answer: { found: '', error: mayBeMissing, warnings: [mayBeMissing] },
  },
  {
    name: 'nor is one that cannot even be opened, and the provider still helps',
    args: { query: 'lunch', account_id: ME },
    sources: {
      reader: new LiveReaderHost({ env: {}, daemonDbPath: import.meta.filename }),
      serverSearch: async () => [exampleHeader('old', { account_id: ME })],
    },
    answer: { found: 'old:server', warnings: [mayBeMissing] },
  },
  {
    name: 'half a search that finds nothing is no such sign either',
    args: { query: 'teatime', account_id: ME },
    sources: { reader: reader({ search: fails }) },
    answer: { found: '', error: mayBeMissing, warnings: [mayBeMissing] },
  },
  {
    name: 'an account that fails leaves the others',
    args: { query: 'lunch' },
    sources: { ensureReader: async (id) => (id === ME ? fails() : true) },
    answer: { found: 'canteen:both', all_accounts: true, error: '1 account(s) failed during search' },
  },
  {
    name: 'the only account that fails says why',
    args: { query: 'lunch', account_id: ME },
    sources: { ensureReader: fails },
    answer: { found: '', error: 'the disk is gone' },
  },
  {
    name: 'without accounts there is nothing to find',
    args: { query: 'lunch' },
    sources: { listAccountIds: async () => [] },
    answer: { found: '', all_accounts: true },
  },
  {
    name: 'when nobody can list the accounts, the first is searched',
    args: { query: 'lunch' },
    sources: { listAccountIds: fails, defaultAccountId: () => WORK },
    answer: { found: 'canteen:both', all_accounts: true, warnings: ['the list of accounts could not be read'] },
  },
  {
    name: 'an account that is listed twice counts once',
    args: { query: 'lunch' },
    sources: { listAccountIds: async () => [WORK, '', ME, WORK] },
    answer: { found: 'meal:both canteen:both deep:lexical', all_accounts: true },
  },
  {
    name: 'a provider that hangs costs its allowance and leaves a warning',
    args: { query: 'lunch', account_id: ME },
    sources: { serverSearch: hung, serverSearchTimeoutMs: 20 },
    answer: { found: 'meal:both deep:lexical', warnings: [`server search timed out for ${ME}`] },
  },
  {
    name: 'a full answer waits for no provider',
    args: { query: 'lunch', account_id: ME, limit: 2 },
    sources: { serverSearch: hung, serverSearchTimeoutMs: 20 },
    answer: { found: 'meal:both deep:lexical' },
  },
  {
    name: "the provider's hits follow those from here",
    args: { query: 'lunch', account_id: ME, limit: 3 },
    sources: {
      serverSearch: async () => ['old', 'deep', 'older'].map((id) => exampleHeader(id, { account_id: ME })),
    },
    answer: { found: 'meal:both deep:lexical old:server' },
  },
];

for (const { name, args, sources, answer } of failures) {
  test(name, async () => {
    using _warnings = vi.spyOn(console, 'warn').mockReturnValue();
    const { threads, query, ...rest } = await search(args, sources);
    assert.equal(query, String(args['query']).trim());
    assert.deepEqual({ found: shown({ threads, query }), ...rest }, answer);
  });
}
