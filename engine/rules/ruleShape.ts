/** Judges a rule that a page would have us keep. One that says more than we understand would do something else than its user wants. */
import { fieldsOf, isFilledText, isRecord } from '../../bridge/values.ts';
import {
  NO_ACTIONS,
  NO_CONDITIONS,
  type LocalRule,
  type LocalRuleActions,
  type RuleConditions,
} from '../../src/engine/rules.ts';
import { filledConditions, isForSome } from './conditions.ts';

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === 'string';
const isTexts: Check = (value) => Array.isArray(value) && value.every(isText);
const isYesOrNo: Check = (value) => typeof value === 'boolean';

/**
 * Keyed by the fields of RuleConditions, so a condition added there does not compile until it has
 * a check here.
 */
const CONDITIONS: Record<keyof RuleConditions, Check> = {
  from: isTexts,
  sender_domain: isText,
  subject_contains: isTexts,
  has_attachment: isYesOrNo,
};
const ACTIONS: Record<keyof LocalRuleActions, Check> = {
  move_to_folder: isText,
  archive: isYesOrNo,
  mark_read: isYesOrNo,
  star: isYesOrNo,
  add_label: (value) => isText(fieldsOf(value)['custom']),
};

/**
 * Without id and position: save takes the id from the raw rule, and the place is kept by the
 * table.
 */
export type KeptRule = Pick<LocalRule, 'name' | 'enabled' | 'conditions' | 'actions'>;

/** The first field that nobody here can read. */
function unreadable(fields: unknown, checks: Record<string, Check>): string | undefined {
  // Stands in the fault where a field's name would, for conditions or actions that are no record
  // at all.
  if (!isRecord(fields)) return 'nothing';
  // An empty field asks for nothing, so it passes even under an unknown name. Own names only:
  // "toString" would otherwise find an inherited function.
  const isReadable = ([name, value]: [string, unknown]) =>
    value === undefined || value === null || (Object.hasOwn(checks, name) && checks[name]!(value));
  return Object.entries(fields).find((field) => !isReadable(field))?.[0];
}

/**
 * Drops what is false or blank, so that the number of keys tells whether anything is to be done: {
 * star: false } becomes {}.
 */
function filledActions({ move_to_folder, archive, mark_read, star, add_label }: LocalRuleActions): LocalRuleActions {
  return {
    ...(isFilledText(move_to_folder) ? { move_to_folder } : {}),
    ...(archive ? { archive } : {}),
    ...(mark_read ? { mark_read } : {}),
    ...(star ? { star } : {}),
    ...(isFilledText(add_label?.custom) ? { add_label: { custom: add_label.custom } } : {}),
  };
}

/** The rule without its blanks, or why it cannot be kept. */
export function readRule(rule: unknown): KeptRule | { fault: string } {
  const { name, enabled, conditions: givenConditions, actions: givenActions } = fieldsOf(rule);
  if (typeof name !== 'string') return { fault: 'rule has no name' };
  // Must precede the casts below, which take the shapes for granted.
  const unknown = unreadable(givenConditions, CONDITIONS) ?? unreadable(givenActions, ACTIONS);
  if (unknown !== undefined) return { fault: `rule cannot be understood: ${unknown}` };
  const conditions = filledConditions(givenConditions as RuleConditions);
  const actions = filledActions(givenActions as LocalRuleActions);
  if (!isForSome(conditions)) {
    return { fault: NO_CONDITIONS };
  }
  // Wants text on both sides of the @: "bob" fails, "bob@two" passes. Blanks around it are
  // forgiven, since matching folds them away.
  const incomplete = conditions.from?.find((address) => !/^[^@\s].*@[^@\s]+$/.test(address.trim()));
  if (incomplete !== undefined) return { fault: `“${incomplete.trim()}” is not a whole email address` };
  if (Object.keys(actions).length === 0) {
    return { fault: NO_ACTIONS };
  }
  if (actions.move_to_folder !== undefined && actions.archive) {
    return { fault: 'rule would both move to a folder and archive' };
  }
  // Only an explicit false turns a rule off; a missing value means on.
  return { name, enabled: enabled !== false, conditions, actions };
}
