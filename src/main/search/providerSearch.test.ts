/*
 * Merges two fixed local headers with three from a pretend provider, once for each case in a
 * table, and checks the order of the ids, the warning and the query that was sent. A last test
 * puts a pretend engine behind createProviderServerSearch and checks which answers count as hits,
 * which reject, and what comes back without an engine.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { createProviderServerSearch, mergeLocalHeadersWithServer, type ServerSearchDeps } from './providerSearch.ts';

const ME = 'acc:me@mail.example';
/**
 * Every header has ada as its participant unless a case overrides it, which is what the from:
 * queries rely on.
 */
const hit = (threadId: string, fields?: Partial<ThreadHeader>) =>
  exampleHeader(threadId, { participants: [{ display_name: null, email: 'ada@mail.example' }], ...fields });

/**
 * Only the local copy of "both" has a star, so the two copies can be told apart after merging.
 */
const local = [hit('both', { starred: true }), hit('local')];
/**
 * "cake" can be told by its snippet and "bob" by having no participants. Filters apply to these
 * headers alone: with "-from:ada" cake goes, while both and local stay although they are from ada.
 */
const provider = [hit('both'), hit('cake', { snippet: 'a cake' }), hit('bob', { participants: [] })];

interface Case {
  name: string;
  query: string;
  /** What the provider is asked. */
  asked?: string;
  /**
   * Thread ids in the expected order, joined by spaces.
   */
  found: string;
  limit?: number;
  warning?: string;
  deps?: ServerSearchDeps;
}

const cases: Case[] = [
  { name: "the provider's hits follow the local ones", query: 'x', asked: 'x', found: 'both local cake bob' },
  { name: 'a full local answer waits for nobody', query: 'x', limit: 2, found: 'both local' },
  { name: 'nothing is asked that cannot be put into words', query: 'is:unread', found: 'both local' },
  {
    name: 'a provider with operators gets them',
    query: 'is:unread',
    asked: 'is:unread',
    found: 'both local cake bob',
    deps: { serverSearchDialect: 'gmail' },
  },
  {
    name: 'an operator narrows what words have found',
    query: 'from:ada cake',
    asked: 'ada cake',
    found: 'both local cake',
  },
  { name: 'a word that must not occur does not', query: 'x -cake', asked: 'x', found: 'both local bob' },
  { name: 'nor does mail from somebody left out', query: 'x -from:ada', asked: 'x', found: 'both local bob' },
  {
    name: 'an account without a dialect is searched here alone',
    query: 'x',
    found: 'both local',
    deps: { serverSearchDialect: () => undefined },
  },
  {
    name: 'a provider that hangs costs its allowance and leaves a warning',
    query: 'x',
    asked: 'x',
    found: 'both local',
    warning: `server search timed out for ${ME}`,
    deps: { serverSearch: () => new Promise(() => {}), serverSearchTimeoutMs: 20 },
  },
  {
    name: 'a provider that fails is passed over',
    query: 'x',
    asked: 'x',
    found: 'both local',
    deps: { serverSearch: () => Promise.reject(new Error('no engine')) },
  },
];

// A limit of 200 is far above the five headers, so the two local ones fill the answer only in the
// case that sets the limit to 2.
for (const { name, query, asked, found, limit = 200, warning, deps } of cases) {
  test(name, async () => {
    const sent: string[] = [];
    const answerOf = deps?.serverSearch ?? (async () => provider);
    const serverSearch: ServerSearchDeps['serverSearch'] = (request) => {
      // Recorded before the answer is made, so a provider that hangs or rejects still shows what
      // it was asked.
      sent.push(request.query);
      return answerOf(request);
    };
    // The recording function must come after the spread, or a case's own serverSearch would
    // replace it and nothing would be recorded.
    const answer = await mergeLocalHeadersWithServer({ ...deps, serverSearch }, ME, query, local, limit);
    assert.equal(answer.headers.map(({ thread_id }) => thread_id).join(' '), found);
    // Strict equality compares identity here: it must be the very same object, not an equal copy.
    assert.equal(answer.headers[0], local[0], 'the local record stands, star and all');
    assert.equal(answer.serverWarning, warning);
    // A case without "asked" requires that the provider was not called at all.
    assert.deepEqual(sent, asked === undefined ? [] : [asked]);
  });
}

test('the engine searches, and every other answer than hits is a failure', async () => {
  const search = (answer: Partial<EngineEvent>) =>
    createProviderServerSearch(() => ({
      nextRequestId: () => 7,
      sendCommand: async (command) => {
        assert.deepEqual(command, { command: 'search', request_id: 7, account_id: ME, query: 'x' });
        return answer as EngineEvent;
      },
    }))({ accountId: ME, query: 'x' });
  assert.deepEqual(await search({ event: 'search_results', headers: provider }), provider);
  await assert.rejects(search({ event: 'error', message: 'offline' }), {
    message: `server search failed for ${ME}: offline`,
  });
  await assert.rejects(search({ event: 'task_result' }), /: unexpected event 'task_result'$/);
  // No running engine means an empty list, not a rejection.
  assert.deepEqual(await createProviderServerSearch(() => undefined)({ accountId: ME, query: 'x' }), []);
});
