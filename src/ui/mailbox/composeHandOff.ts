/**
 * Opens the composer over the message that someone reads. It opens at once; the pictures and files that the answer needs go
 * from the mail engine into the new letter meanwhile, and never through this page.
 */
import type { StagedMessageFile, StageMessageFilesRequest } from '../../../bridge/compose.ts';
import { MAX_ATTACHMENT_BYTES } from '../../shared/compose/stagedFiles.ts';
import type { ArrivedFiles, ComingFiles, OnCompose, SourceInlineImage, SourceMessage } from '../composer/draft.ts';
import { forwardMode, replyMode } from './composeSeeds.ts';
import { bareContentId, referencedContentIds } from '../../shared/contentIds.ts';
import { unshownInlineParts } from '../message/inlineImages.ts';
import type { ReaderAttachment, ReaderMessageVM } from '../message/viewModels.ts';

/** A picture above it is not quoted: the answer would carry it to everyone once more. */
export const CID_MAX_BYTES = 5 * 1024 * 1024;
/**
 * The limit counts files before the size check, so one that is too large still uses up a place.
 */
const MOST_FORWARDED = 25;

export interface AnswerRequest {
  source: SourceMessage;
  message: ReaderMessageVM;
  stageFiles(request: StageMessageFilesRequest): Promise<StagedMessageFile[]>;
}

/**
 * `fetching` is evaluated as an argument, so staging has already been asked for when `onCompose`
 * opens the letter. The empty list means a reply brings quoted pictures but no attachments.
 */
const replying = (toAll: boolean) => (request: AnswerRequest, onCompose: OnCompose) => {
  const { source, files } = withQuotedPictures(request);
  onCompose(replyMode(source, toAll, request.message.accountId), fetching(request, files, []));
};

export const fireReply = replying(false);
export const fireReplyAll = replying(true);

/** The composer is told when something cannot come along. */
export function fireForward(request: AnswerRequest, onCompose: OnCompose): void {
  const { message } = request;
  const { source, files: pictures } = withQuotedPictures(request);
  const all = [...message.attachments, ...unshownInlineParts(message)];
  // Of 30 files with one too large among the first 25, 24 are forwarded; the 26th doesn't move up.
  // 24 < 30 then sets `originalAttachmentsOmitted`. Pictures of the quotation are not part of this
  // count.
  const files = all.slice(0, MOST_FORWARDED).filter(({ sizeBytes }) => sizeBytes <= MAX_ATTACHMENT_BYTES);
  const isIncomplete = files.length < all.length;
  onCompose(
    forwardMode({ ...source, ...(isIncomplete && { originalAttachmentsOmitted: true }) }, message.accountId),
    fetching(request, pictures, files),
  );
}

interface QuotedPicture {
  picture: SourceInlineImage;
  file: ReaderAttachment;
}

/** Marks the pictures that the quotation shows and that will come. */
function withQuotedPictures({ source, message }: AnswerRequest): { source: SourceMessage; files: QuotedPicture[] } {
  // The marks in `source` and the list `files` are made in one pass, so each picture marked
  // `isComing` has the file that `fetching` will ask for.
  const shown = referencedContentIds(source.bodyHtml);
  const files: QuotedPicture[] = [];
  const inlineAttachments = source.inlineAttachments?.map((picture) => {
    // Both sides are compared in lower case and without surrounding brackets, so an id that
    // differs only in case still finds its file.
    const key = picture.cid.toLowerCase();
    const file = message.inlineAttachments.find(
      ({ contentId }) => contentId && bareContentId(contentId).trim().toLowerCase() === key,
    );
    // A picture without a file, not used in the quoted body, or above 5 MiB stays in the list
    // unmarked, and nothing is fetched for it. Exactly 5 MiB still comes.
    if (!file || !shown.has(key) || file.sizeBytes > CID_MAX_BYTES) return picture;
    files.push({ picture, file });
    return { ...picture, isComing: true as const };
  });
  return { source: { ...source, ...(inlineAttachments && { inlineAttachments }) }, files };
}

function fetching(
  { message, stageFiles }: AnswerRequest,
  pictures: readonly QuotedPicture[],
  attachments: readonly ReaderAttachment[],
): ComingFiles | undefined {
  // `count` and the check for missing files both rest on this list, so it has to hold the pictures
  // as well as the attachments.
  const wanted = [...pictures.map(({ file }) => file), ...attachments];
  // Without files the composer gets undefined rather than a promise to wait for.
  if (wanted.length === 0) return undefined;
  const { accountId, messageId } = message;
  const files = wanted.map(({ id, name, mime }) => ({ attachmentId: id, filename: name, mime }));
  const arrange = (staged: readonly StagedMessageFile[]): ArrivedFiles => {
    // Results are found by id, so the order of the answer doesn't matter and a file left out of it
    // is simply not found.
    const byId = new Map(staged.map((file) => [file.attachmentId, file]));
    const arrived: ArrivedFiles = { pictures: [], attachments: [], areSomeMissing: false };
    for (const { picture, file } of pictures) {
      const found = byId.get(file.id);
      // The picture keeps its `cid` from the source, which ties it to the quotation; size and hash
      // come from the staged copy.
      if (found) arrived.pictures.push({ ...picture, sizeBytes: found.sizeBytes, sha256: found.sha256 });
    }
    for (const { id } of attachments) {
      const found = byId.get(id);
      if (!found) continue;
      const { fileName: name, mimeType: mime, sizeBytes, sha256 } = found;
      arrived.attachments.push({ id, name, mime, sizeBytes, sha256 });
    }
    // With one picture and two attachments wanted, two arrivals give 2 < 3 and so true.
    arrived.areSomeMissing = arrived.pictures.length + arrived.attachments.length < wanted.length;
    return arrived;
  };
  // A rejected staging is turned into an empty arrival with `areSomeMissing` set, so the composer
  // has one result to handle instead of a rejection as well.
  return {
    count: wanted.length,
    arrived: stageFiles({ accountId, messageId, files }).then(arrange, () => arrange([])),
  };
}
