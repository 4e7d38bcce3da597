/** Writes texts and files as the body of a part that every mail server takes. */

/** 76 characters a line. The last one has no line end. */
export const inLines = (base64: string): string => base64.match(/.{1,76}/g)?.join('\r\n') ?? '';

export function textInBase64Lines(text: string): string {
  const bytes = new TextEncoder().encode(text.replace(/\r\n?|\n/g, '\r\n'));
  let binary = '';
  // All at once, a long letter would be too many arguments.
  for (let at = 0; at < bytes.length; at += 8192) {
    // Spread, they would take five times as long.
    binary += Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + 8192));
  }
  return inLines(btoa(binary));
}
