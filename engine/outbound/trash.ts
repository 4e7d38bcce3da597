/**
 * Empties the Trash: what the user sees in it is deleted, and nothing else. A message that a waiting change takes out of it
 * stays on the server, and one that could not come into it yet is deleted where it lies, or a full mailbox stayed full.
 */
import { areGoogleLabels } from '../../src/engine/mail.ts';
import { deleteMessages, emptyMailbox, search, toSequenceSet } from '../server/mailboxCommands.ts';
import { openMailbox } from '../server/imapClient.ts';
import type { AccountSession, Engine } from '../types.ts';
import { isAnswer } from './attempts.ts';
import { DONE, refuse, type Verdict } from './verdict.ts';

interface Coming {
  messageId: string;
  path: string;
  uidValidity: string | null;
  uid: number;
}

export interface TrashPorts {
  engine: Pick<Engine, 'store' | 'database' | 'publish'>;
  /** Whether the user saw a message in a folder when he moved it from there. Since then he may have filed it elsewhere. */
  wasMovedFrom(messageId: string, path: string): boolean;
  /** Nothing more is to happen to these messages. */
  abandonChanges(accountId: string, messageIds: string[]): void;
}

const SHOWS_THERE = `EXISTS (SELECT 1 FROM wished_copy AS wished
  WHERE wished.message_row = known_copy.message_row AND wished.mailbox_id = known_copy.mailbox_id)`;

export function createTrash({ engine: { store, database, publish }, wasMovedFrom, abandonChanges }: TrashPorts) {
  const seen = database
    .prepare<[string, string], string>(
      `SELECT DISTINCT message_id FROM copy JOIN mailbox USING (mailbox_id) JOIN message ON row_id = message_row
       WHERE mailbox.account_id = ? AND path = ?`,
    )
    .pluck();
  const coming = database.prepare<[string, string], Coming>(
    `SELECT message_id AS messageId, path, uid_validity AS uidValidity, uid
     FROM known_copy JOIN mailbox USING (mailbox_id) JOIN message ON row_id = message_row
     WHERE NOT ${SHOWS_THERE} AND message_row IN (
       SELECT message_row FROM wished_copy JOIN mailbox USING (mailbox_id) WHERE account_id = ? AND path = ?)`,
  );

  /** Answers whether all of them are gone. */
  async function deleteComing(session: AccountSession, trash: string): Promise<boolean> {
    const accountId = session.config.account_id;
    const all = coming.all(accountId, trash);
    // At Google only the Trash deletes a message. Elsewhere it would lose a label and come back.
    if (areGoogleLabels(store.folders(accountId))) return all.length === 0;
    for (const path of new Set(all.map((copy) => copy.path))) {
      const copies = all.filter((copy) => copy.path === path && copy.uid > 0 && wasMovedFrom(copy.messageId, path));
      if (copies.length === 0) continue;
      try {
        await session.withImap(async (client) => {
          const uidValidity = String(openMailbox(client).uidValidity);
          const numbers = copies.filter((copy) => copy.uidValidity === uidValidity).map(({ uid }) => uid);
          const uids = numbers.length > 0 ? await search(client, { uid: toSequenceSet(numbers) }) : [];
          if (uids.length === 0) return;
          await deleteMessages(client, uids);
          publish(store.removeCopies({ accountId, path }, uids));
          const deleted = copies.filter(({ uid }) => uids.includes(uid)).map(({ messageId }) => messageId);
          abandonChanges(
            accountId,
            deleted.filter((messageId) => store.copies(messageId).length === 0),
          );
        }, path);
      } catch (error) {
        if (!isAnswer(error)) throw error;
      }
    }
    return coming.all(accountId, trash).length === 0;
  }

  return {
    async empty(session: AccountSession): Promise<Verdict> {
      const accountId = session.config.account_id;
      const path = await session.pathOfRole('trash');
      const leaving = () => store.shownElsewhere({ accountId, path });
      const isNumbered = () => leaving().every((uid) => uid > 0);
      if (!isNumbered()) await session.synchronise(path);
      if (!isNumbered()) return refuse('temporarily unavailable: a message is still on its way out of the Trash');
      await session.withImap(async (client) => {
        const spared = leaving();
        const messageIds = seen.all(accountId, path);
        const last = await emptyMailbox(client, spared);
        const known = [...store.knownUids({ accountId, path }).keys()];
        publish(
          store.removeCopies(
            { accountId, path },
            known.filter((uid) => uid <= last && !spared.includes(uid)),
          ),
        );
        abandonChanges(
          accountId,
          messageIds.filter((messageId) => store.copies(messageId).length === 0),
        );
      }, path);
      if (await deleteComing(session, path)) return DONE;
      return refuse('temporarily unavailable: some messages are still on their way to the Trash and were not deleted');
    },
  };
}
