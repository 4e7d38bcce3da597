/** Keeps the exact bytes of each draft here, and one copy of it in the server's Drafts folder. */
import { createHash } from 'node:crypto';
import type { ImapFlow } from 'imapflow';
import type { MailTaskOp } from '../../src/engine/tasks.ts';
import { ask, deleteMessages, search } from '../server/mailboxCommands.ts';
import type { AccountSession, Engine, ServerCopy } from '../types.ts';
import { isFinal } from './messageChanges.ts';
import { textOf } from './verdict.ts';

export interface StoredDraft {
  account_id: string;
  draft_id: string;
  /** Null once the user has thrown the draft away and its copy on the server is still to go. */
  rfc822: Buffer | null;
  sha256: string | null;
  /** The address to send as, where the message itself names none; null for the mailbox's own. */
  from_identity: string | null;
  uploaded_sha256: string | null;
  copies_json: string;
}

/** Far from the numbers by which the store itself marks copies whose place is not known yet. */
const FIRST_LOCAL_UID = 2 ** 40;

export type Drafts = ReturnType<typeof createDrafts>;

export const sha256Hex = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/** What every message that the composer writes for this draft has in its Message-ID. */
export const draftStamp = (draftId: string): string => `tavren-draft-id.${draftId}@`;

/** Lists a change that failed for good where the user sees it. */
export type Announce = (accountId: string, kind: MailTaskOp, error: string) => void;

