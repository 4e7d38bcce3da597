/** What a composer may ask of the letters that the main process holds. */
import { IPC } from '../../../bridge/channels.ts';
import type { PickAttachmentResult, SavedDraftResult } from '../../../bridge/compose.ts';
import { fieldsOf, isFilledText, isNonEmptyText } from '../../../bridge/values.ts';
import type { OpenDialogOptions, PageContents } from '../../runtime/desktop.ts';
import { sanitizeAttachmentFilename } from '../attachments/fileNames.ts';
import type { Channels } from '../channels/channels.ts';
import type { Drafts, MessageFileRequest } from './drafts.ts';
import { mimeFromName, registerComposeIpc } from './pickFiles.ts';
import type { StageResult } from './stagedFiles.ts';

const MOST_FILES = 1000;

type DraftService = Pick<Drafts, 'files' | 'forget' | 'keep' | 'listFor' | 'readSavedDraft' | 'stageMessageFiles'>;

function asFileRequest(value: unknown): MessageFileRequest | null {
  const { attachmentId, filename, mime } = fieldsOf(value);
  if (!isFilledText(attachmentId)) return null;
  const name = sanitizeAttachmentFilename(isNonEmptyText(filename) ? filename : '');
  return { attachmentId, filename: name, mime: isFilledText(mime) ? mime : mimeFromName(name) };
}

export function registerDraftChannels(
  channels: Channels,
  drafts: DraftService,
  showOpenDialog: (page: PageContents, options: OpenDialogOptions) => Promise<string[] | null>,
): void {
  const { files } = drafts;

  async function stageFile(input: unknown): Promise<PickAttachmentResult> {
    const { name: given, mime: declared, path, bytes } = fieldsOf(input);
    const name = isNonEmptyText(given) ? given : 'attachment';
    const mime = isFilledText(declared) ? declared : mimeFromName(name);
    let staged: StageResult = { ok: false, reason: 'unreadable' };
    if (isNonEmptyText(path)) staged = await files.stagePath(path, name, mime);
    else if (bytes instanceof ArrayBuffer) staged = await files.stage(name, mime, new Uint8Array(bytes));
    return staged.ok
      ? { picked: [staged.file], dropped: [] }
      : { picked: [], dropped: [{ name, reason: staged.reason }] };
  }

  registerComposeIpc(channels, { files, showOpenDialog: ({ sender }, options) => showOpenDialog(sender, options) });
  channels.handle(IPC.composeStageFile, (_event, file) => stageFile(file));
  channels.handle(IPC.composeStageMessageFiles, async (_event, request) => {
    const { accountId, messageId, files: wanted } = fieldsOf(request);
    if (!isFilledText(accountId) || !isFilledText(messageId) || !Array.isArray(wanted)) return [];
    const requests = wanted.slice(0, MOST_FILES).map(asFileRequest);
    return drafts.stageMessageFiles(
      accountId,
      messageId,
      requests.filter((one) => one !== null),
    );
  });
  channels.handle(IPC.composeStagedPicture, (_event, sha256) => files.pictureOf(sha256));
  channels.handle(IPC.composeKeepDraft, ({ sender }, draft) => drafts.keep(draft, sender));
  channels.handle(IPC.composeKeptDrafts, ({ sender }) => drafts.listFor(sender));
  channels.handle(IPC.composeForgetDraft, async ({ sender }, draftId) => {
    if (!isNonEmptyText(draftId)) return;
    await drafts.forget(draftId, sender);
  });
  channels.handle(IPC.composeReadSavedDraft, async (_event, request): Promise<SavedDraftResult> => {
    const { accountId, messageId } = fieldsOf(request);
    if (isFilledText(accountId) && isFilledText(messageId)) return drafts.readSavedDraft(accountId, messageId);
    return { ok: false, reason: 'unreadable', error: 'no message was named' };
  });
}
