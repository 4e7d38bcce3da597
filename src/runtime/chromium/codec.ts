/**
 * Turns values into text and back for the way between main process and page. `createCodec` runs on both sides: its
 * source text is part of the page's start-up script, so it may use nothing from outside itself.
 */

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

export interface Codec {
  encode(value: unknown): string;
  decode(text: string): unknown;
  /** Long texts travel in pieces: neither side then holds its one thread for the whole of them. */
  split(text: string): string[];
}

export function createCodec(
  /** The browser has its own. */
  base64: Base64 = {
    encode: (bytes) => (bytes as unknown as { toBase64(): string }).toBase64(),
    decode: (text) => (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(text),
  },
): Codec {
  const { parse, stringify } = JSON;
  const { isArray } = Array;
  const { isFinite } = Number;
  const { entries, hasOwn, values } = Object;
  const { isView } = ArrayBuffer;
  const TAG = '$tavren';
  const PIECE_LENGTH = 256 * 1024;

  /** Whether JSON alone carries a value. Most answers are such, and looking is far cheaper than copying. */
  function isPlain(value: unknown): boolean {
    if (value === null) return true;
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return true;
      case 'number':
        return isFinite(value);
      case 'object':
        break;
      default:
        return false;
    }
    if (isArray(value)) return value.every(isPlain);
    if (value instanceof Date || value instanceof Map || value instanceof Set) return false;
    if (value instanceof ArrayBuffer || isView(value) || hasOwn(value, TAG)) return false;
    return values(value).every((member) => member === undefined || typeof member === 'function' || isPlain(member));
  }

  function pack(value: unknown): unknown {
    if (value === undefined || typeof value === 'function') return { [TAG]: 'undefined' };
    if (typeof value === 'number' && !isFinite(value)) return { [TAG]: 'number', value: String(value) };
    if (typeof value !== 'object' || value === null) return value;
    if (isArray(value)) return value.map(pack);
    if (value instanceof Date) return { [TAG]: 'date', value: value.getTime() };
    if (value instanceof Map) return { [TAG]: 'map', value: [...value].map(pack) };
    if (value instanceof Set) return { [TAG]: 'set', value: [...value].map(pack) };
    if (value instanceof ArrayBuffer) return { [TAG]: 'buffer', value: base64.encode(new Uint8Array(value)) };
    if (isView(value)) {
      return { [TAG]: 'bytes', value: base64.encode(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) };
    }
    const toJson = (value as { toJSON?: unknown }).toJSON;
    if (typeof toJson === 'function') return pack(toJson.call(value));
    const kept = entries(value).filter(([, member]) => member !== undefined && typeof member !== 'function');
    const members = kept.map(([name, member]) => [name, pack(member)] as const);
    return hasOwn(value, TAG) ? { [TAG]: 'object', value: members } : fromMembers(members);
  }

  /** `__proto__` stays an ordinary member. */
  function fromMembers(members: Iterable<readonly [string, unknown]>): object {
    return Object.fromEntries(members);
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (isArray(value)) return value.map(unpack);
    if (!hasOwn(value, TAG)) return fromMembers(entries(value).map(([name, member]) => [name, unpack(member)]));
    const { [TAG]: kind, value: inner } = value as { [TAG]: string; value: never };
    switch (kind) {
      case 'number':
        return Number(inner);
      case 'date':
        return new Date(inner === null ? Number.NaN : inner);
      case 'map':
        return new Map(unpack(inner) as [unknown, unknown][]);
      case 'set':
        return new Set(unpack(inner) as unknown[]);
      case 'bytes':
        return base64.decode(inner);
      case 'buffer':
        return base64.decode(inner).slice().buffer;
      case 'object':
        return fromMembers((inner as [string, unknown][]).map(([name, member]) => [name, unpack(member)]));
      default:
        return undefined;
    }
  }

  return {
    encode: (value) => (isPlain(value) ? `j${stringify(value)}` : `t${stringify(pack(value))}`),
    decode: (text) => {
      const value: unknown = parse(text.slice(1));
      return text[0] === 't' ? unpack(value) : value;
    },
    split: (text) => {
      const pieces: string[] = [];
      let start = 0;
      while (text.length - start > PIECE_LENGTH) {
        const last = text.charCodeAt(start + PIECE_LENGTH - 1);
        // Half a character at the end of a piece would be lost on the way.
        const end = start + PIECE_LENGTH - (last >= 0xd800 && last < 0xdc00 ? 1 : 0);
        pieces.push(text.slice(start, end));
        start = end;
      }
      pieces.push(text.slice(start));
      return pieces;
    },
  };
}

/** The main process's side of the codec. */
export const codec = createCodec({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text) => {
    const bytes = Buffer.from(text, 'base64');
    return new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  },
});
