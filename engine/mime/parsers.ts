/**
 * Parses messages on threads of their own, so that the engine goes on answering, and survives a message that its
 * parser does not: that one is kept by its outline.
 */
import { once } from 'node:events';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { outlineOf, parseMessage, type MessageSource, type ParsedMessage } from './parseMessage.ts';

export interface Parsers {
  parse(messages: MessageSource[]): Promise<ParsedMessage[]>;
  stop(): Promise<void>;
}

const THREADS = 1;
const PATIENCE_MS = 20_000;
/** Threads cost memory, and between two deliveries there is nothing for them to do. */
const IDLE_MS = 30_000;

/** `script` is the program itself: started as a thread it calls `serveParsing`. */
export function createParsers(script: URL): Parsers {
  const workers: (Worker | undefined)[] = Array.from({ length: THREADS });
  const queues: Promise<unknown>[] = workers.map(() => Promise.resolve());
  let idle: NodeJS.Timeout | undefined;

  async function ask(slot: number, messages: MessageSource[]): Promise<ParsedMessage[]> {
    const worker = (workers[slot] ??= new Worker(script, {
      resourceLimits: { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 12 },
    }));
    const asked = new AbortController();
    try {
      const patience = AbortSignal.any([asked.signal, AbortSignal.timeout(PATIENCE_MS)]);
      const answer = once(worker, 'message', { signal: patience });
      worker.postMessage(messages);
      const ended = once(worker, 'exit', { signal: patience }).then(() => Promise.reject(new Error('ended')));
      const [parsed] = (await Promise.race([answer, ended])) as [ParsedMessage[]];
      return parsed;
    } catch {
      workers[slot] = undefined;
      void worker.terminate();
      if (messages.length === 1) return [outlineOf(messages[0]!)];
      const parsed: ParsedMessage[] = [];
      for (const message of messages) parsed.push(...(await ask(slot, [message])));
      return parsed;
    } finally {
      asked.abort();
    }
  }

  async function stop() {
    clearTimeout(idle);
    const running = workers.splice(0, THREADS, undefined, undefined).filter((worker) => worker !== undefined);
    await Promise.all(running.map((worker) => worker.terminate()));
  }

  return {
    stop,
    async parse(messages) {
      clearTimeout(idle);
      const half = Math.ceil(messages.length / THREADS);
      const parts = queues.map((queue, slot) => {
        const share = messages.slice(slot * half, (slot + 1) * half);
        const answer = queue.then(() => (share.length ? ask(slot, share) : []));
        queues[slot] = answer.catch(() => {});
        return answer;
      });
      const parsed = (await Promise.all(parts)).flat();
      clearTimeout(idle);
      idle = setTimeout(() => void Promise.all(queues).then(stop), IDLE_MS).unref();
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
