/*
 * Checks the frame codec by round trips through encodeFrame and FrameDecoder, and by feeding the
 * decoder corrupt bytes. Each case builds its own decoder, because a decoder holds the unread
 * bytes of one stream and stays failed after a corrupt frame. Bytes go in through push and come
 * out through nextFrame or drainFrames, which must give back equal payloads in order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { encodeFrame, encodeJsonFrame, FrameCodecError, FrameDecoder, MAX_FRAME_LEN } from './frames.ts';

/**
 * The pattern may contain the terminator byte: for size 42, index 32 gives 32 * 7 + 42 = 266,
 * which is 0x0a modulo 256. Only the length can therefore tell where a payload ends.
 */
const payloadOf = (size: number) => Buffer.from(Array.from({ length: size }, (_, at) => (at * 7 + size) % 256));

test('a frame is its length, its payload and a line feed', () => {
  const payload = payloadOf(42);
  assert.deepEqual(encodeFrame(payload), Buffer.concat([Buffer.from([0, 0, 0, 42]), payload, Buffer.from([0x0a])]));
  assert.deepEqual(encodeFrame(Buffer.alloc(0)), Buffer.from([0, 0, 0, 0, 0x0a]));
  const json = '{"name":"Zoë ☕","of":null}';
  assert.deepEqual(encodeJsonFrame({ name: 'Zoë ☕', absent: undefined, of: null }), encodeFrame(Buffer.from(json)));
});

test('payloads come back whole and in order, however the stream was cut', () => {
  // Sizes run from 0 to 507, so the first payload is empty and must not end the draining early.
  const payloads = Array.from({ length: 40 }, (_, size) => payloadOf(size * 13));
  const stream = Buffer.concat(payloads.map(encodeFrame));
  for (const cut of [() => 1, (turn = 0) => 1 + (turn % 7), () => 1000, () => stream.length]) {
    const decoder = new FrameDecoder();
    const received: Buffer[] = [];
    for (let at = 0, turn = 0; at < stream.length; turn++) {
      const end = at + cut(turn);
      decoder.push(stream.subarray(at, end));
      received.push(...decoder.drainFrames());
      at = end;
    }
    assert.deepEqual(received, payloads);
    assert.equal(decoder.buffered(), 0);
  }
});

test('a payload stays as it was while later frames arrive', () => {
  // The sizes lie on both sides of KEPT_ROOM_BYTES: 5 bytes are copied out of the room, 2,000,000
  // are handed over as a view that keeps it.
  for (const size of [5, 2_000_000]) {
    const decoder = new FrameDecoder();
    const payload = Buffer.alloc(size, 'first');
    decoder.push(Buffer.concat([encodeFrame(payload), encodeFrame(Buffer.from('next'))]));
    const [first, next] = decoder.drainFrames();
    decoder.push(encodeFrame(Buffer.alloc(size, 'other')));
    assert.ok(first!.equals(payload));
    assert.equal(String(next), 'next');
  }
});

const corruptions = [
  {
    name: 'a length above the limit, before any payload',
    bytes: [0xff, 0xff, 0xff, 0xff],
    reason: { kind: 'oversize', declared: 4_294_967_295 },
    message: 'frame length 4294967295 exceeds MAX_FRAME_LEN 67108864 — stream corrupt',
  },
  {
    name: 'another byte where the line feed is due',
    bytes: [0, 0, 0, 2, 0x41, 0x42, 0x0b],
    reason: { kind: 'missing_newline', found: 0x0b },
    message: 'expected 0x0A frame terminator, found 0x0b — stream corrupt',
  },
];

for (const { name, bytes, reason, message } of corruptions) {
  test(`the stream is over after ${name}`, () => {
    const decoder = new FrameDecoder();
    decoder.push(Buffer.from(bytes));
    const isThatFailure = (error: unknown) => {
      assert.ok(error instanceof FrameCodecError);
      assert.deepEqual([error.reason, error.message], [reason, message]);
      return true;
    };
    assert.throws(() => decoder.nextFrame(), isThatFailure);
    decoder.push(encodeFrame(Buffer.from('good')));
    // The good frame changes nothing: push drops it, and the stored reason is thrown again.
    assert.throws(() => decoder.nextFrame(), isThatFailure);
  });
}

test('the largest payload passes in small pieces without holding up the process, one byte more is refused', () => {
  const payload = Buffer.alloc(MAX_FRAME_LEN, 'x');
  const frame = encodeFrame(payload);
  const decoder = new FrameDecoder();
  const started = performance.now();
  for (let at = 0; at < frame.length; at += 4096) {
    // Asking before each push makes the decoder cope with an incomplete frame every time; even the
    // terminator alone missing must yield undefined.
    assert.equal(decoder.nextFrame(), undefined);
    decoder.push(frame.subarray(at, at + 4096));
  }
  const received = decoder.nextFrame();
  // Copying everything held for each of the 16,384 chunks would move 500 GB.
  assert.ok(performance.now() - started < 5000);
  assert.ok(received?.equals(payload));
  assert.throws(() => encodeFrame(Buffer.alloc(MAX_FRAME_LEN + 1)), /67108865 exceeds/);
});
