/** The mail that the user's own Claude gets to read, from wherever it is kept. Only what is asked for leaves this computer. */
import {
  BRIEF_MAX_INPUT,
  type BriefContextItem,
  type LocalClaudeMail,
  onOneLine,
  STYLE_EXCERPT_MAX_COUNT,
  SUMMARY_TEXT_MAX,
  timeText,
} from '../../connector/localClaude.ts';
import { authoredText } from '../../data/render/authoredText.ts';
import { htmlToText } from '../../data/render/htmlToText.ts';
import { isOwnSender } from '../../data/render/quoteFold.ts';
import { honestName } from '../../data/render/senderSignals.ts';
import { hasWords } from '../../data/render/tableText.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { accountIdOfCloudThread } from '../../shared/cloudIds.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { conversationReader } from '../mailbox/data/conversations.ts';
import { readSamplesHere } from '../settings/signatures/sentSamples.ts';
import { seenMarkup } from './seenMarkup.ts';

const FIRST_LETTERS_MS = 60_000;
const LOOK_EVERY_MS = 1000;

export type AssistantMailBridge = Pick<
  TavrenBridge['live'],
  'ensureThreadBodies' | 'getThreadMessages' | 'listThreads' | 'platformGetThreadMessages' | 'platformListThreads'
>;

export function createAssistantMail(
  live: AssistantMailBridge,
  accountOf: (accountId: AccountId) => AccountSummary | undefined,
  isOnItsWay: (account: AccountSummary) => boolean,
): Required<LocalClaudeMail> {
  const readConversation = conversationReader(live);

  /** Nobody knows of an inbox that it is empty before it was read to its end. */
  async function fetchedInboxOf(accountId: AccountId): Promise<ThreadHeader[]> {
    const endMs = Date.now() + FIRST_LETTERS_MS;
    for (;;) {
      const account = accountOf(accountId);
      const mayGrow = account !== undefined && isOnItsWay(account);
      const headers = await live.listThreads({ accountId, folder: 'inbox', limit: BRIEF_MAX_INPUT, offset: 0 });
      if (headers.length > 0 || !mayGrow) return headers;
      if (Date.now() > endMs) throw new Error('Your mail is still on its way to this computer.');
      await new Promise((done) => setTimeout(done, LOOK_EVERY_MS));
    }
  }

  async function inboxOf(accountId: AccountId): Promise<ThreadHeader[]> {
    if (accountOf(accountId)?.source !== 'platform') return fetchedInboxOf(accountId);
    const { headers, unavailable } = await live.platformListThreads({ accountId, limit: BRIEF_MAX_INPUT });
    if (unavailable) throw new Error('This mailbox can’t be read at the moment.');
    return headers;
  }

  async function messagesOf(threadId: string): Promise<MessageModel[]> {
    const ofCloud = accountIdOfCloudThread(threadId);
    if (ofCloud !== null) return readConversation(threadId, ofCloud);
    const messages = await live.getThreadMessages(threadId);
    if (!messages.some(isWithoutText)) return messages;
    const fetched = await live.ensureThreadBodies(threadId);
    // A letter that is gone for good is missing to its reader too. What can still come must not be left out in silence.
    if (fetched.ok ? fetched.pending > 0 : fetched.reason !== 'not_found') {
      throw new Error('Some letters of this conversation are not on this computer yet.');
    }
    return live.getThreadMessages(threadId);
  }

  /** Anybody can write in the user's name, but it does not lie among what was sent. */
  function isOwn({ account_id: accountId, from, labels }: MessageModel): boolean {
    if (!labels.includes('sent')) return false;
    const account = accountOf(accountId);
    const identities = account?.sendAsIdentities.map(({ address }) => address) ?? [];
    return isOwnSender(from.email, [account?.email ?? '', ...identities]);
  }

  async function toContext(header: ThreadHeader): Promise<BriefContextItem> {
    const { thread_id: threadId, participants, subject, snippet, labels, last_message_at: date } = header;
    // Only where the user has written too, it takes a look to tell whose the newest words are.
    const newest = labels.includes('sent')
      ? (await live.getThreadMessages(threadId)).findLast((message) => !isUnsent(message))
      : undefined;
    return {
      threadId,
      from: participants[0] ? honestName(participants[0]) || participants[0].email : '',
      subject: subject ?? '',
      snippet: snippet ?? '',
      time: timeText.format(new Date(date)),
      isAnswered: newest !== undefined && isOwn(newest),
    };
  }

  return {
    getBriefContext: async (accountId) => Promise.all((await inboxOf(accountId)).map(toContext)),
    async getThreadText(threadId) {
      const messages = (await messagesOf(threadId)).filter((message) => !isWithoutText(message));
      const read: ReadLetter[] = [];
      // From the newest on, and one more than is told: it shows what the next ones quote.
      for (let length = 0; length < SUMMARY_TEXT_MAX && read.length < messages.length;) {
        length += read[0]?.ownLength ?? 0;
        read.unshift(await readLetter(messages.at(-1 - read.length)!));
      }
      const told = new Set<string>();
      const letters = read.map((letter) => toText(letter, isOwn(letter.message), told));
      if (![...told].some(hasWords)) return null;
      // At the end, as a long conversation is cut at its beginning.
      const subject = onOneLine(messages.at(-1)!.subject ?? '');
      return [...letters, ...(subject ? [`Subject: ${subject}`] : [])].join('\n\n');
    },
    async getStyleContext(accountId) {
      const account = accountOf(accountId);
      if (!account?.email) return [];
      // It writes without examples where there are none to be had.
      const samples = await readSamplesHere(live, account, STYLE_EXCERPT_MAX_COUNT).catch(() => []);
      return samples.map(authoredText);
    },
  };
}

