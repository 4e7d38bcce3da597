/** The messages of the open conversation, and of those that will be opened next. */
import { useEffect, useMemo, useState } from 'react';
import { orderThreadMessages } from '../../../data/render/quoteFold.ts';
import { useMessageBody, type MessageBodyPool } from '../../../data/live/messageBody.ts';
import type { SubscribeEngineEvents } from '../../../data/live/dataSource.ts';
import type { MessageModel } from '../../../engine/mail.ts';
import { readerMessageFromModel, type ReaderMessageVM } from '../../message/viewModels.ts';

/** From then on, waiting is no answer any more. */
const READER_BODY_TIMEOUT_MS = 15_000;

/** Only what the list itself wrote leads out of it. */
export function withRealUnsub(
  message: ReaderMessageVM,
  listUnsubscribe: string | null | undefined,
  listUnsubscribePost: string | null | undefined,
): ReaderMessageVM {
  if (!listUnsubscribe?.trim()) return message;
  return { ...message, listUnsubscribe, ...(listUnsubscribePost?.trim() && { listUnsubscribePost }) };
}

export const readerVmFromModel = (model: MessageModel, now: number): ReaderMessageVM =>
  withRealUnsub(readerMessageFromModel(model, now), model.list_unsubscribe, model.list_unsubscribe_post);

export interface ThreadMessages {
  messages: readonly ReaderMessageVM[];
  isLoading: boolean;
  /** Nothing came, or nothing in time. */
  bodyFailed: boolean;
}

export interface ThreadMessagesRequest {
  pool: MessageBodyPool;
  threadId: string | null;
  accountId: string | undefined;
  messageCount?: number | undefined;
  /** The mailbox's own address. */
  accountEmail: string | null;
  now: number;
  reloadNonce?: number;
  subscribeEvents?: SubscribeEngineEvents | undefined;
}

export function useThreadMessages(request: ThreadMessagesRequest): ThreadMessages {
  const { pool, threadId, accountId, messageCount, accountEmail, now, reloadNonce = 0, subscribeEvents } = request;
  const body = useMessageBody(pool, threadId, reloadNonce, { accountId, messageCount, subscribeEvents });
  const isLate = useLateness(threadId, body.loading);
  const messages = useMemo(
    () =>
      orderThreadMessages(
        body.messages
          // Two mailboxes may hold conversations of one name.
          .filter((model) => accountId === undefined || model.account_id === accountId)
          .map((model) => ({ ...readerVmFromModel(model, now), accountEmail })),
      ),
    [body.messages, accountId, accountEmail, now],
  );
  const isLoading = body.loading && !isLate;
  return { messages, isLoading, bodyFailed: threadId !== null && !isLoading && messages.length === 0 };
}

function useLateness(threadId: string | null, isLoading: boolean): boolean {
  const [lateId, setLateId] = useState<string | null>(null);
  useEffect(() => {
    if (!isLoading) return undefined;
    const timer = setTimeout(() => setLateId(threadId), READER_BODY_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [threadId, isLoading]);
  return isLoading && threadId !== null && lateId === threadId;
}
