/** Creates, renames and deletes folders. All of it needs a connection: none of it can be guessed. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { ImapFlow } from 'imapflow';
import { AGENT_REFUSALS, REFUSALS } from '../../src/engine/failures.ts';
import { areGoogleLabels, isWellKnownRole } from '../../src/engine/mail.ts';
import { move } from '../../src/engine/tasks.ts';
import { isRefusedName } from '../server/failures.ts';
import { describeFolders } from '../server/folders.ts';
import { isGoogle, openMailbox } from '../server/imapClient.ts';
import { ask, deleteMailbox, moveMessages, renameMailbox, search } from '../server/mailboxCommands.ts';
import type { DiscoveredFolder, ServerCopy } from '../store/types.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';
import { isAnswer } from './attempts.ts';
import type { ChangeQueue } from './changeQueue.ts';
import { DONE, refuse, type Verdict } from './verdict.ts';

const MOVED_AT_ONCE = 500;
/** A server that has hung up soon lets us in again, if the line is well. */
const BACK_WITHIN_MS = 10_000;
const LOOK_WITHIN_MS = 10_000;
const NO_FOLDER = { ok: false, error: 'not_found: there is no such folder' } as const;

export interface FolderChangePorts {
  engine: Pick<Engine, 'store' | 'database' | 'publish' | 'after'>;
  /** Brings mail back into a folder that was to be deleted, also after a crash or a loss of the connection. */
  returns: Pick<ChangeQueue, 'hold' | 'heldFolders' | 'release' | 'drop'>;
  /** Settles when the server has been asked for what waits, or takes long. */
  changesTried(accountId: string): Promise<unknown>;
}

