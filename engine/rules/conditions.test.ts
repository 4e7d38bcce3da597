/*
 * Checks which mail a rule's conditions select. One fixed mail, altered only in the last two
 * checks, goes through readable and matcherOf, as arriving mail does in judge. Its odd case and
 * doubled blanks make each hit prove the folding too.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { RuleConditions } from '../../src/engine/rules.ts';
import type { RuledMail } from '../store/types.ts';
import { matcherOf, readable } from './conditions.ts';

const mail = { senderAddress: 'Bob@Two.test', subject: 'Urgent:  the BOAT', hasAttachment: false };

const fits = (conditions: RuleConditions, changes: Partial<RuledMail> = {}) =>
  matcherOf(conditions)(readable({ ...mail, ...changes }));

test('a rule is for the mail of which all its conditions hold', () => {
  const cases: [RuleConditions, boolean][] = [
    [{ from: [' bob@two.TEST'] }, true],
    [{ from: ['ann@two.test', 'bob@two.test'], subject_contains: ['sail', 'the boat'] }, true],
    [{ from: ['bob@two.test'], subject_contains: ['sail'] }, false],
    // Parts of an address belong to somebody else.
    [{ from: ['b@two.test', 'bob@two', 'jim.bob@two.test'] }, false],
    [{ sender_domain: '@two.test' }, true],
    [{ sender_domain: 'o.test' }, false],
    [{ has_attachment: true }, false],
    [{ from: ['bob@two.test'], has_attachment: false }, true],
    // Blanks are no condition, and without one a rule is for nothing.
    [{ from: ['bob@two.test', ''], sender_domain: ' ', subject_contains: [' '] }, true],
    [{ from: [' '], sender_domain: '', subject_contains: [''] }, false],
    [{ has_attachment: false }, false],
    [{}, false],
  ];
  for (const [conditions, isForIt] of cases) {
    assert.equal(fits(conditions), isForIt, JSON.stringify(conditions));
  }
  // Unknown is neither yes nor no: undefined differs from false, so the rule stays off although
  // the sender fits.
  assert.equal(fits({ from: ['bob@two.test'], has_attachment: false }, { hasAttachment: undefined }), false);
  // Without an @, domainOf returns the whole text, here "bob", which would equal the wanted
  // domain; matcherOf therefore asks for an @ first.
  assert.equal(fits({ sender_domain: 'bob' }, { senderAddress: 'bob' }), false);
});
