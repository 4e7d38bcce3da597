/** What both providers have in common in the rules that they keep for a mailbox. */
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod/mini';
import { NO_ACTIONS, NO_CONDITIONS, type MailRule } from '../../src/engine/rules.ts';
import { isLostAnswer } from '../server/failures.ts';
import type { DiscoveredFolder } from '../store/types.ts';
import { ServerFailure } from '../types.ts';
import { ANYTHING, type Road } from './road.ts';

export interface StoredRule {
  rule: MailRule;
  /** What of it the provider does in another way, or not at all. */
  warnings: string[];
}

export interface KeptRules {
  list(): Promise<MailRule[]>;
  create(rule: MailRule): Promise<StoredRule>;
  /** `change` makes the new rule of the earlier one. */
  update(id: string, change: (earlier: MailRule) => MailRule): Promise<StoredRule>;
  remove(id: string): Promise<void>;
}

export const refused = (words: string) => new ServerFailure('refused', `refused: ${words}`);
export const ruleIsGone = () => new ServerFailure('not_found', 'not_found: this rule no longer exists');

const CONDITIONS = z.looseObject({
  from: z.optional(z.array(z.string())),
  sender_domain: z.optional(z.string()),
  subject_contains: z.optional(z.array(z.string())),
  has_attachment: z.optional(z.boolean()),
});
const ACTIONS = z.looseObject({
  delete: z.optional(z.boolean()),
  move_to_folder: z.optional(z.string()),
  mark_read: z.optional(z.boolean()),
  star: z.optional(z.boolean()),
});
const RULE = z.object({
  name: z.string(),
  enabled: z.optional(z.boolean()),
  conditions: CONDITIONS,
  actions: ACTIONS,
});

const isBlank = (value: unknown): boolean =>
  typeof value === 'object' && value !== null ? Object.values(value).every(isBlank) : !value;

/** What only the provider knows of a rule stands in fields of its own: "sent to me" as `sent_to_me`. */
export const foreignFields = (fields: Record<string, unknown>): Record<string, true> =>
  Object.fromEntries(
    Object.entries(fields).flatMap(([name, value]) =>
      isBlank(value) ? [] : [[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`), true as const]],
    ),
  );

const foreignIn = (fields: object, known: object) =>
  Object.entries(fields).flatMap(([name, value]) => (name in known || isBlank(value) ? [] : [name]));

/** The rule without what only its provider knows. */
export function withoutForeign(rule: MailRule): MailRule {
  const own = (fields: object, known: object) =>
    Object.fromEntries(Object.entries(fields).filter(([name]) => name in known));
  return {
    ...rule,
    conditions: own(rule.conditions, CONDITIONS.shape),
    actions: own(rule.actions, ACTIONS.shape),
  };
}

/** Without what searches understand: "-ann@example.com" is everybody but Ann, and "*@*" is everybody. */
const ADDRESS = /^(?!-)[^\s@"()<>{}*|]+@[^\s@"()<>{}*|]+$/;
const DOMAIN = /^[^\s@"()<>{}*|]+$/;

/**
 * A rule as it came from a page, without its blanks. Whatever would concern every message, or none, is refused. What only
 * the provider knows of an earlier form stays with it, and nobody can add to that.
 */
export function readRule(given: unknown, earlier?: MailRule): MailRule {
  const read = RULE.safeParse(given);
  if (!read.success) throw refused('this is no rule');
  const { name, enabled = true, conditions, actions } = read.data;
  const staying = {
    conditions: foreignIn(earlier?.conditions ?? {}, CONDITIONS.shape),
    actions: foreignIn(earlier?.actions ?? {}, ACTIONS.shape),
  };
  const unknown = [
    ...foreignIn(conditions, CONDITIONS.shape).filter((name) => !staying.conditions.includes(name)),
    ...foreignIn(actions, ACTIONS.shape).filter((name) => !staying.actions.includes(name)),
  ];
  if (unknown.length > 0) throw refused(`the provider has no rules with "${unknown[0]!.slice(0, 100)}"`);
  const filled = (texts: string[] = []) => [...new Set(texts.map((text) => text.trim()).filter(Boolean))];
  const from = filled(conditions.from);
  const words = filled(conditions.subject_contains);
  const domain = conditions.sender_domain?.trim().replace(/^@/, '').toLowerCase();
  const strange =
    from.find((address) => !ADDRESS.test(address)) ?? (domain && !DOMAIN.test(domain) ? domain : undefined);
  if (strange !== undefined) throw refused(`"${strange.slice(0, 100)}" is no email address`);
  const rule: MailRule = {
    name: name.trim() || 'Rule',
    enabled,
    conditions: {
      ...(from.length > 0 && { from }),
      ...(domain && { sender_domain: domain }),
      ...(words.length > 0 && { subject_contains: words }),
      ...(conditions.has_attachment && { has_attachment: true }),
    },
    actions: {
      ...(actions.delete && { delete: true }),
      // What is thrown away lies nowhere else.
      ...(actions.move_to_folder && !actions.delete && { move_to_folder: actions.move_to_folder }),
      ...(actions.mark_read && { mark_read: true }),
      ...(actions.star && { star: true }),
    },
  };
  if (Object.keys(rule.conditions).length + staying.conditions.length === 0) {
    throw new Error(NO_CONDITIONS);
  }
  if (Object.keys(rule.actions).length + staying.actions.length === 0) {
    throw new Error(NO_ACTIONS);
  }
  return rule;
}

/**
 * Creates what is not there yet, and only once: after a lost answer the list tells what became of it. It also decides
 * after a success.
 */
export async function createOnce<Item extends { id: string }>(
  list: () => Promise<Item[]>,
  isWanted: (item: Item) => boolean,
  create: (before: Item[]) => Promise<{ id: string }>,
): Promise<Item> {
  const before = await list();
  const known = before.find(isWanted);
  if (known) return known;
  let id: string | undefined;
  let lost: unknown;
  try {
    ({ id } = await create(before));
  } catch (error) {
    if (!isLostAnswer(error)) throw error;
    lost = error;
  }
  const created = (await list()).find((item) => (id === undefined ? isWanted(item) : item.id === id));
  if (created) return created;
  throw lost ?? refused('the provider reported success, but it keeps no such rule');
}

/** Gone is gone, also when the answer to an earlier try was lost. */
export async function removeAt(road: Road, address: string): Promise<void> {
  try {
    await road.ask(address, ANYTHING, { method: 'DELETE' });
  } catch (error) {
    if (!(error instanceof ServerFailure && error.kind === 'not_found')) throw error;
  }
}

/** Whether two rules do the same, whatever their ids. */
export const areAlike = (one: MailRule, other: MailRule): boolean =>
  isDeepStrictEqual({ ...one, id: null }, { ...other, id: null });

/** The folders of the store by the names that the provider gives them, such as "Work/Invoices". */
export function namesOfFolders(folders: DiscoveredFolder[]): { name: string; key: string }[] {
  const byPath = new Map(folders.map((folder) => [folder.path, folder]));
  const nameOf = ({ path, parentPath, displayName }: DiscoveredFolder): string => {
    const parent = parentPath === null ? undefined : byPath.get(parentPath);
    return parent ? `${nameOf(parent)}/${displayName}` : path;
  };
  return folders.map((folder) => ({ name: nameOf(folder), key: folder.key }));
}
