/** Values and messages as they travel on a Linux desktop's message bus. */

/** A value whose type only its sender knows. */
export interface Variant {
  /**
   * One complete type, such as 's' or 'a{sv}'. Of several in a row only the first would be
   * written.
   */
  signature: string;
  value: unknown;
}

export interface BusMessage {
  kind: 'call' | 'reply' | 'error' | 'signal';
  /**
   * An answer repeats this number in its `replyTo`.
   */
  serial: number;
  path?: string;
  interfaceName?: string;
  member?: string;
  errorName?: string;
  replyTo?: number;
  destination?: string;
  sender?: string;
  /**
   * The types of `body`, one for each entry. Without it the body is sent empty, whatever it holds.
   */
  signature?: string;
  body: unknown[];
}

/**
 * The place in this list plus one is the byte on the wire: 'call' is 1, 'signal' is 4. The order
 * must stay.
 */
const KINDS = ['call', 'reply', 'error', 'signal'] as const;
/**
 * Here too the place plus one is the code of the field, from 1 for the path to 8 for the
 * signature. The second entry is the type its value is written with.
 */
const FIELDS = [
  ['path', 'o'],
  ['interfaceName', 's'],
  ['member', 's'],
  ['errorName', 's'],
  ['replyTo', 'u'],
  ['destination', 's'],
  ['sender', 's'],
  ['signature', 'g'],
] as const;

const LITTLE_ENDIAN = 0x6c;
const VERSION = 1;
/**
 * Four single bytes, then three numbers of four bytes each: the body's length, the serial and the
 * length of the fields.
 */
const FIXED_HEADER_BYTES = 16;
/** No peer of ours has so much to say, and reading it holds up the main process; the bus itself would allow 128 MB. */
const LARGEST_MESSAGE_BYTES = 128 * 1024;

/**
 * Types that are not listed, among them strings, arrays and 32-bit numbers, begin at multiples of
 * 4.
 */
const ALIGNMENTS: Record<string, number> = { y: 1, g: 1, v: 1, n: 2, q: 2, x: 8, t: 8, d: 8, '(': 8, '{': 8 };
const alignmentOf = (type: string) => ALIGNMENTS[type[0]!] ?? 4;
/**
 * The next multiple at or after the position: 13 becomes 16 for an alignment of 8, and 16 stays.
 */
const padded = (position: number, alignment: number) => Math.ceil(position / alignment) * alignment;

/** The complete types of a signature, one after the other. */
function typesIn(signature: string): string[] {
  const types: string[] = [];
  for (let start = 0; start < signature.length;) {
    let end = start;
    // An 'a' belongs to the type that follows it, so 'sa{sv}' gives 's' and 'a{sv}', and 'aas'
    // stays whole.
    while (signature[end] === 'a') end++;
    if ('({'.includes(signature[end] ?? ' ')) {
      // Stops on the bracket that closes the first one, so nested brackets stay inside the type.
      for (let depth = 0; end < signature.length; end++) {
        if ('({'.includes(signature[end]!)) depth++;
        if (')}'.includes(signature[end]!) && --depth === 0) break;
      }
    }
    types.push(signature.slice(start, end + 1));
    start = end + 1;
  }
  return types;
}

const fieldsOf = (type: string) => typesIn(type.slice(1, -1));

/**
 * Positions, and with them the alignment, count from the writer's own start. A body written by
 * itself fits behind a header only because it is put at a multiple of 8, the largest alignment
 * there is.
 */
class Writer {
  #bytes = Buffer.alloc(1024);
  length = 0;

  /**
   * Reserves aligned space and returns where it begins. At length 5, room for 4 bytes begins at 8
   * and the length becomes 12.
   */
  #room(size: number, alignment = size): number {
    const start = padded(this.length, alignment);
    const end = start + size;
    // What is left out for the alignment has to be zero, as new buffers are.
    if (end > this.#bytes.length) this.#bytes = Buffer.concat([this.#bytes, Buffer.alloc(end * 2)]);
    this.length = end;
    return start;
  }

