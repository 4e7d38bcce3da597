/**
 * Copies what has been committed from the write-ahead log into the store, on a thread of its own: each page is
 * encrypted once more on its way, and the engine would answer nobody for seconds while it does that itself.
 */
import { statSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { openKeyed, type KeyedDatabase } from './open.ts';

export interface CheckpointOrder {
  path: string;
  keyHex: string;
}

const CHECK_EVERY_MS = 1000;
const LARGE_LOG_BYTES = 32 * 1024 * 1024;

/** `script` is the program itself: started as a thread with an order it calls `runCheckpoint`. */
export function startCheckpoints(db: KeyedDatabase, keyHex: string, script: URL): () => Promise<void> {
  let worker: Worker | undefined;
  const timer = setInterval(() => {
    const log = statSync(`${db.name}-wal`, { throwIfNoEntry: false });
    if (worker || !log || log.size < LARGE_LOG_BYTES) return;
    const order: CheckpointOrder = { path: db.name, keyHex };
    worker = new Worker(script, { workerData: order });
    worker.on('error', () => {});
    worker.once('exit', () => {
      worker = undefined;
      // What was written meanwhile is little, and with it done the log begins anew instead of growing.
      if (db.open) db.pragma('wal_checkpoint(PASSIVE)');
    });
  }, CHECK_EVERY_MS).unref();
  return async () => {
    clearInterval(timer);
    await worker?.terminate();
  };
}

export function runCheckpoint({ path, keyHex }: CheckpointOrder): void {
  const db = openKeyed(path, keyHex);
  db.pragma('wal_checkpoint(PASSIVE)');
  db.close();
}
