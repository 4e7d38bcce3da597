/** What the main process adds to a letter for the cloud before anybody is asked about it: its key, and the files behind its marks. */
import { digestInMark, STAGED_PICTURE_MARKS } from '../../shared/compose/stagedFiles.ts';
import { FlowingText } from '../auth/flowingText.ts';
import { platformSendKey } from './digests.ts';
import {
  type ParsedPlatformSendRequest,
  parsePlatformSendRequest,
  type PlatformSendRequest,
  sizeBehindMark,
  type WrittenPlatformSend,
} from './platformSend.ts';

export interface CloudLetterFiles {
  sizeOf(sha256: string): number | undefined;
  base64Of(sha256: string): Promise<Blob | undefined>;
}

/** Whatever key a page names, the letter gets its own. */
export function readCloudLetter(payload: unknown, { sizeOf }: CloudLetterFiles): ParsedPlatformSendRequest {
  const parsed = parsePlatformSendRequest(payload, sizeOf);
  if (!parsed.ok) return parsed;
  const { operationId, sendRequest } = parsed;
  return { ...parsed, sendRequest: { ...sendRequest, idempotencyKey: platformSendKey(operationId, sendRequest) } };
}

export type CompletedCloudLetter =
  /** `fileBytes` counts the attached files alone. */
  | { ok: true; written: WrittenPlatformSend; filled: PlatformSendRequest; fileBytes: number }
  | { ok: false; reason: string };

export async function completeCloudLetter(payload: unknown, files: CloudLetterFiles): Promise<CompletedCloudLetter> {
  const first = readCloudLetter(payload, files);
  if (!first.ok) return first;
  const filled = await fill(first.sendRequest, files);
  if (!filled) return { ok: false, reason: 'file_missing' };
  // How large a file is may be known only now.
  const read = readCloudLetter(payload, files);
  if (!read.ok) return read;
  const { attachments = [] } = read.sendRequest;
  const sizeOf = (file: (typeof attachments)[number]) =>
    sizeBehindMark(file, files.sizeOf) ?? Buffer.byteLength(file.base64, 'base64');
  const fileBytes = attachments.reduce((sum, file) => sum + sizeOf(file), 0);
  return { ok: true, written: read.sendRequest, filled, fileBytes };
}

/** Null when a file is not there. */
async function fill(
  { attachments = [], html, ...letter }: WrittenPlatformSend,
  { base64Of }: CloudLetterFiles,
): Promise<PlatformSendRequest | null> {
  const files: NonNullable<PlatformSendRequest['attachments']> = [];
  for (const file of attachments) {
    const sha256 = digestInMark(file.base64);
    const content = sha256 === undefined ? file.base64 : await base64Of(sha256);
    if (content === undefined) return null;
    files.push({ ...file, base64: typeof content === 'string' ? content : new FlowingText([content]) });
  }
  const pieces: (string | Blob)[] = [];
  for (const [index, part] of (html ?? '').split(STAGED_PICTURE_MARKS).entries()) {
    // Every second one is the digest of a picture.
    const piece = index % 2 === 0 ? part : await base64Of(part);
    if (piece === undefined) return null;
    pieces.push(piece);
  }
  return {
    ...letter,
    ...(html !== undefined && { html: pieces.length > 1 ? new FlowingText(pieces) : html }),
    ...(files.length > 0 && { attachments: files }),
  };
}
