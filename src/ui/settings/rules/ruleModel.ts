/** What a rule must have, and how it reads in one line. */
import { systemRoleLabel } from '../../mailbox/folders/unifiedFolders.ts';
import {
  NO_ACTIONS,
  NO_CONDITIONS,
  type LocalRule,
  type LocalRuleActions,
  type MailRule,
  type MailRuleActions,
  type RuleConditions,
} from '../../../engine/rules.ts';

/**
 * Judges whether a rule says enough to be kept, and puts its conditions and actions into words.
 * Both validators rest on isBlank, so a field that is present but empty counts as unset. The words
 * of each half are gathered as a list and joined in ruleWords, while suggestedName takes the first
 * condition alone. The block-sender pair at the end builds a rule of one exact shape and
 * recognises it again.
 */
type Verdict = { ok: true } | { ok: false; reason: string };
type AnyActions = MailRuleActions & LocalRuleActions;

/**
 * Only validateLocalRule gives this reason; validateRule does not compare the two places.
 */
const TWO_PLACES = 'rule would both move to a folder and archive; refusing to create (fail-closed)';

/** Blanks say nothing, however deep they lie. */
function isBlank(value: unknown): boolean {
  // Text of spaces only is blank. Arrays and objects are blank when all they hold is, so [], {}
  // and { from: [' '] } are too, since every() is true of nothing. A number, even 0, is not blank.
  if (typeof value === 'string') return value.trim() === '';
  if (typeof value === 'object' && value !== null) return Object.values(value).every(isBlank);
  return value === undefined || value === null || value === false;
}

/**
 * A condition that is switched off counts as none: { has_attachment: false } is empty.
 */
export const localConditionsAreEmpty = (conditions: RuleConditions): boolean => isBlank(conditions);
export const localActionsAreEmpty = (actions: LocalRuleActions): boolean => isBlank(actions);

/**
 * Conditions are judged first, so a rule with neither half is refused with NO_CONDITIONS.
 */
export function validateRule({ conditions, actions }: Pick<MailRule, 'conditions' | 'actions'>): Verdict {
  if (isBlank(conditions)) return { ok: false, reason: NO_CONDITIONS };
  return isBlank(actions) ? { ok: false, reason: NO_ACTIONS } : { ok: true };
}

export function validateLocalRule({ conditions, actions }: Pick<LocalRule, 'conditions' | 'actions'>): Verdict {
  // The shared checks go first, and their reason wins over the one about two places.
  const verdict = validateRule({ conditions, actions });
  if (!verdict.ok) return verdict;
  // A folder of spaces only is no folder, and so does not clash with archive.
  return actions.archive && !isBlank(actions.move_to_folder) ? { ok: false, reason: TWO_PLACES } : verdict;
}

/** An engine newer than this page may know more of them. */
const otherWords = (fields: object, known: readonly string[]) =>
  Object.entries(fields).flatMap(([name, value]) =>
    known.includes(name) || isBlank(value) ? [] : [name.replaceAll('_', ' ')],
  );

/** A line has room for a few. */
const anyOf = (texts: string[]) =>
  (texts.length > 5 ? [...texts.slice(0, 4), `${texts.length - 4} more`] : texts).join(' or ');

/**
 * The order matters, as suggestedName takes the first entry. Six senders read as four and "2
 * more"; five are all named.
 */
function conditionWords(conditions: RuleConditions): string[] {
  const { from = [], sender_domain: domain, subject_contains: words = [], has_attachment: hasFile } = conditions;
  return [
    ...(isBlank(from) ? [] : [`from ${anyOf(from)}`]),
    ...(isBlank(domain) ? [] : [`from anyone at ${domain}`]),
    ...(isBlank(words) ? [] : [`subject contains ${anyOf(words)}`]),
    ...(hasFile ? ['has attachment'] : []),
    ...otherWords(conditions, ['from', 'sender_domain', 'subject_contains', 'has_attachment']),
  ];
}

/**
 * Each field worded here must also stand in the list given to otherWords, or it would be named
 * twice. A label whose text is blank gives no words.
 */
function actionWords(actions: AnyActions): string[] {
  const { move_to_folder: folder, add_label: label } = actions;
  return [
    ...(actions.delete ? ['move to Trash'] : []),
    ...(folder?.trim() ? [`move to ${systemRoleLabel(folder)}`] : []),
    ...(actions.archive ? ['archive'] : []),
    ...(actions.mark_read ? ['mark read'] : []),
    ...(actions.star ? ['star'] : []),
    ...(label && !isBlank(label) ? [`add label ${label.custom}`] : []),
    ...(actions.forward ? [`forward to ${actions.forward}`] : []),
    ...otherWords(actions, ['delete', 'move_to_folder', 'archive', 'mark_read', 'star', 'add_label', 'forward']),
  ];
}

/** The two halves of the line, for whoever draws them differently. */
export const ruleWords = ({ conditions, actions }: { conditions: RuleConditions; actions: AnyActions }) => ({
  condition: conditionWords(conditions).join('; '),
  action: actionWords(actions).join(', '),
});

export function describeRule(rule: Pick<MailRule, 'conditions' | 'actions'>): string {
  const { condition, action } = ruleWords(rule);
  return `${condition} → ${action}`;
}

export const describeLocalRule = (rule: Pick<LocalRule, 'conditions' | 'actions'>): string => describeRule(rule);

/** For whoever gives a rule no name: "From ada@example.org". */
export function suggestedName(conditions: RuleConditions): string {
  // Without any condition this is an empty string, and so is the name.
  const [first = ''] = conditionWords(conditions);
  return first.charAt(0).toUpperCase() + first.slice(1);
}

/**
 * isBlockSenderRule checks this very shape, name and enabled included, so a change here needs the
 * same change there.
 */
export const buildBlockSenderRule = (address: string) =>
  ({
    name: `Block ${address}`,
    enabled: true,
    conditions: { from: [address] },
    actions: { delete: true },
  }) satisfies MailRule;

/**
 * Keys are counted and not their values, so even an extra has_attachment: false makes it another
 * rule. A second sender, a new name or a missing enabled does so too.
 */
export function isBlockSenderRule({ name, enabled, conditions, actions }: Omit<MailRule, 'id'>): boolean {
  const [address] = conditions.from ?? [];
  return (
    address !== undefined &&
    conditions.from?.length === 1 &&
    Object.keys(conditions).length === 1 &&
    Object.keys(actions).length === 1 &&
    actions.delete === true &&
    enabled === true &&
    name === `Block ${address}`
  );
}
