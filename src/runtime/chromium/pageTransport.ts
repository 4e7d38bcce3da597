/**
 * The page's end of the channels. `installTransport` runs beside the page, in the runtime's own script world and before
 * the page's scripts: the host sends its source text, so it may use nothing from outside itself.
 */
import type { createCodec } from './codec.ts';
import type { showObject } from './shownObject.ts';

export interface TransportSeed {
  platform: string;
  /** Encoded values by channel. */
  snapshots: Record<string, string>;
}

/** What a page sends: an encoded list of kind, number, channel and arguments. */
export type PageMessage =
  /** The first of each document: from now on it takes what it is sent. */
  ['begin'] | ['invoke' | 'send', id: number, channel: string, args: unknown[]] | ['paths', id: number];

/** What a page is sent. */
export type HostMessage =
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string]
  /** To a question that the page has not asked yet. */
  | ['ahead', channel: string, args: unknown[], value: unknown]
  | ['push', channel: string, args: unknown[]]
  | ['snapshot', channel: string, value: unknown]
  | ['paths', id: number, paths: string[]];

/** What the host calls. */
export interface Receiver {
  /**
   * Takes encoded messages. The first character of each says whether it is the end of one ('.') or only a piece of it.
   * Resolves when the page has dealt with them all.
   */
  take(pieces: string[]): Promise<void>;
  /** A file of an event that is held until its paths are known. */
  fileAt(id: number, index: number): File | undefined;
}

declare global {
  var __tavrenPost: ((text: string) => void) | undefined;
  var __tavrenReceiver: Receiver | undefined;
}

