/**
 * Says who answers when a page reads a mailbox that is linked in the cloud: the store of this computer as soon as the engine
 * has read the mailbox once, and until then the cloud. A mailbox that cannot be read is a failure, and no empty one.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type {
  PlatformListThreadsRequest,
  PlatformThreadMessagesRequest,
  PlatformThreadPage,
} from '../../../bridge/cloud.ts';
import { clampPage, MAX_PAGE } from '../../data/readerPort.ts';
import { INBOX_FOLDER_KEY } from '../../data/threadLists.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { messageIdFromThreadId } from '../../shared/cloudIds.ts';
import type { LiveReaderHost } from '../reader/liveReaderHost.ts';
import { decideThreadMessagesAttachmentFallback, mergePlatformAttachmentMeta } from './attachmentMerge.ts';
import { withCloudFileIds } from './cloudFileIds.ts';
import type { FindCloudName } from './cloudNames.ts';
import type { PlatformMail } from './platformMail.ts';

export type StoredMail = Pick<
  LiveReaderHost,
  'countThreads' | 'getThreadHeader' | 'getThreadMessagesForAccount' | 'listThreads' | 'searchForUi'
>;

export interface ReadRoutingPorts {
  cloud: Pick<PlatformMail, 'getThreadMessages' | 'list'>;
  store(): StoredMail;
  findName: FindCloudName;
  /** Whether the engine has read the mailbox once and keeps it in step. */
  isServedHere(accountId: AccountId): boolean;
  /** Hears of the Inbox as the cloud lists it. */
  onCloudPage(accountId: AccountId, headers: readonly ThreadHeader[]): void;
  onStorePage(accountId: AccountId): void;
  debug(line: string): void;
}

const STORE_PAGE = 100;
/** The conversation is here, and waits no longer for the names of its files. */
const LONGEST_MERGE_MS = 2000;
const NOTHING: MessageModel[] = [];
const DAY_MS = 24 * 60 * 60_000;

export function createReadRouting(ports: ReadRoutingPorts) {
  const { cloud, store, findName, isServedHere, onCloudPage, onStorePage, debug } = ports;

  async function listFromCloud(request: PlatformListThreadsRequest): Promise<PlatformThreadPage> {
    const page = await cloud.list(request);
    const { accountId, search, since, until } = request;
    if (!page.unavailable && !search && !since && !until) onCloudPage(accountId, page.headers);
    return page;
  }

  async function listFromStore(request: PlatformListThreadsRequest): Promise<PlatformThreadPage> {
    const { accountId, search, since, until } = request;
    const limit = clampPage(request.limit ?? STORE_PAGE);
    const offset = Math.max(0, Math.floor(request.offset ?? 0));
    const inbox = { accountId, folder: INBOX_FOLDER_KEY };
    let headers: ThreadHeader[];
    let total: number;
    if (search || since || until) {
      const found = await searchStore(store(), request);
      headers = found.slice(offset, offset + limit);
      total = found.length;
    } else {
      headers = await store().listThreads({ ...inbox, limit, offset });
      total = await store().countThreads(inbox);
    }
    debug(`listThreads ${accountId} → engine (${headers.length})`);
    const end = offset + headers.length;
    const hasMore = headers.length > 0 && end < total;
    return { accountId, headers, total, isLocal: true, ...(hasMore && { nextOffset: end }) };
  }

  async function readInCloud(accountId: AccountId, messages: readonly MessageModel[]): Promise<MessageModel[]> {
    const name = await findName(accountId, messages);
    return name.ok ? cloud.getThreadMessages({ accountId, threadId: name.threadId }) : NOTHING;
  }

  return {
    async listThreads(request: PlatformListThreadsRequest): Promise<PlatformThreadPage> {
      const { accountId } = request;
      if (!isServedHere(accountId)) {
        debug(`listThreads ${accountId} → engine empty, unknown — platform fallback`);
        return listFromCloud(request);
      }
      onStorePage(accountId);
      try {
        return await listFromStore(request);
      } catch (error) {
        console.warn('[tavren-mail][cloud-mail] the local store could not be read', error);
        return { accountId, headers: [], total: 0, isLocal: true, unavailable: true, reason: 'store_unreadable' };
      }
    },

    /**
     * By the conversation's own name: what the cloud has named is read there, also after the engine has taken over. Empty
     * where nothing could be read.
     */
    async getThreadMessages({ accountId, threadId }: PlatformThreadMessagesRequest): Promise<MessageModel[]> {
      if (messageIdFromThreadId(accountId, threadId) !== null) return cloud.getThreadMessages({ accountId, threadId });
      let messages: MessageModel[];
      let hint: boolean | undefined;
      try {
        hint = (await store().getThreadHeader({ accountId, threadId }))?.has_attachment;
        messages = await store().getThreadMessagesForAccount(accountId, threadId);
      } catch (error) {
        console.warn('[tavren-mail][cloud-mail] a conversation could not be read from the local store', error);
        return [];
      }
      if (decideThreadMessagesAttachmentFallback(messages, hint).kind === 'merge') {
        const inCloud = await Promise.race([
          readInCloud(accountId, messages),
          wait(LONGEST_MERGE_MS, NOTHING, { ref: false }),
        ]);
        const isThere = inCloud.length > 0;
        debug(
          `getThreadMessages ${threadId} → ${isThere ? 'engine+platform attach merge (' : 'engine (attach merge offline, '}${messages.length})`,
        );
        return mergePlatformAttachmentMeta(messages, inCloud.map(withCloudFileIds));
      }
      debug(`getThreadMessages ${threadId} → engine (${messages.length})`);
      return messages;
    },
  };
}

/** Newest first, as many as a search finds at all. */
async function searchStore(
  store: StoredMail,
  { accountId, search, since, until }: PlatformListThreadsRequest,
): Promise<ThreadHeader[]> {
  const sinceMs = Date.parse(since ?? '');
  const untilMs = Date.parse(until ?? '');
  const dayOf = (ms: number) => new Date(ms).toISOString().slice(0, 10);
  const query = [
    search,
    Number.isNaN(sinceMs) ? undefined : `since:${dayOf(sinceMs)}`,
    Number.isNaN(untilMs) ? undefined : `before:${dayOf(untilMs + DAY_MS)}`,
  ];
  const { headers } = await store.searchForUi({
    accountId,
    folder: INBOX_FOLDER_KEY,
    query: query.filter(Boolean).join(' '),
    limit: MAX_PAGE,
  });
  return headers.filter(({ last_message_at }) => {
    const ms = Date.parse(last_message_at);
    return !(ms < sinceMs) && !(ms > untilMs);
  });
}
