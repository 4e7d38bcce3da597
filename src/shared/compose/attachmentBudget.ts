/**
 * Which files of a letter fit into a message. Composer and main process follow the same plan, and a file that does not fit
 * is named, never left out in silence. Sizes are those of the Base64 text, because that is what travels.
 */
import { formatBytes } from '../formatBytes.ts';
import { MAX_ATTACHMENT_B64_BYTES, MAX_ATTACHMENTS_TOTAL_B64_BYTES } from './stagedFiles.ts';

export { MAX_ATTACHMENT_B64_BYTES, MAX_ATTACHMENTS_TOTAL_B64_BYTES };

export const MAX_ATTACHMENTS_COUNT = 100;
/** From this share of the total on, the composer warns while everything still fits. */
export const ATTACHMENTS_TOTAL_WARN_FRACTION = 0.8;

/** The size of the file behind a Base64 text, at most two bytes over. */
export const b64ToRawApproxBytes = (length: number): number => Math.floor(length / 4) * 3;

export const MAX_ATTACHMENTS_TOTAL_RAW_APPROX_BYTES = b64ToRawApproxBytes(MAX_ATTACHMENTS_TOTAL_B64_BYTES);

/** What a file may really weigh: the cap in Base64 would promise a third more. */
export const maxAttachmentSizeLabel = (): string => formatBytes(b64ToRawApproxBytes(MAX_ATTACHMENT_B64_BYTES));

/** Stands for a file without a name wherever one is shown. */
export const UNNAMED_ATTACHMENT_LABEL = 'Unnamed file';

export const shownAttachmentName = (name: string): string => (name.trim() ? name : UNNAMED_ATTACHMENT_LABEL);

export interface AttachmentBudgetEntry {
  name: string;
  b64Length: number;
}

export type AttachmentExclusionReason = 'over_count_cap' | 'over_single_cap' | 'over_total_budget';

export interface AttachmentBudgetPlan {
  /** Places in the planned list, ascending. */
  acceptedIndexes: number[];
  excluded: { index: number; name: string; reason: AttachmentExclusionReason }[];
  acceptedB64Bytes: number;
  /** All that was asked for, whether it fits or not. */
  requestedB64Bytes: number;
  withinBudget: boolean;
  nearingBudget: boolean;
}

export function planAttachmentBudget(entries: readonly AttachmentBudgetEntry[]): AttachmentBudgetPlan {
  const acceptedIndexes: number[] = [];
  const excluded: AttachmentBudgetPlan['excluded'] = [];
  let acceptedB64Bytes = 0;
  let requestedB64Bytes = 0;
  const exclusionOf = (length: number): AttachmentExclusionReason | undefined => {
    if (acceptedIndexes.length >= MAX_ATTACHMENTS_COUNT) return 'over_count_cap';
    if (length > MAX_ATTACHMENT_B64_BYTES) return 'over_single_cap';
    return acceptedB64Bytes + length > MAX_ATTACHMENTS_TOTAL_B64_BYTES ? 'over_total_budget' : undefined;
  };
  for (const [index, { name, b64Length }] of entries.entries()) {
    const length = Number.isFinite(b64Length) && b64Length > 0 ? b64Length : 0;
    requestedB64Bytes += length;
    const reason = exclusionOf(length);
    // A smaller one after it may still fit.
    if (reason) excluded.push({ index, name, reason });
    else {
      acceptedIndexes.push(index);
      acceptedB64Bytes += length;
    }
  }
  return {
    acceptedIndexes,
    excluded,
    acceptedB64Bytes,
    requestedB64Bytes,
    withinBudget: excluded.length === 0,
    nearingBudget: requestedB64Bytes >= MAX_ATTACHMENTS_TOTAL_B64_BYTES * ATTACHMENTS_TOTAL_WARN_FRACTION,
  };
}

export function attachmentExclusionMessage({ excluded }: AttachmentBudgetPlan): string {
  if (excluded.length === 0) return '';
  const names = excluded.map(({ name }) => shownAttachmentName(name)).join(', ');
  return `${names} ${excluded.length === 1 ? 'is' : 'are'} more than one message can carry and would NOT be sent.`;
}

/** Begins a refusal that names the files which kept a letter from being sent. */
export const ATTACHMENTS_REJECTED_REASON_PREFIX = 'attachments_rejected:';

export const attachmentsRejectedReason = (names: readonly string[]): string =>
  ATTACHMENTS_REJECTED_REASON_PREFIX + JSON.stringify(names.map(shownAttachmentName));

export const isAttachmentsRejectedReason = (reason: string): boolean =>
  reason.startsWith(ATTACHMENTS_REJECTED_REASON_PREFIX);

/** Nothing for any other reason: no file name is read out of it. */
export function attachmentsRejectedNames(reason: string): string[] {
  if (!isAttachmentsRejectedReason(reason)) return [];
  try {
    const names: unknown = JSON.parse(reason.slice(ATTACHMENTS_REJECTED_REASON_PREFIX.length));
    return Array.isArray(names) ? names.map((name) => shownAttachmentName(String(name))) : [];
  } catch {
    return [];
  }
}
