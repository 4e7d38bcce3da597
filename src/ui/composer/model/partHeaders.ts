/** Writes the headers of files and pictures. Their names may come from strangers. */
import { encodedWords, foldHeader, needsEncodedWord } from '../../../pim/headers.ts';
import { shownAttachmentName } from '../../../shared/compose/attachmentBudget.ts';

const LONGEST_NAME_BYTES = 240;

/** On one line, in reading order, without a folder. */
export function partFileName(name: string): string {
  const clean = name
    .replace(/[\p{Cc}\u{202a}-\u{202e}\u{2066}-\u{2069}]/gu, '')
    .replace(/["\\/]/g, '_')
    .replace(/\s+/g, ' ')
    .trim()
    .toWellFormed();
  return shortened(shownAttachmentName(clean));
}

/** Its ending stays: programs go by it. */
function shortened(name: string): string {
  const bytesOf = (text: string) => new TextEncoder().encode(text).length;
  if (bytesOf(name) <= LONGEST_NAME_BYTES) return name;
  const ending = /\.[\w-]{1,20}$/.exec(name)?.[0] ?? '';
  let stem = '';
  let left = LONGEST_NAME_BYTES - ending.length;
  for (const character of name.slice(0, name.length - ending.length)) {
    left -= bytesOf(character);
    if (left < 0) break;
    stem += character;
  }
  return stem + ending;
}

/**
 * A name beyond ASCII is written twice: as old programs and the confirmation read it, then by the standard, which wins where
 * it is known.
 */
export function dispositionHeader(kind: 'attachment' | 'inline', fileName: string | undefined): string {
  if (fileName === undefined) return `Content-Disposition: ${kind}`;
  const name = partFileName(fileName);
  if (!needsEncodedWord(name)) return foldHeader('Content-Disposition', `${kind}; filename="${name}"`);
  const percentEncoded = encodeURIComponent(name).replace(
    /['()*!]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return foldHeader(
    'Content-Disposition',
    `${kind}; filename="${encodedWords(name)}"; filename*=UTF-8''${percentEncoded}`,
  );
}
