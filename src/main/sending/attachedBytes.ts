/** How large the attached files of a message are, all together. */
import { STAGED_FILE_MARKS } from '../../shared/compose/stagedFiles.ts';
import { findAttachments } from '../../shared/sending/headerReader.ts';

const headOfPart = (marked: string, index: number) => marked.slice(marked.lastIndexOf('\n--', index) + 1, index);
const isShownPicture = (head: string) => /^content-type:\s*image\//im.test(head) && /^content-id:/im.test(head);

/** Files that neither stand in the text as pictures nor say that they are attached: a reader would find them all the same. */
export const countUndeclaredFiles = (marked: string): number =>
  Array.from(marked.matchAll(STAGED_FILE_MARKS), ({ index }) => headOfPart(marked, index)).filter(
    (head) => findAttachments(head).length === 0 && !isShownPicture(head),
  ).length;

/**
 * Of a message in which marks stand for the files. Null when one of the `count` attachments was written out by the page
 * itself, or when nobody knows the size of one.
 */
export function attachedBytes(
  marked: string,
  count: number,
  sizeOf: (sha256: string) => number | undefined,
): number | null {
  let attachedCount = 0;
  let bytes = 0;
  for (const { 1: sha256, index } of marked.matchAll(STAGED_FILE_MARKS)) {
    if (findAttachments(headOfPart(marked, index)).length === 0) continue;
    attachedCount++;
    bytes += sizeOf(sha256!) ?? Number.NaN;
  }
  return attachedCount === count && !Number.isNaN(bytes) ? bytes : null;
}
