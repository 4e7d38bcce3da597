/*
 * Checks `parseMailto` on a table of small links, where each expected draft is laid over the empty
 * one, and then on one huge link of which nothing may be lost.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { EMPTY_MAILTO_DRAFT, parseMailto } from './mailto.ts';

/**
 * A row names just the fields that differ from the empty draft. What must be ignored, such as
 * "from", shows by its absence, since an extra field would fail the comparison.
 */
const CASES: [url: unknown, draft: Partial<typeof EMPTY_MAILTO_DRAFT>][] = [
  [
    'mailto:a@x.example?to=b@x.example&cc=c@x.example&bcc=d@x.example&subject=Hello&body=World',
    { to: ['a@x.example', 'b@x.example'], cc: ['c@x.example'], bcc: ['d@x.example'], subject: 'Hello', body: 'World' },
  ],
  ['mailto:a@x.example?from=boss@x.example&reply-to=me@evil.example&in-reply-to=1', { to: ['a@x.example'] }],
  [' MAILTO:?Subject=one&%73ubject=two%3F%26', { subject: 'two?&' }],
  ['mailto:%22Doe%2C%20J%22%20%3Cj@x.example%3E,,k@x.example', { to: ['"Doe, J" <j@x.example>', 'k@x.example'] }],
  ['mailto:?body=a+b%0Ac%20100%', { body: 'a+b\nc 100%' }],
  ['mailto:?body=%E0%A4%A&subject', { body: '%E0%A4%A' }],
  ['https://x.example/?to=a@x.example', {}],
  ['', {}],
  [null, {}],
  [42, {}],
];

for (const [url, draft] of CASES) {
  test(`mail link ${String(url)}`, () => {
    assert.deepEqual(parseMailto(url), { ...EMPTY_MAILTO_DRAFT, ...draft });
  });
}

test('a link of any size opens, with every address and word that it has', () => {
  const headers = Array.from({ length: 1000 }, (_, index) => `x-${index}=1&cc=c${index}@x.example`).join('&');
  const text = 'Gr%C3%BC%C3%9Fe+%0A'.repeat(60_000);
  // The list ends in a comma, which leaves an empty piece behind it. That piece is dropped, so
  // 200,000 addresses are expected and not 200,001.
  const link = `mailto:${'a@x.example,'.repeat(200_000)}?${headers}&body=${text}`;
  const { to, cc, bcc, body } = parseMailto(link);
  assert.deepEqual([to.length, cc.length, cc[999], bcc.length], [200_000, 1000, 'c999@x.example', 0]);
  assert.equal(body, 'Grüße+\n'.repeat(60_000));
});
