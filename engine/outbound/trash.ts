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

  /** What is being emptied, with the messages that were thrown away after the user had asked for it. */
  const underWay = new Set<{ accountId: string; later: Set<string> }>();

  /** Answers whether all of them are gone. */
  async function deleteComing(session: AccountSession, trash: string, later: Set<string>): Promise<boolean> {
    const accountId = session.config.account_id;
    const stillComing = () => coming.all(accountId, trash).filter(({ messageId }) => !later.has(messageId));
    const all = stillComing();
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
    return stillComing().length === 0;
  }

  async function empty(session: AccountSession, later: Set<string>): Promise<Verdict> {
    const accountId = session.config.account_id;
    const path = await session.pathOfRole('trash');
    const binnedLater = () => [...later].flatMap(store.copies).filter((copy) => copy.path === path);
    const staying = () => [...store.shownElsewhere({ accountId, path }), ...binnedLater().map(({ uid }) => uid)];
    const isNumbered = () => staying().every((uid) => uid > 0);
    if (!isNumbered()) await session.synchronise(path);
    const isEmptied = await session.withImap(async (client) => {
      // What has no number cannot be spared.
      if (!isNumbered()) return false;
      const spared = staying();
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
      return true;
    }, path);
    if (!isEmptied) return refuse('temporarily unavailable: a message is still on its way out of the Trash');
    if (await deleteComing(session, path, later)) return DONE;
    return refuse('temporarily unavailable: some messages are still on their way to the Trash and were not deleted');
  }

  return {
    /** Begins once `changesTried` settles. What is thrown away from now on stays in the Trash. */
    async empty(session: AccountSession, changesTried: Promise<unknown>): Promise<Verdict> {
      const emptying = { accountId: session.config.account_id, later: new Set<string>() };
      underWay.add(emptying);
      try {
        await changesTried;
        return await empty(session, emptying.later);
      } finally {
        underWay.delete(emptying);
      }
    },

    noteBinned(accountId: string, messageId: string): void {
      for (const emptying of underWay) if (emptying.accountId === accountId) emptying.later.add(messageId);
    },
  };
}
