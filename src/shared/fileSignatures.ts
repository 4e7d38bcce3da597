/** Tells what a file is by its first bytes, whatever its name says. */

export type SniffedKind =
  | 'shebang'
  | 'pe'
  | 'elf'
  | 'mach-o'
  | 'pdf'
  | 'png'
  | 'jpeg'
  | 'gif'
  | 'webp'
  | 'zip'
  | 'rar'
  | '7z';

/**
 * Read with the high byte first. Each number stands beside its byte-reversed twin, as 0xfeedface
 * beside 0xcefaedfe, so one read finds files of either byte order.
 */
const MACH_O = new Set([0xfeedface, 0xfeedfacf, 0xcefaedfe, 0xcffaedfe, 0xcafebabe, 0xbebafeca]);
/**
 * Past the end of `head` an index gives undefined, which equals no byte: a short head fails to
 * match and doesn't throw.
 */
const begins = (head: Buffer, ...bytes: number[]) => bytes.every((byte, index) => head[index] === byte);

/**
 * `readUInt32BE` throws on fewer than four bytes, so `leastBytes` must be checked before `matches`
 * runs.
 */
const SIGNATURES: [kind: SniffedKind, leastBytes: number, matches: (head: Buffer) => boolean][] = [
  ['shebang', 2, (head) => begins(head, 0x23, 0x21)],
  ['pe', 2, (head) => begins(head, 0x4d, 0x5a)],
  ['elf', 4, (head) => begins(head, 0x7f, 0x45, 0x4c, 0x46)],
  ['mach-o', 4, (head) => MACH_O.has(head.readUInt32BE(0))],
  ['pdf', 4, (head) => begins(head, 0x25, 0x50, 0x44, 0x46)],
  ['png', 8, (head) => begins(head, 0x89, 0x50, 0x4e, 0x47)],
  ['jpeg', 3, (head) => begins(head, 0xff, 0xd8, 0xff)],
  ['gif', 6, (head) => begins(head, 0x47, 0x49, 0x46, 0x38)],
  ['webp', 12, (head) => begins(head, 0x52, 0x49, 0x46, 0x46) && begins(head.subarray(8), 0x57, 0x45, 0x42, 0x50)],
  ['zip', 4, (head) => begins(head, 0x50, 0x4b) && [3, 5, 7].includes(head[2]!) && [4, 6, 8].includes(head[3]!)],
  ['rar', 7, (head) => begins(head, 0x52, 0x61, 0x72, 0x21, 0x1a, 0x07)],
  ['7z', 6, (head) => begins(head, 0x37, 0x7a, 0xbc, 0xaf, 0x27, 0x1c)],
];

export function sniffMagic(bytes: Uint8Array): SniffedKind | null {
  // Twelve bytes are the most that a row asks for (webp looks at bytes 8 to 11). A row that needs
  // more must raise this number, or it never matches.
  const head = Buffer.from(bytes.subarray(0, 12));
  return SIGNATURES.find(([, least, matches]) => head.length >= least && matches(head))?.[0] ?? null;
}
