/** What pages may ask of the sign-in. No answer holds a token or a password. */
import { AUTH_IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import { type MakeChat, registerChatChannel } from './chatChannel.ts';
import type { AuthIpcRuntime } from './signInRuntime.ts';

/**
 * A page can send anything, so a value that is no string becomes an empty text here and the
 * sign-in never sees another type.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export function registerAuthIpc(channels: Channels, signIn: AuthIpcRuntime, makeChat: MakeChat): void {
  channels.handle(AUTH_IPC.tavrenAuthState, () => signIn.authState());
  // Remembering counts only when the page sends exactly true; a 1 or the text "true" reads as
  // false. Forgetting at logout follows the same rule.
  channels.handle(AUTH_IPC.tavrenLogin, (_event, email, password, remember) =>
    signIn.login(textOf(email), textOf(password), remember === true),
  );
  channels.handle(AUTH_IPC.tavrenLogout, (_event, forget) => {
    // What logout gives back is dropped and a fixed answer goes out, so nothing from the session
    // can slip through to the page. Ending a link and forgetting a remembered sign-in are answered
    // the same way.
    signIn.logout(forget === true);
    return { ok: true };
  });
  channels.handle(AUTH_IPC.tavrenLinkBegin, () => signIn.linkBegin());
  channels.handle(AUTH_IPC.tavrenLinkAwait, () => signIn.linkAwait());
  channels.handle(AUTH_IPC.tavrenLinkCancel, () => {
    signIn.linkCancel();
    return { ok: true };
  });
  channels.handle(AUTH_IPC.tavrenRememberState, () => signIn.rememberState());
  channels.handle(AUTH_IPC.tavrenRememberForget, () => {
    signIn.rememberForget();
    return { ok: true };
  });
  channels.handle(AUTH_IPC.tavrenSessionLapse, () => signIn.currentSessionLapse());
  registerChatChannel(channels, signIn, makeChat);
}
