/** The main process's end of one page's channels: answers what the page asks and pushes to it, in the order sent. */
import type { PageContents } from '../desktop.ts';
import type { Channels } from './channels.ts';
import { codec } from './codec.ts';
import type { Session } from './devtools.ts';
import type { Frames } from './frames.ts';
import type { HostMessage, PageMessage } from './pageTransport.ts';
import { startTokenOf } from './startPage.ts';

/** The page's end of the channels, one for each document. */
interface Receiver {
  /** The script context in which it lives. */
  contextId: number;
  /** Encoded messages, the long ones in pieces, that it has not been sent yet. */
  waiting: string[];
  isBusy: boolean;
}

function nextLoad(waiting: string[]): string[] {
  let characters = 0;
  const tooMany = waiting.findIndex((piece, index) => {
    characters += piece.length;
    return index === MOST_AT_ONCE || (index > 0 && characters > MOST_CHARACTERS);
  });
  return waiting.splice(0, tooMany < 0 ? waiting.length : tooMany);
}

/** What a page is sent at once. A call costs it more than most messages do. */
const MOST_AT_ONCE = 100;
const MOST_CHARACTERS = 64 * 1024;

export interface PageMessagesPorts {
  channels: Channels;
  /** Stands in each call as its sender. */
  contents(): PageContents;
  session(): Session | undefined;
  frames(): Frames | undefined;
  /** Gets the page's acknowledgement of each piece that it is sent. */
  watch(answer: Promise<unknown>): void;
}

export function createPageMessages({ channels, contents, session, frames, watch }: PageMessagesPorts) {
  let receiver: Receiver | undefined;
  const incoming = new Map<number, string[]>();

  /** One queue for answers and pushes keeps them in the order in which they were sent. */
  function post(to: Receiver | undefined, message: HostMessage) {
    const own = session();
    if (!own || !to || to !== receiver) return;
    const pieces = codec.split(codec.encode(message));
    for (const [index, piece] of pieces.entries()) to.waiting.push(`${index < pieces.length - 1 ? '+' : '.'}${piece}`);
    if (!to.isBusy) void sendWaiting(own, to);
  }

  /** What comes while the page works on the last load makes up the next one. */
  async function sendWaiting(own: Session, to: Receiver) {
    to.isBusy = to === receiver && to.waiting.length > 0;
    if (!to.isBusy) return;
    const taken = own.send('Runtime.callFunctionOn', {
      executionContextId: to.contextId,
      functionDeclaration: 'function(pieces) { return __tavrenReceiver.take(pieces); }',
      arguments: [{ value: nextLoad(to.waiting) }],
      awaitPromise: true,
      silent: true,
    });
    watch(taken);
    await taken.catch(() => {});
    void sendWaiting(own, to);
  }

  async function answer(to: Receiver | undefined, messageId: number, work: Promise<unknown>) {
    try {
      post(to, ['answer', messageId, await work]);
    } catch (error) {
      post(to, ['failure', messageId, error instanceof Error ? error.message : String(error)]);
    }
  }

  async function answerPaths(to: Receiver, messageId: number) {
    const own = session();
    if (!own) return;
    const paths: string[] = [];
    try {
      for (;;) {
        const { result } = await own.send('Runtime.callFunctionOn', {
          executionContextId: to.contextId,
          functionDeclaration: 'function(id, index) { return __tavrenReceiver.fileAt(id, index); }',
          arguments: [{ value: messageId }, { value: paths.length }],
        });
        if (!result.objectId) break;
        const { path } = await own.send('DOM.getFileInfo', { objectId: result.objectId });
        paths.push(path as string);
        own.tell('Runtime.releaseObject', { objectId: result.objectId });
      }
    } catch {
      // The event goes on without the paths; `pathForFile` then answers the empty string.
    }
    post(to, ['paths', messageId, paths]);
  }

  /** What the page is going to ask is answered while it still loads. */
  function begin(to: Receiver) {
    receiver = to;
    const senderFrame = frames()?.sender(to.contextId) ?? null;
    if (startTokenOf(senderFrame?.url ?? '')) return;
    channels.begin(async (channel, ...args) => {
      const value = await channels.invoke(channel, { sender: contents(), senderFrame }, args);
      post(to, ['ahead', channel, args, value]);
      return value as never;
    });
  }

  return {
    /** The document is gone, and with it whatever was on its way there or from there. */
    disconnect(): void {
      receiver = undefined;
      incoming.clear();
    },
    post: (message: HostMessage) => post(receiver, message),

    /** Takes a piece of a message as the page's end has sent it. */
    receive(contextId: number, payload: string): void {
      const pieces = incoming.get(contextId) ?? [];
      pieces.push(payload.slice(1));
      incoming.set(contextId, pieces);
      if (payload[0] === '+') return;
      incoming.delete(contextId);
      const message = codec.decode(pieces.join('')) as PageMessage;
      if (message[0] === 'begin') return begin({ contextId, waiting: [], isBusy: false });
      // A document that is on its way out may still say something, and hears nothing any more.
      const sender = receiver?.contextId === contextId ? receiver : undefined;
      if (message[0] === 'paths') {
        if (sender) void answerPaths(sender, message[1]);
        return;
      }
      const [kind, messageId, channel, args] = message;
      const event = { sender: contents(), senderFrame: frames()?.sender(contextId) ?? null };
      if (kind === 'send') channels.receive(channel, event, args);
      else void answer(sender, messageId, channels.invoke(channel, event, args));
    },
  };
}
