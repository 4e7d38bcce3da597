import assert from 'node:assert/strict';
import { test } from 'vitest';
import { translateSearchForProvider, type ProviderSearchDialect } from './providerDialects.ts';

const cases: [dialect: ProviderSearchDialect, text: string, providerQuery: string, localOnly: string][] = [
  ['gmail', 'from:a OR from:b subject:q cc:ada@x.example', 'cc:ada@x.example subject:q (from:a OR from:b)', ''],
  ['gmail', 'is:unread', 'is:unread', ''],
  ['gmail', 'x -from:"Pat Q"', 'x -from:"Pat Q"', ''],
  ['gmail', '"OR" x -"from:ada" "-in:inbox" filename:pdf', '"OR" x -"from:ada" "-in:inbox" filename:pdf', ''],
  [
    'gmail',
    'since:2026-02-01 -is:starred -has:attachment -"old news" 12" subject:"a b"',
    String.raw`subject:"a b" -is:starred -has:attachment after:2026-02-01 -"old news" "12\""`,
    '',
  ],
  ['graph', 'cc:asst from:a OR from:b', 'asst a b', 'cc or from'],
  ['imap', 'cc:asst invoice OR receipt -draft -from:pat', 'asst invoice receipt', 'cc or'],
  ['imap', '"copper lantern" price', '"copper lantern" price', ''],
  ['imap', 'in:inbox since:2026-02-01 is:read', '', 'in is:unread since'],
  ['graph', 'in:inbox OR since:2026-02-01 OR is:read', 'inbox 2026-02-01', 'or in since is:unread'],
];

for (const [dialect, text, providerQuery, localOnly] of cases) {
  test(`${dialect}: ${text}`, () => {
    const { localOnlyOperators, ...rest } = translateSearchForProvider(text, dialect);
    assert.deepEqual(rest, { providerQuery, skipServer: providerQuery === '' });
    assert.equal(localOnlyOperators.join(' '), localOnly);
  });
}
