/** Finds out how the cloud names a conversation that the engine has named. */
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import type { PlatformMail } from './platformMail.ts';

/** A message's own date and that of its arrival lie apart by as much as it was under way: mostly seconds, rarely a day. */
const AROUND_MS = [5 * 60_000, 24 * 60 * 60_000];
const MOST_LISTED = 200;
/** Those that are most alike come first. */
const MOST_OPENED = 5;
const MOST_REMEMBERED = 500;

export type CloudName = { ok: true; threadId: string } | { ok: false; reason: string };
export type FindCloudName = ReturnType<typeof createCloudNames>;

const NOT_THERE = { ok: false, reason: 'message_not_found' } as const;

const identityOf = (header: string | null | undefined) => header?.trim().replace(/^<|>$/g, '') ?? '';

export function createCloudNames(cloud: Pick<PlatformMail, 'list' | 'getThreadMessages'>) {
  /** They never change. */
  const known = new Map<string, string>();

  async function look(accountId: AccountId, message: MessageModel, aroundMs: number): Promise<CloudName> {
    const sentMs = Date.parse(message.date);
    const page = await cloud.list({
      accountId,
      limit: MOST_LISTED,
      since: new Date(sentMs - aroundMs).toISOString(),
      until: new Date(sentMs + aroundMs).toISOString(),
      isAnywhere: true,
    });
    if (page.unavailable) return { ok: false, reason: page.reason ?? 'unavailable' };
    const unlikeness = ({ subject, last_message_at }: ThreadHeader) =>
      Math.abs(Date.parse(last_message_at) - sentMs) + (subject === message.subject?.trim() ? 0 : 2 * aroundMs);
    const likely = page.headers.toSorted((one, other) => unlikeness(one) - unlikeness(other)).slice(0, MOST_OPENED);
    let isSomeUnread = false;
    for (const { thread_id: threadId } of likely) {
      const messages = await cloud.getThreadMessages({ accountId, threadId });
      const found = messages.find((one) => identityOf(one.message_id_header) === identityOf(message.message_id_header));
      if (found) return { ok: true, threadId: found.message_id };
      isSomeUnread ||= messages.length === 0;
    }
    return isSomeUnread ? { ok: false, reason: 'message_read_failed' } : NOT_THERE;
  }

  return async function findName(accountId: AccountId, conversation: readonly MessageModel[]): Promise<CloudName> {
    const message = newestReceived(conversation);
    if (!message || !identityOf(message.message_id_header)) return NOT_THERE;
    const key = JSON.stringify([accountId, message.message_id]);
    const before = known.get(key);
    if (before !== undefined) return { ok: true, threadId: before };
    let name: CloudName = NOT_THERE;
    for (const aroundMs of AROUND_MS) {
      name = await look(accountId, message, aroundMs);
      if (name.ok || name.reason !== NOT_THERE.reason) break;
    }
    if (name.ok) {
      if (known.size === MOST_REMEMBERED) known.clear();
      known.set(key, name.threadId);
    }
    return name;
  };
}

/** Whatever is done to a conversation is meant for what was received, above all for what lies in the Inbox. */
const newestReceived = (conversation: readonly MessageModel[]) =>
  conversation.findLast(({ labels }) => labels.includes('inbox')) ??
  conversation.findLast(({ labels }) => !labels.some((label) => label === 'sent' || label === 'drafts')) ??
  conversation.at(-1);
