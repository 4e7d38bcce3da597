/** A rotating log file that never holds a secret: each line is scrubbed as a whole before it is written. */
import {
  appendFileSync,
  closeSync,
  existsSync,
  fchmodSync,
  fstatSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
} from 'node:fs';
import { join } from 'node:path';
import { scrubDiagnosticText } from './scrubDiagnosticText.ts';

const OWNER_ONLY = 0o600;
const DEFAULT_MAX_BYTES = 5 * 1024 * 1024;
const DEFAULT_MAX_FILES = 3;

/** A line without an end is held up to this length. */
export const ENGINE_LOG_MAX_PENDING_CHARS = 65_536;
/** Enough text behind a cut to recognise a secret that begins right before it. */
const CUT_MARGIN_CHARS = 1024;
const MAX_CUT_ATTEMPTS = 8;

export interface EngineLogOptions {
  dir: string;
  fileName: string;
  maxBytes?: number;
  /** How many older files are kept, as `<fileName>.1` and so on. */
  maxFiles?: number;
  /** Logging never fails its caller; each failure is told here. */
  onError?: (error: unknown) => void;
}

export class EngineLog {
  readonly path: string;
  readonly #maxBytes: number;
  readonly #maxFiles: number;
  readonly #onError: (error: unknown) => void;
  readonly #decoder = new TextDecoder();
  #sizeBytes = 0;
  #pending = '';
  #skipsRestOfLine = false;

  constructor({
    dir,
    fileName,
    maxBytes = DEFAULT_MAX_BYTES,
    maxFiles = DEFAULT_MAX_FILES,
    onError = () => {},
  }: EngineLogOptions) {
    this.path = join(dir, fileName);
    this.#maxBytes = maxBytes;
    this.#maxFiles = maxFiles;
    this.#onError = onError;
    this.#reportingErrors(() => {
      mkdirSync(dir, { recursive: true });
      this.#open();
    });
  }

  /** Takes output of the engine as it comes, in pieces that end anywhere. */
  write(chunk: Uint8Array | string): void {
    const text = typeof chunk === 'string' ? chunk : this.#decoder.decode(chunk, { stream: true });
    const lines = (this.#pending + text).split('\n');
    this.#pending = lines.pop() ?? '';
    if (this.#skipsRestOfLine && lines.length > 0) {
      lines.shift();
      this.#skipsRestOfLine = false;
    }
    this.#append(lines);
    if (this.#skipsRestOfLine) this.#pending = '';
    else if (this.#pending.length > ENGINE_LOG_MAX_PENDING_CHARS) this.#cutPending();
  }

  /** Writes a line of the main process's own. */
  note(line: string): void {
    this.flush();
    this.#append([`[${new Date().toISOString()}] [supervisor] ${line}`]);
  }

  flush(): void {
    if (this.#pending === '') return;
    const line = this.#pending;
    this.#pending = '';
    this.#append([line]);
  }

  #cutPending(): void {
    const at = findCut(this.#pending);
    if (at === null) {
      this.#pending = '';
      this.#skipsRestOfLine = true;
      this.#append(['[scrubbed]']);
      return;
    }
    const line = this.#pending.slice(0, at);
    this.#pending = this.#pending.slice(at + 1);
    this.#append([line]);
  }

  #append(lines: string[]): void {
    if (lines.length === 0) return;
    const text = lines.map((line) => `${scrubDiagnosticText(line)}\n`).join('');
    const sizeBytes = Buffer.byteLength(text);
    this.#reportingErrors(() => {
      if (this.#sizeBytes > 0 && this.#sizeBytes + sizeBytes > this.#maxBytes) this.#rotate();
      appendFileSync(this.path, text, { mode: OWNER_ONLY });
      this.#sizeBytes += sizeBytes;
    });
  }

  #rotate(): void {
    const generation = (number: number) => (number === 0 ? this.path : `${this.path}.${number}`);
    rmSync(generation(this.#maxFiles), { force: true });
    for (let number = this.#maxFiles - 1; number >= 0; number -= 1) {
      if (existsSync(generation(number))) renameSync(generation(number), generation(number + 1));
    }
    this.#open();
  }

  #open(): void {
    const file = openSync(this.path, 'a', OWNER_ONLY);
    try {
      fchmodSync(file, OWNER_ONLY);
      this.#sizeBytes = fstatSync(file).size;
    } finally {
      closeSync(file);
    }
  }

  #reportingErrors(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#onError(error);
    }
  }
}

/** White space near the end that no secret spans, so that neither half escapes the scrubber. */
function findCut(text: string): number | null {
  const scrubbed = scrubDiagnosticText(text);
  let end = text.length - CUT_MARGIN_CHARS;
  for (let attempt = 0; attempt < MAX_CUT_ATTEMPTS; attempt += 1) {
    while (end > 0 && !/\s/.test(text.charAt(end))) end -= 1;
    if (end <= 0) return null;
    if (scrubDiagnosticText(text.slice(0, end)) + scrubDiagnosticText(text.slice(end)) === scrubbed) return end;
    end -= 1;
  }
  return null;
}
