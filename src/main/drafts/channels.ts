/** What a composer may ask of the letters that the main process holds. */
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { PickAttachmentResult, SavedDraftResult } from '../../../bridge/compose.ts';
import { isNonEmptyText } from '../../../bridge/values.ts';
import type { OpenDialogOptions, PageContents } from '../../runtime/desktop.ts';
import { sanitizeAttachmentFilename } from '../attachments/fileNames.ts';
import type { Channels } from '../channels/channels.ts';
import { filledText, lenientObject, listOf, perhaps } from '../channels/schemas.ts';
import type { Drafts, MessageFileRequest } from './drafts.ts';
import { mimeFromName, registerComposeIpc } from './pickFiles.ts';
import type { StageResult } from './stagedFiles.ts';

/**
 * Counts the raw entries of one request, malformed ones too, since the list is cut before its
 * items are looked at. What comes after the thousandth is left out without an error.
 */
const MOST_FILES = 1000;

type DraftService = Pick<Drafts, 'files' | 'keep' | 'listFor' | 'putAway' | 'readSavedDraft' | 'stageMessageFiles'>;

/** A file that a page has in its hands, or knows the path of. */
const FILE = lenientObject({
  name: z.string().min(1).catch('attachment'),
  mime: perhaps(filledText),
  path: perhaps(z.string().min(1)),
  bytes: perhaps(z.instanceof(ArrayBuffer)),
});

const MESSAGE = z.object({ accountId: filledText, messageId: filledText });

/**
 * A name that is no string becomes '' and is then sanitized like the others. The type is guessed
 * from the sanitized name, not from the one that the page sent: `2.pdf` without a usable type
 * becomes `application/pdf`.
 */
const MESSAGE_FILE = z
  .object({
    attachmentId: filledText,
    filename: z
      .string()
      .catch('')
      .transform((name) => sanitizeAttachmentFilename(name)),
    mime: perhaps(filledText),
  })
  .transform((file): MessageFileRequest => ({ ...file, mime: file.mime ?? mimeFromName(file.filename) }));

const MESSAGE_FILES = MESSAGE.extend({
  files: z
    .array(z.unknown())
    .transform((files) => files.slice(0, MOST_FILES))
    .pipe(listOf(MESSAGE_FILE)),
});

export function registerDraftChannels(
  channels: Channels,
  drafts: DraftService,
  showOpenDialog: (page: PageContents, options: OpenDialogOptions) => Promise<string[] | null>,
): void {
  const { files } = drafts;

  // A path wins over bytes when a page sends both. With neither, `staged` keeps its first value
  // and the file is reported as unreadable. The answer has one entry in total, in `picked` or in
  // `dropped`, so a page can join the answers for several files.
  async function stageFile(input: unknown): Promise<PickAttachmentResult> {
    const { name, mime = mimeFromName(name), path, bytes } = FILE.parse(input);
    let staged: StageResult = { ok: false, reason: 'unreadable' };
    if (path) staged = await files.stagePath(path, name, mime);
    else if (bytes) staged = await files.stage(name, mime, new Uint8Array(bytes));
    return staged.ok
      ? { picked: [staged.file], dropped: [] }
      : { picked: [], dropped: [{ name, reason: staged.reason }] };
  }

  registerComposeIpc(channels, { showOpenDialog: ({ sender }, options) => showOpenDialog(sender, options) });
  channels.handle(IPC.composeStageFile, (_event, file) => stageFile(file));
  // A request that does not parse gets an empty list, the same answer as one whose files could not
  // be fetched.
  channels.handle(IPC.composeStageMessageFiles, async (_event, request) => {
    const { data } = MESSAGE_FILES.safeParse(request);
    return data ? drafts.stageMessageFiles(data.accountId, data.messageId, data.files) : [];
  });
  channels.handle(IPC.composeStagedPicture, (_event, sha256) => files.pictureOf(sha256));
  // The sender goes along as the writer: `keep` remembers that page as the one where the letter is
  // open, and `forgetAccount` spares the letter while the page lives.
  channels.handle(IPC.composeKeepDraft, ({ sender }, draft) => drafts.keep(draft, sender));
  channels.handle(IPC.composeKeptDrafts, ({ sender }) => drafts.listFor(sender));
  // Only a literal `true` keeps the stored copy. With any other value, also a missing one,
  // `putAway` removes the record, while the files of the letter stay.
  channels.handle(IPC.composeForgetDraft, async ({ sender }, draftId, isKept) => {
    if (!isNonEmptyText(draftId)) return;
    await drafts.putAway(draftId, sender, isKept === true);
  });
  channels.handle(IPC.composeReadSavedDraft, async (_event, request): Promise<SavedDraftResult> => {
    const { data } = MESSAGE.safeParse(request);
    if (!data) return { ok: false, reason: 'unreadable', error: 'no message was named' };
    return drafts.readSavedDraft(data.accountId, data.messageId);
  });
}
