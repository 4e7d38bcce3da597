/** Fetches whole messages in pieces that need little memory. Of a large one come its texts; its files stay on the server. */
import type { ImapFlow, MessageStructureObject } from 'imapflow';
import { MAX_FILE_BYTES } from '../../src/engine/frames.ts';
import { MAX_TEXT_BYTES, partOf, textParts } from '../mime/bodyText.ts';
import { decodeWords } from '../mime/header.ts';
import { EDGE_BYTES, LARGEST_WHOLE_BYTES } from '../mime/largeBody.ts';
import { splitParts, typeOf, type MimePart } from '../mime/mimeParts.ts';
import { messageQuery, type FetchedMessage } from './fetchedMessages.ts';
import { toSequenceSet } from './mailboxCommands.ts';
import { ServerFailure } from '../types.ts';

const PIECE_BYTES = 2 * 1024 * 1024;
const PIECE_MESSAGES = 200;

/** The header and the beginning of what lies below it. */
const START_BYTES = 256 * 1024;
/** More than the part that is compared: line ends are cut off first. */
const END_BYTES = EDGE_BYTES + 1024;
/** Of the largest file, as it lies in a message: lines of 76 letters stand for 57 bytes each. */
const MAX_ENCODED_BYTES = Math.ceil(MAX_FILE_BYTES / 57) * 78;
const MAX_TEXTS = 100;
const MAX_TEXTS_BYTES = 2 * MAX_TEXT_BYTES;

export interface Takers {
  /** Gets the messages in pieces while others are on their way. */
  take(rows: FetchedMessage[]): Promise<void>;
  /** Gets each message that has to be fetched by `fetchLarge`, after this. */
  onLarge(uid: number): void;
  onArrived?(uid: number): void;
}

export async function fetchUsual(client: ImapFlow, uids: number[], { take, onLarge, onArrived }: Takers) {
  let piece: FetchedMessage[] = [];
  let pieceBytes = 0;
  const takePiece = async () => {
    const rows = piece;
    piece = [];
    pieceBytes = 0;
    await take(rows);
  };
  const query = { ...messageQuery('whole'), source: { start: 0, maxLength: LARGEST_WHOLE_BYTES } };
  try {
    for await (const row of client.fetch(toSequenceSet(uids), query, { uid: true })) {
      if (!row.source) continue;
      onArrived?.(row.uid);
      if (row.source.length >= LARGEST_WHOLE_BYTES) {
        onLarge(row.uid);
        continue;
      }
      piece.push(row);
      pieceBytes += row.source.length;
      if (pieceBytes >= PIECE_BYTES || piece.length >= PIECE_MESSAGES) await takePiece();
    }
  } finally {
    if (piece.length > 0) await takePiece();
  }
}

/** Nothing when the server no longer has it. */
export async function fetchLarge(client: ImapFlow, uid: number): Promise<FetchedMessage | undefined> {
  const query = { ...messageQuery('whole'), bodyStructure: true, source: { start: 0, maxLength: START_BYTES } };
  const row = await client.fetchOne(`${uid}`, query, { uid: true });
  if (!row || !row.source) return undefined;
  const sizeBytes = row.size ?? row.source.length;
  const root = row.bodyStructure ? toPart(row.bodyStructure) : undefined;
  // A message whose parts the server cannot tell apart is shown as far as its beginning goes.
  if (!root || (root.type.startsWith('multipart/') && root.parts.length === 0)) {
    return { ...row, large: { root: splitParts(row.source).root, end: Buffer.alloc(0), sizeBytes } };
  }
  const texts = shownTexts(root);
  const rest = await client.fetchOne(
    `${uid}`,
    {
      uid: true,
      source: { start: Math.max(0, sizeBytes - END_BYTES), maxLength: END_BYTES },
      bodyParts: texts.map(({ number }) => ({ key: number, start: 0, maxLength: MAX_TEXT_BYTES })),
    },
    { uid: true },
  );
  if (!rest) return undefined;
  for (const part of texts) {
    const content = rest.bodyParts?.get(part.number);
    if (content) part.content = content;
  }
  return { ...row, large: { root, end: rest.source ?? Buffer.alloc(0), sizeBytes } };
}

/** The parts of a message with their content; of a large one, that of the wanted part alone. */
export async function fetchParts(client: ImapFlow, uid: number, wanted: string): Promise<MimePart | undefined> {
  const row = await client.fetchOne(`${uid}`, { size: true, bodyStructure: true }, { uid: true });
  if (!row) return undefined;
  const root = (row.size ?? 0) >= LARGEST_WHOLE_BYTES && row.bodyStructure ? toPart(row.bodyStructure) : undefined;
  const part = root && partOf(root, wanted);
  // Where the server tells the parts apart in another way than we do, only the whole message helps.
  if (!part) return splitParts(await fetchSource(client, uid, MAX_ENCODED_BYTES)).root;
  if (part.encodedBytes > MAX_ENCODED_BYTES) throw new ServerFailure('refused', 'too_large');
  const rest = await client.fetchOne(`${uid}`, { bodyParts: [wanted] }, { uid: true });
  const content = rest && rest.bodyParts?.get(wanted);
  if (content) part.content = content;
  return root;
}

/** A message as it lies on the server. */
export async function fetchSource(client: ImapFlow, uid: number, maxBytes: number): Promise<Buffer> {
  const row = await client.fetchOne(`${uid}`, { source: { start: 0, maxLength: maxBytes + 1 } }, { uid: true });
  if (!row || !row.source) throw new ServerFailure('not_found', 'not_found');
  if (row.source.length > maxBytes) throw new ServerFailure('refused', 'too_large');
  return row.source;
}

function shownTexts(root: MimePart): MimePart[] {
  let bytes = 0;
  return textParts(root)
    .slice(0, MAX_TEXTS)
    .filter(({ encodedBytes }) => (bytes += Math.min(encodedBytes, MAX_TEXT_BYTES)) <= MAX_TEXTS_BYTES);
}

function toPart(node: MessageStructureObject): MimePart {
  const params = node.parameters ?? {};
  const filename = node.dispositionParameters?.['filename'] ?? params['name'];
  // What lies in a forwarded message belongs to that.
  const parts = node.type.startsWith('multipart/') ? (node.childNodes ?? []).map(toPart) : [];
  return {
    number: node.part ?? (parts.length > 0 ? '' : '1'),
    type: typeOf(node.type, 'text/plain'),
    params,
    disposition: node.disposition ?? '',
    filename: filename === undefined ? null : decodeWords(filename),
    contentId: node.id || null,
    encoding: node.encoding ?? '',
    parts,
    encodedBytes: node.size ?? 0,
  };
}
