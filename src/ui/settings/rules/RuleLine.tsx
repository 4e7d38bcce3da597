/** A rule in one line, in which the eye finds first what it does. */
import type { RuleContent } from './ruleDraft.ts';
import { ruleWords } from './ruleModel.ts';

export function RuleLine({ rule }: { rule: RuleContent }) {
  const { condition, action } = ruleWords(rule);
  return (
    <span className="tavren-rule-words" dir="auto">
      {`${condition} → `}
      <b>{action}</b>
    </span>
  );
}
