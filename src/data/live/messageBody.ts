/** The messages of the open conversation, read again when the engine tells of a change to it. */
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { MessageModel } from '../../engine/mail.ts';
import { isNamedByCloud } from '../../shared/cloudIds.ts';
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

interface MessagesReader {
  getThreadMessages(threadId: string, accountId?: AccountId): ReturnType<ThreadBodyReaderSeam['getThreadMessages']>;
}

/** Conversations that are likely to be opened soon, or again. */
const KEPT_CONVERSATIONS = 12;

export type MessageBodyStore = ReturnType<typeof createMessageBodyStore>;
export type MessageBodyPool = ReturnType<typeof createMessageBodyPool>;

/** Keeps the messages of some conversations, so that one of them opens with what it had and is read again meanwhile. */
export function createMessageBodyPool(reader: MessagesReader) {
  const bodies = new Map<string, MessageBodyStore>();
  const pool = {
    /** Two mailboxes may hold conversations of one name. */
    of(threadId: string, accountId?: AccountId): MessageBodyStore {
      const key = JSON.stringify([threadId, accountId]);
      const body = bodies.get(key) ?? createMessageBodyStore(reader, threadId, accountId);
      bodies.delete(key);
      bodies.set(key, body);
      for (const oldest of bodies.keys()) {
        if (bodies.size <= KEPT_CONVERSATIONS) break;
        bodies.delete(oldest);
      }
      return body;
    },
    /** What has changed since is read anew when it is opened: its old state would open the wrong messages. */
    forgetChanged(event: EngineEvent): void {
      for (const [key, { threadId }] of bodies) if (touches(event, threadId)) bodies.delete(key);
    },
    /** Reads it before anybody opens it. */
    async readAhead(threadId: string, accountId?: AccountId): Promise<MessageModel[]> {
      const body = pool.of(threadId, accountId);
      const { loading, error } = body.snapshot();
      if (loading || error) await body.refresh();
      return body.snapshot().messages;
    },
  };
  return pool;
}

export function createMessageBodyStore(reader: MessagesReader, threadId: string, accountId?: AccountId) {
  const { snapshot, subscribe, set } = createStore(LOADING);
  let started = 0;
  let answered = 0;
  /** What is read ahead is what its first reader wants. */
  let readNonce = 0;
  let isReading = false;

  async function read(): Promise<void> {
    const turn = ++started;
    let body: MessageBody;
    isReading = true;
    try {
      body = { messages: await reader.getThreadMessages(threadId, accountId), loading: false, error: null };
    } catch (error) {
      if (turn === started) isReading = false;
      // What is open stays open when only its refresh failed.
      if (snapshot().messages.length > 0) return;
      body = { ...NOTHING_OPEN, error: error instanceof Error ? error : new Error(String(error)) };
    }
    if (turn === started) isReading = false;
    // Answers may overtake each other.
    if (turn < answered) return;
    answered = turn;
    // An open conversation is read again at once, and mostly says the same: then nothing is drawn anew.
    if (!isSame(body, snapshot())) set(body);
  }

  return {
    threadId,
    snapshot,
    subscribe,
    refresh: read,
    /** A new number says that a body has arrived since: then a read that is under way does not do. */
    load(nonce: number, messageCount = 1): void {
      // The cloud names a conversation by the newest message that has come, so only an answer of the user's may be missing.
      const isWhole = isNamedByCloud(threadId) && snapshot().messages.length >= Math.max(1, messageCount);
      if (nonce === readNonce && (isReading || isWhole)) return;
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

const isSame = (one: MessageBody, other: MessageBody) =>
  one.error === other.error &&
  one.loading === other.loading &&
  JSON.stringify(one.messages) === JSON.stringify(other.messages);

function touches(event: EngineEvent, threadId: string): boolean {
  const isOpen = (one: { thread_id: string }) => one.thread_id === threadId;
  if (event.event === 'delta') return event.added.some(isOpen) || event.updated.some(isOpen);
  return event.event === 'mail_erased' || (event.event === 'messages' && event.messages.some(isOpen));
}

export interface MessageBodyOptions {
  /** Whose it is, for a reader that has to know. */
  accountId?: AccountId | undefined;
  /** As the list counts them. */
  messageCount?: number | undefined;
  /** Without it only a new `reloadNonce` reads again. */
  subscribeEvents?: SubscribeEngineEvents | undefined;
  liveRefreshMs?: number;
}

const subscribeToNothing = () => () => {};
const nothingOpen = () => NOTHING_OPEN;

export function useMessageBody(
  source: MessagesReader | MessageBodyPool,
  threadId: string | null,
  reloadNonce = 0,
  { accountId, messageCount, subscribeEvents, liveRefreshMs = LIVE_REFRESH_MS }: MessageBodyOptions = {},
): MessageBody {
  const body = useMemo(() => {
    if (threadId === null) return undefined;
    return 'of' in source ? source.of(threadId, accountId) : createMessageBodyStore(source, threadId, accountId);
  }, [source, threadId, accountId]);

  useEffect(() => body?.load(reloadNonce, messageCount), [body, reloadNonce, messageCount]);
  useEffect(
    () => (subscribeEvents ? body?.follow(subscribeEvents, liveRefreshMs) : undefined),
    [body, subscribeEvents, liveRefreshMs],
  );
  return useSyncExternalStore(body?.subscribe ?? subscribeToNothing, body?.snapshot ?? nothingOpen);
}
