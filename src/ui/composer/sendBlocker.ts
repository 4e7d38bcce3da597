/** Says whether a letter can leave as it is written. Whether it may is for the user to confirm. */
import { MOST_RECIPIENTS } from '../../shared/sending/dialogText.ts';
import type { ComposerDraft } from './draft.ts';
import { planDraftAttachmentBudget, validateForSend, type SendOverrides, type SendProblem } from './model/readiness.ts';
import type { FromProblem } from './model/sendingMailbox.ts';
import { withTyped, type TypedRecipients } from './typedRecipients.ts';

export type SendBlocker =
  | { kind: 'sender'; reason: FromProblem }
  | { kind: 'files' }
  /** More recipients than can be shown to whoever confirms. */
  | { kind: 'crowd' }
  | { kind: 'coming'; count: number }
  | { kind: 'content'; reasons: SendProblem[] };

export interface LetterToJudge {
  draft: ComposerDraft;
  typed: TypedRecipients;
  isBodyEmpty: boolean;
  coming: number;
  overrides: SendOverrides;
}

/** The gravest first; null when nothing keeps the letter from being sent. */
export function sendBlockerOf(letter: LetterToJudge, senderProblem: FromProblem | null): SendBlocker | null {
  const { draft, typed, isBodyEmpty, coming, overrides } = letter;
  if (senderProblem) return { kind: 'sender', reason: senderProblem };
  if (!planDraftAttachmentBudget(draft).withinBudget) return { kind: 'files' };
  if (coming > 0) return { kind: 'coming', count: coming };
  if ([draft.to, draft.cc, draft.bcc].some((chips) => chips.length > MOST_RECIPIENTS)) return { kind: 'crowd' };
  // What is being typed is judged when it is finished: until then it can only help.
  const whole = withTyped(draft, typed, ({ valid }) => valid);
  // The text itself may be long, and whether it is empty is known.
  const content = validateForSend({ ...whole, bodyHtml: isBodyEmpty ? '' : 'text' }, overrides);
  return content.ok ? null : { kind: 'content', reasons: content.reasons };
}
