/** Opens the composer over the message that someone reads, with the pictures and files that the answer needs. */
import type { AttachmentContentRequest, AttachmentContentResult } from '../../../bridge/attachments.ts';
import type { MailtoComposeSeed } from '../../../bridge/compose.ts';
import {
  forwardMode,
  type ForwardMode,
  type ReplyMode,
  type SourceAttachment,
  type SourceMessage,
} from './composeSeeds.ts';
import type { ReaderMessageVM } from './viewModels.ts';

export type ComposeMode =
  | { kind: 'new' }
  | { kind: 'mailto'; seed: MailtoComposeSeed }
  | { kind: 'draft'; draftId: string; accountId: string; seed: MailtoComposeSeed }
  | ReplyMode
  | ForwardMode;

type FetchContent = (request: AttachmentContentRequest) => Promise<AttachmentContentResult>;

/** A picture above it is not quoted: the answer would carry it to everyone once more. */
export const CID_MAX_BYTES = 5 * 1024 * 1024;
const MOST_FORWARDED = 25;

const bareContentId = (contentId: string | null) => contentId?.replace(/^\s*<|>\s*$/g, '').trim();

/** The bytes of a file, or nothing when they could not be had. */
async function contentOf(fetchContent: FetchContent, request: AttachmentContentRequest) {
  const answer = await fetchContent(request).catch(() => undefined);
  return answer?.ok && answer.contentBase64 ? answer : undefined;
}

export async function withInlineBytes(
  source: SourceMessage,
  message: ReaderMessageVM | undefined,
  fetchContent: FetchContent | undefined,
): Promise<SourceMessage> {
  if (!source.inlineAttachments?.length || !message || !fetchContent) return source;
  const { accountId, messageId } = message;
  const filled = source.inlineAttachments.map(async (part) => {
    const file = message.inlineAttachments.find(({ contentId }) => bareContentId(contentId) === part.cid);
    if (!file || file.sizeBytes > CID_MAX_BYTES) return part;
    const { id: attachmentId, name: filename, mime } = file;
    const request = { accountId, messageId, attachmentId, maxBytes: CID_MAX_BYTES, filename, mime };
    const content = await contentOf(fetchContent, request);
    return content ? { ...part, contentBase64: content.contentBase64 } : part;
  });
  return { ...source, inlineAttachments: await Promise.all(filled) };
}

export interface ForwardRequest {
  source: SourceMessage;
  message: ReaderMessageVM;
  /** Absent where files cannot be fetched. */
  fetchContent: FetchContent | undefined;
  /** What one file may take in a message, in Base64 characters. */
  maxBase64: number;
}

/** The composer opens in any case, and is told when something could not come along. */
export async function fireForward(
  { source, message, fetchContent, maxBase64 }: ForwardRequest,
  onCompose: (mode: ComposeMode) => void,
): Promise<void> {
  const { accountId, messageId, attachments } = message;
  const letter = await withInlineBytes(source, message, fetchContent);
  if (attachments.length === 0 || !fetchContent) return onCompose(forwardMode(letter, accountId));
  const maxBytes = Math.floor(maxBase64 / 4) * 3;
  const carried: SourceAttachment[] = [];
  // One after another: several large files at once would fill the memory.
  for (const { id, name, sizeBytes, mime } of attachments.slice(0, MOST_FORWARDED)) {
    if (sizeBytes > maxBytes) continue;
    const content = await contentOf(fetchContent, {
      accountId,
      messageId,
      attachmentId: id,
      maxBytes,
      filename: name,
      mime,
    });
    if (!content || content.contentBase64.length > maxBase64) continue;
    carried.push({
      id,
      name: content.filename || name,
      sizeBytes,
      mime: content.mime || mime,
      contentBase64: content.contentBase64,
    });
  }
  const originalAttachmentsOmitted = carried.length < attachments.length;
  onCompose(
    forwardMode(
      { ...letter, attachments: carried, ...(originalAttachmentsOmitted && { originalAttachmentsOmitted }) },
      accountId,
    ),
  );
}