export function installTransport(makeCodec: typeof createCodec, show: typeof showObject, seed: TransportSeed) {
  const post = globalThis.__tavrenPost;
  delete globalThis.__tavrenPost;
  // Frames inside the page have such a world as well.
  if (!post || window.top !== window) return;

  const { encode, decode, split } = makeCodec();
  interface Question {
    done: (value: unknown) => void;
    fail: (error: Error) => void;
    /** Only before the first picture: what was asked, encoded. */
    asked: string;
  }
  const waiting = new Map<number, Question>();
  const listeners = new Map<string, Set<{ listener: (...args: unknown[]) => void }>>();
  const snapshots = new Map<string, unknown>();
  for (const channel in seed.snapshots) snapshots.set(channel, decode(seed.snapshots[channel]!));
  let lastId = 0;

  function tell(message: PageMessage) {
    const pieces = split(encode(message));
    // The first character says whether more pieces follow.
    pieces.forEach((piece, index) => post!(`${index < pieces.length - 1 ? '+' : '.'}${piece}`));
  }

  // --- files: the browser tells a file's path only later, so an event that brings files is held until it is known.
  const paths = new WeakMap<File, string>();
  const held = new Map<number, { files: File[]; release(): void }>();
  const released = new WeakSet<Event>();

  function hold(event: Event, files: File[], again: () => void) {
    event.stopImmediatePropagation();
    held.set(++lastId, { files, release: again });
    tell(['paths', lastId]);
  }

  function dispatchAgain(target: EventTarget, event: Event) {
    released.add(event);
    target.dispatchEvent(event);
  }

  window.addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (released.has(event) || files.length === 0) return;
      const target = event.composedPath()[0] ?? window;
      // The original data closes with its event; a copy carries the same files.
      const dataTransfer = new DataTransfer();
      for (const type of event.dataTransfer!.types) {
        if (type !== 'Files') dataTransfer.setData(type, event.dataTransfer!.getData(type));
      }
      for (const file of files) dataTransfer.items.add(file);
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const same = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey, dataTransfer };
      event.preventDefault();
      hold(event, [...dataTransfer.files], () =>
        dispatchAgain(target, new DragEvent('drop', { ...same, bubbles: true, cancelable: true, composed: true })),
      );
    },
    true,
  );
  for (const type of ['input', 'change']) {
    window.addEventListener(
      type,
      (event) => {
        const input = event.composedPath()[0];
        if (released.has(event) || !(input instanceof HTMLInputElement) || !input.files?.length) return;
        hold(event, [...input.files], () => dispatchAgain(input, new Event(type, { bubbles: true })));
      },
      true,
    );
  }

  // --- the first picture: what the page asks for it has been answered ahead, and all else waits until it is painted.
  const answeredAhead = new Map<string, unknown>();
  const { port1: picture, port2: painted } = new MessageChannel();
  const postponed: HostMessage[] = [];
  let isWaitingForPicture = true;

  function takePostponed() {
    // From now on an answer may be older than what the page hears.
    answeredAhead.clear();
    const message = postponed.shift();
    // What comes meanwhile joins the end. First, for a listener that fails must not keep back the rest.
    if (postponed.length > 0) painted.postMessage(0);
    else isWaitingForPicture = false;
    if (message) receive(message);
  }
  picture.addEventListener('message', takePostponed);
  picture.start();
  window.addEventListener(
    'DOMContentLoaded',
    () => {
      let isPainted = false;
      const go = () => {
        if (!isPainted) painted.postMessage(0);
        isPainted = true;
      };
      requestAnimationFrame(go);
      // A window that nobody sees is not painted. One that is seen can take long over it, on a busy machine.
      setTimeout(go, document.hidden ? 0 : 1000);
    },
    { once: true },
  );

  function takeAhead(question: string, value: unknown) {
    // The page may have been quicker. Its own question is answered a second time, and nobody waits for that.
    const early = Array.from(waiting).find(([, { asked }]) => asked === question);
    if (!early) return void answeredAhead.set(question, value);
    waiting.delete(early[0]);
    early[1].done(value);
  }

  function receive(message: HostMessage) {
    switch (message[0]) {
      case 'answer':
        waiting.get(message[1])?.done(message[2]);
        waiting.delete(message[1]);
        break;
      case 'failure':
        waiting.get(message[1])?.fail(new Error(message[2]));
        waiting.delete(message[1]);
        break;
      case 'push':
        for (const { listener } of Array.from(listeners.get(message[1]) ?? [])) listener(...message[2]);
        break;
      case 'snapshot':
        snapshots.set(message[1], message[2]);
        break;
      case 'paths': {
        const event = held.get(message[1]);
        held.delete(message[1]);
        message[2].forEach((path, index) => event?.files[index] && paths.set(event.files[index], path));
        event?.release();
        break;
      }
    }
  }

  // Each message has a turn of its own: what waited for the one before goes on first, and the page can draw in between.
  const { port1: turn, port2: nextTurn } = new MessageChannel();
  const arrived: string[] = [];
  let begun = '';
  let finish = () => {};
  function takeNext() {
    const piece = arrived.shift()!;
    if (arrived.length > 0) nextTurn.postMessage(0);
    else finish();
    begun += piece.slice(1);
    if (piece[0] === '+') return;
    const text = begun;
    begun = '';
    const message = decode(text) as HostMessage;
    if (message[0] === 'ahead') takeAhead(encode([message[1], message[2]]), message[3]);
    else if (isWaitingForPicture && message[0] !== 'snapshot') postponed.push(message);
    else receive(message);
  }
  turn.addEventListener('message', takeNext);
  turn.start();

  globalThis.__tavrenReceiver = {
    take: (pieces) =>
      new Promise((done) => {
        finish = done;
        arrived.push(...pieces);
        takeNext();
      }),
    fileAt: (id, index) => held.get(id)?.files[index],
  };
  tell(['begin']);

  globalThis.__tavrenTransport = {
    platform: seed.platform,
    invoke(channel, ...args) {
      const asked = isWaitingForPicture ? encode([channel, args]) : '';
      if (answeredAhead.has(asked)) {
        const answer = answeredAhead.get(asked);
        answeredAhead.delete(asked);
        return Promise.resolve(answer);
      }
      return new Promise((done, fail) => {
        const id = ++lastId;
        // A value that cannot cross throws here and rejects the call.
        const message: PageMessage = ['invoke', id, channel, args];
        waiting.set(id, { done, fail, asked });
        try {
          tell(message);
        } catch (error) {
          waiting.delete(id);
          throw error;
        }
      });
    },
    send: (channel, ...args) => tell(['send', 0, channel, args]),
    readSnapshot: (channel) => snapshots.get(channel),
    on(channel, listener) {
      // A registration of its own, so that the same function added twice is also ended twice.
      const registration = { listener };
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(registration));
      return () => void all.delete(registration);
    },
    pathForFile: (file) => paths.get(file) ?? '',
    show: (name, object) => show(makeCodec, name, object),
  };
}
