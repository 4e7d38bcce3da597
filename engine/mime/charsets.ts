/** Turns the bytes of mail into text. What mail says of its character set is often missing, and sometimes wrong. */
import { isAscii, isUtf8 } from 'node:buffer';
import iconv from 'iconv-lite';
import libmime from 'libmime';

/** Names that say nothing, or that programs write whatever they send. */
const WESTERN_OR_UNKNOWN = /^(|utf-?8|.*ascii|iso-8859-1|windows-1252|[78]-?bit|binary|default|none|unknown.*)$/i;

/** Korean and Chinese mail in seven bits. Between two marks, the eighth bit of each byte is meant. */
const SHIFTED: Record<string, { marked: RegExp; noise: RegExp; charset: string }> = {
  // oxlint-disable-next-line no-control-regex
  'ISO-2022-KR': { marked: /\u000e([^\u000f]*)\u000f?/g, noise: /\u001b\$\)C/g, charset: 'euc-kr' },
  'HZ-GB-2312': { marked: /~\{(.*?)(?:~\}|$)/gm, noise: /~(?:\r?\n|(?=~))/g, charset: 'gbk' },
};

export function decodeText(bytes: Buffer, charset = ''): string {
  const name = libmime.normalizeCharset(charset.trim() || 'utf-8');
  if (WESTERN_OR_UNKNOWN.test(name)) return decodeUnnamed(bytes);
  const shifted = SHIFTED[name];
  if (shifted) {
    const raise = (_: string, text: string) => decode(Buffer.from(text, 'latin1').map(raiseByte), shifted.charset);
    return bytes.toString('latin1').replace(shifted.noise, '').replace(shifted.marked, raise);
  }
  try {
    return decode(bytes, name);
  } catch {
    return iconv.encodingExists(name) ? iconv.decode(bytes, name) : decodeUnnamed(bytes);
  }
}

/** Of these the runtime's own decoder knows only the older letters. */
const GROWN: Record<string, string> = { big5: 'big5hkscs', 'euc-kr': 'cp949' };

function decode(bytes: Uint8Array, charset: string): string {
  const decoder = new TextDecoder(charset);
  const grown = GROWN[decoder.encoding];
  return grown ? iconv.decode(Buffer.from(bytes), grown) : decoder.decode(bytes);
}
const raiseByte = (byte: number) => byte | 0x80;

/** Hardly any text in another character set is UTF-8 by accident, and hardly any in UTF-8 has more faults than letters. */
function decodeUnnamed(bytes: Buffer): string {
  if (isAscii(bytes)) return bytes.toString('latin1');
  const text = bytes.toString('utf8');
  if (isUtf8(bytes)) return text;
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return count(/\ufffd/g) < count(/[^\0-\u007f\ufffd]/g) ? text : decode(bytes, 'windows-1252');
}
