import assert from 'node:assert/strict';
import { test } from 'vitest';
import { exampleHeader } from './exampleHeader.ts';
import { filterHeadersByQuery } from './matchThreads.ts';
import { parseSearchQuery, type SearchQuery } from './searchQuery.ts';

const word = (text: string, negated = false) => ({ text, negated });
const wordAtom = (text: string, negated = false) => ({ kind: 'text' as const, text, negated });

const readings: [text: string, query: Partial<SearchQuery>][] = [
  ['   ', {}],
  [
    'FROM:ada subject:invoice is:unread has:attachment quarterly',
    { from: 'ada', subject: 'invoice', isUnread: true, hasAttachment: true, terms: [word('quarterly')] },
  ],
  ['from:a from:b in:INBOX after:2026-02-01', { from: 'b', in: 'inbox', since: '2026-02-01' }],
  ['-is:unread -is:starred -has:attachment', { isUnread: false, isStarred: false, hasAttachment: false }],
  ['is:Unread has:cake - invoice', { terms: [word('invoice')] }],
  // OR binds tighter than the AND between neighbours.
  [
    'from:a OR from:b subject:x',
    {
      subject: 'x',
      orGroups: [
        [
          { kind: 'from', value: 'a' },
          { kind: 'from', value: 'b' },
        ],
      ],
    },
  ],
  ['OR a OR OR -b OR', { orGroups: [[wordAtom('a'), wordAtom('b', true)]] }],
  ['OR invoice OR', { terms: [word('invoice')] }],
  ['a or b', { terms: [word('a'), word('or'), word('b')] }],
  // Quotes hold together what they hold, operators and colons too.
  ['subject:"re: budget plan" -"old draft"', { subject: 're: budget plan', terms: [word('old draft', true)] }],
  ['"re: budget" "from:ada" "OR" x', { terms: ['re: budget', 'from:ada', 'OR', 'x'].map((text) => word(text)) }],
  ['12" disk http://a.example/b :x', { terms: ['12"', 'disk', 'http://a.example/b', ':x'].map((text) => word(text)) }],
];

for (const [text, query] of readings) {
  test(`reads ${text}`, () => assert.deepEqual(parseSearchQuery(text), { terms: [], orGroups: [], ...query }));
}

test('a page-long text is searched for by its beginning, at once', () => {
  for (const text of ['"'.repeat(100_000), 'a '.repeat(50_000), 'a:'.repeat(50_000), '-"'.repeat(50_000)]) {
    const startedMs = performance.now();
    const { terms } = parseSearchQuery(text);
    assert.ok(performance.now() - startedMs < 50 && terms.length <= 500, text.slice(0, 10));
  }
  const page = parseSearchQuery('harbour '.repeat(1000));
  assert.deepEqual(new Set(page.terms.map(({ text }) => text)), new Set(['harbour']));
});

const person = (email: string) => ({ display_name: null, email });
const headers = [
  exampleHeader('alice', {
    subject: 'Invoice 7',
    participants: [person('alice@x.example'), person('assistant@x.example')],
  }),
  exampleHeader('bob', {
    subject: 'Invoice 8',
    participants: [person('bob@x.example')],
    unread_count: 1,
    starred: true,
  }),
  exampleHeader('carol', {
    subject: 'Lunch',
    participants: [person('carol@x.example')],
    snippet: 'a draft of the menu',
  }),
  exampleHeader('old', { last_message_at: '2026-01-15T00:00:00.000Z', labels: [{ custom: 'starred' }, 'archive'] }),
  exampleHeader('late', { last_message_at: '2026-04-01T00:00:00.000Z', has_attachment: true }),
];

const matches: [text: string, threadIds: string][] = [
  ['', 'alice bob carol old late'],
  ['from:alice OR from:bob subject:invoice', 'alice bob'],
  ['from:alice OR from:carol subject:invoice', 'alice'],
  ['to:assistant', 'alice'],
  ['to:bob', ''],
  ['from:ice', ''],
  ['from:@x.example subject:lunch', 'carol'],
  ['-from:bob -subject:lunch -in:archive', 'alice late'],
  ['cc:assistant OR cc:BOB', 'alice bob'],
  ['is:starred', 'bob old'],
  ['is:read in:inbox -has:attachment', 'alice carol'],
  ['in:archive', 'old'],
  ['since:2026-02-01 before:2026-04-01 -draft', 'alice bob'],
  ['DRAFT', 'carol'],
];

for (const [text, threadIds] of matches) {
  test(`of the loaded conversations "${text}" keeps "${threadIds}"`, () => {
    const found = filterHeadersByQuery(headers, parseSearchQuery(text)).map(({ thread_id }) => thread_id);
    assert.equal(found.join(' '), threadIds);
  });
}
