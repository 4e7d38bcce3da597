/** The messages of the open conversation, read again when the engine tells of a change to it. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { EngineEvent } from '../../engine/events.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { createStore } from '../../ui/createStore.ts';
import type { SubscribeEngineEvents, ThreadBodyReaderSeam } from './dataSource.ts';

export interface MessageBody {
  /** Oldest first. */
  messages: MessageModel[];
  loading: boolean;
  error: Error | null;
}

/** One list for every "nothing", so that whoever compares sees no change. */
export const EMPTY_MESSAGES: MessageModel[] = [];
const NOTHING_OPEN: MessageBody = { messages: EMPTY_MESSAGES, loading: false, error: null };
const LOADING: MessageBody = { messages: EMPTY_MESSAGES, loading: true, error: null };

const LIVE_REFRESH_MS = 150;

type MessagesReader = Pick<ThreadBodyReaderSeam, 'getThreadMessages'>;

export function createMessageBodyStore(reader: MessagesReader, threadId: string) {
  const { snapshot, subscribe, set } = createStore(LOADING);
  let started = 0;
  let answered = 0;
  let readNonce: number | undefined;

  async function read(): Promise<void> {
    const turn = ++started;
    let body: MessageBody;
    try {
      body = { messages: await reader.getThreadMessages(threadId), loading: false, error: null };
    } catch (error) {
      // What is open stays open when only its refresh failed.
      if (snapshot().messages.length > 0) return;
      body = { ...NOTHING_OPEN, error: error instanceof Error ? error : new Error(String(error)) };
    }
    // Answers may overtake each other.
    if (turn < answered) return;
    answered = turn;
    set(body);
  }

  return {
    snapshot,
    subscribe,
    /** Reads once for each number: a new one says that a body has arrived since. */
    load(nonce: number): void {
      if (nonce === readNonce) return;
      readNonce = nonce;
      void read();
    },
    /** All changes within `refreshMs` lead to one read. The messages stay in view meanwhile. */
    follow(subscribeEvents: SubscribeEngineEvents, refreshMs: number): () => void {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const unsubscribe = subscribeEvents((event) => {
        if (timer !== undefined || !touches(event, threadId)) return;
        timer = setTimeout(() => {
          timer = undefined;
          void read();
        }, refreshMs);
      });
      return () => {
        clearTimeout(timer);
        unsubscribe();
      };
    },
  };
}

function touches(event: EngineEvent, threadId: string): boolean {
  const isOpen = (one: { thread_id: string }) => one.thread_id === threadId;
  if (event.event === 'delta') return event.added.some(isOpen) || event.updated.some(isOpen);
  return event.event === 'messages' && event.messages.some(isOpen);
}

export interface MessageBodyOptions {
  /** Without it only a new `reloadNonce` reads again. */
  subscribeEvents?: SubscribeEngineEvents | undefined;
  liveRefreshMs?: number;
}

const subscribeToNothing = () => () => {};
const nothingOpen = () => NOTHING_OPEN;

export function useMessageBody(
  reader: MessagesReader,
  threadId: string | null,
  reloadNonce = 0,
  { subscribeEvents, liveRefreshMs = LIVE_REFRESH_MS }: MessageBodyOptions = {},
): MessageBody {
  const body = useMemo(
    () => (threadId === null ? undefined : createMessageBodyStore(reader, threadId)),
    [reader, threadId],
  );
  useEffect(() => body?.load(reloadNonce), [body, reloadNonce]);
  useEffect(
    () => (subscribeEvents ? body?.follow(subscribeEvents, liveRefreshMs) : undefined),
    [body, subscribeEvents, liveRefreshMs],
  );
  return useSyncExternalStore(body?.subscribe ?? subscribeToNothing, body?.snapshot ?? nothingOpen);
}
