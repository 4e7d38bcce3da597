/** Finds a conversation of this computer in the cloud, which has names of its own for it. */
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import type { PlatformMail } from './platformMail.ts';

/** A message's own date and that of its arrival lie apart by as much as it was under way. */
const AROUND_MS = 24 * 60 * 60_000;
const MOST_LISTED = 200;
/** Those that are most alike come first. */
const MOST_OPENED = 5;
const MOST_REMEMBERED = 500;

export type FindCloudTwin = ReturnType<typeof createCloudTwins>;

export type CloudTwin =
  /** The conversation's messages as the cloud has them, and which of them was looked for. */
  { ok: true; found: MessageModel; messages: MessageModel[] } | { ok: false; reason: string };

const NOT_THERE = { ok: false, reason: 'message_not_found' } as const;

const identityOf = (header: string | null | undefined) => header?.trim().replace(/^<|>$/g, '') ?? '';

export function createCloudTwins(cloud: Pick<PlatformMail, 'list' | 'getThreadMessages'>) {
  /** The cloud's names, which never change, by those of the engine. */
  const known = new Map<string, string>();

  async function open(accountId: AccountId, threadId: string, identity: string): Promise<CloudTwin | undefined> {
    const messages = await cloud.getThreadMessages({ accountId, threadId });
    const found = messages.find(({ message_id_header }) => identityOf(message_id_header) === identity);
    return found && { ok: true, found, messages };
  }

  return async function findTwin(accountId: AccountId, conversation: readonly MessageModel[]): Promise<CloudTwin> {
    const message = newestReceived(conversation);
    const identity = identityOf(message?.message_id_header);
    if (!message || !identity) return NOT_THERE;
    const sentMs = Date.parse(message.date);
    const key = JSON.stringify([accountId, message.message_id]);
    const before = known.get(key);
    const again = before === undefined ? undefined : await open(accountId, before, identity);
    if (again) return again;

    const page = await cloud.list({
      accountId,
      limit: MOST_LISTED,
      since: new Date(sentMs - AROUND_MS).toISOString(),
      until: new Date(sentMs + AROUND_MS).toISOString(),
      isAnywhere: true,
    });
    if (page.unavailable) return { ok: false, reason: page.reason ?? 'unavailable' };
    const unlikeness = ({ subject, last_message_at }: ThreadHeader) =>
      Math.abs(Date.parse(last_message_at) - sentMs) + (subject === message.subject?.trim() ? 0 : 2 * AROUND_MS);
    const likely = page.headers.toSorted((one, other) => unlikeness(one) - unlikeness(other));
    for (const { thread_id } of likely.slice(0, MOST_OPENED)) {
      const twin = await open(accountId, thread_id, identity);
      if (!twin?.ok) continue;
      if (known.size === MOST_REMEMBERED) known.clear();
      known.set(key, twin.found.message_id);
      return twin;
    }
    return NOT_THERE;
  };
}

/** Whatever is done to a conversation is meant for what was received, above all for what lies in the Inbox. */
const newestReceived = (conversation: readonly MessageModel[]) =>
  conversation.findLast(({ labels }) => labels.includes('inbox')) ??
  conversation.findLast(({ labels }) => !labels.some((label) => label === 'sent' || label === 'drafts')) ??
  conversation.at(-1);
