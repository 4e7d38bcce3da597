/** Lists and changes the rules that we run ourselves, whoever serves the mailbox. */
import type { LocalRules } from '../rules/localRules.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandFamily } from '../types.ts';

/**
 * Keeps nothing itself: each request goes straight to `rules` with its account. Changes are
 * answered through `taskResult`, while listing has an event of its own.
 */
export function createLocalRulesFamily(rules: LocalRules): CommandFamily {
  return {
    handlers: {
      list_local_rules: ({ request_id, account_id }) => ({
        event: 'local_rules',
        request_id,
        account_id,
        rules: rules.list(account_id),
      }),
      upsert_local_rule: ({ request_id, account_id, rule }) => taskResult(request_id, rules.save(account_id, rule)),
      delete_local_rule: ({ request_id, account_id, rule_id }) =>
        taskResult(request_id, rules.delete(account_id, rule_id)),
      // The ids are handed on just as they came, since their order is what is being asked for.
      reorder_local_rules: ({ request_id, account_id, rule_ids }) =>
        taskResult(request_id, rules.reorder(account_id, rule_ids)),
    },
  };
}
