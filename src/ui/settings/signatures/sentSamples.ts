/** Reads letters that the user has sent from a mailbox. Nobody else's words are among them. */
import type { MessageModel } from '../../../engine/mail.ts';
import { isOwnSender } from '../../../data/render/quoteFold.ts';
import { FEWEST_LETTERS, type SentSample } from '../../../data/render/signatureSuggestion.ts';
import type { AccountSummary } from '../../accountsHub/accountRecord.ts';
import type { TavrenBridge } from '../../bridge/bridge.ts';

export type SentMailBridge = Pick<TavrenBridge['live'], 'listThreads' | 'getThreadMessages'>;
export type CloudMailBridge = Pick<TavrenBridge['live'], 'platformListThreads' | 'platformGetThreadMessages'>;

/** The cloud is asked for each conversation by itself. */
const MOST_CONVERSATIONS = 40;
const READ_AT_ONCE = 4;
/** Between the mailbox's mail may lie much of another one. */
const MOST_PAGES = 4;

/** Rejects with a sentence for the user when it cannot be said what was sent. */
export const readSentSamples = (
  live: SentMailBridge & CloudMailBridge,
  account: AccountSummary,
  limit: number,
): Promise<SentSample[]> =>
  account.source === 'platform' && !account.isServedHere
    ? readSamplesInCloud(live, account, limit)
    : readSamplesHere(live, account, limit);

/** What is kept on this computer. */
export async function readSamplesHere(
  live: SentMailBridge,
  { accountId, email, sendAsIdentities, isFirstSync }: AccountSummary,
  limit: number,
): Promise<SentSample[]> {
  const own = [email, ...sendAsIdentities.map(({ address }) => address)];
  // Whoever forges a sender can write "from" the user, but not into the folder of sent mail.
  const isOwn = ({ from, labels }: MessageModel) => labels.includes('sent') && isOwnSender(from.email, own);
  const samples = createSamples();
  for (const { thread_id: threadId } of await live.listThreads({ accountId, folder: 'sent', limit, offset: 0 })) {
    samples.add((await live.getThreadMessages(threadId)).filter(isOwn));
    if (samples.count() >= limit) break;
  }
  if (samples.count() === 0 && (isFirstSync || samples.areSomeMissing())) {
    throw new Error('the texts of your sent mail are not on this computer yet');
  }
  return samples.newest(limit);
}

/** The cloud lists the Inbox alone. What the user has sent comes with its conversations. */
async function readSamplesInCloud(
  live: CloudMailBridge,
  { accountId, email }: AccountSummary,
  limit: number,
): Promise<SentSample[]> {
  // No mark tells there what was sent. Whoever forges the user's name writes to the user.
  const isOwn = ({ from, to }: MessageModel) =>
    isOwnSender(from.email, [email]) && !to.some((recipient) => isOwnSender(recipient.email, [email]));
  const samples = createSamples();
  const threadIds = await listConversations(live, accountId);
  let hasFailed = false;
  for (let at = 0; at < threadIds.length && samples.count() < limit; at += READ_AT_ONCE) {
    const read = await Promise.all(
      threadIds
        .slice(at, at + READ_AT_ONCE)
        .map((threadId) => live.platformGetThreadMessages({ accountId, threadId }).catch(() => [])),
    );
    for (const messages of read) samples.add(messages.filter(isOwn));
    // So a conversation comes that could not be read.
    hasFailed ||= read.some((messages) => messages.length === 0);
    if (read.every((messages) => messages.length === 0)) break;
  }
  // Of so few letters nobody can say that there is no signature below the others.
  if (hasFailed && samples.count() < FEWEST_LETTERS) throw new Error(UNREADABLE);
  if (samples.count() === 0) {
    throw new Error('the Tavren cloud shows your letters only within conversations of your Inbox, and there are none');
  }
  return samples.newest(limit);
}

const UNREADABLE = 'this mailbox can’t be read at the moment';

/** Those in which there may be an answer, the newest first. */
async function listConversations({ platformListThreads }: CloudMailBridge, accountId: string): Promise<string[]> {
  const found = new Set<string>();
  let place: { offset?: number; knownUntil?: string } = {};
  for (let pages = 0; pages < MOST_PAGES && found.size < MOST_CONVERSATIONS; pages += 1) {
    const { headers, unavailable, nextOffset, knownUntil } = await platformListThreads({ accountId, ...place });
    if (unavailable && found.size === 0) throw new Error(UNREADABLE);
    for (const { thread_id: threadId, message_count: count } of headers) if (count > 1) found.add(threadId);
    if (nextOffset === undefined) break;
    place = { offset: nextOffset, ...(knownUntil !== undefined && { knownUntil }) };
  }
  return [...found].slice(0, MOST_CONVERSATIONS);
}

function createSamples() {
  // A letter may lie in a folder twice.
  const samples = new Map<string, SentSample>();
  let areSomeMissing = false;
  return {
    /** Of one conversation, the oldest first. */
    add(messages: readonly MessageModel[]): void {
      for (const { message_id, message_id_header, from, body_html: html, body_text: text } of messages.toReversed()) {
        if (html === null && text === null) areSomeMissing = true;
        else samples.set(message_id_header ?? message_id, { html, text, fromAddress: from.email });
      }
    },
    count: () => samples.size,
    newest: (limit: number) => [...samples.values()].slice(0, limit),
    areSomeMissing: () => areSomeMissing,
  };
}
