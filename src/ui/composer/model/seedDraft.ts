/** Makes the draft that a composer opens on, for each way of beginning one. */
import { sanitizeSignatureHtml, type AccountSignature } from '../../../data/render/signatures.ts';
import { escapeHtml } from '../../../shared/escapeHtml.ts';
import type { ComposeMode, ComposerDraft, RecipientChip, SourceMessage } from '../draft.ts';
import { plainTextToEditorHtml } from './plainText.ts';
import { carryPictures, withOmission } from './quotedPictures.ts';
import { buildForwardBody, buildQuotedReply } from './quoting.ts';
import { sendableAttachments } from './readiness.ts';
import { parseRecipients, recipientsFromTexts } from './recipients.ts';
import { DEFAULT_FROM_ADDRESS } from './sendingMailbox.ts';
import { forwardSubject, replySubject } from './subjects.ts';
import { directionAttribute } from './textDirection.ts';

export { plainTextToEditorHtml } from './plainText.ts';

/** On the element that holds the signature. */
export const SIGNATURE_MARKER_CLASS = 'tn-signature';

export const FORWARD_ATTACHMENTS_OMITTED_BANNER =
  'Some files or pictures of the original message are not included in this forward.';
export const QUOTED_IMAGES_OMITTED_BANNER =
  'Some pictures in the quoted message could not be read and will not reach the recipient.';

/** Never the same twice, also not after a restart: drafts are saved, found and sent by it. */
export const newDraftId = (): string => `compose-${crypto.randomUUID()}`;

/** Makes markup of strangers safe to edit and to send. */
export type Sanitize = (html: string) => string;

export function buildSignatureBlock(signature: string | AccountSignature | null | undefined): string {
  const html = typeof signature === 'object' ? sanitizeSignatureHtml(signature?.html) : '';
  const text = typeof signature === 'string' ? signature : (signature?.text ?? '');
  const content = html.trim() ? html : text.trim() && escapeHtml(text).replace(/\r\n?|\n/g, '<br>');
  return content && `<div class="${SIGNATURE_MARKER_CLASS}"${directionAttribute(content)}>${content}</div>`;
}

const keyOf = ({ email }: RecipientChip) => email.toLowerCase();

/** Without those who are left out, each once, and without what is no address at all. */
function peopleOf(texts: readonly string[], leftOut: Iterable<string>): RecipientChip[] {
  const seen = new Set(leftOut);
  return recipientsFromTexts(texts).filter((chip) => {
    if (!chip.email.includes('@') || seen.has(keyOf(chip))) return false;
    seen.add(keyOf(chip));
    return true;
  });
}

/** Whom an answer goes to: never to oneself while anybody else is left. */
function answered(source: SourceMessage, toAll: boolean): RecipientChip[] {
  const { from, replyTo = [], to = [], cc = [], self = [] } = source;
  const own = self.map((address) => address.trim().toLowerCase());
  const targets = replyTo.length > 0 ? replyTo : [from];
  // Whoever answers their own letter means those to whom it went.
  const candidates = [targets, to, ...(toAll ? [cc] : [])].map((texts) => peopleOf(texts, own));
  return candidates.find((people) => people.length > 0) ?? peopleOf(targets, []);
}

export function replyAllCc(source: SourceMessage): RecipientChip[] {
  const { to = [], cc = [], self = [] } = source;
  const own = self.map((address) => address.trim().toLowerCase());
  return peopleOf([...to, ...cc], [...own, ...answered(source, true).map(keyOf)]);
}

/** The caller's mode stays as it is. With `sanitize`, no markup of others gets into the draft as it came. */
export function seedDraft(
  draftId: string,
  mode: ComposeMode,
  fromAddress?: string,
  signature?: string | AccountSignature | null,
  sanitize: Sanitize = (html) => html,
): ComposerDraft {
  const signed = buildSignatureBlock(signature);
  const empty: ComposerDraft = {
    draftId,
    mode,
    to: [],
    cc: [],
    bcc: [],
    subject: '',
    bodyHtml: `<p></p>${signed}`,
    fromAddress: fromAddress || DEFAULT_FROM_ADDRESS,
    attachments: [],
  };
  switch (mode.kind) {
    case 'new':
      return empty;
    case 'mailto': {
      const { to, cc, bcc, subject, body } = mode.seed;
      return {
        ...empty,
        to: to.flatMap(parseRecipients),
        cc: cc.flatMap(parseRecipients),
        bcc: bcc.flatMap(parseRecipients),
        subject,
        bodyHtml: plainTextToEditorHtml(body) + signed,
      };
    }
    case 'reply': {
      const { source, toAll } = mode;
      return {
        ...empty,
        ...quoted(empty, mode, sanitize),
        to: answered(source, toAll),
        cc: toAll ? replyAllCc(source) : [],
        subject: replySubject(source.subject),
      };
    }
    case 'forward': {
      const { source } = mode;
      return {
        ...empty,
        ...quoted(empty, mode, sanitize),
        subject: forwardSubject(source.subject),
        attachments: sendableAttachments(source.attachments ?? []),
      };
    }
    case 'draft': {
      const { to, cc, bcc, subject, bodyHtml, bodyFormat, attachments, inlineParts, fromAddress: chosen } = mode.seed;
      return {
        ...empty,
        draftId: mode.draftId,
        to: recipientsFromTexts(to),
        cc: recipientsFromTexts(cc),
        bcc: recipientsFromTexts(bcc),
        subject,
        bodyHtml: sanitize(bodyHtml),
        ...(bodyFormat && { bodyFormat }),
        fromAddress: chosen || empty.fromAddress,
        attachments,
        ...(inlineParts.length > 0 && { inlineParts }),
      };
    }
  }
}

function quoted(
  empty: ComposerDraft,
  mode: Extract<ComposeMode, { kind: 'reply' | 'forward' }>,
  sanitize: Sanitize,
): Partial<ComposerDraft> {
  const { source } = mode;
  const build = mode.kind === 'reply' ? buildQuotedReply : buildForwardBody;
  const { html, inlineParts, comingPictures, areSomeMissing } = carryPictures(
    sanitize(source.bodyHtml),
    source.inlineAttachments ?? [],
    empty.draftId,
  );
  // What held nothing but scripts and styles is no lost text.
  const { sourceHadBody, ...rest } = source;
  const isLost = sourceHadBody && !source.bodyHtml.trim();
  const quotation = build({ ...rest, bodyHtml: html, ...(isLost && { sourceHadBody }) });
  return {
    bodyHtml: empty.bodyHtml + quotation.html,
    ...(inlineParts.length > 0 && { inlineParts }),
    ...(comingPictures.length > 0 && { comingPictures }),
    ...(areSomeMissing && { mode: withOmission(mode) }),
  };
}
