/** Parses messages on a thread of its own. One that its parser does not survive is kept by its outline. */
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { createThread } from '../system/thread.ts';
import { outlineOf, parseMessage, type MessageSource, type ParsedMessage } from './parseMessage.ts';

export interface Parsers {
  parse(messages: MessageSource[]): Promise<ParsedMessage[]>;
  stop(): Promise<void>;
}

const MEMORY = { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 12 };

/** `script` is the program itself: started as a thread it calls `serveParsing`. */
export function createParsers(script: URL, patienceMs?: number): Parsers {
  const { ask, stop } = createThread<MessageSource, ParsedMessage>({
    start: () => new Worker(script, { resourceLimits: MEMORY }),
    giveUp: outlineOf,
    patienceMs,
  });
  return { parse: ask, stop };
}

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
