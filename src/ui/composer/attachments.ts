/** Takes files into a letter, and says why one did not come along. */
import type { AttachmentDrop, AttachmentPick, PickAttachmentResult } from '../../../bridge/compose.ts';
import { maxAttachmentSizeLabel, shownAttachmentName } from '../../shared/compose/attachmentBudget.ts';
import { base64Length } from '../../shared/compose/stagedFiles.ts';
import type { AttachmentRef } from './draft.ts';
import { planDraftAttachmentBudget, type LetterContent } from './model/readiness.ts';

export interface DroppedAttachment {
  name: string;
  reason: AttachmentDrop['reason'] | 'over_single_cap' | 'over_total_budget' | 'over_count_cap';
}

/**
 * Counts on for as long as the module lives. Two files taken in the same millisecond share the
 * time part of the id and differ by this number.
 */
let lastNumber = 0;

/** Unique in this window, also for files that come in the same moment. */
export const newAttachmentId = () => `att_${Date.now().toString(36)}_${lastNumber++}`;

/**
 * Each call gives a new id, so the same file picked twice becomes two attachments with one sha256,
 * and either can be removed by its id.
 */
export const attachmentOf = ({ fileName, mimeType, sizeBytes, sha256 }: AttachmentPick): AttachmentRef => ({
  id: newAttachmentId(),
  name: shownAttachmentName(fileName),
  mime: mimeType || 'application/octet-stream',
  sizeBytes,
  sha256,
});

/** Judged by its size before anybody reads it. Null when there is room for it in the letter. */
export function refusalFor(file: File, letter: LetterContent): DroppedAttachment | null {
  const { excluded, acceptedIndexes } = planDraftAttachmentBudget(letter, {
    name: file.name,
    b64Length: base64Length(file.size),
  });
  // The new file is planned behind those of the letter, so its index is the count of all files
  // less one. With two files there and one new, excluded and acceptedIndexes together hold 3, and
  // the new one is index 2. An exclusion of an earlier file is not held against it.
  const own = excluded.find(({ index }) => index === excluded.length + acceptedIndexes.length - 1);
  return own ? { name: shownAttachmentName(file.name), reason: own.reason } : null;
}

/** Adds what fits beside the files that are there, one after another; a later, smaller one may still fit. */
export async function filesToAttachments(
  files: readonly File[],
  letter: LetterContent,
  stageFile: (file: File) => Promise<PickAttachmentResult>,
): Promise<{ added: AttachmentRef[]; picked: AttachmentPick[]; dropped: DroppedAttachment[] }> {
  const added: AttachmentRef[] = [];
  const picked: AttachmentPick[] = [];
  const dropped: DroppedAttachment[] = [];
  for (const file of files) {
    // What was added in this run counts too, so the room shrinks from file to file. The caller's
    // letter is not changed.
    const refusal = refusalFor(file, { ...letter, attachments: [...letter.attachments, ...added] });
    if (refusal) {
      dropped.push(refusal);
      continue;
    }
    // A rejected reading becomes a drop like the others, so the files after it still get their
    // turn. Waiting here also keeps the order of the files.
    const staged = await stageFile(file).catch((): PickAttachmentResult => ({
      picked: [],
      dropped: [{ name: file.name, reason: 'unreadable' }],
    }));
    added.push(...staged.picked.map(attachmentOf));
    // The picks are returned beside the attachments because typeMismatch and detectedMime are not
    // part of an AttachmentRef, and formatDropNotices needs them.
    picked.push(...staged.picked);
    dropped.push(...staged.dropped);
  }
  return { added, picked, dropped };
}

/**
 * Reasons from the budget plan and from the staging end in one wording here: over_single_cap is
 * found before the file is read, oversize comes from the staging.
 */
export function dropNoticeFor({ name, reason }: DroppedAttachment): string {
  switch (reason) {
    case 'over_single_cap':
    case 'oversize':
      return `"${name}" is too large (max ${maxAttachmentSizeLabel()})`;
    case 'unreadable':
      return `"${name}" could not be read`;
    case 'disk_full':
      return `"${name}" was not attached (the disk is full)`;
    case 'empty':
      return `"${name}" is empty and was not attached`;
    case 'over_total_budget':
      return `"${name}" was not attached (over total attachment budget)`;
    case 'over_count_cap':
      return `"${name}" was not attached (too many attachments)`;
  }
}

const mismatchNoticeFor = ({ fileName, mimeType, detectedMime }: AttachmentPick) =>
  `"${fileName}" is named like ${mimeType} but its contents are ${detectedMime ?? 'a different type'}`;

/** Undefined when all went well. */
export function formatDropNotices(
  dropped: readonly DroppedAttachment[],
  picked: readonly AttachmentPick[] = [],
): string | undefined {
  // Drops come first, then files whose contents belie their name; those were attached all the
  // same. Two notices A and B read as "A. B."
  const notices = [...dropped.map(dropNoticeFor), ...picked.filter((pick) => pick.typeMismatch).map(mismatchNoticeFor)];
  return notices.length > 0 ? `${notices.join('. ')}.` : undefined;
}
