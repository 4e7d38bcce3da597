/*
 * Checks the keys by which mail is matched for bulk selection: the subject without its reply
 * prefixes, the sender's domain and the sender's key, by plain calls with literal values.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { senderDomainOf, senderKeyOf, subjectStem } from './bulkMatch.ts';

test('replies and forwards have the subject of what they answer', () => {
  for (const subject of ['Board  deck', ' Re: Board deck', 'Fwd: Re[2] : Board deck', 'AW:wg:FWD: Board deck ']) {
    assert.equal(subjectStem(subject), 'Board deck');
  }
  // `Ref` begins this word too, but a prefix counts only when a colon or a counter such as `[2]`
  // follows it.
  assert.equal(subjectStem('Reference: 12'), 'Reference: 12');
  assert.equal(subjectStem(null), '');
});

test('takes the domain from the address, or else from the name', () => {
  const cases: [from: string, fromEmail: string | null, domain: string | undefined][] = [
    ['', ' Bob@Mail.Example. ', 'mail.example'],
    ['Bob <bob@mail.example> (home)', null, 'mail.example'],
    ['bob@mail.example', 'broken@', 'mail.example'],
    ['Bob', '', undefined],
  ];
  for (const [from, fromEmail, domain] of cases) assert.equal(senderDomainOf({ from, fromEmail }), domain);
});

test('mail to people is told from mail by them, and two of one name from each other', () => {
  const sentTo = ['Dora@a.example ', 'carl@a.example'];
  assert.equal(senderKeyOf({ from: 'To Dora, Carl', sentTo }), senderKeyOf({ from: '', sentTo: sentTo.toReversed() }));
  const keys = [{ sentTo: ['carl@a.example'] }, { sentTo: ['carl@b.example'] }, { fromEmail: 'carl@a.example' }];
  assert.equal(new Set(keys.map((who) => senderKeyOf({ from: 'Carl', ...who }))).size, 3);
});
