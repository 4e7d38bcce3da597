/** Puts a saved template into the open letter without taking anything away that stands there. */
import type { ComposerDraft } from './draft.ts';
import { plainTextToEditorHtml } from './model/plainText.ts';
import { bodyIsEmpty } from './model/readiness.ts';
import { parseRecipients } from './model/recipients.ts';

/**
 * The fields that a result can name as filled. The body is called 'body' here, though the draft
 * holds it as bodyHtml.
 */
type FilledField = 'to' | 'cc' | 'bcc' | 'subject' | 'body';
type DraftText = Pick<ComposerDraft, 'to' | 'cc' | 'bcc' | 'subject' | 'bodyHtml'>;

export interface TemplateText {
  to: readonly string[];
  cc: readonly string[];
  bcc: readonly string[];
  subject: string;
  /** Plain text. */
  body: string;
}

export type TemplateApplyResult =
  | ({ ok: true; applied: FilledField[] } & DraftText)
  | { ok: false; reason: 'empty_template' | 'nothing_to_apply'; message: string };

const RECIPIENTS = ['to', 'cc', 'bcc'] as const;

export function applyTemplateToDraft(draft: DraftText, template: TemplateText): TemplateApplyResult {
  const { subject, body } = template;
  // Blanks count as nothing. A recipient entry that parses to no chip still passes here and can
  // end as nothing_to_apply.
  if (!subject.trim() && !body.trim() && RECIPIENTS.every((kind) => template[kind].length === 0)) {
    return { ok: false, reason: 'empty_template', message: 'This template is empty. Nothing was inserted.' };
  }
  const { to, cc, bcc, bodyHtml } = draft;
  // A new object, so the caller's draft stays as it was; its lists are replaced below, not changed
  // in place.
  const filled: DraftText = { to, cc, bcc, subject: draft.subject, bodyHtml };
  const applied: FilledField[] = [];
  for (const kind of RECIPIENTS) {
    // Parsed before the test, since an entry can yield several chips or none, and a field without
    // chips must not be reported as applied.
    const chips = template[kind].flatMap(parseRecipients);
    if (draft[kind].length > 0 || chips.length === 0) continue;
    filled[kind] = chips;
    applied.push(kind);
  }
  if (!draft.subject.trim() && subject.trim()) {
    filled.subject = subject.trim();
    applied.push('subject');
  }
  if (body.trim()) {
    const html = plainTextToEditorHtml(body);
    // The body is the one field that goes in even when the draft has its own, and then stands
    // above it. With subject and body on both sides, applied is ['body'].
    filled.bodyHtml = bodyIsEmpty(bodyHtml) ? html : html + bodyHtml;
    applied.push('body');
  }
  return applied.length > 0
    ? { ok: true, ...filled, applied }
    : {
        ok: false,
        reason: 'nothing_to_apply',
        message: 'This message already has those fields filled in. Nothing was changed.',
      };
}
