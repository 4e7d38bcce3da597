/** Undoes what was done to a part so that it could travel as letters. */
import { decode as decodeBase64 } from 'libbase64';
import { decode as decodeQuotedPrintable } from 'libqp';

const UUENCODED = /^(x-)?uu(e|encode)?$/;

/** A text may go on behind its encoded part: mailing lists add their footer there, as it is. */
export function decodeTransfer(content: Buffer, encoding: string): { bytes: Buffer; footer?: Buffer } {
  if (encoding === 'quoted-printable') return { bytes: decodeQuotedPrintable(content.toString('latin1')) };
  if (encoding === 'base64') return decodeWithFooter(content);
  if (UUENCODED.test(encoding)) {
    const [file] = findUuencoded(content.toString('latin1').replaceAll('\r', '')).files;
    if (file) return { bytes: uudecode(file.lines) };
  }
  return { bytes: content };
}

const NO_BASE64 = /^(?![A-Za-z0-9+/]*=*[ \t]*\r?$)./m;
const LONG_BASE64 = /^[A-Za-z0-9+/]{60,}=*\r?$/m;

function decodeWithFooter(content: Buffer) {
  const text = content.toString('latin1');
  const footerAt = text.search(NO_BASE64);
  // A damaged line between sound ones is no footer.
  if (footerAt < 0 || LONG_BASE64.test(text.slice(footerAt))) return { bytes: decodeBase64(text) };
  return { bytes: decodeBase64(text.slice(0, footerAt)), footer: content.subarray(footerAt) };
}

export interface UuencodedFile {
  filename: string;
  sizeBytes: number;
  lines: string[];
}

/** The first character of a line says how many bytes are in it. */
const UUENCODED_FILE = /^begin [0-7]{3,4} (\S.*)\n((?:[!-M][ -`]*\n)+)(?:[ `]*\n)?end[ \t]*$\n?/gm;

/** Files within a text, as they were sent before mail had attachments, and the text without them. */
export function findUuencoded(text: string): { text: string; files: UuencodedFile[] } {
  const files: UuencodedFile[] = [];
  const rest = text.replace(UUENCODED_FILE, (_, filename: string, data: string) => {
    const lines = data.trimEnd().split('\n');
    files.push({ filename: filename.trim(), sizeBytes: lines.reduce((sum, line) => sum + lengthOf(line), 0), lines });
    return '';
  });
  return { text: rest, files };
}

const lengthOf = (line: string) => line.charCodeAt(0) - 32;

export function uudecode(lines: string[]): Buffer {
  const decoded = lines.map((line) => {
    const bytes = Buffer.alloc(48);
    for (let group = 0; group * 3 < lengthOf(line); group++) {
      // Trailing spaces stand for zeros and may be lost.
      const bits = [1, 2, 3, 4].map((at) => ((line.charCodeAt(group * 4 + at) || 32) - 32) & 63);
      bytes.writeUIntBE((bits[0]! << 18) | (bits[1]! << 12) | (bits[2]! << 6) | bits[3]!, group * 3, 3);
    }
    return bytes.subarray(0, lengthOf(line));
  });
  return Buffer.concat(decoded);
}
