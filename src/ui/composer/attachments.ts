/** Takes files into a letter, and says why one did not come along. */
import type { AttachmentDrop, AttachmentPick, PickAttachmentResult } from '../../../bridge/compose.ts';
import { maxAttachmentSizeLabel, shownAttachmentName } from '../../shared/compose/attachmentBudget.ts';
import type { AttachmentRef } from './draft.ts';
import { planDraftAttachmentBudget, sendableAttachments } from './model/readiness.ts';

export interface DroppedAttachment {
  name: string;
  reason: AttachmentDrop['reason'] | 'over_single_cap' | 'over_total_budget' | 'over_count_cap';
}

let lastNumber = 0;

/** Unique in this window, also for files that come in the same moment. */
const newAttachmentId = () => `att_${Date.now().toString(36)}_${lastNumber++}`;

export const attachmentOf = ({ fileName, mimeType, sizeBytes, sha256 }: AttachmentPick): AttachmentRef => ({
  id: newAttachmentId(),
  name: shownAttachmentName(fileName),
  mime: mimeType || 'application/octet-stream',
  sizeBytes,
  sha256,
});

/** Adds what fits beside the files that are there, one after another; a later, smaller one may still fit. */
export async function filesToAttachments(
  files: readonly File[],
  existing: readonly AttachmentRef[],
  stageFile: (file: File) => Promise<PickAttachmentResult>,
): Promise<{ added: AttachmentRef[]; picked: AttachmentPick[]; dropped: DroppedAttachment[] }> {
  const before = sendableAttachments(existing);
  const added: AttachmentRef[] = [];
  const picked: AttachmentPick[] = [];
  const dropped: DroppedAttachment[] = [];
  for (const file of files) {
    // Judged by its size before anybody reads it.
    const candidate = { id: '', name: file.name, mime: '', sizeBytes: file.size, sha256: '0'.repeat(64) };
    const { excluded } = planDraftAttachmentBudget([...before, ...added, candidate]);
    const own = excluded.find(({ index }) => index === before.length + added.length);
    if (own) {
      dropped.push({ name: shownAttachmentName(file.name), reason: own.reason });
      continue;
    }
    const staged = await stageFile(file).catch((): PickAttachmentResult => ({
      picked: [],
      dropped: [{ name: file.name, reason: 'unreadable' }],
    }));
    added.push(...staged.picked.map(attachmentOf));
    picked.push(...staged.picked);
    dropped.push(...staged.dropped);
  }
  return { added, picked, dropped };
}

export function dropNoticeFor({ name, reason }: DroppedAttachment): string {
  switch (reason) {
    case 'over_single_cap':
    case 'oversize':
      return `"${name}" is too large (max ${maxAttachmentSizeLabel()})`;
    case 'unreadable':
      return `"${name}" could not be read`;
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
  const notices = [...dropped.map(dropNoticeFor), ...picked.filter((pick) => pick.typeMismatch).map(mismatchNoticeFor)];
  return notices.length > 0 ? `${notices.join('. ')}.` : undefined;
}
