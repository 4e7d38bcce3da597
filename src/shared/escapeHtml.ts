const REFERENCES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** Safe as text and inside a double-quoted attribute. */
export const escapeHtml = (text: string): string => text.replace(/[&<>"]/g, (character) => REFERENCES[character]!);

const CHARACTERS: Record<string, string> = {
  ...Object.fromEntries(Object.entries(REFERENCES).map(([character, reference]) => [reference, character])),
  '&#39;': "'",
};

/** What an attribute says. */
export const decodeAttrEntities = (text: string): string =>
  text.replace(/&(?:amp|lt|gt|quot|#39);/g, (reference) => CHARACTERS[reference]!);