  align(alignment: number): void {
    this.#room(0, alignment);
  }

  bytes(): Buffer {
    return this.#bytes.subarray(0, this.length);
  }

  append(bytes: Buffer): void {
    const start = this.#room(bytes.length, 1);
    bytes.copy(this.#bytes, start);
  }

  #text(text: string): void {
    // The bus hangs up on whoever sends a zero or half a character.
    const bytes = Buffer.from(text.replaceAll('\0', '').toWellFormed());
    // The length counts bytes, not characters, and leaves out the closing zero: 'é' has length 2
    // and takes 3 bytes after it.
    this.write('u', bytes.length);
    this.append(bytes);
    this.#room(1);
  }

  write(type: string, value: unknown): void {
    switch (type[0]) {
      // Making room may replace the buffer, so it comes first.
      case 'y': {
        const at = this.#room(1);
        this.#bytes.writeUInt8(value as number, at);
        break;
      }
      case 'b':
        this.write('u', value === true ? 1 : 0);
        break;
      case 'u': {
        const at = this.#room(4);
        this.#bytes.writeUInt32LE(value as number, at);
        break;
      }
      case 'i': {
        const at = this.#room(4);
        this.#bytes.writeInt32LE(value as number, at);
        break;
      }
      case 'x': {
        const at = this.#room(8);
        // `BigInt` throws on a number with a fraction.
        this.#bytes.writeBigInt64LE(BigInt(value as number), at);
        break;
      }
      case 's':
      case 'o':
        this.#text(value as string);
        break;
      case 'g':
        // A signature has one byte for its length, so one of more than 255 characters throws.
        this.write('y', (value as string).length);
        this.append(Buffer.from(`${value as string}\0`));
        break;
      case 'v': {
        const variant = value as Variant;
        this.write('g', variant.signature);
        this.write(variant.signature, variant.value);
        break;
      }
      case 'a': {
        const item = type.slice(1);
        const lengthAt = this.#room(4);
        // The gap before the first entry is there even when the array is empty, and does not count
        // towards its length. That is why `start` is taken after it.
        this.align(alignmentOf(item));
        const start = this.length;
        for (const entry of value as unknown[]) this.write(item, entry);
        // Known only now that the entries are written. `lengthAt` is an offset, so it still holds
        // if the buffer was replaced meanwhile.
        this.#bytes.writeUInt32LE(this.length - start, lengthAt);
        break;
      }
      case '(':
      case '{':
        this.align(8);
        fieldsOf(type).forEach((field, index) => this.write(field, (value as unknown[])[index]));
        break;
      default:
        throw new TypeError(`the bus takes no ${type} from here`);
    }
  }
}

class Reader {
  readonly #bytes: Buffer;
  readonly #isLittle: boolean;
  position: number;

  constructor(bytes: Buffer, isLittle: boolean, position = 0) {
    this.#bytes = bytes;
    this.#isLittle = isLittle;
    this.position = position;
  }

  #next(size: number, alignment = size): Buffer {
    const start = padded(this.position, alignment);
    this.position = start + size;
    // `subarray` would silently give a shorter piece, so the end has to be checked first.
    if (this.position > this.#bytes.length) throw new RangeError('a message of the bus ends too early');
    const piece = this.#bytes.subarray(start, this.position);
    // Numbers from a big-endian sender are turned round, in a copy, so that `read` needs only the
    // little-endian methods. Text comes with alignment 1 and keeps its order.
    return this.#isLittle || size === 1 || alignment === 1 ? piece : Buffer.from(piece).reverse();
  }