export function createDrafts(engine: Engine, announce: Announce) {
  const { store, queue: db } = engine;
  const one = db.prepare<[string, string], StoredDraft>('SELECT * FROM draft WHERE account_id = ? AND draft_id = ?');
  const save = db.prepare(
    `INSERT INTO draft (account_id, draft_id, rfc822, sha256, from_identity) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET rfc822 = excluded.rfc822, sha256 = excluded.sha256,
       from_identity = excluded.from_identity`,
  );
  const discard = db.prepare(
    `INSERT INTO draft (account_id, draft_id) VALUES (?, ?)
     ON CONFLICT DO UPDATE SET rfc822 = NULL, sha256 = NULL, uploaded_sha256 = NULL`,
  );
  const unsettled = db.prepare<[string], StoredDraft>(
    'SELECT * FROM draft WHERE account_id = ? AND (rfc822 IS NULL OR sha256 IS NOT uploaded_sha256) ORDER BY rowid',
  );
  const settle = db.prepare(
    'UPDATE draft SET uploaded_sha256 = ?, copies_json = ? WHERE account_id = ? AND draft_id = ?',
  );
  const forget = db.prepare('DELETE FROM draft WHERE account_id = ? AND draft_id = ? AND rfc822 IS NULL');

  const draftsPath = (accountId: string) => store.folders(accountId).find(({ key }) => key === 'drafts')?.path;

  /** Shows a draft in the store before the server has it. */
  async function showLocally({ account_id, draft_id, rfc822, ...draft }: StoredDraft): Promise<void> {
    const path = draftsPath(account_id);
    if (path === undefined || !rfc822) return;
    // Below zero stands for a number that the server has yet to give.
    const uid = -(FIRST_LOCAL_UID + Number.parseInt(sha256Hex(rfc822).slice(0, 8), 16));
    const uidValidity = store.progress({ accountId: account_id, path })?.uidValidity ?? '0';
    const copies = JSON.parse(draft.copies_json) as ServerCopy[];
    if (copies.some((copy) => copy.uid === uid)) return;
    // Server copies stay noted: they are still to be deleted there.
    const real = copies.filter((copy) => copy.uid > 0);
    settle.run(draft.uploaded_sha256, JSON.stringify([...real, { path, uidValidity, uid }]), account_id, draft_id);
    await ingest(account_id, { path, uidValidity, uid }, rfc822, true);
    hide(account_id, copies);
  }

  /** Shows a copy at once. Should that fail, the next synchronisation finds it on the server. */
  async function ingest(accountId: string, copy: ServerCopy, source: Buffer, isDraft: boolean): Promise<void> {
    const flags = { isRead: true, isStarred: false, isDraft };
    const message = { uid: copy.uid, flags, receivedMs: engine.now(), sizeBytes: source.length, source };
    try {
      const mailbox = { accountId, path: copy.path };
      engine.publish(await store.ingest(mailbox, copy.uidValidity, [{ ...message, part: 'whole' }]));
    } catch (error) {
      engine.log(`a saved message could not be shown: ${error instanceof Error ? error.name : 'error'}`);
    }
  }

  function hide(accountId: string, copies: ServerCopy[]): void {
    for (const { path, uid } of copies) engine.publish(store.removeCopies({ accountId, path }, [uid]));
  }

  const copiesOf = (accountId: string, draftId: string): ServerCopy[] =>
    JSON.parse(one.get(accountId, draftId)?.copies_json ?? '[]') as ServerCopy[];

  async function upload(session: AccountSession, draft: StoredDraft, source: Buffer): Promise<void> {
    const { account_id, draft_id } = draft;
    const path = await session.pathOfRole('drafts');
    const old = copiesOf(account_id, draft_id);
    const copy = await session.withImap(async (client) => {
      const uidValidity = client.mailbox ? String(client.mailbox.uidValidity) : '';
      const { uid } = await ask(client, () => client.append(path, source, ['\\Draft', '\\Seen']));
      // Only now that the new copy is there, and known, may the old ones go.
      if (uid) await deleteCopies(client, path, draft_id, old, uid);
      return uid ? { path, uidValidity, uid } : undefined;
    }, path);
    settle.run(draft.sha256, JSON.stringify(copy ? [copy] : old), account_id, draft_id);
    if (!copy) {
      await session.synchronise(path);
      return;
    }
    // In this order the conversation changes in the user's list, and does not leave it for a moment.
    await ingest(account_id, copy, source, true);
    hide(account_id, old);
  }

  async function deleteFromServer(session: AccountSession, draftId: string, copies: ServerCopy[]): Promise<void> {
    const path = await session.pathOfRole('drafts');
    const deleted = await session.withImap((client) => deleteCopies(client, path, draftId, copies), path);
    hide(session.config.account_id, [...copies, ...deleted]);
  }

  return {
    get: (accountId: string, draftId: string): StoredDraft | undefined => one.get(accountId, draftId),

    /** The draft is safe when this returns. */
    async save(accountId: string, draftId: string, source: Buffer, fromIdentity: string | undefined): Promise<void> {
      save.run(accountId, draftId, source, sha256Hex(source), fromIdentity ?? null);
      if (!engine.accounts.get(accountId)?.isOnline()) await showLocally(one.get(accountId, draftId)!);
    },

    discard(accountId: string, draftId: string): void {
      const copies = copiesOf(accountId, draftId);
      discard.run(accountId, draftId);
      hide(accountId, copies);
    },

    /** Brings the server's Drafts folder to what is here. `isBusy` names drafts that are being sent right now. */
    async synchronise(session: AccountSession, isBusy: (draftId: string) => boolean): Promise<void> {
      const accountId = session.config.account_id;
      for (const draft of unsettled.all(accountId)) {
        const { draft_id, rfc822, sha256 } = draft;
        if (isBusy(draft_id)) continue;
        try {
          if (rfc822) await upload(session, draft, rfc822);
          else await deleteFromServer(session, draft_id, copiesOf(accountId, draft_id));
        } catch (error) {
          if (!isFinal(error)) throw error;
          // Asked again only for other bytes; these are still here, and the user is told.
          settle.run(sha256, draft.copies_json, accountId, draft_id);
          announce(accountId, rfc822 ? 'save_draft' : 'discard_draft', textOf(error));
        }
        // One that was thrown away during its upload has a new copy, which is still to be deleted.
        if (!rfc822) forget.run(accountId, draft_id);
      }
    },

    deleteFromServer,
    hasWork: (accountId: string): boolean => unsettled.get(accountId) !== undefined,
    ingest,
  };
}

/** Deletes the copies of one draft, found by their numbers and by the draft's id, except the one to keep. */
async function deleteCopies(
  client: ImapFlow,
  path: string,
  draftId: string,
  copies: ServerCopy[],
  keepUid?: number,
): Promise<ServerCopy[]> {
  const uidValidity = client.mailbox ? String(client.mailbox.uidValidity) : '';
  // The composer's messages carry the stamp, answers to invitations the id alone.
  const named = [draftStamp(draftId), `<${draftId}@`].map((text) => ({ header: { 'message-id': text } }));
  const stamped = await search(client, { or: named });
  const known = copies
    .filter((copy) => copy.uid > 0 && copy.path === path && copy.uidValidity === uidValidity)
    .map(({ uid }) => uid);
  const uids = [...new Set([...stamped, ...known])].filter((uid) => uid !== keepUid);
  if (uids.length > 0) await deleteMessages(client, uids);
  return uids.map((uid) => ({ path, uidValidity, uid }));
}