const isWithoutText = ({ body_html: html, body_text: text }: MessageModel) => html === null && text === null;

const isUnsent = ({ labels, was_sent: wasSent }: MessageModel) => labels.includes('drafts') && !wasSent;

const LINE_END = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/;
const wordsOf = (line: string) => line.replace(/^[\s>]+/, '').trimEnd();

interface ReadLetter {
  message: MessageModel;
  lines: string[];
  /** Without those that it quotes. */
  own: ReadonlySet<string>;
  ownLength: number;
}

/** Between two steps of long work: whatever the user does meanwhile has its turn. */
const letOthers = async () => globalThis.scheduler?.postTask(() => {});

/** The text that came along stands in for markup without a word to see, such as one of pictures. */
async function readLetter(message: MessageModel): Promise<ReadLetter> {
  await letOthers();
  const html = seenMarkup(message.body_html ?? '') || null;
  const text = html === null ? message.body_text : null;
  await letOthers();
  const lines = (html === null ? (text ?? '') : htmlToText(html)).split(LINE_END);
  await letOthers();
  const own = authoredText({ html, text });
  return { message, lines, own: new Set(own.split(LINE_END).map(wordsOf)), ownLength: own.length };
}

/** All that a letter says, without the quoted lines of letters that were told before. */
function toText({ message, lines, own }: ReadLetter, isOwn: boolean, told: Set<string>): string {
  const news = lines.filter((line) => own.has(wordsOf(line)) || !told.has(wordsOf(line)));
  for (const line of lines) told.add(wordsOf(line));
  // Within a letter no line begins like one of these, which tell who wrote it.
  const { from, date, attachments } = message;
  const name = onOneLine(honestName(from));
  const files = attachments.map(({ filename }) => onOneLine(filename)).join(', ');
  const author = isUnsent(message) ? 'the user, who has not sent it yet, ' : isOwn ? 'the user, ' : '';
  const head = `From ${author}${onOneLine(from.email)}${name && ` (${name})`}, ${timeText.format(new Date(date))}${files && `, with ${files}`}:`;
  const words = news.join('\n').trim();
  return `${head}\n${words.replace(/^/gm, '| ')}`;
}
