/**
 * Work on a thread of its own, so that the engine goes on answering and writing, and survives what its parsers do not: an item
 * that ends the thread, or that it cannot get done with, is given up, and all others are done.
 */
import type { Worker } from 'node:worker_threads';

export interface Thread<Item, Result> {
  /** A result for each item. */
  ask(items: Item[]): Promise<Result[]>;
  stop(): Promise<void>;
}

export interface ThreadPorts<Item, Result> {
  start(): Worker;
  /** What is said of an item that is given up. */
  giveUp(item: Item): Result;
  patienceMs?: number | undefined;
}

/** Of the thread's own work: on a busy computer it may stand still for longer, and no item is to blame for that. */
const PATIENCE_MS = 20_000;
/** A thread costs memory, and between two deliveries there is nothing for it to do. */
const IDLE_MS = 30_000;

interface Request<Item, Result> {
  items: Item[];
  done(results: Result[]): void;
}

export function createThread<Item, Result>({
  start,
  giveUp,
  patienceMs = PATIENCE_MS,
}: ThreadPorts<Item, Result>): Thread<Item, Result> {
  let worker: Worker | undefined;
  /** With the thread, oldest first: the next lies ready there while it works on one and this thread writes. */
  let atWork: Request<Item, Result>[] = [];
  let timer: NodeJS.Timeout | undefined;

  function hand(request: Request<Item, Result>) {
    worker ??= startWorker();
    atWork.push(request);
    worker.postMessage(request.items);
    if (atWork.length === 1) watch();
  }

  function startWorker(): Worker {
    const started = start();
    started.on('message', (results: Result[]) => {
      if (started !== worker) return;
      const request = atWork.shift();
      // Answers that follow closely are delivered in one turn; between two of them the engine listens to others.
      setImmediate(() => request?.done(results));
      watch();
    });
    // Its end follows.
    started.on('error', () => {});
    started.on('exit', () => started === worker && replace());
    return started;
  }

  function watch() {
    clearTimeout(timer);
    if (atWork.length > 0) void watchOver(atWork[0]!, worker!);
    else timer = setTimeout(() => void stop(), IDLE_MS).unref();
  }

  async function watchOver(request: Request<Item, Result>, thread: Worker) {
    const isOver = () => thread !== worker || request !== atWork[0];
    const limitMs = (await workOf(thread)) + patienceMs;
    for (let leftMs = patienceMs; leftMs > 0 && !isOver(); leftMs = limitMs - (await workOf(thread))) {
      await new Promise((done) => (timer = setTimeout(done, leftMs)));
    }
    if (!isOver()) replace();
  }

  /** The thread has died of its oldest request, or is stuck in it. */
  function replace() {
    const [fatal, ...others] = atWork;
    atWork = [];
    void stop();
    if (fatal?.items.length === 1) fatal.done([giveUp(fatal.items[0]!)]);
    else if (fatal) void Promise.all(fatal.items.map((item) => ask([item]))).then((all) => fatal.done(all.flat()));
    others.forEach(hand);
  }

  const ask = (items: Item[]) => new Promise<Result[]>((done) => hand({ items, done }));

  async function stop() {
    clearTimeout(timer);
    const current = worker;
    worker = undefined;
    await current?.terminate();
  }

  return { ask, stop };
}

/** How many milliseconds a thread has kept a processor busy. One that is still starting has done nothing. */
const workOf = (thread: Worker): Promise<number> =>
  thread.cpuUsage().then(
    ({ user, system }) => (user + system) / 1000,
    () => 0,
  );
