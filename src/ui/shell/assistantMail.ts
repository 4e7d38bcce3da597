/** The mail that the user's own Claude gets to read, from wherever it is kept. Only what is asked for leaves this computer. */
import type { BriefContextItem, LocalClaudeMail } from '../../connector/localClaude.ts';
import { authoredText } from '../../data/render/authoredText.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { accountIdOfCloudThread } from '../../shared/cloudIds.ts';
import type { AccountSummary } from '../accountsHub/accountRecord.ts';
import type { TavrenBridge } from '../bridge/bridge.ts';
import { conversationReader } from '../mailbox/data/conversations.ts';
import { readSentSamples } from '../settings/signatures/sentSamples.ts';

const BRIEF_ROWS = 40;
const STYLE_LETTERS = 5;

export type AssistantMailBridge = Pick<
  TavrenBridge['live'],
  'ensureThreadBodies' | 'getThreadMessages' | 'listThreads' | 'platformGetThreadMessages' | 'platformListThreads'
>;

export function createAssistantMail(
  live: AssistantMailBridge,
  accountOf: (accountId: AccountId) => AccountSummary | undefined,
): Required<LocalClaudeMail> {
  const readConversation = conversationReader(live);

  async function inboxOf(accountId: AccountId): Promise<ThreadHeader[]> {
    if (accountOf(accountId)?.source !== 'platform') {
      return live.listThreads({ accountId, folder: 'inbox', limit: BRIEF_ROWS, offset: 0 });
    }
    const { headers, unavailable } = await live.platformListThreads({ accountId, limit: BRIEF_ROWS });
    if (unavailable) throw new Error('This mailbox can’t be read at the moment.');
    return headers;
  }

  async function messagesOf(threadId: string): Promise<MessageModel[]> {
    const ofCloud = accountIdOfCloudThread(threadId);
    if (ofCloud !== null) return readConversation(threadId, ofCloud);
    const messages = await live.getThreadMessages(threadId);
    if (!messages.some(isWithoutText)) return messages;
    const { ok } = await live.ensureThreadBodies(threadId);
    return ok ? live.getThreadMessages(threadId) : messages;
  }

  return {
    getBriefContext: async (accountId) => (await inboxOf(accountId)).map(toContext),
    async getThreadText(threadId) {
      const letters = (await messagesOf(threadId)).filter((message) => !isWithoutText(message)).map(toText);
      return letters.length > 0 ? letters.join('\n\n') : null;
    },
    async getStyleContext(accountId) {
      const account = accountOf(accountId);
      if (!account?.email) return [];
      // It writes without examples where there are none to be had.
      const samples = await readSentSamples(live, account, STYLE_LETTERS).catch(() => []);
      return samples.map(authoredText);
    },
  };
}

const isWithoutText = ({ body_html: html, body_text: text }: MessageModel) => html === null && text === null;

const toContext = ({ thread_id: threadId, participants, subject, snippet }: ThreadHeader): BriefContextItem => ({
  threadId,
  from: participants[0]?.display_name || participants[0]?.email || '',
  subject: subject ?? '',
  snippet: snippet ?? '',
});

/** What somebody wrote. What they quote stands above it already. */
const toText = ({ from, date, body_html: html, body_text: text }: MessageModel): string =>
  `From ${from.display_name ?? ''} <${from.email}>, ${date}:\n${authoredText({ html, text })}`;
