/**
 * Copies what has been committed from the write-ahead log into the store, on a thread of its own: each page is
 * encrypted once more on its way, and the engine would answer nobody for seconds while it does that itself.
 */
import { statSync } from 'node:fs';
import { parentPort, Worker } from 'node:worker_threads';
import { openKeyed, type KeyedDatabase } from './open.ts';

export interface CheckpointOrder {
  path: string;
  keyHex: string;
}

const CHECK_EVERY_MS = 1000;
const LARGE_LOG_BYTES = 32 * 1024 * 1024;

export interface Checkpoints {
  /** Copies all that stands in the log, and empties it. */
  run(): Promise<void>;
  /** Whoever writes without a pause waits for this: the log begins anew only when all of it has been copied. */
  settled(): Promise<void>;
  stop(): Promise<void>;
}

/** `script` is the program itself: started as a thread with an order it calls `runCheckpoint`. */
export function startCheckpoints(db: KeyedDatabase, keyHex: string, script: URL): Checkpoints {
  let worker: Worker | undefined;
  let running: Promise<void> | undefined;
  let isLastPass = false;
  const run = () =>
    (running ??= new Promise<void>((resolve) => {
      const order: CheckpointOrder = { path: db.name, keyHex };
      worker = new Worker(script, { workerData: order });
      worker.on('error', () => {});
      worker.once('message', () => (isLastPass = true));
      worker.once('exit', () => {
        running = undefined;
        isLastPass = false;
        resolve();
      });
    }));
  const timer = setInterval(() => {
    const log = statSync(`${db.name}-wal`, { throwIfNoEntry: false });
    if (log && log.size >= LARGE_LOG_BYTES) void run();
  }, CHECK_EVERY_MS).unref();
  return {
    run,
    settled: async () => (isLastPass ? running : undefined),
    async stop() {
      clearInterval(timer);
      if (running) await worker?.terminate();
    },
  };
}

export function runCheckpoint({ path, keyHex }: CheckpointOrder): void {
  const db = openKeyed(path, keyHex);
  db.pragma('wal_checkpoint(PASSIVE)');
  // What was written meanwhile is little. With it done the log begins anew instead of growing.
  parentPort?.postMessage('last pass');
  db.pragma('wal_checkpoint(PASSIVE)');
  // This one keeps writers out, so it must not wait for anybody.
  db.pragma('busy_timeout = 0');
  db.pragma('wal_checkpoint(TRUNCATE)');
  db.close();
}
