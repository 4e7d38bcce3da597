/** What the form of a rule holds, and the rule that comes of it. */
import { parseAddressList } from '../../../pim/addresses.ts';
import type { LocalRuleActions, MailRuleActions, RuleConditions } from '../../../engine/rules.ts';
import { suggestedName } from './ruleModel.ts';

export interface RuleDraft {
  name: string;
  enabled: boolean;
  from: string;
  senderDomain: string;
  subjectWords: string;
  hasAttachment: boolean;
  markRead: boolean;
  star: boolean;
  trash: boolean;
  archive: boolean;
  /** As the store names it; empty leaves the message where it is. */
  folder: string;
  label: string;
}

/** Of either kind. */
export interface RuleContent {
  name: string;
  enabled?: boolean;
  conditions: RuleConditions;
  actions: MailRuleActions & LocalRuleActions;
}

export function draftOf(rule?: RuleContent): RuleDraft {
  const { conditions = {}, actions = {} } = rule ?? {};
  return {
    name: rule?.name ?? '',
    enabled: rule?.enabled ?? true,
    from: conditions.from?.join(', ') ?? '',
    senderDomain: conditions.sender_domain ?? '',
    subjectWords: conditions.subject_contains?.join(', ') ?? '',
    hasAttachment: conditions.has_attachment ?? false,
    markRead: actions.mark_read ?? false,
    star: actions.star ?? false,
    trash: actions.delete ?? false,
    archive: actions.archive ?? false,
    folder: actions.move_to_folder ?? '',
    label: actions.add_label?.custom ?? '',
  };
}

/** A message can go to one place only: the latest choice counts. */
export function withPlace(
  draft: RuleDraft,
  place: Partial<Pick<RuleDraft, 'trash' | 'archive' | 'folder'>>,
): RuleDraft {
  const isSomewhere = Object.values(place).some(Boolean);
  return { ...draft, ...(isSomewhere && { trash: false, archive: false, folder: '' }), ...place };
}

const wordsIn = (text: string) =>
  text
    .split(',')
    .map((word) => word.trim())
    .filter(Boolean);

/** "Ada <ada@example.org>", as it is copied from a letter, means the address. */
const addressesIn = (text: string) =>
  wordsIn(text).every((word) => !/["<]/.test(word)) ? wordsIn(text) : parseAddressList(text).map(({ email }) => email);

/** "@example.org" is how many write a domain. */
const domainIn = (text: string) => text.trim().replace(/^@/, '');

/** Only what is set is named, and what this form does not know of the rule before stays. */
function changed<Fields extends object>(before: object, fields: Fields): Partial<Fields> {
  const all = Object.entries({ ...before, ...fields });
  return Object.fromEntries(
    all.filter(([, value]) => value && !(Array.isArray(value) && value.length === 0)),
  ) as Partial<Fields>;
}

export function ruleOf(draft: RuleDraft, before?: RuleContent) {
  // A word may hold a comma itself, as long as nobody touches it.
  const areWordsKept = before && draftOf(before).subjectWords === draft.subjectWords;
  const conditions: RuleConditions = changed(before?.conditions ?? {}, {
    from: addressesIn(draft.from),
    sender_domain: domainIn(draft.senderDomain),
    subject_contains: (areWordsKept && before.conditions.subject_contains) || wordsIn(draft.subjectWords),
    has_attachment: draft.hasAttachment,
  });
  const label = draft.label.trim();
  const actions: RuleContent['actions'] = changed(before?.actions ?? {}, {
    delete: draft.trash,
    move_to_folder: draft.folder,
    archive: draft.archive,
    mark_read: draft.markRead,
    star: draft.star,
    add_label: label ? { custom: label } : undefined,
  });
  return { name: draft.name.trim() || suggestedName(conditions), enabled: draft.enabled, conditions, actions };
}

/** A sender that nobody can be would make a rule that never does anything. */
export function senderFault({ from, senderDomain }: RuleDraft): string | undefined {
  const wrong = addressesIn(from).find((address) => !/^[^\s@]+@[^\s@]+$/.test(address));
  if (wrong !== undefined) return `“${wrong}” is no email address. For all of a company, use its domain.`;
  const domain = domainIn(senderDomain);
  return /^[^\s@,;]*$/.test(domain) ? undefined : `“${domain}” is not one sender domain. Each needs a rule of its own.`;
}
