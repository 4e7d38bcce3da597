/** Sorts a message with its whole conversation, on the mail server. A folder goes by its path there. */
import type { ImapFlow } from 'imapflow';
import { withMail, type CloudMessage, type LinkedMail } from './linkedMail.ts';
import type { Mailboxes } from './mailboxes.ts';
import { refusal, type Routes } from './routes.ts';

/**
 * Carries out one triage wish on the mail server, either by changing a flag or by moving messages.
 * The route settles account, right and message before it asks for a client, then widens the named
 * message to its conversation. Each message brings its copies, a folder path and a uid apiece.
 * Both kinds of work end in inEachFolder, which gives one command per folder.
 */
interface Wish {
  account_id: number;
  message_id: string;
  action: string;
  target_folder_id?: string;
}

const MARKS: Record<string, [flag: string, isSet: boolean]> = {
  star: ['\\Flagged', true],
  unstar: ['\\Flagged', false],
  mark_read: ['\\Seen', true],
  mark_unread: ['\\Seen', false],
};

export function createSorting({ own }: Mailboxes, mail: LinkedMail) {
  const routes: Routes = {
    'PATCH /api/v1/mail/triage': async ({ person, body }) => {
      const { account_id: id, message_id: externalId, action, target_folder_id: target } = body as Wish;
      const mailbox = own(person, id);
      if (!mailbox) return refusal(404, 'account_not_found');
      if (!mailbox.rights.triage) return refusal(403, 'forbidden');
      const all = await mail.read(mailbox);
      const chosen = all.find((message) => message.externalId === externalId);
      if (!chosen) return refusal(404, 'message_not_found');
      const messages = all.filter(({ conversation }) => conversation === chosen.conversation);
      return withMail(mailbox, async (client) => {
        const folders = await client.list();
        // The first folder in the server's order that has either use is taken. Where there is
        // none, the action "archive" ends in the 400 below.
        const archive = folders.find(({ specialUse }) => specialUse === '\\All' || specialUse === '\\Archive');
        const mark = MARKS[action];
        if (mark) await giveMark(client, messages, mark);
        else if (action === 'archive' && archive) await move(client, messages.filter(isInInbox), archive.path);
        else if (action === 'move' && folders.some(({ path }) => path === target)) {
          // Sent messages outside the Inbox are left out, so one's own replies stay in their
          // folder when the conversation moves.
          await move(
            client,
            messages.filter((message) => isInInbox(message) || !message.isSent),
            target!,
          );
        } else return refusal(400, 'invalid_request');
        return { status: 204 };
      });
    },
  };
  return { routes };
}

const isInInbox = (message: CloudMessage) => message.isInInbox;

async function giveMark(client: ImapFlow, messages: CloudMessage[], [flag, isSet]: [string, boolean]) {
  await inEachFolder(
    client,
    messages.flatMap(({ copies }) => copies),
    (uids) =>
      isSet
        ? client.messageFlagsAdd(uids, [flag], { uid: true })
        : client.messageFlagsRemove(uids, [flag], { uid: true }),
  );
}

async function move(client: ImapFlow, messages: CloudMessage[], target: string) {
  // At Google, what lies in the Inbox also lies in the archive.
  const copies = messages.flatMap(({ copies }) => {
    const isThere = copies.some(({ path }) => path === target);
    const inInbox = copies.find(({ path }) => path === 'INBOX');
    // With copies in INBOX and in the target, only the INBOX copy is moved. If the target is INBOX
    // itself, or no copy lies in INBOX, there is nothing left to do.
    if (isThere) return inInbox && target !== 'INBOX' ? [inInbox] : [];
    return [inInbox ?? copies[0]!];
  });
  await inEachFolder(client, copies, (uids) => client.messageMove(uids, target, { uid: true }));
}

async function inEachFolder(
  client: ImapFlow,
  copies: CloudMessage['copies'],
  work: (uids: string) => Promise<unknown>,
): Promise<void> {
  // A uid counts only within its folder, so copies are grouped by path first. No copies means no
  // groups and no command.
  for (const [path, here] of Map.groupBy(copies, ({ path }) => path)) {
    const lock = await client.getMailboxLock(path);
    try {
      await work(here.map(({ uid }) => uid).join(','));
    } finally {
      // Also reached when the work fails; a lock that is kept would block whoever wants a folder
      // next on this client.
      lock.release();
    }
  }
}
