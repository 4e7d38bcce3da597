import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { RecipientSuggestion } from '../../../bridge/contacts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { localContactsFromEngine, PlatformRecipientSource, type RecipientSources } from './recipients.ts';

const suggestion = (email: string, name: string | null = null, source: 'recent' | 'contact' = 'contact') =>
  ({ name, email, avatarUrl: null, source }) satisfies RecipientSuggestion;

const ROWS = [
  { display_name: 'P\u202eriya', emails: ['priya@x.example', 'not an address', 'p@home.example'], source: 'user' },
  // Known in a second mailbox too.
  { display_name: ' ', emails: ['Priya@X.example'], source: 'learned-from-mail' },
  { display_name: null, emails: ['prints@x.example'], source: 'learned-from-mail' },
];
const LOCAL = [
  suggestion('priya@x.example', 'Priya'),
  suggestion('p@home.example', 'Priya'),
  suggestion('prints@x.example', null, 'recent'),
];
const asked: unknown[] = [];
const engineThat = (answer: () => object) =>
  localContactsFromEngine(
    {
      async sendCommand(command) {
        asked.push(command);
        return answer() as EngineEvent;
      },
    },
    () => 5,
  );
const local = engineThat(() => ({ event: 'contacts', contacts: ROWS }));
const cloud = (...suggestions: RecipientSuggestion[]) => ({
  readCloud: async () => ({ ok: true, suggestions }) as const,
});
const failing = { readCloud: async () => ({ ok: false, reason: 'http_500' }) as const };
const silent = { readCloud: () => new Promise<never>(() => {}), cloudMs: 5 };
const broken = engineThat(() => {
  throw new Error('engine not running');
});
const unavailable = { ok: false, reason: 'local_unavailable' };

const CASES: [what: string, sources: RecipientSources, request: unknown, answer: object][] = [
  ['the local book', { local }, { q: ' Pri ' }, { ok: true, suggestions: LOCAL }],
  ['no more than asked for', { local }, { q: 'pri', limit: 1.9 }, { ok: true, suggestions: LOCAL.slice(0, 1) }],
  ['blanks', { local: broken }, { q: '  ' }, { ok: true, suggestions: [] }],
  ['no text', { local: broken }, { q: 7 }, { ok: true, suggestions: [] }],
  [
    'both, where the local name stays',
    { local, ...cloud(suggestion('PRIYA@x.example', 'P. Rao'), suggestion('new@x.example')) },
    { q: 'pri' },
    { ok: true, suggestions: [...LOCAL, suggestion('new@x.example')] },
  ],
  ['the local book without the cloud', { local, ...failing }, { q: 'pri' }, { ok: true, suggestions: LOCAL }],
  [
    'the local book while the cloud takes its time',
    { local, ...silent },
    { q: 'pri' },
    { ok: true, suggestions: LOCAL },
  ],
  ['a book that is out of reach', { local: broken, ...cloud(suggestion('new@x.example')) }, { q: 'pri' }, unavailable],
  ['another answer', { local: engineThat(() => ({ event: 'error', message: 'x' })) }, { q: 'pri' }, unavailable],
  [
    'only the cloud',
    cloud(suggestion('new@x.example')),
    { q: 'pri' },
    { ok: true, suggestions: [suggestion('new@x.example')] },
  ],
  ['neither', failing, { q: 'pri' }, { ok: false, reason: 'http_500' }],
];

for (const [what, sources, request, answer] of CASES) {
  test(`suggests recipients: ${what}`, async () => {
    assert.deepEqual(await new PlatformRecipientSource(sources).suggest(request), answer);
  });
}

test('asks the address book for what was typed, trimmed', async () => {
  asked.length = 0;
  await new PlatformRecipientSource({ local }).suggest({ q: ' Pri ', limit: 2 });
  assert.deepEqual(asked, [{ command: 'query_contacts', request_id: 5, prefix: 'Pri', limit: 6 }]);
});

test('whom the cloud names too late is there for the next key, as far as it fits, and for nobody else', async () => {
  const late = Promise.withResolvers<{ ok: true; suggestions: RecipientSuggestion[] }>();
  let owner = 'ann';
  const source = new PlatformRecipientSource({
    local,
    readCloud: (q) => (q === 'pr' ? late.promise : silent.readCloud()),
    cloudOwner: () => owner,
    cloudMs: 5,
  });
  const added = async (q: string) => {
    const answer = await source.suggest({ q });
    return answer.ok && answer.suggestions.slice(LOCAL.length).map(({ email }) => email);
  };
  assert.deepEqual(await added('pr'), []);
  late.resolve({ ok: true, suggestions: [suggestion('x@new.example', 'Léa Prior'), suggestion('prune@new.example')] });
  await late.promise;
  assert.deepEqual(
    [await added('pri'), await added('lea p'), await added('ior')],
    [['x@new.example'], ['x@new.example'], []],
  );
  owner = 'ben';
  assert.deepEqual(await added('pri'), []);
});
