/**
 * The frames between main process and engine: a four-byte big-endian length, one JSON value as UTF-8, a line feed.
 * There is no resynchronisation: after a corrupt frame the stream is over.
 */

/** The largest payload in either direction; anything above it is a garbage length, never a large allocation. */
export const MAX_FRAME_LEN = 64 * 1024 * 1024;

/** The largest file that one answer has room for: it travels as Base64, with some words beside it. */
export const MAX_FILE_BYTES = ((MAX_FRAME_LEN - 64 * 1024) / 4) * 3;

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

function checkLength(payloadBytes: number): void {
  if (payloadBytes > MAX_FRAME_LEN) throw new FrameCodecError({ kind: 'oversize', declared: payloadBytes });
}

function emptyFrame(payloadBytes: number): Buffer {
  checkLength(payloadBytes);
  const frame = Buffer.allocUnsafe(LENGTH_BYTES + payloadBytes + 1);
  frame.writeUInt32BE(payloadBytes, 0);
  frame[LENGTH_BYTES + payloadBytes] = TERMINATOR;
  return frame;
}

export function encodeFrame(payload: Uint8Array): Buffer {
  const frame = emptyFrame(payload.length);
  frame.set(payload, LENGTH_BYTES);
  return frame;
}

/** Writes the text straight into the frame, so that the frame is the only buffer that ever holds a secret in it. */
export function encodeJsonFrame(value: unknown): Buffer {
  const text = JSON.stringify(value);
  const frame = emptyFrame(Buffer.byteLength(text));
  frame.write(text, LENGTH_BYTES);
  return frame;
}

/** The frame of a payload that is too long to be copied into one. */
export function frameInPieces(payload: readonly Uint8Array[]): Uint8Array[] {
  const payloadBytes = payload.reduce((sum, { length }) => sum + length, 0);
  checkLength(payloadBytes);
  const start = Buffer.alloc(LENGTH_BYTES);
  start.writeUInt32BE(payloadBytes, 0);
  return [start, ...payload, Buffer.of(TERMINATOR)];
}

/** Room that stays allocated between frames; a larger one goes with the frame that needed it. */
const KEPT_ROOM_BYTES = 1024 * 1024;

/** Takes a stream in pieces of any size and gives back whole payloads. One decoder serves one stream. */
export class FrameDecoder {
  /** Received bytes that nobody has taken yet lie from `#start` to `#end`. */
  #room: Buffer = Buffer.alloc(0);
  #start = 0;
  #end = 0;
  #poisoned: FrameError | undefined;

  push(chunk: Uint8Array): void {
    if (this.#poisoned) return;
    if (this.#end + chunk.length > this.#room.length) this.#makeRoom(chunk.length);
    this.#room.set(chunk, this.#end);
    this.#end += chunk.length;
  }

  nextFrame(): Buffer | undefined {
    if (this.#poisoned) throw new FrameCodecError(this.#poisoned);
    if (this.buffered() < LENGTH_BYTES) return undefined;
    const length = this.#room.readUInt32BE(this.#start);
    if (length > MAX_FRAME_LEN) return this.#fail({ kind: 'oversize', declared: length });
    const payloadStart = this.#start + LENGTH_BYTES;
    const payloadEnd = payloadStart + length;
    if (payloadEnd >= this.#end) return undefined;
    const found = this.#room.readUInt8(payloadEnd);
    if (found !== TERMINATOR) return this.#fail({ kind: 'missing_newline', found });
    const payload = this.#room.subarray(payloadStart, payloadEnd);
    if (length <= KEPT_ROOM_BYTES) {
      const copy = Buffer.from(payload);
      this.#release(payloadEnd + 1);
      return copy;
    }
    // A long one keeps the room, and what follows gets another.
    this.#room = Buffer.from(this.#room.subarray(payloadEnd + 1, this.#end));
    this.#start = 0;
    this.#end = this.#room.length;
    return payload;
  }

  drainFrames(): Buffer[] {
    const payloads: Buffer[] = [];
    for (let payload = this.nextFrame(); payload; payload = this.nextFrame()) payloads.push(payload);
    return payloads;
  }

  buffered(): number {
    return this.#end - this.#start;
  }

  poisonReason(): FrameError | undefined {
    return this.#poisoned;
  }

  // Bytes move only when at least half of the room has been taken or when the room grows: at once to what a long frame
  // will need. So however small its chunks are, each byte is copied a few times at most.
  #makeRoom(extraBytes: number): void {
    const held = this.buffered();
    const wanted = held + extraBytes;
    const announced = held < LENGTH_BYTES ? 0 : this.#room.readUInt32BE(this.#start);
    const isLong = announced > KEPT_ROOM_BYTES && announced <= MAX_FRAME_LEN;
    const size = Math.max(wanted * 2, isLong ? announced + KEPT_ROOM_BYTES : 0);
    const target = size <= this.#room.length ? this.#room : Buffer.allocUnsafeSlow(size);
    this.#room.copy(target, 0, this.#start, this.#end);
    this.#room = target;
    this.#start = 0;
    this.#end = held;
  }

  #release(start: number): void {
    this.#start = start;
    if (start < this.#end) return;
    this.#start = 0;
    this.#end = 0;
    if (this.#room.length > KEPT_ROOM_BYTES) this.#room = Buffer.alloc(0);
  }

  #fail(reason: FrameError): never {
    this.#poisoned = reason;
    throw new FrameCodecError(reason);
  }
}
