/**
 * The frames between main process and engine: a four-byte big-endian length, one JSON value as UTF-8, a line feed.
 * There is no resynchronisation: after a corrupt frame the stream is over.
 */

/** The largest payload in either direction; anything above it is a garbage length, never a large allocation. */
export const MAX_FRAME_LEN = 64 * 1024 * 1024;

const LENGTH_BYTES = 4;
const TERMINATOR = 0x0a;

export type FrameError = { kind: 'oversize'; declared: number } | { kind: 'missing_newline'; found: number };

export function frameErrorMessage(reason: FrameError): string {
  return reason.kind === 'oversize'
    ? `frame length ${reason.declared} exceeds MAX_FRAME_LEN ${MAX_FRAME_LEN} — stream corrupt`
    : `expected 0x0A frame terminator, found 0x${reason.found.toString(16).padStart(2, '0')} — stream corrupt`;
}

export class FrameCodecError extends Error {
  override readonly name = 'FrameCodecError';
  readonly reason: FrameError;

  constructor(reason: FrameError) {
    super(frameErrorMessage(reason));
    this.reason = reason;
  }
}

export function encodeFrame(payload: Uint8Array): Buffer {
  if (payload.length > MAX_FRAME_LEN) throw new FrameCodecError({ kind: 'oversize', declared: payload.length });
  const frame = Buffer.allocUnsafe(LENGTH_BYTES + payload.length + 1);
  frame.writeUInt32BE(payload.length, 0);
  frame.set(payload, LENGTH_BYTES);
  frame[LENGTH_BYTES + payload.length] = TERMINATOR;
  return frame;
}

export function encodeJsonFrame(value: unknown): Buffer {
  return encodeFrame(Buffer.from(JSON.stringify(value), 'utf8'));
}

/** Takes a stream in pieces of any size and gives back whole payloads. One decoder serves one stream. */
export class FrameDecoder {
  #buffer: Buffer = Buffer.alloc(0);
  #poisoned: FrameError | undefined;

  push(chunk: Uint8Array): void {
    if (this.#poisoned) return;
    this.#buffer = this.#buffer.length === 0 ? Buffer.from(chunk) : Buffer.concat([this.#buffer, chunk]);
  }

  nextFrame(): Buffer | undefined {
    if (this.#poisoned) throw new FrameCodecError(this.#poisoned);
    const buffer = this.#buffer;
    if (buffer.length < LENGTH_BYTES) return undefined;
    const length = buffer.readUInt32BE(0);
    if (length > MAX_FRAME_LEN) return this.#fail({ kind: 'oversize', declared: length });
    const end = LENGTH_BYTES + length;
    const terminator = buffer[end];
    if (terminator === undefined) return undefined;
    if (terminator !== TERMINATOR) return this.#fail({ kind: 'missing_newline', found: terminator });
    this.#buffer = buffer.subarray(end + 1);
    return Buffer.from(buffer.subarray(LENGTH_BYTES, end));
  }

  drainFrames(): Buffer[] {
    const payloads: Buffer[] = [];
    for (let payload = this.nextFrame(); payload; payload = this.nextFrame()) payloads.push(payload);
    return payloads;
  }

  buffered(): number {
    return this.#buffer.length;
  }

  poisonReason(): FrameError | undefined {
    return this.#poisoned;
  }

  #fail(reason: FrameError): never {
    this.#poisoned = reason;
    throw new FrameCodecError(reason);
  }
}
