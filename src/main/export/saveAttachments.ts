/** Saves the files of a message where the user wants them. */
import * as z from 'zod';
import type {
  SaveAllAttachmentsResult,
  SaveAllMessageAttachmentsRequest,
  SaveAttachmentResult,
  SaveMessageAttachmentRequest,
} from '../../../bridge/export.ts';
import { lenientObject, listOf, perhaps, trimmedText } from '../channels/schemas.ts';
import { sanitizeChosenFilename, sanitizeExportFilename, uniquePathInDir } from '../attachments/fileNames.ts';
import {
  writeAttachmentSafely,
  writeNewAttachment,
  type SafeWriteOptions,
  type SafeWriteResult,
} from '../attachments/safeWrite.ts';
import type { FetchAttachmentBytes } from './attachmentBytes.ts';
import { chooseFile, chooseFolder, type ExportDialogs } from './exportDialogs.ts';

/** What writing a file that came with mail takes. None of it may be left out. */
export type WriteDeps = Required<Pick<SafeWriteOptions, 'writeFile' | 'chmodFile' | 'quarantineFile' | 'platform'>>;

/**
 * What fetching and placing a file needs beyond writing it. The existsSync given here must count a
 * link that leads nowhere as taken, or a file could be written through it.
 */
export interface SaveAttachmentDeps extends WriteDeps {
  existsSync(path: string): boolean;
  joinPath(folder: string, name: string): string;
  fetchBytes: FetchAttachmentBytes;
}

/**
 * Writes to exactly this path and may replace what is there, so the caller must have the user's
 * consent for that name. For a name nobody was asked about, writeIntoFolder is the way.
 */
export const writeAttachmentBytes = (
  { writeFile, chmodFile, quarantineFile, platform }: WriteDeps,
  path: string,
  bytes: Uint8Array,
): Promise<SafeWriteResult> => writeAttachmentSafely(path, bytes, { writeFile, chmodFile, quarantineFile, platform });

/** Into a folder, where it replaces nothing. */
async function writeIntoFolder(
  deps: SaveAttachmentDeps,
  folder: string,
  name: string,
  bytes: Uint8Array,
): Promise<SaveAttachmentResult> {
  const { writeFile, chmodFile, quarantineFile, platform } = deps;
  // Set from within findPlace, so it holds the name of the latest search. If no search has run, it
  // is the name that was asked for.
  let filename = name;
  const findPlace = () => {
    // Starts from the wanted name each time and not from the last one found. With x.txt taken this
    // gives "x (2).txt".
    const place = uniquePathInDir(folder, name, deps.existsSync, deps.joinPath);
    filename = place.filename;
    return place.path;
  };
  const written = await writeNewAttachment(findPlace, bytes, { writeFile, chmodFile, quarantineFile, platform });
  // The name goes along with a failure too, so a list of failed files can say which one it was.
  return { ...written, filename };
}

/**
 * The fallback is cleaned like a name from the mail, since a number can hold slashes: "/../up"
 * ends as "attachment-_._up".
 */
const nameOf = ({ attachmentId, filename }: { attachmentId: string; filename?: string | undefined }) =>
  sanitizeExportFilename(filename, `attachment-${attachmentId}`);

/**
 * Fetches one file and puts it into a folder that is already chosen, without asking the user
 * anything. Each failure comes back as a reason, so saveAllAttachments can go on with the next
 * file.
 */
export async function saveOneAttachment(
  deps: SaveAttachmentDeps,
  request: SaveMessageAttachmentRequest & { targetDir: string },
): Promise<SaveAttachmentResult> {
  const { accountId, messageId, targetDir } = request;
  const attachmentId = request.attachmentId.trim();
  if (!accountId) return { ok: false, reason: 'missing_account' };
  if (!messageId) return { ok: false, reason: 'missing_message' };
  if (!attachmentId) return { ok: false, reason: 'attachment_id_required' };
  if (!targetDir) return { ok: false, reason: 'missing_dir' };
  // Made before the fetch, so that a refused fetch can already name the file.
  const name = nameOf(request);
  const fetched = await deps.fetchBytes({ accountId, messageId, attachmentId });
  if (!fetched.ok) return { ok: false, reason: fetched.reason, filename: name };
  return writeIntoFolder(deps, targetDir, name, fetched.bytes);
}

/** One after another: each file has its name before the next one gets its own. */
export async function saveAllAttachments(
  deps: SaveAttachmentDeps,
  { accountId, messageId, attachments, targetDir }: SaveAllMessageAttachmentsRequest & { targetDir: string },
): Promise<SaveAllAttachmentsResult> {
  const saved: SaveAllAttachmentsResult['saved'] = [];
  const failed: SaveAllAttachmentsResult['failed'] = [];
  for (const attachment of attachments) {
    // The entry is spread last, so its own messageId takes the place of the shared one. That is
    // how files of several messages can go into one folder.
    const result = await saveOneAttachment(deps, { accountId, messageId, targetDir, ...attachment });
    if (result.ok) saved.push({ path: result.path, filename: result.filename });
    else failed.push({ filename: result.filename ?? nameOf(attachment), reason: result.reason });
  }
  // One failure is enough for ok to be false, though the files in saved do lie on the disk.
  // Callers have to read both lists.
  return { ok: failed.length === 0, saved, failed };
}

