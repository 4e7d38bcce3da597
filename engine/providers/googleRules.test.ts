/*
 * Runs the rules against a road that keeps filters in memory and answers reading, creating and
 * deleting as Gmail does. It can drop chosen kinds of criteria from what is posted. The tests
 * compare what the rules report with the filters that are left, because a change is made of a new
 * filter and the removal of an earlier one.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MailRule } from '../../src/engine/rules.ts';
import { googleRules } from './googleRules.ts';
import type { Road } from './road.ts';

const RULE: MailRule = {
  name: 'Invoices',
  conditions: { from: ['ann@example.com'], subject_contains: ['invoice'] },
  actions: { delete: true },
};

/** Gmail as it would be if it did not know some kinds of conditions. */
function forgetting(kinds: string[], filters: { id: string; criteria: object; action: object }[] = []) {
  const road: Road = {
    provider: 'google',
    mailbox: 'me',
    requireScope: async () => {},
    async ask(address, shape, { method, body } = {}) {
      if (method === 'DELETE') filters = filters.filter(({ id }) => !address.endsWith(`/${id}`));
      if (method === 'POST') {
        const { criteria, action } = body as { criteria: object; action: object };
        const known = Object.entries(criteria).filter(([kind]) => !kinds.includes(kind));
        // The new filter goes to the front, where the answer to the POST picks it up as
        // `filters[0]`.
        filters = [{ id: 'new', criteria: Object.fromEntries(known), action }, ...filters];
      }
      // Parsing with the caller's shape fills in defaults, such as empty lists of labels.
      return shape.parse(method === 'POST' ? filters[0] : { filter: filters });
    },
  };
  // A function, since each write replaces the array and a plain property would go on showing the
  // first one.
  return { rules: googleRules(road, [], { of: () => undefined, save() {} }), filters: () => filters };
}

test('a condition that Gmail left out is told, and a rule without any does not stay', async () => {
  const some = await forgetting(['subject']).rules.create(RULE);
  assert.deepEqual(some.rule.conditions, { from: ['ann@example.com'] });
  assert.match(some.warnings.join(), /left out the condition "subject"/);
  const none = forgetting(['subject', 'from']);
  await assert.rejects(none.rules.create(RULE), /every message/);
  assert.deepEqual(none.filters(), []);
});

test('what the user wrote in Gmail itself stays as it is when something else of the rule is changed', async () => {
  const cases = [{ subject: 'invoice paid' }, { subject: '{bill invoice} -draft', from: '(ann@x.test OR bob@x.test)' }];
  for (const criteria of cases) {
    const action = { addLabelIds: ['STARRED'], forward: 'eve@x.test' };
    const gmail = forgetting([], [{ id: 'old', criteria, action }]);
    const [rule] = await gmail.rules.list();
    assert.deepEqual(rule!.actions, { star: true, forward: 'eve@x.test' });
    await gmail.rules.update('old', () => ({ ...rule!, actions: { mark_read: true } }));
    assert.deepEqual(
      gmail.filters().map((filter) => filter.criteria),
      [criteria],
    );
  }
  // A sender's name is nothing that a rule here can say, and Gmail has one field for all senders.
  const named = forgetting([], [{ id: 'old', criteria: { from: 'Boss', subject: 'x' }, action: {} }]);
  // The domain would need the field `from`, which "Boss" already holds. The refusal comes before
  // anything is posted or removed.
  const update = named.rules.update('old', () => ({ ...RULE, conditions: { sender_domain: 'x.test' } }));
  await assert.rejects(update, /only be changed in Gmail/);
  assert.equal(named.filters().length, 1);
});
