/** Reads mailboxes in the cloud: their Inbox, their conversations, and where their files can be fetched. */
import * as z from 'zod';
import type { PlatformListThreadsRequest, PlatformThreadPage } from '../../../bridge/cloud.ts';
import { fieldsOf } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { messageIdFromThreadId, platformNumericId } from '../../shared/cloudIds.ts';
import type { PlatformApiClient } from '../auth/platformApiClient.ts';
import { listOf } from '../channels/schemas.ts';
import {
  belongsToAccount,
  dateOf,
  FILE,
  messageToModel,
  messageToThreadHeader,
  ownedBy,
  parseMessage,
  type PlatformMessage,
} from './cloudMessages.ts';
import type { CloudStars } from './cloudStars.ts';
import { isMailChannel, type LinkedMailboxes, type MailChannel } from './linkedMailboxes.ts';
import type { PlatformDownloadsResult, PlatformMail } from './platformMail.ts';

/**
 * Both the path of the message list and the stem of each single message's path, which messagePath
 * builds.
 */
const MESSAGES_PATH = '/api/v1/messages';
/** The cloud gives no more at once. */
const MAX_LIMIT = 200;
/** Of the provider's common list for one page of a mailbox: the busier one of two must not keep everybody waiting. */
const MAX_READS_PER_PAGE = 5;
/** Rows that are read once more, to see that none is missing between two pages. */
const OVERLAP = 20;

