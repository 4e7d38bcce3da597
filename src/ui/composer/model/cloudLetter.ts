/** Writes a letter for the cloud, which makes the message by itself: plain as it was typed, or as markup that holds its pictures. */
import { decodeContentId } from '../../../shared/contentIds.ts';
import { stagedFileMark } from '../../../shared/compose/stagedFiles.ts';
import type { ComposerDraft } from '../draft.ts';
import { typedTextOf } from './plainText.ts';
import { sendableAttachments } from './readiness.ts';
import type { Sanitize } from './seedDraft.ts';
import { threadingHeadersFor } from './threading.ts';

/** A file's mark stands for its Base64. */
export type CloudLetter = ({ html: string } | { text: string }) & {
  inReplyTo?: string;
  references?: string[];
  attachments: { filename: string; mimeType: string; base64: string }[];
};

const SHOWN_PART = /(<img\b(?:[^"'>]|"[^"]*"|'[^']*')*?\ssrc=")cid:([^"]*)(?=")/gi;
const PICTURE_TYPE = /^image\/[\w.+-]+$/;
const MARK = stagedFileMark('');

export function toCloudLetter(draft: ComposerDraft, sanitize: Sanitize): CloudLetter {
  const { inReplyTo, references } = threadingHeadersFor(draft.mode);
  return {
    ...(draft.bodyFormat === 'plain' ? { text: typedTextOf(draft.bodyHtml) } : { html: markupOf(draft, sanitize) }),
    ...(inReplyTo && { inReplyTo }),
    ...(references.length > 0 && { references }),
    attachments: sendableAttachments(draft.attachments).map(({ name, mime, sha256 }) => ({
      filename: name,
      mimeType: mime,
      base64: stagedFileMark(sha256),
    })),
  };
}

function markupOf({ bodyHtml, inlineParts = [] }: ComposerDraft, sanitize: Sanitize): string {
  const parts = new Map(inlineParts.map((part) => [part.cid.toLowerCase(), part]));
  // A mark that somebody has written, perhaps the sender of a quotation, gets no file.
  const html = sanitize(bodyHtml).replaceAll(MARK, MARK.replace(':', '&#58;'));
  return html.replace(SHOWN_PART, (reference, before: string, written: string) => {
    const part = parts.get(decodeContentId(written).toLowerCase());
    return part && PICTURE_TYPE.test(part.mime)
      ? `${before}data:${part.mime};base64,${stagedFileMark(part.sha256)}`
      : reference;
  });
}
