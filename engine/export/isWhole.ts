/** Tells whether the store has all that a message says. Of a very long text it keeps only the beginning. */
import type { MessageModel } from '../../src/engine/mail.ts';
import { MAX_TEXT_BYTES } from '../mime/bodyText.ts';
import { MAX_BODY_CHARS } from '../mime/parseMessage.ts';

/** As it travels, one character takes up to nine bytes, and a byte up to three. */
const SHORTEST_CUT_CHARS = MAX_TEXT_BYTES / 10;
const SMALLEST_CUT_BYTES = MAX_TEXT_BYTES / 4;

export function isWhole({ body_text: text, body_html: html, attachments, inline_attachments }: MessageModel): boolean {
  if (text === null && html === null) return false;
  const longest = Math.max(text?.length ?? 0, html?.length ?? 0);
  if (longest >= MAX_BODY_CHARS) return false;
  // The whole of a text that was cut stands among the files.
  const isCut =
    longest >= SHORTEST_CUT_CHARS &&
    [...attachments, ...inline_attachments].some(
      ({ mime_type, size_bytes }) => /^text\/(?:plain|html)$/.test(mime_type) && size_bytes >= SMALLEST_CUT_BYTES,
    );
  return !isCut;
}
