/** Brings the assistant's answers to the window that asked, on channels that nobody else has. */
import { randomUUID } from 'node:crypto';
import { AUTH_IPC } from '../../../bridge/channels.ts';
import { isRecord } from '../../../bridge/values.ts';
import type { PageContents } from '../../runtime/desktop.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Channels } from '../channels/channels.ts';
import { onEndOfPage } from '../window/endOfPage.ts';
import { isOver } from './sessionFromJwt.ts';
import type { AuthIpcRuntime } from './signInRuntime.ts';
import type { ChatOutcome, ChatRequest, TavrenChatClient } from './tavrenChat.ts';

/**
 * One client is made for each chat, bound to the token that the chat began with. A later renewal
 * does not change it.
 */
export type MakeChat = (jwt: string) => Pick<TavrenChatClient, 'send'>;

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export function registerChatChannel(
  channels: Channels,
  session: Pick<
    AuthIpcRuntime,
    'bootstrapSession' | 'currentSessionLapse' | 'doubt' | 'getCurrentJwt' | 'onJwtChange' | 'renewForUse'
  >,
  makeChat: MakeChat,
): void {
  // Holds each chat from the start of its request until its outcome is known. A page may have
  // several at once, and ending by page aborts them all.
  const running = new Set<{ page: PageContents; end: AbortController }>();
  const endChats = (isMeant: (page: PageContents) => boolean) => {
    for (const { page, end } of running) if (isMeant(page)) end.abort();
  };
  channels.handle(AUTH_IPC.tavrenChatEnd, ({ sender }) => {
    endChats((page) => page === sender);
    return { ok: true };
  });
  session.onJwtChange((jwt) => {
    // An outage is no end.
    if (jwt === null && !session.currentSessionLapse()?.retrying) endChats(() => true);
  });
  channels.handle(AUTH_IPC.tavrenChat, async ({ sender }, conversationId, text, mailContext) => {
    // Right after a start, the last sign-in may not have been taken up yet.
    const known = session.getCurrentJwt();
    // No token leads to the stored sign-in, an expired one to a renewal. Either may change the
    // token, which is why it is read again below rather than taken from known.
    if (known === null) await session.bootstrapSession();
    else if (isOver(known)) await session.renewForUse();
    const jwt = session.getCurrentJwt();
    if (jwt === null) {
      const lapse = session.currentSessionLapse();
      // Whoever is told to sign in during an outage would try that in vain.
      return { ok: false, reason: lapse?.retrying ? lapse.reason : 'not_signed_in' };
    }
    const id = textOf(conversationId);
    // The random part keeps two chats of the same conversation apart; the id alone would give them
    // one channel.
    const channel = `tavren:chat:delta:${id}:${randomUUID()}`;
    const toolChannel = `tavren:chat:tool:${id}:${randomUUID()}`;
    const follow = async () => {
      const chat = { page: sender, end: new AbortController() };
      running.add(chat);
      // A send that throws comes back from pushAnswer as a failed outcome, so the chat leaves the
      // set and a refused token is still looked into.
      const outcome = await pushAnswer(chat, channel, makeChat(jwt), {
        conversationId: id,
        text: textOf(text),
        mailContext: isRecord(mailContext) ? mailContext : null,
        onToolCall: (tool, args) => sender.send(toolChannel, { tool, args }),
      });
      running.delete(chat);
      // The token in doubt is the one this chat used, not whatever is current by now, which may
      // already be a fresh one.
      if (!outcome.ok && outcome.reason === 'http_401') await session.doubt(jwt);
    };
    // The page listens once it has this answer.
    setImmediate(() => void follow());
    return { ok: true, channel, toolChannel };
  });
}

/**
 * Sends one question and passes each piece of text to the page, then a single message on the
 * channel's name with ":done" added. An abort from endChats leaves the page shown, so it still
 * gets that message; an end of the page does not.
 */
async function pushAnswer(
  { page, end }: { page: PageContents; end: AbortController },
  channel: string,
  chat: ReturnType<MakeChat>,
  request: Omit<ChatRequest, 'onDelta' | 'signal'>,
): Promise<ChatOutcome> {
  // Turned false before the abort, so that the outcome which the abort brings about is not pushed
  // to a page that has gone.
  let isShown = true;
  const stopWatching = onEndOfPage(page, () => {
    isShown = false;
    end.abort();
  });
  let outcome: ChatOutcome;
  try {
    outcome = await chat.send({ ...request, signal: end.signal, onDelta: (text) => page.send(channel, text) });
  } catch (error) {
    outcome = { ok: false, reason: failureText(error, 'stream_error') };
  }
  // The watch lasts only as long as the request; otherwise each chat would leave one behind on its
  // page.
  stopWatching();
  // What its window shows by now has asked for nothing.
  if (isShown) page.send(`${channel}:done`, outcome);
  return outcome;
}
