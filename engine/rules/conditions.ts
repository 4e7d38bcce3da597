/** Which new mail a rule is for. */
import { isFilledText, textsOf } from '../../bridge/values.ts';
import type { RuleConditions } from '../../src/engine/rules.ts';
import type { RuledMail } from '../store/types.ts';

const folded = (text: string) => text.normalize('NFKC').toLowerCase().replace(/\s+/g, ' ').trim();

/** Made once for all rules. */
export const readable = ({ senderAddress, subject, hasAttachment }: RuledMail) => ({
  sender: folded(senderAddress),
  subject: folded(subject ?? ''),
  hasAttachment,
});

const domainOf = (address: string) => address.slice(address.lastIndexOf('@') + 1);

/** Without its blanks. What is left stands as the user wrote it. */
export function filledConditions(conditions: RuleConditions): RuleConditions {
  const from = textsOf(conditions.from).filter(isFilledText);
  const words = textsOf(conditions.subject_contains).filter(isFilledText);
  const { sender_domain, has_attachment } = conditions;
  return {
    ...(from.length > 0 ? { from } : {}),
    ...(isFilledText(sender_domain) ? { sender_domain } : {}),
    ...(words.length > 0 ? { subject_contains: words } : {}),
    ...(typeof has_attachment === 'boolean' ? { has_attachment } : {}),
  };
}

/** "Without a file" is true of nearly all mail, so it narrows other conditions and is none by itself. */
export function isForSome(filled: RuleConditions): boolean {
  return Object.keys(filled).some((name) => name !== 'has_attachment') || filled.has_attachment === true;
}

export function matcherOf(conditions: RuleConditions): (mail: ReturnType<typeof readable>) => boolean {
  const filled = filledConditions(conditions);
  if (!isForSome(filled)) return () => false;
  const addresses = filled.from && new Set(filled.from.map(folded));
  const domain = filled.sender_domain && folded(filled.sender_domain).replace(/^@/, '');
  const words = filled.subject_contains?.map(folded);
  return ({ sender, subject, hasAttachment }) => {
    if (filled.has_attachment !== undefined && filled.has_attachment !== hasAttachment) return false;
    if (addresses && !addresses.has(sender)) return false;
    if (domain !== undefined && !(sender.includes('@') && domainOf(sender) === domain)) return false;
    return !words || words.some((word) => subject.includes(word));
  };
}
