/**
 * Parses messages on a thread of its own, so that the engine goes on answering and writing, and survives a message
 * that its parser does not: that one is kept by its outline.
 */
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { outlineOf, parseMessage, type MessageSource, type ParsedMessage } from './parseMessage.ts';

export interface Parsers {
  parse(messages: MessageSource[]): Promise<ParsedMessage[]>;
  stop(): Promise<void>;
}

/** Of the thread's own work: on a busy computer it may stand still for longer, and no message is to blame for that. */
const PATIENCE_MS = 20_000;
/** A thread costs memory, and between two deliveries there is nothing for it to do. */
const IDLE_MS = 30_000;
const MEMORY = { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 12 };

interface Request {
  messages: MessageSource[];
  done(parsed: ParsedMessage[]): void;
}

/** `script` is the program itself: started as a thread it calls `serveParsing`. */
export function createParsers(script: URL, patienceMs = PATIENCE_MS): Parsers {
  let worker: Worker | undefined;
  /** With the thread, oldest first: the next lies ready there while it works on one and this thread writes. */
  let atWork: Request[] = [];
  let timer: NodeJS.Timeout | undefined;

  function hand(request: Request) {
    worker ??= startWorker();
    atWork.push(request);
    worker.postMessage(request.messages);
    if (atWork.length === 1) watch();
  }

  function startWorker(): Worker {
    const started = new Worker(script, { resourceLimits: MEMORY });
    started.on('message', (parsed: ParsedMessage[]) => {
      if (started !== worker) return;
      const request = atWork.shift();
      // Answers that follow closely are delivered in one turn; between two of them the engine listens to others.
      setImmediate(() => request?.done(parsed));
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

  async function watchOver(request: Request, thread: Worker) {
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
    if (fatal?.messages.length === 1) fatal.done([outlineOf(fatal.messages[0]!)]);
    else if (fatal)
      void Promise.all(fatal.messages.map((message) => parse([message]))).then((all) => fatal.done(all.flat()));
    others.forEach(hand);
  }

  const parse = (messages: MessageSource[]) => new Promise<ParsedMessage[]>((done) => hand({ messages, done }));

  async function stop() {
    clearTimeout(timer);
    const current = worker;
    worker = undefined;
    await current?.terminate();
  }

  return { parse, stop };
}

/** How many milliseconds a thread has kept a processor busy. One that is still starting has done nothing. */
const workOf = (thread: Worker): Promise<number> =>
  thread.cpuUsage().then(
    ({ user, system }) => (user + system) / 1000,
    () => 0,
  );

export function serveParsing(): void {
  if (isMainThread) throw new Error('messages are parsed on a thread of their own');
  parentPort!.on('message', (messages: MessageSource[]) => {
    void parseAll(messages).then((parsed) => parentPort!.postMessage(parsed));
  });
}

export async function parseAll(messages: MessageSource[]): Promise<ParsedMessage[]> {
  return messages.map((message) => {
    try {
      return parseMessage(message);
    } catch {
      return outlineOf(message);
    }
  });
}
