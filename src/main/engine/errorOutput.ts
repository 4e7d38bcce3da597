/** The engine's error output: its last part, kept to tell why the engine ended, and the few causes that users read. */
import { StringDecoder } from 'node:string_decoder';
import { STORE_TOO_NEW_STDERR_NEEDLE } from '../../engine/exits.ts';

const MAX_KEPT_CHARS = 8192;

export class ErrorOutputTail {
  // Decodes across chunks, so that a character cut in two stays whole.
  readonly #decoder = new StringDecoder('utf8');
  #text = '';

  push(chunk: Uint8Array): void {
    this.#append(this.#decoder.write(Buffer.from(chunk)));
  }

  /** No more will come. */
  end(): string {
    this.#append(this.#decoder.end());
    return this.#text;
  }

  #append(text: string): void {
    this.#text = (this.#text + text).slice(-MAX_KEPT_CHARS);
  }
}

const UNKNOWN_CAUSE = 'ENGINE_ERROR';

const CAUSES: [token: string, pattern: RegExp][] = [
  ['SQLITE_TOO_NEW', new RegExp(STORE_TOO_NEW_STDERR_NEEDLE)],
  ['SQLITE_NOTADB', /SQLITE_NOTADB|file is not a database|\(notadb\)/i],
  ['SQLITE_FULL', /SQLITE_FULL|database or disk is full|\(full\)/i],
  ['SQLITE_IOERR', /SQLITE_IOERR|disk I\/O error|\(ioerr\)/i],
  ['SQLITE_CANTOPEN', /SQLITE_CANTOPEN|unable to open database file|\(cantopen\)/i],
  ['SQLITE_BUSY', /SQLITE_(?:BUSY|LOCKED)|database (?:table )?is locked|\((?:busy|locked)\)/i],
];

/**
 * A fixed word for what the engine last complained about. The output itself may hold addresses and secrets, so it never
 * reaches a window.
 */
export function formatStderrCause(stderr: string): string | undefined {
  const lines = linesOf(stderr).reverse();
  if (lines.length === 0) return undefined;
  for (const line of lines) {
    const cause = CAUSES.find(([, pattern]) => pattern.test(line));
    if (cause) return cause[0];
  }
  return UNKNOWN_CAUSE;
}

/** The last line, for the engine's own log alone; the log takes secrets out. */
export function stderrCauseLogLine(stderr: string): string | undefined {
  return linesOf(stderr).at(-1);
}

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