const DOWNLOADS = listOf(
  FILE.extend({
    url: z
      .string()
      .trim()
      .regex(/^https?:\/\//i),
  }),
);

/**
 * Exported because createMailWrites reads the same message before it sorts it.
 */
export const messagePath = (messageId: number): string => `${MESSAGES_PATH}/${messageId}`;

export interface MailReadPorts {
  api: Pick<PlatformApiClient, 'get'>;
  mailboxes: LinkedMailboxes;
  /**
   * Reading only asks for stars. They are noted in triage, once the cloud has accepted the change.
   */
  stars: Pick<CloudStars, 'has'>;
  /** Whether the user has the mailbox here. */
  isOwned(accountId: AccountId): boolean;
}

export function createMailReads({
  api,
  mailboxes,
  stars,
  isOwned,
}: MailReadPorts): Pick<PlatformMail, 'list' | 'getThreadMessages' | 'resolveAttachmentDownloads'> {
  // Starts the request before it warms up the parser, so both run at once. A failed answer goes
  // back as it came, and an answer without an items array becomes bad_response. The total is
  // passed on unchecked, so list tests its type itself.
  async function readMessages(query: Record<string, string | number>) {
    const asked = api.get(`${MESSAGES_PATH}?${new URLSearchParams(query as Record<string, string>)}`);
    // The first record takes as long as a hundred later ones. Now nobody waits for it.
    parseMessage({ id: 0 });
    const answer = await asked;
    if (!answer.ok) return answer;
    const { items, total } = fieldsOf(answer.data);
    return Array.isArray(items)
      ? ({ ok: true, items: items as unknown[], total } as const)
      : ({ ok: false, reason: 'bad_response' } as const);
  }

  // An ok result can still hold a null message, when the record could not be parsed. Callers must
  // therefore test both.
  async function readMessage(messageId: number) {
    const answer = await api.get(messagePath(messageId));
    return answer.ok ? ({ ok: true, message: parseMessage(answer.data) } as const) : answer;
  }

  /** Also what the user has sent. */
  async function readConversation(chatId: string, mailbox: MailChannel): Promise<PlatformMessage[]> {
    // One read of at most 200 rows. A failure gives an empty list instead of an error, so
    // getThreadMessages can still show the one message it already has.
    const read = await readMessages({
      channel_type: mailbox.channelType,
      chat_external_id: chatId,
      limit: MAX_LIMIT,
      offset: 0,
    });
    return (read.ok ? read.items : [])
      .flatMap((item) => parseMessage(item) ?? [])
      .filter((message) => ownedBy(message, mailbox) && message.chat_external_id === chatId);
  }

  return {
    async list(request): Promise<PlatformThreadPage> {
      const { accountId } = request;
      // Returned alone it means an empty mailbox. Where a read failed or the account is gone,
      // unavailable and a reason are added, so that the two can be told apart.
      const nothing = { accountId, headers: [], total: 0 };
      if (platformNumericId(accountId) === null) return nothing;
      const found = await mailboxes.find(accountId);
      if (!found.ok) return { ...nothing, unavailable: true, reason: found.reason };
      const { mailbox } = found;
      if (!isMailChannel(mailbox)) return nothing;

      // Counts the new conversations wanted, not the rows read: several reads may be needed to
      // fill it, and repeated rows take no room.
      const limit = pageSize(request.limit);
      // By id: what comes or goes in between two reads moves the others.
      const headers = new Map<string, ThreadHeader>();
      // Positions of rows that gave no header. A set, because the overlap reads some positions
      // twice and each must lower the total only once.
      const otherRows = new Set<number>();
      // The date of the last readable row handled so far. It moves on within the loop, while
      // request.knownUntil stays where the earlier page ended.
      let { knownUntil } = request;
      let offset = wholeNumber(request.offset);
      let room = limit;
      let total = 0;
      let hasMore = true;
      // A read that only steps back counts towards the five as well. If they run out, the caller
      // gets what was found and a nextOffset to go on from.
      for (let reads = 0; hasMore && room > 0 && reads < MAX_READS_PER_PAGE; reads += 1) {
        // Once a date is known, some rows are read only to be compared, so the largest read is
        // taken whatever the page size.
        const size = knownUntil === undefined ? limit : MAX_LIMIT;
        if (knownUntil !== undefined) offset = Math.max(0, offset - OVERLAP);
        const read = await readMessages({
          channel_type: mailbox.channelType,
          // So the cloud calls what lies in the Inbox.
          ...(!request.isAnywhere && { direction: 'inbound' }),
          limit: size,
          offset,
          ...filtersOf(request),
        });
        if (!read.ok) {
          // Headers from earlier reads are kept. hasMore is still true here, so the answer carries
          // a nextOffset and the rest can be asked for later.
          if (headers.size > 0) break;
          return { ...nothing, unavailable: true, reason: read.reason };
        }
        const messages = read.items.map(parseMessage);
        // Example: offset 500 was lowered to 480 and no row there is as new as knownUntil. 480 -
        // 200 + 40 gives 320, the next turn lowers it to 300, and rows 300 to 499 again share 20
        // with the read just made. At offset 0 nothing can lie before, so the rows are taken as
        // they are.
        if (knownUntil !== undefined && offset > 0 && !reachesUpTo(knownUntil, messages)) {
          // So many were sorted away, by whomever, that what follows has moved up past the overlap.
          offset = Math.max(0, offset - MAX_LIMIT + 2 * OVERLAP);
          continue;
        }
        // The position after the last row read. If room runs out earlier, offset stays below it,
        // and that alone shows that rows are left.
        const end = offset + messages.length;
        for (const message of messages) {
          if (room === 0) break;
          // Counts each handled row, also one that is unreadable or of another account, since the
          // cloud's offsets count them too.
          offset += 1;
          if (message) knownUntil = dateOf(message);
          if (message && belongsToAccount(message, mailbox)) {
            const header = messageToThreadHeader(accountId, message);
            // Newer than the end of the earlier page, so it was probably listed there. It is still
            // returned, in case it was missed, but takes no room; a page can thus hold more
            // headers than its limit.
            const isRepeated = request.knownUntil !== undefined && header.last_message_at > request.knownUntil;
            if (!isRepeated && !headers.has(header.thread_id)) room -= 1;
            // Setting a thread_id that is already there replaces its header but keeps its place in
            // the order.
            headers.set(header.thread_id, stars.has(accountId, message) ? { ...header, starred: true } : header);
          } else otherRows.add(offset);
        }
        total = typeof read.total === 'number' ? read.total : 0;
        // With a total of 450 and offset 200 there is more. An empty read ends it even if the
        // total promises rows. Without a total, only a full read suggests more: 200 of 200 goes
        // on, 130 of 200 ends.
        hasMore = offset < end || (total > 0 ? messages.length > 0 && offset < total : messages.length >= size);
      }
      // Somebody else may have signed in while the cloud was answering.
      if (!isOwned(accountId)) return { ...nothing, unavailable: true, reason: 'account_unresolved' };
      // With a total of 120 and 5 rows that gave no header, 115 is reported, yet never fewer than
      // the headers returned. nextOffset is left out at the end of the list, and knownUntil goes
      // only with it.
      return {
        accountId,
        headers: [...headers.values()],
        total: Math.max(headers.size, total - otherRows.size),
        ...(hasMore && { nextOffset: offset, ...(knownUntil !== undefined && { knownUntil }) }),
      };
    },

    // The thread id names one message. That one is read first, and its chat id leads to the
    // others. Any failure on the way to it gives an empty list without a reason.
    async getThreadMessages({ accountId, threadId }): Promise<MessageModel[]> {
      const messageId = messageIdFromThreadId(accountId, threadId);
      if (platformNumericId(accountId) === null || messageId === null) return [];
      const found = await mailboxes.find(accountId);
      if (!found.ok || !isMailChannel(found.mailbox)) return [];
      const { mailbox } = found;
      const read = await readMessage(messageId);
      if (!read.ok || !read.message || !ownedBy(read.message, mailbox)) return [];
      const { message: latest } = read;
      const chatId = latest.chat_external_id;
      const others = chatId && latest.message_count > 1 ? await readConversation(chatId, mailbox) : [];
      if (!isOwned(accountId)) return [];
      const byId = new Map(others.map((message) => [message.id, message]));
      // The conversation may have failed to load, or be longer than one read, so the message that
      // was asked for is added if it is not among them.
      if (!byId.has(latest.id)) byId.set(latest.id, latest);
      return [...byId.values()]
        .map((message) => ({ ...messageToModel(accountId, message), is_starred: stars.has(accountId, message) }))
        .sort((one, other) => Date.parse(one.date) - Date.parse(other.date));
    },

    // Unlike getThreadMessages, names the reason of each refusal. What can be settled without the
    // cloud is checked first.
    async resolveAttachmentDownloads({ accountId, threadId }): Promise<PlatformDownloadsResult> {
      const refuse = (reason: string) => ({ ok: false, reason }) as const;
      if (platformNumericId(accountId) === null) return refuse('not_platform_account');
      if (!isOwned(accountId)) return refuse('not_owned');
      const messageId = messageIdFromThreadId(accountId, threadId);
      if (messageId === null) return refuse('bad_thread_id');
      const found = await mailboxes.find(accountId);
      if (!found.ok) return refuse(found.reason);
      if (!isMailChannel(found.mailbox)) return refuse('account_unresolved');
      const read = await readMessage(messageId);
      if (!read.ok) return refuse(read.reason);
      if (!read.message || !ownedBy(read.message, found.mailbox)) return refuse('not_owned');
      // Asked only after the message has proved to belong to this mailbox, since the path itself
      // names no account.
      const answer = await api.get(`${messagePath(messageId)}/attachments`);
      if (!answer.ok) return refuse(answer.reason);
      // The rows may come as a bare array or under items.
      const rows = Array.isArray(answer.data) ? answer.data : fieldsOf(answer.data)['items'];
      return { ok: true, downloads: DOWNLOADS.parse(rows) };
    },
  };
}

/** Whether they follow without a gap on what is known: the cloud lists the newest first. */
const reachesUpTo = (knownUntil: string, messages: readonly (PlatformMessage | null)[]) =>
  messages.some((message) => message && dateOf(message) >= knownUntil);

/**
 * Negative, fractional, missing or unsafe numbers become 0. For a page size 0 then means the
 * maximum: 0 gives 200, 50 stays 50, 999 gives 200.
 */
const wholeNumber = (value = 0) => (Number.isSafeInteger(value) && value > 0 ? value : 0);
const pageSize = (limit?: number) => Math.min(wholeNumber(limit) || MAX_LIMIT, MAX_LIMIT);

/**
 * Filters that are missing or blank after trimming are left out, so the cloud never gets an empty
 * search.
 */
function filtersOf({ search, since, until }: PlatformListThreadsRequest): Record<string, string> {
  const filters = Object.entries({ search, since, until }).map(([name, value]) => [name, value?.trim()]);
  return Object.fromEntries(filters.filter(([, value]) => value));
}
