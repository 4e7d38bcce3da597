/** The main process's end of one page's channels: answers what the page asks and pushes to it, in the order sent. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PageContents } from '../desktop.ts';
import type { Channels } from './channels.ts';
import { codec } from './codec.ts';
import type { Session } from './devtools.ts';
import type { Frames } from './frames.ts';
import type { HostMessage, PageMessage } from './pageTransport.ts';

/** The script context in which the page's end of the channels lives, one for each document. */
type Receiver = number;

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
  const outgoing: { to: Receiver; pieces: string[] }[] = [];
  let isSending = false;
  const incoming = new Map<number, string[]>();

  function sendPiece(to: Receiver, piece: string, isLast: boolean) {
    const own = session();
    if (!own || to !== receiver) return;
    watch(
      own.send('Runtime.callFunctionOn', {
        executionContextId: to,
        functionDeclaration: 'function(piece, isLast) { __tavrenReceiver.take(piece, isLast); }',
        arguments: [{ value: piece }, { value: isLast }],
        silent: true,
      }),
    );
  }

  /** One queue for answers and pushes keeps them in the order in which they were sent. */
  function post(to: Receiver | undefined, message: HostMessage) {
    if (to === undefined || to !== receiver) return;
    const pieces = codec.split(codec.encode(message));
    if (!isSending && pieces.length === 1) sendPiece(to, pieces[0]!, true);
    else {
      outgoing.push({ to, pieces });
      if (!isSending) void drain();
    }
  }

  async function drain() {
    isSending = true;
    for (let next = outgoing.shift(); next; next = outgoing.shift()) {
      for (const [index, piece] of next.pieces.entries()) {
        sendPiece(next.to, piece, index === next.pieces.length - 1);
        await nextTurn();
      }
    }
    isSending = false;
  }

  async function answer(to: Receiver, messageId: number, work: Promise<unknown>) {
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
          executionContextId: to,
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
      if (message[0] === 'begin') receiver = contextId;
      else if (message[0] === 'paths') void answerPaths(contextId, message[1]);
      else {
        const [kind, messageId, channel, args] = message;
        const event = { sender: contents(), senderFrame: frames()?.sender(contextId) ?? null };
        if (kind === 'send') channels.receive(channel, event, args);
        else void answer(contextId, messageId, channels.invoke(channel, event, args));
      }
    },
  };
}
