/**
 * Texts that are too long to be held as one. They go into a request in the pieces in which they were made, as often as it
 * takes, and nobody waits while they are joined.
 */
import { randomUUID } from 'node:crypto';

export class FlowingText {
  /** As it stands between the quotes of a JSON string. */
  readonly inside: Blob;

  /** A Blob holds what needs no escaping, as Base64. */
  constructor(pieces: readonly (string | Blob)[]) {
    this.inside = new Blob(
      pieces.map((piece) => (typeof piece === 'string' ? JSON.stringify(piece).slice(1, -1) : piece)),
    );
  }
}

/** The body as JSON, in one piece unless a text in it flows. */
export function toJson(body: object): string | Blob {
  const name = randomUUID();
  const texts: Blob[] = [];
  const json = JSON.stringify(body, (_, value: unknown) =>
    value instanceof FlowingText ? `${name}${texts.push(value.inside)}` : value,
  );
  if (texts.length === 0) return json;
  // Every second part is the number of a text.
  const parts = json.split(new RegExp(`${name}(\\d+)`));
  return new Blob(parts.map((part, index) => (index % 2 === 0 ? part : texts[Number(part) - 1]!)));
}
