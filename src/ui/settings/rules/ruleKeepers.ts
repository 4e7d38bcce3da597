/** Who keeps a mailbox's rules: its provider, or the engine on this computer. Both are asked in the same way. */
import type { AccountId } from '../../../engine/accounts.ts';
import { askMailbox, tellMailbox } from '../capabilityGate/mailboxQuestions.ts';
import type { RuleContent } from './ruleDraft.ts';
import { validateLocalRule, validateRule } from './ruleModel.ts';

export interface KeptRule extends RuleContent {
  /** Null for one that cannot be named, and so not be changed. */
  id: string | number | null;
  position?: number;
}

type Done = { ok: true } | { ok: false; error: string };

export interface SavedRule {
  ok: true;
  /** The name under which it is kept from now on, if that was told. */
  id?: string;
  /** The provider has nothing that does exactly this. */
  isApproximated?: boolean;
  warnings?: string[];
}

export interface RuleKeeper {
  validate(rule: RuleContent): { ok: true } | { ok: false; reason: string };
  list(): Promise<{ ok: true; rules: KeptRule[] } | { ok: false; error: string }>;
  save(
    rule: RuleContent,
    before: KeptRule | undefined,
    others: readonly KeptRule[],
  ): Promise<SavedRule | Extract<Done, { ok: false }>>;
  remove(rule: KeptRule): Promise<Done>;
  /** Only where the order is the user's. */
  reorder?(rules: readonly KeptRule[]): Promise<Done>;
  /** A change removes the old rule and makes a new one, and may stop between the two. */
  replacesOnChange: boolean;
}

export function createProviderRules(accountId: AccountId): RuleKeeper {
  const account = { account_id: accountId };
  return {
    validate: validateRule,
    replacesOnChange: true,
    async list() {
      const answer = await askMailbox({ command: 'list_rules', ...account }, 'rules');
      return answer.ok
        ? { ok: true, rules: answer.event.rules.map((rule) => ({ ...rule, id: rule.id || null })) }
        : answer;
    },
    async save(rule, before) {
      const answer = await askMailbox(
        typeof before?.id === 'string'
          ? { command: 'update_rule', ...account, rule_id: before.id, rule }
          : { command: 'create_rule', ...account, rule },
        'rule_result',
      );
      if (!answer.ok) return answer;
      const { ok, rule: stored, lossy = false, warnings = [], error } = answer.event;
      if (!ok) return { ok, error: error || 'The provider gave no reason.' };
      return { ok, isApproximated: lossy, warnings, ...(stored?.id && { id: stored.id }) };
    },
    remove: ({ id }) => tellMailbox({ command: 'delete_rule', ...account, rule_id: String(id) }),
  };
}

export function createLocalRules(accountId: AccountId): RuleKeeper {
  const account = { account_id: accountId };
  return {
    validate: validateLocalRule,
    replacesOnChange: false,
    async list() {
      const answer = await askMailbox({ command: 'list_local_rules', ...account }, 'local_rules');
      if (!answer.ok) return answer;
      const rules = answer.event.rules.map((rule) => ({ ...rule, id: Number.isInteger(rule.id) ? rule.id! : null }));
      return { ok: true, rules: rules.sort((one, other) => one.position - other.position) };
    },
    save({ name, enabled = true, conditions, actions }, before, others) {
      const last = Math.max(-1, ...others.map(({ position = -1 }) => position));
      const place = {
        position: before?.position ?? last + 1,
        ...(typeof before?.id === 'number' && { id: before.id }),
      };
      return tellMailbox({
        command: 'upsert_local_rule',
        ...account,
        rule: { name, enabled, conditions, actions, ...place },
      });
    },
    remove: ({ id }) => tellMailbox({ command: 'delete_local_rule', ...account, rule_id: Number(id) }),
    reorder: (rules) =>
      tellMailbox({
        command: 'reorder_local_rules',
        ...account,
        rule_ids: rules.flatMap(({ id }) => (typeof id === 'number' ? [id] : [])),
      }),
  };
}
