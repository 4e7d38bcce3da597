/**
 * A message with its files, in the pieces in which it was made: joined it can be so long that everybody would wait while
 * memory for it is found.
 */
export class LongText {
  readonly pieces: readonly string[];

  constructor(pieces: readonly string[]) {
    this.pieces = pieces;
  }

  toString(): string {
    return this.pieces.join('');
  }
}

export const piecesOf = (text: string | LongText): readonly string[] =>
  typeof text === 'string' ? [text] : text.pieces;
