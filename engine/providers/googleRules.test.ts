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
function forgetting(kinds: string[]) {
  let filters: { id: string; criteria: object; action: object }[] = [];
  const road: Road = {
    provider: 'google',
    mailbox: 'me',
    requireScope: async () => {},
    async ask(_address, shape, { method, body } = {}) {
      if (method === 'DELETE') filters = [];
      if (method === 'POST') {
        const { criteria, action } = body as { criteria: object; action: object };
        const known = Object.entries(criteria).filter(([kind]) => !kinds.includes(kind));
        filters = [{ id: 'new', criteria: Object.fromEntries(known), action }];
      }
      return shape.parse(method === 'POST' ? filters[0] : { filter: filters });
    },
  };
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
