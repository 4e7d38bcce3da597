import assert from 'node:assert/strict';
import { test } from 'vitest';
import { canonicalCalendarWrite } from './calendarWrite.ts';
import { mailboxDomain, parseResendSendFields, RESEND_MAX_TO } from './domainSend.ts';

test('knows one mailbox from anything that could hide a second one', () => {
  const domains: Record<string, string | null> = {
    ' ann@One.Test ': 'one.test',
    'Ann Lee <ann@one.test>': 'one.test',
    '"Lee, Ann" < ann@one.test >': 'one.test',
    'Lee, Ann <ann@one.test>': null,
    'ann@one.test, bob@two.test': null,
    'ann@one.test>': null,
    '<ann@one.test> <bob@two.test>': null,
    '"a"b" <ann@one.test>': null,
    'ann@one.test\r\nBcc: eve@x.test': null,
    'ann@-one.test': null,
    'ann@one-.test': null,
    'ann@one..test': null,
    'ann@localhost': null,
    'ann@müller.test': null,
    [`${'a'.repeat(320)}@one.test`]: null,
  };
  assert.deepEqual(Object.fromEntries(Object.keys(domains).map((text) => [text, mailboxDomain(text)])), domains);
});

const MESSAGE = { from: ' Ann <ann@one.test> ', to: 'bob@two.test', subject: ' Hi ', text: 'x' };

test('takes a message from a domain of the user’s own as it will be posted', () => {
  const to = ['Bob <bob@two.test>', 'BOB@two.test', ' cy@two.test '];
  assert.deepEqual(parseResendSendFields({ ...MESSAGE, to, attachments: [], html: '  ' }), {
    ok: true,
    fields: {
      from: 'Ann <ann@one.test>',
      to: ['Bob <bob@two.test>', 'cy@two.test'],
      cc: [],
      bcc: [],
      reply_to: [],
      subject: ' Hi ',
      html: null,
      text: 'x',
    },
  });
});

test.for<[change: unknown, error: RegExp]>([
  [[], /^send fields must be an object$/],
  [{ attachments: ['a'], from: '' }, /^domain send does not carry attachments; nothing was sent/],
  [{ attachments: 0 }, /^domain send does not carry attachments/],
  [{ from: 'Ann' }, /^from must be one address on a domain verified in your Resend account$/],
  [{ to: [] }, /^to needs at least one recipient$/],
  [{ to: 7 }, /^to must be an address or a list of addresses$/],
  [{ to: Array.from({ length: RESEND_MAX_TO + 1 }, (_, n) => `${n}@x.test`) }, /^to allows at most \d+ recipients$/],
  [{ reply_to: ['not an address'] }, /^reply_to contains an address that is not a single valid mailbox$/],
  [{ subject: ' ' }, /^subject is required$/],
  [{ subject: 'a\r\nBcc: eve@x.test' }, /^subject must be a single line$/],
  [{ html: 7 }, /^html must be a string$/],
  [{ text: '' }, /^an html or text body is required/],
])('refuses such a message with the first thing that is wrong: %j', ([change, error]) => {
  const read = parseResendSendFields(Array.isArray(change) ? change : { ...MESSAGE, ...(change as object) });
  assert.match(read.ok ? '' : read.error, error);
});

test('a change to a calendar is complete, or it is none', () => {
  const event = { subject: 'Lunch' };
  const request = { accountId: ' a ', event, eventId: ' e ', response: 'accept', etag: 7, other: 1 };
  const writes = ['create', 'update', 'delete', 'rsvp', 'reply'].map((op) => canonicalCalendarWrite(op, request));
  assert.deepEqual(writes, [
    { op: 'create', accountId: 'a', event },
    { op: 'update', accountId: 'a', eventId: 'e', event },
    { op: 'delete', accountId: 'a', eventId: 'e', etag: null },
    { op: 'rsvp', accountId: 'a', eventId: 'e', response: 'accept', attendeeEmail: null },
    null,
  ]);
  const incomplete: [string, unknown][] = [
    ['create', { accountId: 'a' }],
    ['create', { event }],
    ['create', null],
    ['update', { accountId: 'a', event }],
    ['update', { accountId: 'a', eventId: 'e' }],
    ['delete', { accountId: 'a', eventId: ' ' }],
    ['rsvp', { accountId: 'a', eventId: 'e' }],
  ];
  for (const [op, without] of incomplete) assert.equal(canonicalCalendarWrite(op, without), null, op);
});
