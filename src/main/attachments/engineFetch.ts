/** Gets a file, or a whole message as it travelled, from the mail engine. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isFilledText } from '../../../bridge/values.ts';
import type { FetchRawResult } from '../../../bridge/export.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent, FileAnswer } from '../../engine/events.ts';
import { MAX_FILE_BYTES } from '../../engine/frames.ts';
import { STILL_ON_ITS_WAY } from '../../engine/notices.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

export type EngineFetchPort = Pick<EngineCommandPort, 'sendCommand'>;

export interface EngineAttachmentRequest {
  accountId: AccountId;
  messageId: string;
  attachmentId: string;
  maxBytes?: number;
}

export type FetchedBytes = { ok: true; bytes: Uint8Array; sizeBytes: number } | { ok: false; reason: string };

/** For a file that is opened or leaves the program, and for a message as it travelled: all that the engine can give. */
export const ENGINE_ATTACHMENT_OPEN_MAX_BYTES = MAX_FILE_BYTES;
export const RAW_EXPORT_MAX_BYTES = ENGINE_ATTACHMENT_OPEN_MAX_BYTES;
/** For what a page shows: it would hold several copies. */
export const SHOWN_CONTENT_MAX_BYTES = 25 * 1024 * 1024;

const refuse = (reason: string) => ({ ok: false, reason }) as const;

/** The engine is looked for at each call: it starts after whoever asks. */
export async function fetchAttachmentFromEngine(
  port: EngineFetchPort,
  nextId: () => number,
  { accountId, messageId, attachmentId, maxBytes = ENGINE_ATTACHMENT_OPEN_MAX_BYTES }: EngineAttachmentRequest,
): Promise<FetchedBytes> {
  if (!accountId) return refuse('missing_account');
  if (!messageId) return refuse('missing_message');
  if (!attachmentId.trim()) return refuse('attachment_id_required');
  let answer: EngineEvent;
  try {
    answer = await port.sendCommand({
      command: 'fetch_attachment',
      request_id: nextId(),
      account_id: accountId,
      message_id: messageId,
      attachment_id: attachmentId,
    });
  } catch (error) {
    return refuse((error instanceof Error && error.message) || 'engine_error');
  }
  if (answer.event !== 'attachment_result') return refuse(`unexpected_event:${answer.event}`);
  if (!answer.ok) return refuse(answer.error || 'fetch_failed');
  const bytes = await decodeFile(answer);
  if (!bytes) return refuse('invalid_base64');
  if (bytes.length === 0) return refuse('empty_data');
  if (bytes.length > maxBytes) return refuse('too_large');
  return { ok: true, bytes, sizeBytes: Number.isFinite(answer.size_bytes) ? answer.size_bytes : bytes.length };
}

const isBase64 = (text: string) => /^[A-Za-z\d+/\s]*={0,2}\s*$/.test(text);

/** Decoded at once. A long file takes several turns, and between them the main process answers others. */
const PIECE_CHARS = 512 * 1024;

/** Undefined for what is no Base64. */
export async function decodeFile({ data_base64, base64_bytes }: FileAnswer): Promise<Buffer | undefined> {
  if (!base64_bytes) {
    const text = typeof data_base64 === 'string' ? data_base64 : '';
    return isBase64(text) ? Buffer.from(text, 'base64') : undefined;
  }
  const { buffer, byteOffset, length } = base64_bytes;
  const source = Buffer.from(buffer, byteOffset, length);
  const file = Buffer.allocUnsafe(Math.ceil(length / 4) * 3);
  let end = 0;
  for (let at = 0; at < length; at += PIECE_CHARS) {
    const text = source.toString('latin1', at, at + PIECE_CHARS);
    if (!isBase64(text)) return undefined;
    end += file.write(text, end, 'base64');
    await nextTurn();
  }
  return file.subarray(0, end);
}

export async function engineFetchRaw(
  port: EngineFetchPort,
  nextId: () => number,
  accountId: AccountId,
  messageId: string,
  maxBytes = RAW_EXPORT_MAX_BYTES,
): Promise<FetchRawResult> {
  if (!accountId.trim() || !messageId.trim()) return refuse('bad_payload');
  let answer: EngineEvent;
  try {
    answer = await port.sendCommand({
      command: 'export_raw_message',
      request_id: nextId(),
      account_id: accountId,
      message_id: messageId,
    });
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    return refuse(message ? `engine_error: ${message}` : 'engine_error');
  }
  if (answer.event !== 'raw_message_result') return refuse(`unexpected_event:${answer.event}`);
  if (!answer.ok) return refuse(isFilledText(answer.error) ? answer.error : 'raw_unavailable');
  const bytes = await decodeFile(answer);
  if (!bytes || bytes.length === 0) return refuse('empty_raw');
  return bytes.length > maxBytes ? refuse('too_large') : { ok: true, bytes };
}

/** Some five minutes. */
const MOST_ASKS = 15;

/** Asks again for what takes longer than one answer may. The engine goes on fetching meanwhile. */
export async function untilArrived<Answer extends { ok: true } | { ok: false; reason: string }>(
  ask: () => Promise<Answer>,
): Promise<Answer> {
  let answer = await ask();
  for (let asked = 1; asked < MOST_ASKS && !answer.ok && answer.reason === STILL_ON_ITS_WAY; asked++)
    answer = await ask();
  return answer;
}
