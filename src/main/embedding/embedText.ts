/** What of a message the model reads. */

const EMBED_TEXT_MAX_CHARS = 2000;

/** Empty where there is nothing to read. */
export function prepareEmbedText(
  subject: string | undefined,
  body: string | undefined,
  maxChars = EMBED_TEXT_MAX_CHARS,
): string {
  // No more words than can be used: a body may have millions.
  const parts = [subject?.trim(), body?.trim().split(/\s+/, maxChars).join(' ')];
  return parts.filter(Boolean).join('\n').slice(0, maxChars);
}
