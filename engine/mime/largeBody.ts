/**
 * Of a large message only the texts are fetched; its files stay on the server. A copy that came whole, from a file for
 * example, is still known for the same message.
 */
import type { MimePart } from './mimeParts.ts';

/** Larger messages are fetched without their files. */
export const LARGEST_WHOLE_BYTES = 1024 * 1024;
/** From here on, a copy is told by its ends. Headers differ between copies, so this is less than the size above. */
const COMPARED_WHOLE_BYTES = LARGEST_WHOLE_BYTES - 128 * 1024;
export const EDGE_BYTES = 64 * 1024;

/** What is known of a large message beside its first bytes. */
export interface LargeBody {
  /** The texts among its parts have their content. */
  root: MimePart;
  /** The last bytes of the message. */
  end: Uint8Array;
  /** Of the whole message, its header included. */
  sizeBytes: number;
}

/** What tells one body from another. Line ends at its end do not count: servers add some. */
export function identityOfBody(bytes: Buffer, bodyAt: number, large?: LargeBody): (Uint8Array | string)[] {
  const end = large?.end ?? bytes.subarray(bodyAt);
  const endBytes = trimmedLength(end);
  const sizeBytes = (large?.sizeBytes ?? bytes.length) - bodyAt - (end.length - endBytes);
  if (!large && sizeBytes <= COMPARED_WHOLE_BYTES) return [end.subarray(0, endBytes)];
  const edges = [
    bytes.subarray(bodyAt, bodyAt + EDGE_BYTES),
    end.subarray(Math.max(0, endBytes - EDGE_BYTES), endBytes),
  ];
  return [...edges, `${sizeBytes}`];
}

function trimmedLength(body: Uint8Array): number {
  let end = body.length;
  while (end > 0 && (body[end - 1] === 0x0a || body[end - 1] === 0x0d)) end--;
  return end;
}
