/** What can be done with a file from the list of all of them. Each outcome is told in a sentence. */
import { describeAttachmentDownloadOutcome, type AttachmentOutcomeKind } from '../../shared/attachmentOutcome.ts';
import { MAX_ATTACHMENT_BYTES } from '../../shared/compose/stagedFiles.ts';
import { failureText } from '../../shared/failureText.ts';
import { fileFailureCause } from '../../shared/fileFailure.ts';
import { getBridge } from '../bridge/bridge.ts';
import { exportFailureText, savedPlace } from '../bridge/exportWords.ts';
import { requestCompose } from '../composer/composeBus.ts';
import type { ArrivedFiles, ComingFiles } from '../composer/draft.ts';
import { createStore } from '../createStore.ts';
import { forwardMode } from '../mailbox/composeSeeds.ts';
import { openAttachment } from '../message/openAttachment.ts';
import { displayAddress } from '../message/viewModels.ts';
import { toasts, type ToastVariant } from '../toast/toasts.ts';
import type { AttachmentRow } from './attachmentsModel.ts';

/** Every other outcome is a failure. */
const OUTCOME_TOASTS: Partial<Record<AttachmentOutcomeKind, ToastVariant>> = {
  opened: 'success',
  'saved-to-downloads': 'info',
  canceled: 'info',
};

/** The file that is being opened: one at a time. */
export const openingFile = createStore<string | null>(null);

/**
 * One file opens at a time: the call returns at once while openingFile holds an id. The id is set
 * before the first await, so a second click in the same moment already finds it. Both a described
 * outcome and a thrown error end in a single toast tied to the row's id.
 */
export async function openFile(row: AttachmentRow): Promise<void> {
  if (openingFile.snapshot() !== null) return;
  openingFile.set(row.id);
  toasts.dismissAbout(row.id);
  const { accountId, messageId, attachmentId, filename, mime } = row;
  try {
    const answer = await openAttachment({ accountId, messageId, attachmentId, filename, mime });
    // A blank name in the answer gives way to the name in the row, so “ ” does not end up in the
    // sentence as the file's name.
    const { kind, message } = describeAttachmentDownloadOutcome({
      ...answer,
      filename: answer.filename?.trim() ? answer.filename : filename,
    });
    // The table holds only the outcomes that are no failure, so a kind that is missing from it
    // falls through to 'danger'. A new kind therefore shows as a failure until it is entered
    // there.
    toasts[OUTCOME_TOASTS[kind] ?? 'danger'](message, { about: row.id });
  } catch (error) {
    const words = failureText(error, 'the download failed');
    toasts.danger(`Couldn’t open “${filename}” — ${fileFailureCause(words) ?? words}.`, { about: row.id });
  } finally {
    // Runs after success and failure alike. Were the id left standing, the check at the top would
    // turn away every later call.
    openingFile.set(null);
  }
}

/**
 * Holds no lock as openFile does, so several files can be saved at the same time. A cancelled save
 * ends without a word, since the user knows of it.
 */
export async function saveFile({ id, accountId, messageId, attachmentId, filename }: AttachmentRow): Promise<void> {
  toasts.dismissAbout(id);
  // A rejected call is turned into the same shape as a refusal, so the lines below have one path
  // for both and nothing is thrown to the caller from here.
  const answer = await getBridge()
    .live.saveMessageAttachment({ accountId, messageId, attachmentId, filename })
    .catch((error) => ({ ok: false, reason: failureText(error, '') }) as const);
  if (answer.ok) toasts.success(`Saved ${savedPlace([answer.path])}.`);
  else if (answer.reason !== 'canceled') {
    toasts.danger(`Couldn’t save “${filename}”. ${exportFailureText(answer.reason)}`, { about: id });
  }
}

/** The letter opens at once and leaves from the mailbox that received the file, which joins it meanwhile. */
export function forwardFile(row: AttachmentRow): void {
  const { accountId, messageId, filename, subject, senderName, senderEmail, iso, sizeBytes } = row;
  // A file of exactly the limit still goes along; only one byte more makes it too large.
  const isTooLarge = sizeBytes > MAX_ATTACHMENT_BYTES;
  // When the file is small enough, false is spread, which adds no key at all.
  const source = {
    messageId,
    subject,
    from: displayAddress({ display_name: senderName, email: senderEmail }),
    date: iso,
    bodyHtml: '',
    ...(isTooLarge && { originalAttachmentsOmitted: true as const }),
  };
  // The second argument is evaluated first, so the fetch has already begun when the request for
  // the letter is made. A file that is too large is never fetched.
  const isOpened = requestCompose(forwardMode(source, accountId), isTooLarge ? undefined : fetching(row));
  if (!isOpened) toasts.danger('A new message couldn’t be opened here.');
  else if (isTooLarge) toasts.danger(`“${filename}” is too large to be sent. This message is without it.`);
}

/**
 * Returns at once with the number of files to expect and a promise for them. A failed fetch does
 * not reject that promise: miss shows a toast and resolves to empty lists with areSomeMissing set.
 */
function fetching({ accountId, messageId, attachmentId, filename, mime }: AttachmentRow): ComingFiles {
  const miss = (): ArrivedFiles => {
    toasts.danger(`Couldn’t fetch “${filename}”. This message is without it.`);
    return { pictures: [], attachments: [], areSomeMissing: true };
  };
  // One file is asked for, so only the first of the answer counts. An empty answer leaves it
  // undefined and ends in miss, as a rejected call does.
  const arrived = getBridge()
    .compose.stageMessageFiles({ accountId, messageId, files: [{ attachmentId, filename, mime }] })
    .then(
      ([file]): ArrivedFiles =>
        file
          ? {
              pictures: [],
              attachments: [
                {
                  id: attachmentId,
                  name: file.fileName || filename,
                  mime: file.mimeType || mime,
                  sizeBytes: file.sizeBytes,
                  sha256: file.sha256,
                },
              ],
              areSomeMissing: false,
            }
          : miss(),
      miss,
    );
  return { count: 1, arrived };
}
