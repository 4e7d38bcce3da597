/** Kept drafts whose files are damaged: told of until the user has taken note, and again when there are more. */
import { pageStorage, readText, writeText } from '../storedList.ts';

const KNOWN_COUNT_KEY = 'tavren.compose.unreadable-known';

/** Also where the window has no storage. */
let knownCount: number | undefined;

/** Zero when there are no others than the user knows of. */
export function untoldOf(count: number): number {
  knownCount ??= Number(readText(KNOWN_COUNT_KEY, pageStorage()) ?? 0);
  if (count < knownCount) noteUnreadable(count);
  return count > knownCount ? count : 0;
}

export function noteUnreadable(count: number): void {
  knownCount = count;
  writeText(KNOWN_COUNT_KEY, `${count}`, pageStorage());
}

export const unreadableText = (count: number): string =>
  count === 1
    ? 'A draft that was kept on this device can’t be read: its file is damaged. What was saved to your account is in Drafts.'
    : `${count} drafts that were kept on this device can’t be read: their files are damaged. What was saved to your account is in Drafts.`;
