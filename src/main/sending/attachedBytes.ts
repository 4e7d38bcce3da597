/** How large the attached files of a message are, all together. */
import { STAGED_FILE_MARKS } from '../../shared/compose/stagedFiles.ts';
import { findAttachments } from '../../shared/sending/headerReader.ts';

const MIME_LINE_CHARS = 76;

/**
 * Measures the Base64 that took the place of each mark, without decoding any. Null when one of the `count` attachments was
 * written out by the page itself.
 */
export function attachedBytes(marked: string, filled: string, count: number): number | null {
  let attachedCount = 0;
  let bytes = 0;
  /** How much further back everything lies in the filled text. */
  let shift = 0;
  for (const { 0: mark, index } of marked.matchAll(STAGED_FILE_MARKS)) {
    const start = index + shift;
    const delimiter = filled.indexOf('\r\n--', start);
    const end = delimiter < 0 ? filled.length - (marked.length - index - mark.length) : delimiter;
    shift += end - start - mark.length;
    const head = marked.slice(marked.lastIndexOf('\n--', index) + 1, index);
    if (findAttachments(head).length === 0) continue;
    attachedCount++;
    const chars = end - start - 2 * Math.floor((end - start) / (MIME_LINE_CHARS + 2));
    const padding = /=*$/.exec(filled.slice(Math.max(start, end - 2), end))![0].length;
    bytes += (chars / 4) * 3 - padding;
  }
  return attachedCount === count ? bytes : null;
}
