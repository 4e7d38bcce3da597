/**
 * Parses messages on a thread of its own, so that the engine goes on answering and writing, and survives a message
 * that its parser does not: that one is kept by its outline.
 */
import { once } from 'node:events';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { outlineOf, parseMessage, type MessageSource, type ParsedMessage } from './parseMessage.ts';

export interface Parsers {
  parse(messages: MessageSource[]): Promise<ParsedMessage[]>;
  stop(): Promise<void>;
}

const PATIENCE_MS = 20_000;
/** A thread costs memory, and between two deliveries there is nothing for it to do. */
const IDLE_MS = 30_000;
const MEMORY = { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 12 };

/** `script` is the program itself: started as a thread it calls `serveParsing`. */
export function createParsers(script: URL): Parsers {
  let worker: Worker | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let idle: NodeJS.Timeout | undefined;

  async function ask(messages: MessageSource[]): Promise<ParsedMessage[]> {
    const current = (worker ??= new Worker(script, { resourceLimits: MEMORY }));
    const asked = new AbortController();
    try {
      const signal = AbortSignal.any([asked.signal, AbortSignal.timeout(PATIENCE_MS)]);
      const answer = once(current, 'message', { signal });
      const end = once(current, 'exit', { signal }).then(() => Promise.reject(new Error('the thread has ended')));
      current.postMessage(messages);
      const [parsed] = (await Promise.race([answer, end])) as [ParsedMessage[]];
      return parsed;
    } catch {
      worker = undefined;
      void current.terminate();
      if (messages.length === 1) return [outlineOf(messages[0]!)];
      const parsed: ParsedMessage[] = [];
      for (const message of messages) parsed.push(...(await ask([message])));
      return parsed;
    } finally {
      asked.abort();
    }
  }

  async function stop() {
    clearTimeout(idle);
    const current = worker;
    worker = undefined;
    await current?.terminate();
  }

  return {
    stop,
    parse(messages) {
      clearTimeout(idle);
      const parsed = queue.then(() => ask(messages));
      queue = parsed.then(() => {
        clearTimeout(idle);
        idle = setTimeout(() => void stop(), IDLE_MS).unref();
      });
      return parsed;
    },
  };
}

export function serveParsing(): void {
  if (isMainThread) throw new Error('messages are parsed on a thread of their own');
  parentPort!.on('message', (messages: MessageSource[]) => {
    void parseAll(messages).then((parsed) => parentPort!.postMessage(parsed));
  });
}

/** One after the other: together they would all hold their attachments at once. */
export async function parseAll(messages: MessageSource[]): Promise<ParsedMessage[]> {
  const parsed: ParsedMessage[] = [];
  for (const message of messages) parsed.push(await parseMessage(message).catch(() => outlineOf(message)));
  return parsed;
}
