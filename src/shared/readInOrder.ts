/**
 * Without the signs that turn the reading direction round: with them "invoice_fdp.exe" reads as a PDF, and one name
 * turns over all that stands behind it.
 */
export const readInOrder = (text: string): string => text.replace(/[\u{202a}-\u{202e}\u{2066}-\u{2069}]/gu, '');