// --------------------------------------------------------------------------------- what pages ask

const text = perhaps(z.string());
/**
 * Each field may be missing. The number can come under either of two names, and idOf settles which
 * one counts.
 */
const ATTACHMENT = { attachmentId: text, id: text, filename: text };
const ONE = z.object({ accountId: trimmedText, messageId: trimmedText, ...ATTACHMENT });
/**
 * The entries may also name their file by name and carry a messageId of their own, which a request
 * for a single file does not.
 */
const ALL = z.object({
  accountId: trimmedText,
  messageId: trimmedText,
  attachments: listOf(lenientObject({ ...ATTACHMENT, name: text, messageId: perhaps(trimmedText) })),
});

/** Some pages call it by its shorter name. */
const idOf = ({ attachmentId, id }: { attachmentId?: string | undefined; id?: string | undefined }) =>
  (attachmentId ?? id ?? '').trim();

/**
 * Adds the user's choice to the saving of files. The dirname is needed when a chosen name has to
 * be changed and the file goes beside it.
 */
export interface SaveDialogDeps extends SaveAttachmentDeps {
  dialog: ExportDialogs;
  dirname(path: string): string;
}

/**
 * Fetches only after the user has chosen a place. The chosen name decides how the file is written:
 * unchanged it may replace a file, changed it must not.
 */
export async function saveAttachmentAs(deps: SaveDialogDeps, input: unknown): Promise<SaveAttachmentResult> {
  const request = ONE.safeParse(input).data;
  if (!request) return { ok: false, reason: 'bad_payload' };
  const { accountId, messageId, filename } = request;
  const attachmentId = idOf(request);
  if (!accountId || !messageId || !attachmentId) return { ok: false, reason: 'missing_fields' };
  const proposed = nameOf({ attachmentId, filename });
  const place = await chooseFile(deps.dialog, { title: 'Save attachment', defaultPath: proposed });
  if (!place.ok) return { ok: false, reason: place.reason, filename: proposed };

  // Only the last part of the path is the name. The folder in front of it is the user's choice and
  // is left as it is.
  const chosenName = place.path.split(/[\\/]/).at(-1)!;
  // Milder than the cleaning of names from the mail: a leading dot stays, because here the user
  // typed it. "a:b.pdf" still becomes "a_b.pdf".
  const name = sanitizeChosenFilename(chosenName, proposed);
  const fetched = await deps.fetchBytes({ accountId, messageId, attachmentId });
  if (!fetched.ok) return { ok: false, reason: fetched.reason, filename: name };
  // The dialog has asked before replacing a file, but only for the name that was chosen in it.
  if (chosenName !== name) return writeIntoFolder(deps, deps.dirname(place.path), name, fetched.bytes);
  // The name is the very one the user confirmed, so an existing file of that name is replaced.
  const written = await writeAttachmentBytes(deps, place.path, fetched.bytes);
  return written.ok ? { ok: true, path: place.path, filename: name } : { ...written, filename: name };
}

/**
 * Brings the entries of a page into the form saveAllAttachments takes, then asks once for a folder
 * for all of them.
 */
export async function saveAllAttachmentsInto(deps: SaveDialogDeps, input: unknown): Promise<SaveAllAttachmentsResult> {
  // The result has no reason of its own, so a refusal of the whole request is given as one failed
  // entry with an empty file name.
  const refuse = (reason: string) => ({ ok: false, saved: [], failed: [{ filename: '', reason }] });
  const request = ALL.safeParse(input).data;
  if (!request) return refuse('bad_payload');
  const { accountId, messageId } = request;
  if (!accountId || !messageId) return refuse('missing_fields');
  // Entries without a number are dropped without a word, as there is nothing to fetch for them.
  // The others go on in their order, which also decides who gets the plain name when two are
  // alike.
  const attachments = request.attachments.flatMap((entry) => {
    const attachmentId = idOf(entry);
    const filename = entry.filename ?? entry.name;
    // An empty messageId counts as none, so the entry then belongs to the message of the request.
    const owner = entry.messageId || messageId;
    return attachmentId ? [{ attachmentId, messageId: owner, ...(filename && { filename }) }] : [];
  });
  // Comes before the dialog, so nobody chooses a folder for nothing. It also covers a list in
  // which no entry had a number.
  if (attachments.length === 0) return refuse('no_attachments');
  const place = await chooseFolder(deps.dialog, 'Save all attachments');
  if (place.ok) return saveAllAttachments(deps, { accountId, messageId, attachments, targetDir: place.path });
  // Cancelling is no failure: the failed list stays empty and the flag tells the page. A dialog
  // that broke is reported like any other refusal.
  return place.reason === 'canceled' ? { ok: false, saved: [], failed: [], canceled: true } : refuse(place.reason);
}
