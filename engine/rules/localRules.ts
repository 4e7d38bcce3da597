/**
 * Rules that we run ourselves on mail that newly arrives in the Inbox. They lie beside the mail store, so that they
 * outlive it. What they want is decided while the mail is stored, and done by the queue of the user's own changes.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { EngineEvent } from '../../src/engine/events.ts';
import { areGoogleLabels, roleOfFolderKey } from '../../src/engine/mail.ts';
import type { LocalRule, LocalRuleActions } from '../../src/engine/rules.ts';
import { addLabel, archive, move, setStarred, setUnread, type MessageTask } from '../../src/engine/tasks.ts';
import type { MailStore, NewMail, RuledTask } from '../store/types.ts';
import { matcherOf, readable } from './conditions.ts';
import { readRule, type KeptRule } from './ruleShape.ts';

interface RuleRow {
  rule_id: number;
  name: string;
  is_enabled: number;
  conditions_json: string;
  actions_json: string;
}

type KnownRule = LocalRule & { id: number };

export type LocalRules = ReturnType<typeof createLocalRules>;

interface LocalRulesPorts {
  queue: Database;
  store: Pick<MailStore, 'folders'>;
  emit(event: EngineEvent): void;
}

export function createLocalRules({ queue, store, emit }: LocalRulesPorts) {
  const rows = queue.prepare<[string], RuleRow>(
    'SELECT * FROM local_rule WHERE account_id = ? ORDER BY position, rule_id',
  );
  const insert = queue.prepare(
    `INSERT INTO local_rule (account_id, position, name, is_enabled, conditions_json, actions_json)
     SELECT @accountId, coalesce(max(position) + 1, 0), @name, @isEnabled, @conditions, @actions
     FROM local_rule WHERE account_id = @accountId`,
  );
  const update = queue.prepare(
    `UPDATE local_rule SET name = @name, is_enabled = @isEnabled, conditions_json = @conditions, actions_json = @actions
     WHERE rule_id = @id AND account_id = @accountId`,
  );
  const remove = queue.prepare('DELETE FROM local_rule WHERE rule_id = ? AND account_id = ?');
  const place = queue.prepare('UPDATE local_rule SET position = ? WHERE rule_id = ?');
  /** Rules whose failure the user has been told of. A thousand messages would say the same. */
  const told = new Set<number>();

  const list = (accountId: string): KnownRule[] =>
    rows.all(accountId).map((row, position) => ({
      id: row.rule_id,
      name: row.name,
      enabled: row.is_enabled !== 0,
      position,
      conditions: JSON.parse(row.conditions_json) as LocalRule['conditions'],
      actions: JSON.parse(row.actions_json) as LocalRule['actions'],
    }));

  function tellFailure({ accountId, ruleId, messageId }: Omit<RuledTask, 'task'>, error: string): void {
    if (told.has(ruleId)) return;
    told.add(ruleId);
    emit({ event: 'local_rule_error', account_id: accountId, rule_id: ruleId, message_id: messageId, error });
  }

  /** The key of the folder that a rule names. Before the server has listed any, its word is taken for it. */
  function folderFinder(accountId: string): (name: string) => string | undefined {
    const folders = store.folders(accountId).filter(({ selectable }) => selectable);
    return (name) => {
      const found = folders.find(({ key }) => key === name) ?? folders.find(({ path }) => path === name);
      return folders.length === 0 ? name : found?.key;
    };
  }

  return {
    list,
    tellFailure,

    /** Keeps a new rule as the last one, or a changed one in its place. Answers why it cannot. */
    save(accountId: string, rule: unknown): string | null {
      const kept = readRule(rule);
      if ('fault' in kept) return kept.fault;
      const { id } = rule as Partial<LocalRule>;
      const values = { accountId, ...columnsOf(kept) };
      if (id === undefined || id === null) {
        insert.run(values);
        return null;
      }
      if (!Number.isInteger(id) || update.run({ ...values, id }).changes === 0) return RULE_GONE;
      told.delete(id);
      return null;
    },

    delete: (accountId: string, id: number): string | null =>
      remove.run(id, accountId).changes > 0 ? null : RULE_GONE,

    reorder(accountId: string, ids: number[]): string | null {
      const known = list(accountId).map(({ id }) => id);
      const named = new Set(ids);
      // Another window may have added or deleted one meanwhile.
      if (named.size !== ids.length || ids.length !== known.length || !known.every((id) => named.has(id))) {
        return 'the rules have changed meanwhile; nothing was moved';
      }
      queue.transaction(() => ids.forEach((id, position) => place.run(position, id)))();
      return null;
    },

    /** What is to happen to new mail. */
    judge(accountId: string, arrivals: NewMail[]): RuledTask[] {
      const rules = list(accountId).filter(({ enabled }) => enabled);
      if (rules.length === 0) return [];
      const keyOf = folderFinder(accountId);
      const hasLabels = areGoogleLabels(store.folders(accountId));
      const ready = rules.map(({ id, conditions, actions }) => ({
        ruleId: id,
        matches: matcherOf(conditions),
        plan: planOf(actions, keyOf, hasLabels),
      }));
      const wanted: RuledTask[] = [];
      for (const mail of arrivals) {
        const { messageId } = mail;
        const seen = readable(mail);
        for (const { ruleId, matches, plan } of ready) {
          if (!matches(seen)) continue;
          if ('fault' in plan) {
            tellFailure({ accountId, ruleId, messageId }, plan.fault);
            continue;
          }
          const tasks = plan.tasksFor(messageId);
          wanted.push(...tasks.map((task) => ({ accountId, ruleId, messageId, task })));
          if (tasks.some(isMove)) break;
        }
      }
      return wanted;
    },
  };
}

const RULE_GONE = 'not_found: this rule is no longer there';

const isMove = ({ op }: MessageTask) => op === 'move' || op === 'archive';

const columnsOf = ({ name, enabled, conditions, actions }: KeptRule) => ({
  name,
  isEnabled: +enabled,
  conditions: JSON.stringify(conditions),
  actions: JSON.stringify(actions),
});

type Plan = { tasksFor(messageId: string): MessageTask[] } | { fault: string };

/** A rule does all that it says or nothing: mail that was marked as read but not moved would be overlooked. */
function planOf(actions: LocalRuleActions, keyOf: (name: string) => string | undefined, hasLabels: boolean): Plan {
  const { move_to_folder: name, add_label: label } = actions;
  if (label && !hasLabels) return { fault: 'unsupported: this mailbox uses folders, not labels' };
  const labelKey = label && keyOf(label.custom);
  if (label && labelKey === undefined) {
    return { fault: `not_found: the label “${label.custom}” is no longer there` };
  }
  const key = name === undefined ? undefined : keyOf(name);
  if (name !== undefined && key === undefined) return { fault: `not_found: the folder “${name}” is no longer there` };
  return {
    // The move comes first: when it fails, the rest is left.
    tasksFor: (messageId) => [
      ...(key === undefined ? [] : [move(messageId, roleOfFolderKey(key), 'inbox')]),
      ...(actions.archive ? [archive(messageId)] : []),
      ...(labelKey === undefined ? [] : [addLabel(messageId, roleOfFolderKey(labelKey))]),
      ...(actions.mark_read ? [setUnread(messageId, false)] : []),
      ...(actions.star ? [setStarred(messageId, true)] : []),
    ],
  };
}
