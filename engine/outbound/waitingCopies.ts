/**
 * Shows drafts and sent letters in their folders before the server has them. They have numbers of our own there, which
 * follow from their names, so that each is shown once and is found again after a crash.
 */
import { createHash } from 'node:crypto';
import { LAST_OWN_UID, type MailboxRef, type ServerCopy } from '../store/types.ts';
import type { Engine } from '../types.ts';

type Role = 'drafts' | 'sent';

export interface WaitingCopy {
  name: string;
  /** Nothing once it waits no more: others are shown before it, and that takes time. */
  source(): Buffer | null | undefined;
  /** Older versions on the server, which are not to be seen beside it. */
  older: ServerCopy[];
}

export type WaitingCopies = ReturnType<typeof createWaitingCopies>;

/** The number under which a waiting message is shown. */
export const uidOf = (name: string): number =>
  LAST_OWN_UID - Number.parseInt(createHash('sha256').update(name).digest('hex').slice(0, 12), 16);

export function createWaitingCopies({
  store,
  database,
  publish,
  now,
  log,
}: Pick<Engine, 'store' | 'database' | 'publish' | 'now' | 'log'>) {
  const ownCopies = database.prepare<[string, number], { path: string; uid: number }>(
    `SELECT path, uid FROM known_copy JOIN mailbox USING (mailbox_id)
     WHERE account_id = ? AND is_draft = ? AND uid <= ${LAST_OWN_UID}`,
  );
  let latestTurn: Promise<void> = Promise.resolve();

  /** One after another, or an older version would come after the newer one and stay. */
  function inTurn(work: () => Promise<void>): Promise<void> {
    latestTurn = latestTurn.then(work).catch((error: unknown) => {
      // On a full disk, for example. The next call puts it right.
      log(`a waiting message could not be shown: ${error instanceof Error ? error.name : 'error'}`);
    });
    return latestTurn;
  }

  async function ingest(mailbox: MailboxRef, uidValidity: string, uid: number, source: Buffer, isDraft: boolean) {
    const flags = { isRead: true, isStarred: false, isDraft };
    const message = { uid, flags, receivedMs: now(), part: 'whole' as const, source };
    publish(await store.ingest(mailbox, uidValidity, [message]));
  }

  return {
    /** Shows what waits for this folder, and nothing that waits no more. */
    show: (accountId: string, role: Role, waiting: () => WaitingCopy[]): Promise<void> =>
      inTurn(async () => {
        const path = store.folders(accountId).find(({ key }) => key === role)?.path;
        // The first look at the server will tell its folders.
        if (path === undefined) return;
        const mailbox = { accountId, path };
        const uidValidity = store.progress(mailbox)?.uidValidity ?? '0';
        const shown = ownCopies.all(accountId, +(role === 'drafts'));
        const kept = new Set<number>();
        for (const { name, source, older } of waiting()) {
          const uid = uidOf(name);
          kept.add(uid);
          if (!shown.some((copy) => copy.uid === uid && copy.path === path)) {
            const text = source();
            if (!text) continue;
            await ingest(mailbox, uidValidity, uid, text, role === 'drafts');
          }
          const hidden = older.filter((copy) => copy.path === path && copy.uidValidity === uidValidity);
          const uids = hidden.map((copy) => copy.uid);
          if (uids.length > 0) publish(store.supersede(mailbox, uid, uids));
        }
        // Last, so that a conversation does not leave the list for a moment. Another folder may have had this role before.
        for (const copy of shown) {
          if (copy.path === path && kept.has(copy.uid)) continue;
          publish(store.removeCopies({ accountId, path: copy.path }, [copy.uid]));
        }
      }),

    /** The server has it, under a number that it may not have told: then it is zero. */
    settle: (accountId: string, name: string, { path, uidValidity, uid }: ServerCopy): Promise<void> =>
      inTurn(async () => {
        const mailbox = { accountId, path };
        const isTold = uid > 0;
        const uids = new Map([[uidOf(name), isTold ? uid : null]]);
        publish(store.moveCopies(mailbox, mailbox, isTold ? uidValidity : null, uids));
      }),
  };
}
