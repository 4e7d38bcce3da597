/**
 * Opens a letter again from the bytes that its mailbox has: words, files, pictures, sender and its place in a conversation.
 * Another program may have written it, and so may a stranger; what cannot be read is never taken for an empty letter.
 */
import { randomUUID } from 'node:crypto';
import PostalMime, { type Address, type Attachment, type Email } from 'postal-mime';
import type { AccountId } from '../../engine/accounts.ts';
import type { ComposerDraftSnapshot, DraftFile, DraftInlinePart } from '../../shared/compose/draftSnapshot.ts';
import { quotedName } from '../../pim/addresses.ts';
import { typedTextToHtml } from '../../shared/compose/plainText.ts';
import { percentDecode } from '../../shared/mailto.ts';
import { draftIdIn, isEngineDraftId } from '../../shared/sending/draftIds.ts';
import { sanitizeAttachmentFilename } from '../attachments/fileNames.ts';
import { setAsideFiles } from './setAsideFiles.ts';
import type { StagedFiles } from './stagedFiles.ts';

/** The words of a letter, with all but its files. More than this nobody can edit, and reading it would take too long. */
const MOST_TEXT_BYTES = 32 * 1024 * 1024;
const PLAIN_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/;

export type ReadDraftResult =
  /** In epoch milliseconds, as the draft says; zero when it does not. */
  { ok: true; draft: ComposerDraftSnapshot; writtenAt: number } | { ok: false; error: string };

export interface SavedDraftPorts {
  files: Pick<StagedFiles, 'stage'>;
  /** Whether nobody may write the draft of this id any more. */
  hasEnded(draftId: string): boolean;
  now(): number;
}

export async function readDraft(
  accountId: AccountId,
  source: Buffer,
  { files, hasEnded, now }: SavedDraftPorts,
): Promise<ReadDraftResult> {
  const { skeleton, restored, contentOf } = await setAsideFiles(source);
  if (skeleton.length > MOST_TEXT_BYTES) return { ok: false, error: 'its text is too long to be edited' };
  let email: Email;
  try {
    email = await PostalMime.parse(skeleton, { forceRfc822Attachments: true });
  } catch (error) {
    return { ok: false, error: `it cannot be read as a message (${(error as Error).name})` };
  }
  const headerOf = (name: string) => email.headers.find(({ key }) => key === name)?.value ?? '';
  const isEmpty = !email.html && !email.text && email.attachments.length === 0;
  if (isEmpty && /^\s*multipart\//i.test(headerOf('content-type')))
    return { ok: false, error: 'its text is not there' };

  const { html, shown } = nameShownPictures(email.html && restored(email.html), email.attachments);
  const attachments: DraftFile[] = [];
  const inlineParts: DraftInlinePart[] = [];
  for (const [index, part] of email.attachments.entries()) {
    const name = sanitizeAttachmentFilename(part.filename ?? '', `attachment-${index + 1}`);
    const mime = PLAIN_TYPE.test(part.mimeType) ? part.mimeType : 'application/octet-stream';
    const staged = await files.stage(name, mime, await contentOf(part));
    // An empty file says nothing. Any other that is missing would be lost with the next version that is saved.
    if (!staged.ok && staged.reason !== 'empty') return { ok: false, error: `its file ${name} cannot be kept here` };
    if (!staged.ok) continue;
    const { sha256, sizeBytes } = staged.file;
    const cid = shown.get(part);
    if (cid) inlineParts.push({ cid, mime, sizeBytes, sha256, filename: name });
    else attachments.push({ id: `saved-${index + 1}`, name, mime, sizeBytes, sha256 });
  }

  const stamped = draftIdIn(email.messageId);
  const isOwn = isEngineDraftId(stamped) && !hasEnded(stamped);
  const references = idsIn(email.references);
  const [inReplyTo] = idsIn(email.inReplyTo);
  const savedAt = now();
  const writtenAt = Date.parse(email.date ?? '');
  return {
    ok: true,
    writtenAt: Number.isNaN(writtenAt) ? 0 : writtenAt,
    draft: {
      draftId: isOwn ? stamped : `compose-${randomUUID()}`,
      accountId,
      to: textsOf(email.to),
      cc: textsOf(email.cc),
      bcc: textsOf(email.bcc),
      subject: email.subject ?? '',
      bodyHtml: html ?? typedTextToHtml(restored(email.text ?? '').replace(/\r?\n$/, '')),
      ...(html === undefined && { bodyFormat: 'plain' }),
      fromAddress: email.from?.address ?? '',
      attachments,
      inlineParts,
      ...(inReplyTo && { inReplyTo }),
      ...(references.length > 0 && { references }),
      savedAt,
      serverSavedAt: savedAt,
      revision: 0,
      writerId: 'saved',
    },
  };
}

const idsIn = (header = ''): string[] => header.match(/<[^<>\s]+>/g) ?? [];

/** What its writer left half typed is no address yet, and comes back all the same. */
const textsOf = (addresses: Address[] = []): string[] =>
  addresses
    .flatMap((one) => one.group ?? one)
    .map(({ name, address }) => {
      if (!address || !name) return address || name;
      return `${/["(),.:;<>@[\\\]]/.test(name) ? quotedName(name) : name} <${address}>`;
    })
    .filter(Boolean);

/** Means the same in markup and in a header. */
const PLAIN_CONTENT_ID = /^[\w.@+$-]{1,200}$/;

/** Finds the files that stand as pictures in the text. One with a name that could be misread gets a new one. */
function nameShownPictures(html: string | undefined, parts: readonly Attachment[]) {
  const shown = new Map<Attachment, string>();
  const byId = new Map(parts.map((part) => [part.contentId?.trim().replace(/^<|>$/g, '').toLowerCase(), part]));
  const named = html?.replace(/\bcid:([^"'\s<>)]+)/gi, (reference, written: string) => {
    const part = byId.get(percentDecode(written.replaceAll('&amp;', '&')).toLowerCase());
    if (!part) return reference;
    const own = part.contentId!.trim().replace(/^<|>$/g, '');
    const cid = shown.get(part) ?? (PLAIN_CONTENT_ID.test(own) ? own : `saved-${shown.size + 1}@tavren-mail`);
    shown.set(part, cid);
    return `cid:${cid}`;
  });
  return { html: named, shown };
}
