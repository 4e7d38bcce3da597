/**
 * Keeps the chat with the assistant on this computer, encrypted: it quotes mail. It is for the person who had it. After a
 * session that has ended by itself they find it again; a sign-out takes it along.
 */
import { join } from 'node:path';
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { KeptConversationResult } from '../../../bridge/assistant.ts';
import type { CloudSignIn } from '../auth/cloudSignIn.ts';
import type { Channels } from '../channels/channels.ts';
import type { Seal } from '../secrets/storeKey.ts';
import { hashedName } from '../files/hashedName.ts';
import { createSealedFolder } from '../secrets/sealedFolder.ts';

const MAX_TURNS = 40;
const FILE = hashedName('conversation');

const conversation = z
  .object({
    conversationId: z.string(),
    turns: z.array(z.object({ who: z.enum(['you', 'tavren']), text: z.string() })),
    // Older versions kept none.
    waiting: z.array(z.string()).default([]),
    truncated: z.boolean(),
  })
  .transform(({ turns, truncated, ...others }) => ({
    ...others,
    turns: turns.slice(-MAX_TURNS),
    truncated: truncated || turns.length > MAX_TURNS,
  }));
const record = z.object({ person: z.string().nullable(), conversation });

export interface KeptConversationPorts {
  userData: string;
  seal: Seal;
  signIn: Pick<CloudSignIn, 'isSignedOut' | 'person'>;
}

export function createKeptConversation({ userData, seal, signIn }: KeptConversationPorts) {
  const folder = createSealedFolder(join(userData, 'assistant-chat'), seal);
  const listeners: (() => void)[] = [];
  /** Whoever was signed in last. A session that ends by itself leaves them before their chat. */
  let owner: string | null = null;
  const isNobodys = () => signIn.isSignedOut() && owner === null;
  const person = () => (signIn.isSignedOut() ? owner : signIn.person());
  const tellOfEnd = () => listeners.forEach((listener) => listener());
  function forget(): void {
    tellOfEnd();
    folder.remove(FILE);
  }

  function keep(input: unknown): { ok: boolean } {
    if (input === null) {
      forget();
      return { ok: true };
    }
    const { data } = conversation.safeParse(input);
    // The last words of a reply may come after the sign-out.
    if (!data || isNobodys()) return { ok: false };
    try {
      folder.write(FILE, { person: person(), conversation: data });
      return { ok: true };
    } catch (error) {
      console.warn(`[tavren-mail][assistant] the chat can't be kept: ${(error as Error).name}`);
      return { ok: false };
    }
  }

  function kept(): KeptConversationResult {
    if (isNobodys()) return { ok: true, conversation: null };
    try {
      const found = folder.read(FILE);
      if (found === undefined) return { ok: true, conversation: null };
      const { person: writer, conversation } = record.parse(found);
      const reader = person();
      if (writer === reader) return { ok: true, conversation };
      // Nobody has a name while the keychain is locked.
      if (reader !== null) forget();
      return { ok: true, conversation: null };
    } catch (error) {
      console.warn(`[tavren-mail][assistant] the chat that was kept can't be read: ${(error as Error).name}`);
      return { ok: false, reason: 'unreadable' };
    }
  }

  return {
    forget,
    /** Calls back when the user has left it. */
    onEnd: (listener: () => void): void => void listeners.push(listener),
    /** Or was renewed. */
    sessionBegan: (): void => void (owner = signIn.person()),
    /** Without a name nobody can tell whether the next one to sign in is the same person. */
    sessionEnded(isByUser: boolean): void {
      tellOfEnd();
      if (isByUser) owner = null;
      try {
        if (isByUser || record.parse(folder.read(FILE)).person === null) forget();
      } catch {
        // There is none, or it can't be read or removed: then nobody else is shown it.
      }
    },
    registerChannels(channels: Channels): void {
      channels.handle(IPC.keepConversation, (_event, input) => keep(input));
      channels.handle(IPC.keptConversation, () => kept());
    },
  };
}
