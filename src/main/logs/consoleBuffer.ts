/** Holds the newest console lines in memory. They can carry mail, so they never reach a file. */

export interface ConsoleLine {
  /** Milliseconds since the epoch. */
  ts: number;
  /** 0 log, 1 info, 2 warning, 3 error. */
  level: number;
  message: string;
  source?: string;
  line?: number;
}

const DEFAULT_CAPACITY = 2000;

export class ConsoleRingBuffer {
  readonly #slots: (ConsoleLine | undefined)[];
  #pushCount = 0;

  constructor(capacity = DEFAULT_CAPACITY) {
    this.#slots = Array.from({ length: Math.max(1, Math.floor(capacity)) });
  }

  get size(): number {
    return Math.min(this.#pushCount, this.#slots.length);
  }

  push(line: ConsoleLine): void {
    this.#slots[this.#pushCount % this.#slots.length] = line;
    this.#pushCount += 1;
  }

  /** The newest `count` lines, oldest first. */
  tail(count: number): ConsoleLine[] {
    const wanted = Math.min(Math.max(0, Math.floor(count)), this.size);
    const first = this.#pushCount - wanted;
    return Array.from({ length: wanted }, (_, offset) => this.#slots[(first + offset) % this.#slots.length]!);
  }
}
