/** Reads what the engine says. */
import type { EngineEvent } from '../../engine/events.ts';

const LONG_BYTES = 1024 * 1024;
const BEFORE_FILE = Buffer.from('"data_base64":"');

/** Undefined for what is no event. */
export function parseEvent(payload: Uint8Array): EngineEvent | undefined {
  let value: unknown;
  try {
    value = parse(Buffer.from(payload.buffer, payload.byteOffset, payload.length));
  } catch {
    return undefined;
  }
  const { event, message } = (value ?? {}) as { event?: unknown; message?: unknown };
  const isEvent = event === 'error' ? typeof message === 'string' : typeof event === 'string';
  return isEvent ? (value as EngineEvent) : undefined;
}

/** A long file stays in the payload, where whoever wants it decodes it bit by bit: read as JSON it would be copied twice. */
function parse(payload: Buffer): unknown {
  const found = payload.length < LONG_BYTES ? -1 : payload.indexOf(BEFORE_FILE);
  if (found >= 0) {
    const start = found + BEFORE_FILE.length;
    const end = payload.indexOf('"', start);
    const file = payload.subarray(start, end);
    const rest = JSON.parse(String(payload.subarray(0, start)) + String(payload.subarray(end))) as object;
    const isInOnePiece = !file.includes('\\') && !file.includes(' ');
    if ('data_base64' in rest && isInOnePiece) return { ...rest, base64_bytes: file };
  }
  return JSON.parse(String(payload));
}
