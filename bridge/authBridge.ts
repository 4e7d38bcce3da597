/** The sign-in to Tavren, and the chat that runs on it, as a page reaches them. */
import type { ChatMailContext, ChatResult, TavrenSessionLapse } from './auth.ts';
import { type CallTransport, createCalls } from './calls.ts';
import { AUTH_IPC } from './channels.ts';
import { type ChatListeners, followChat } from './chat.ts';

export type TavrenAuthBridge = ReturnType<typeof buildAuthBridge>;

export function buildAuthBridge(transport: CallTransport) {
  const { ask, listen } = createCalls(transport);
  return Object.freeze({
    authState: ask(AUTH_IPC.tavrenAuthState),
    login: (email: string, password: string, remember = false) =>
      ask(AUTH_IPC.tavrenLogin)(email, password, remember === true),
    logout: (forget = false) => ask(AUTH_IPC.tavrenLogout)(forget === true),
    rememberState: ask(AUTH_IPC.tavrenRememberState),
    rememberForget: ask(AUTH_IPC.tavrenRememberForget),
    sessionLapse: ask(AUTH_IPC.tavrenSessionLapse),
    /** Null when the lapse is over. */
    onSessionLapse: (callback: (lapse: TavrenSessionLapse | null) => void) =>
      listen(AUTH_IPC.tavrenSessionLapseEvent)((lapse) => callback(lapse ?? null)),
    /** A chat that was refused never calls `onDone`. */
    async chat(
      conversationId: string,
      text: string,
      onDelta: ChatListeners['onDelta'],
      onDone: ChatListeners['onDone'],
      onToolCall?: ChatListeners['onToolCall'],
      mailContext?: ChatMailContext | null,
    ): Promise<ChatResult> {
      const handshake = await ask(AUTH_IPC.tavrenChat)(conversationId, text, mailContext ?? null);
      return followChat(transport, handshake, { onDelta, onDone, onToolCall });
    },
    /** What this window's assistant is doing for a reply ends, also on this computer. */
    endChat: ask(AUTH_IPC.tavrenChatEnd),
    linkBegin: ask(AUTH_IPC.tavrenLinkBegin),
    linkAwait: ask(AUTH_IPC.tavrenLinkAwait),
    linkCancel: ask(AUTH_IPC.tavrenLinkCancel),
  });
}
