/**
 * Empties the Trash: what the user sees in it when he says yes is deleted, and nothing else. What he, a rule or another
 * device puts there afterwards stays, and so does what a waiting change takes out of it. A message that could not come into
 * it yet is deleted where it lies, or a full mailbox stayed full.
 */
import { PARTLY_EMPTIED } from '../../src/engine/failures.ts';
import { areGoogleLabels } from '../../src/engine/mail.ts';
import { deleteMessages, orShowAgain, purge, search, toSequenceSet } from '../server/mailboxCommands.ts';
import { openMailbox } from '../server/imapClient.ts';
import type { ServerCopy } from '../store/types.ts';
import { type AccountSession, type Engine, ServerFailure } from '../types.ts';
import { isAnswer } from './attempts.ts';
import { DONE, refuse, type Verdict } from './verdict.ts';

interface Copy extends ServerCopy {
  messageId: string;
}

/** What the user has said yes to. */
interface Emptying {
  accountId: string;
  path: string;
  /** The numbers that each message has in the Trash. Below zero where it is still on its way there. */
  chosen: Map<string, Pick<ServerCopy, 'uid' | 'uidValidity'>[]>;
  /** Whether all that the server had there was to be seen. */
  isWhole: boolean;
}

export interface TrashPorts {
  engine: Pick<Engine, 'store' | 'database' | 'publish'>;
  /** Whether the user saw this copy of a message when he moved it. Since then he may have filed it elsewhere. */
  wasMoved(accountId: string, messageId: string, copy: ServerCopy): boolean;
  /** These are deleted, and nothing that waits is to happen to them. */
  abandonChanges(accountId: string, messageIds: string[]): void;
}

const COLUMNS = 'message_id AS messageId, path, uid_validity AS uidValidity, uid';
const SHOWS_THERE = `EXISTS (SELECT 1 FROM wished_copy AS wished
  WHERE wished.message_row = known_copy.message_row AND wished.mailbox_id = known_copy.mailbox_id)`;

export function createTrash({ engine: { store, database, publish }, wasMoved, abandonChanges }: TrashPorts) {
  const copiesFrom = (table: 'copy' | 'known_copy') =>
    database.prepare<[accountId: string, path: string], Copy>(
      `SELECT ${COLUMNS} FROM ${table} JOIN mailbox USING (mailbox_id) JOIN message ON row_id = message_row
       WHERE mailbox.account_id = ? AND path = ? AND local_folder IS NULL`,
    );
  const seen = copiesFrom('copy');
  const known = copiesFrom('known_copy');
  const coming = database.prepare<[accountId: string, path: string], Copy>(
    `SELECT ${COLUMNS} FROM known_copy JOIN mailbox USING (mailbox_id) JOIN message ON row_id = message_row
     WHERE NOT ${SHOWS_THERE} AND message_row IN (
       SELECT message_row FROM wished_copy JOIN mailbox USING (mailbox_id) WHERE account_id = ? AND path = ?)`,
  );

  const underWay = new Set<Emptying>();

  /** The chosen messages, under the numbers that the server knows them by. One that was on its way may have come. */
  function chosenThere({ accountId, path, chosen }: Emptying): Copy[] {
    const elsewhere = new Set(store.shownElsewhere({ accountId, path }));
    const isChosen = ({ messageId, uid, uidValidity }: Copy) =>
      chosen.get(messageId)?.some((one) => one.uid < 0 || (one.uid === uid && one.uidValidity === uidValidity));
    return known.all(accountId, path).filter((copy) => copy.uid > 0 && !elsewhere.has(copy.uid) && isChosen(copy));
  }

  /** Answers the messages that were there, and whether it holds no others. */
  async function deleteThere(session: AccountSession, emptying: Emptying) {
    const { accountId, path, chosen } = emptying;
    const there = new Set(chosenThere(emptying).map(({ messageId }) => messageId));
    // The server may have moved it without an answer, or without telling its number.
    if ([...chosen.keys()].some((messageId) => !there.has(messageId))) await session.synchronise(path);
    return session.withImap(async (client) => {
      const uidValidity = String(openMailbox(client).uidValidity);
      const copies = chosenThere(emptying).filter((copy) => copy.uidValidity === uidValidity);
      const uids = copies.map(({ uid }) => uid);
      const { gone, isEmpty } = await purge(client, uids);
      publish(store.removeCopies({ accountId, path }, uids));
      return { deleted: copies.filter(({ uid }) => gone.has(uid)).map(({ messageId }) => messageId), isEmpty };
    }, path);
  }

  /** Deletes the chosen messages in the folders that they could not leave yet, and answers them. */
  async function deleteComing(session: AccountSession, { accountId, path: trash, chosen }: Emptying) {
    // At Google only the Trash deletes a message. Elsewhere it would lose a label and come back.
    if (areGoogleLabels(store.folders(accountId))) return [];
    const all = coming.all(accountId, trash).filter((copy) => chosen.has(copy.messageId) && copy.uid > 0);
    const deleted: string[] = [];
    for (const [path, there] of Map.groupBy(all, (copy) => copy.path)) {
      const moved = there.filter((copy) => wasMoved(accountId, copy.messageId, copy));
      if (moved.length === 0) continue;
      try {
        await session.withImap(async (client) => {
          const uidValidity = String(openMailbox(client).uidValidity);
          const copies = moved.filter((copy) => copy.uidValidity === uidValidity);
          if (copies.length === 0) return;
          const uids = copies.map(({ uid }) => uid);
          const present = await search(client, { uid: toSequenceSet(uids) });
          if (present.length > 0) await orShowAgain(client, present, () => deleteMessages(client, present));
          publish(store.removeCopies({ accountId, path }, uids));
          deleted.push(...copies.filter(({ uid }) => present.includes(uid)).map(({ messageId }) => messageId));
        }, path);
      } catch (error) {
        if (!(error instanceof ServerFailure)) throw error;
        // What was deleted before the line was cut is gone, and what is left is told.
        if (!isAnswer(error)) break;
      }
    }
    return deleted;
  }

  async function empty(session: AccountSession, emptying: Emptying): Promise<Verdict> {
    const { accountId, path, chosen, isWhole } = emptying;
    const { deleted, isEmpty } = await deleteThere(session, emptying);
    const gone = new Set([...deleted, ...(await deleteComing(session, emptying))]);
    abandonChanges(accountId, [...gone]);
    if (seen.all(accountId, path).some(({ messageId }) => chosen.has(messageId) && !gone.has(messageId))) {
      return refuse(`${PARTLY_EMPTIED}some messages are still on their way to the Trash`);
    }
    if (isWhole || isEmpty) return DONE;
    return refuse(`${PARTLY_EMPTIED}some messages in the Trash are not on this device yet`);
  }

  return {
    /** Begins once `changesTried` settles, with what shows in the Trash now. */
    async empty(session: AccountSession, changesTried: Promise<unknown>): Promise<Verdict> {
      const accountId = session.config.account_id;
      const path = store.folders(accountId).find(({ key }) => key === 'trash')?.path;
      if (path === undefined) return DONE;
      const chosen = Map.groupBy(seen.all(accountId, path), ({ messageId }) => messageId);
      const isWhole = store.progress({ accountId, path })?.isComplete === true;
      const emptying = { accountId, path, chosen, isWhole };
      underWay.add(emptying);
      try {
        await changesTried;
        return await empty(session, emptying);
      } finally {
        underWay.delete(emptying);
      }
    },

    /** The user throws it away, after his yes to all that was there before. */
    noteBinned(messageId: string): void {
      for (const { chosen } of underWay) chosen.delete(messageId);
    },
  };
}