export function createFolderChanges({ engine, returns, changesTried }: FolderChangePorts) {
  const { store, database, publish, after } = engine;
  /** Folders whose deletion is under way. */
  const leaving = new Set<string>();
  const leavingKey = (accountId: string, path: string) => `${accountId}\0${path}`;

  const messagesIn = database
    .prepare<[accountId: string, path: string, uidValidity: string], [number, string]>(
      `SELECT uid, message_id FROM known_copy JOIN mailbox USING (mailbox_id) JOIN message ON row_id = message_row
       WHERE mailbox.account_id = ? AND path = ? AND uid_validity = ?`,
    )
    .raw();
  /** The messages of a folder that lie in another one too. What is there may be deleted at any time, or is already. */
  const kept = database
    .prepare<[accountId: string, path: string, uidValidity: string], number>(
      `SELECT here.uid FROM known_copy AS here JOIN mailbox USING (mailbox_id)
       WHERE account_id = ? AND path = ? AND uid_validity = ? AND EXISTS (
         SELECT 1 FROM known_copy AS other JOIN mailbox AS place USING (mailbox_id)
         JOIN account_folder AS folder ON folder.account_id = place.account_id AND scope_key = place.path
         WHERE other.message_row = here.message_row AND other.mailbox_id <> here.mailbox_id AND other.uid > 0
           AND role NOT IN ('trash', 'spam'))`,
    )
    .pluck();

  async function readTree(client: ImapFlow, accountId: string) {
    const listed = await client.list();
    publish(store.saveFolders(accountId, describeFolders(listed)));
    return listed;
  }

  /** A custom folder, or why it may not be touched. */
  function customFolder(accountId: string, path: string): DiscoveredFolder | string {
    const folder = store.folders(accountId).find((one) => one.path === path);
    if (!folder) return NO_FOLDER.error;
    return isWellKnownRole(folder.key) ? `refused: "${folder.displayName}" is a system folder` : folder;
  }

  /** Where the mail of a deleted folder goes. That of a label is there already, or is archived. */
  const refugeRole = (accountId: string) => (areGoogleLabels(store.folders(accountId)) ? 'archive' : 'trash');

  /** Servers hang up on all who have a folder open that goes, and our own look at it may be among them. */
  function backOnline(session: AccountSession): Promise<void> {
    if (session.isOnline()) return Promise.resolve();
    return new Promise((resolve) => {
      const end = () => {
        cancel();
        stopListening();
        resolve();
      };
      const cancel = after(BACK_WITHIN_MS, end);
      const stopListening = session.onOnline(async () => end());
    });
  }

  /** What was asked for is done by now, whatever becomes of this. The next look reads the folders too. */
  async function settle(session: AccountSession, work: (client: ImapFlow) => Promise<unknown>): Promise<void> {
    const settleNow = async () => {
      await backOnline(session);
      await session.withImap(async (client) => {
        await work(client);
        await readTree(client, session.config.account_id);
      });
    };
    await settleNow()
      .catch(settleNow)
      .catch(() => {});
  }

  /** A line that breaks may take the answer with it. Then only another one can tell whether the server has done it. */
  async function change(
    session: AccountSession,
    work: (client: ImapFlow) => Promise<unknown>,
    isDone: (paths: ReadonlySet<string>) => boolean,
  ): Promise<void> {
    let isAsked = false;
    try {
      await session.withImap((client) => {
        isAsked = true;
        return work(client);
      });
    } catch (error) {
      if (!isAsked || isAnswer(error)) throw error;
      await backOnline(session);
      const listed = await session
        .withImap((client) => client.list())
        .catch(() => Promise.reject(new ServerFailure('offline', REFUSALS.lost_answer)));
      if (!isDone(new Set(listed.map((one) => one.path)))) throw error;
    }
  }

  return {
    async create(session: AccountSession, name: string, parent?: string): Promise<Verdict> {
      const accountId = session.config.account_id;
      // Many servers would make the missing one as well.
      if (parent !== undefined && !store.folders(accountId).some(({ path }) => path === parent)) return NO_FOLDER;
      const path = await session.withImap(async (client) => childPath(client, parent, name));
      if (path === undefined) return refuse(REFUSALS.folder_name);
      const isThere = async (client: ImapFlow) => (await readTree(client, accountId)).some((one) => one.path === path);
      // Another device may have made one.
      if (await session.withImap(isThere)) return refuse(REFUSALS.folder_exists);
      let isMade = false;
      await change(
        session,
        async (client) => void (isMade = (await named(ask(client, () => client.mailboxCreate(path)))).created),
        (paths) => paths.has(path),
      );
      return session.withImap(async (client) => {
        if (!isMade) {
          // A busy server says so now and then of the very one that it has just made. To others "archive" is "Archive".
          if (!(await isThere(client))) return refuse(REFUSALS.folder_exists);
          await client.mailboxSubscribe(path);
        }
        await readTree(client, accountId);
        return DONE;
      });
    },

    async rename(session: AccountSession, path: string, newName: string): Promise<Verdict> {
      const accountId = session.config.account_id;
      const folder = customFolder(accountId, path);
      if (typeof folder === 'string') return refuse(folder);
      const { newPath, separator, listed } = await session.withImap(async (client) => {
        const separator = separatorOf(client);
        const parent = path.includes(separator) ? path.slice(0, path.lastIndexOf(separator)) : undefined;
        return { newPath: childPath(client, parent, newName), separator, listed: await client.list() };
      });
      if (newPath === undefined) return refuse(REFUSALS.folder_name);
      if (newPath === path) return DONE;
      const isWithin = (one: string) => one === path || one.startsWith(path + separator);
      const affected = store
        .folders(accountId)
        .map((one) => one.path)
        .filter(isWithin);
      const renamed = (old: string) => newPath + old.slice(path.length);
      await change(
        session,
        (client) => named(renameMailbox(client, path, newPath)),
        (paths) => paths.has(newPath) && !paths.has(path),
      );
      await settle(session, async (client) => {
        // Servers leave the subscriptions at the old names, and the folders would count as hidden.
        for (const { path: old } of listed.filter((one) => one.subscribed && isWithin(one.path))) {
          await client.mailboxSubscribe(renamed(old));
          await client.mailboxUnsubscribe(old);
        }
      });
      // The server keeps the numbers of the messages, so nothing has to be fetched again.
      for (const old of affected) {
        const from = { accountId, path: old };
        const to = { accountId, path: renamed(old) };
        const progress = store.progress(from);
        const uids = new Map([...store.knownUids(from).keys()].map((uid) => [uid, uid] as const));
        if (progress) {
          publish(store.saveProgress(to, progress));
          publish(store.moveCopies(from, to, progress.uidValidity, uids));
        }
        publish(store.forgetMailbox(from));
      }
      return DONE;
    },

    /**
     * The folder goes, its mail stays: it is in the Trash afterwards. Of a label only the name goes. What is known to lie
     * nowhere else is archived then, which changes nothing where all mail is kept anyway.
     */
    async delete(session: AccountSession, path: string, onlyEmpty = false): Promise<Verdict> {
      const accountId = session.config.account_id;
      const folder = customFolder(accountId, path);
      if (typeof folder === 'string') return refuse(folder);
      if (store.folders(accountId).some((one) => one.parentPath === path)) {
        return refuse(REFUSALS.holds_folders);
      }
      const role = refugeRole(accountId);
      const refuge = await session.pathOfRole(role);
      // What the store knows surely finds its way back. Nobody waits for a large folder to be read that is to go.
      const isRead = store.progress({ accountId, path })?.isComplete;
      const looked = session.synchronise(isRead ? path : undefined).catch(() => {});
      await Promise.race([looked, sleep(LOOK_WITHIN_MS, undefined, { ref: false })]);
      const isAllMail = store.folders(accountId).some((one) => one.path === refuge && one.key === 'archive');
      const homeless = async (client: ImapFlow) => {
        // All of it lies there already, and a move out of its last label may be the end of a message.
        if (isAllMail && isGoogle(client)) return [];
        const uids = await search(client, {});
        if (role === 'trash') return uids;
        const others = new Set(kept.all(accountId, path, String(openMailbox(client).uidValidity)));
        return uids.filter((uid) => !others.has(uid));
      };
      const holdReturn = (messageId: string, place: ServerCopy) => ({
        accountId,
        messageId,
        task: move(messageId, { custom: path }, role),
        places: [place],
      });
      const clear = async (client: ImapFlow) => {
        if (onlyEmpty && (await search(client, {})).length > 0) {
          throw new ServerFailure('refused', AGENT_REFUSALS.not_empty);
        }
        const here = String(openMailbox(client).uidValidity);
        const known = new Map(messagesIn.all(accountId, path, here));
        const uids = await homeless(client);
        for (let at = 0; at < uids.length; at += MOVED_AT_ONCE) {
          const slice = uids.slice(at, at + MOVED_AT_ONCE);
          const [own, strangers] = [true, false].map((is) => slice.filter((uid) => known.has(uid) === is));
          returns.hold(own!.map((uid) => holdReturn(known.get(uid)!, { path, uidValidity: here, uid })));
          const { uidValidity, uidMap } = await moveMessages(client, slice, refuge);
          // One that the store has never seen has no name but its new number.
          const numbers = strangers!.flatMap((uid) => uidMap.get(uid) ?? []);
          const there = { path: refuge, uidValidity: uidValidity ?? '' };
          returns.hold(numbers.map((uid) => holdReturn(`${refuge}/${uid}`, { ...there, uid })));
          const moved = new Map(slice.map((uid) => [uid, uidMap.get(uid) ?? null]));
          publish(store.moveCopies({ accountId, path }, { accountId, path: refuge }, uidValidity, moved));
        }
      };
      /** As far as is known. */
      let isThere = true;
      // Opened anew, it also shows what has come at the last moment, or what another device has made in its place.
      const lookOnceMore = async (client: ImapFlow) => {
        if (folder.selectable) {
          await client.mailboxOpen(path, { readOnly: true });
          if ((await homeless(client)).length > 0) throw new ServerFailure('refused', REFUSALS.new_mail);
        }
        isThere = false;
      };
      leaving.add(leavingKey(accountId, path));
      try {
        if (folder.selectable) await session.withImap(clear, path);
        await change(
          session,
          (client) => deleteMailbox(client, path, () => lookOnceMore(client)),
          (paths) => !(isThere = paths.has(path)),
        );
      } catch (error) {
        // Where nobody knows, the next connection tells.
        if (isThere || isAnswer(error)) {
          returns.release(accountId, path);
          await changesTried(accountId);
        }
        throw error;
      } finally {
        leaving.delete(leavingKey(accountId, path));
      }
      returns.drop(accountId, path, role);
      publish(store.forgetMailbox({ accountId, path }));
      await settle(session, (client) => client.mailboxUnsubscribe(path));
      return DONE;
    },

    /** Finds out what has become of deletions that broke off. */
    async finishDeletions(session: AccountSession): Promise<void> {
      const accountId = session.config.account_id;
      const isOpen = (path: string) => !leaving.has(leavingKey(accountId, path));
      if (!returns.heldFolders(accountId).some(isOpen)) return;
      const listed = await session.withImap((client) => readTree(client, accountId));
      const paths = new Set(listed.map((one) => one.path));
      for (const path of returns.heldFolders(accountId).filter(isOpen)) {
        if (paths.has(path)) returns.release(accountId, path);
        else returns.drop(accountId, path, refugeRole(accountId));
      }
    },
  };
}

/** Says of a refused name in our words that it is one. */
async function named<Answer>(work: Promise<Answer>): Promise<Answer> {
  try {
    return await work;
  } catch (error) {
    throw isRefusedName(error) ? new ServerFailure('refused', REFUSALS.folder_name) : error;
  }
}

const separatorOf = (client: ImapFlow): string => client.namespace?.delimiter || '/';

/** `name` comes from a page as it is. */
function childPath(client: ImapFlow, parent: string | undefined, name: unknown): string | undefined {
  const separator = separatorOf(client);
  const trimmed = typeof name === 'string' ? name.trim() : '';
  if (!trimmed || trimmed.includes(separator) || /[\p{Cc}\p{Zl}\p{Zp}]/u.test(trimmed)) return undefined;
  return parent ? `${parent}${separator}${trimmed}` : trimmed;
}