  read(type: string): unknown {
    switch (type[0]) {
      case 'y':
        return this.#next(1).readUInt8();
      case 'n':
        return this.#next(2).readInt16LE();
      case 'q':
        return this.#next(2).readUInt16LE();
      case 'b':
        return this.#next(4).readUInt32LE() !== 0;
      case 'i':
        return this.#next(4).readInt32LE();
      case 'u':
      case 'h':
        return this.#next(4).readUInt32LE();
      case 'x':
        // Beyond 2^53 the number is no longer exact.
        return Number(this.#next(8).readBigInt64LE());
      case 't':
        return Number(this.#next(8).readBigUInt64LE());
      case 'd':
        return this.#next(8).readDoubleLE();
      case 's':
      case 'o':
      case 'g': {
        const length = this.read(type === 'g' ? 'y' : 'u') as number;
        // Takes the closing zero along, to step over it, and leaves it out of the text.
        return this.#next(length + 1, 1).toString('utf8', 0, length);
      }
      case 'v': {
        const signature = this.read('g') as string;
        return { signature, value: this.read(signature) } satisfies Variant;
      }
      case 'a': {
        const item = type.slice(1);
        const length = this.read('u') as number;
        this.#next(0, alignmentOf(item));
        const end = this.position + length;
        const entries: unknown[] = [];
        while (this.position < end) entries.push(this.read(item));
        return entries;
      }
      case '(':
      case '{':
        this.#next(0, 8);
        // Structs and dictionary entries both become arrays, so 'a{sv}' is read as a list of
        // pairs, not as an object.
        return fieldsOf(type).map((field) => this.read(field));
      default:
        throw new TypeError(`a message of the bus holds an unknown type: ${type}`);
    }
  }
}

export function encodeMessage(message: BusMessage): Buffer {
  const body = new Writer();
  // The body is written first because the header states its length.
  typesIn(message.signature ?? '').forEach((type, index) => body.write(type, message.body[index]));
  const fields = FIELDS.flatMap(([name, signature], index) =>
    message[name] === undefined ? [] : [[index + 1, { signature, value: message[name] }]],
  );
  const header = new Writer();
  for (const byte of [LITTLE_ENDIAN, KINDS.indexOf(message.kind) + 1, 0, VERSION]) header.write('y', byte);
  header.write('u', body.length);
  header.write('u', message.serial);
  header.write('a(yv)', fields);
  // This padding belongs to neither length; `decodeMessage` works it out again.
  header.align(8);
  header.append(body.bytes());
  return header.bytes();
}

/** The first message among the bytes with its length, or undefined while some of it is still to come. */
export function decodeMessage(bytes: Buffer): { message: BusMessage; length: number } | undefined {
  if (bytes.length < FIXED_HEADER_BYTES) return undefined;
  const isLittle = bytes[0] === LITTLE_ENDIAN;
  const fixed = new Reader(bytes, isLittle, 4);
  const [bodyLength, serial, fieldsLength] = [fixed.read('u'), fixed.read('u'), fixed.read('u')] as number[];
  // With 61 bytes of fields the header ends at 77 and the body begins at 80; a body of 20 bytes
  // makes the message 100 long.
  const bodyStart = padded(FIXED_HEADER_BYTES + fieldsLength!, 8);
  const length = bodyStart + bodyLength!;
  // Comes before the check for missing bytes, so that a message too long is refused from its first
  // 16 bytes instead of being collected.
  if (length > LARGEST_MESSAGE_BYTES) throw new RangeError('a message of the bus is too long');
  if (bytes.length < length) return undefined;

  // Begins at 12, because reading the array needs its length once more.
  const header = new Reader(bytes.subarray(0, bodyStart), isLittle, FIXED_HEADER_BYTES - 4);
  const message: BusMessage = { kind: KINDS[bytes[1]! - 1] ?? 'signal', serial: serial!, body: [] };
  for (const [code, { value }] of header.read('a(yv)') as [number, Variant][]) {
    // A field with an unknown code is passed over. Its value has been read by then, so the ones
    // after it are still found.
    const [name] = FIELDS[code - 1] ?? [];
    if (name) Object.assign(message, { [name]: value });
  }
  // Counts from zero again, which keeps the alignment right since the body begins at a multiple of
  // 8.
  const body = new Reader(bytes.subarray(bodyStart, length), isLittle);
  message.body = typesIn(message.signature ?? '').map((type) => body.read(type));
  return { message, length };
}
