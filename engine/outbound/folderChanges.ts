/** Creates, renames and deletes folders. All of it needs a connection: none of it can be guessed. */
import type { ImapFlow } from 'imapflow';
import { isWellKnownRole } from '../../src/engine/mail.ts';
import { archivesByLabel, describeFolders } from '../server/folders.ts';
import { ask, deleteMailbox, moveMessages, renameMailbox, search } from '../server/mailboxCommands.ts';
import type { AccountSession, DiscoveredFolder, Engine } from '../types.ts';
import { DONE, refuse, type Verdict } from './verdict.ts';

const MOVED_AT_ONCE = 500;

export function createFolderChanges({ store, publish }: Pick<Engine, 'store' | 'publish'>) {
  const readTree = async (client: ImapFlow, accountId: string) =>
    publish(store.saveFolders(accountId, describeFolders(await client.list(), archivesByLabel(client))));

  /** A custom folder, or why it may not be touched. */
  function customFolder(accountId: string, path: string): DiscoveredFolder | string {
    const folder = store.folders(accountId).find((one) => one.path === path);
    if (!folder) return 'not_found: there is no such folder';
    return isWellKnownRole(folder.key) ? `refused: "${folder.displayName}" is a system folder` : folder;
  }

  return {
    create(session: AccountSession, name: string, parent?: string): Promise<Verdict> {
      return session.withImap(async (client) => {
        const path = childPath(client, parent, name);
        if (path === undefined) return refuse('refused: this cannot be the name of a folder');
        const { created } = await ask(client, () => client.mailboxCreate(path));
        if (!created) return refuse('refused: a folder with this name exists already');
        await readTree(client, session.config.account_id);
        return DONE;
      });
    },

    async rename(session: AccountSession, path: string, newName: string): Promise<Verdict> {
      const accountId = session.config.account_id;
      const folder = customFolder(accountId, path);
      if (typeof folder === 'string') return refuse(folder);
      return session.withImap(async (client) => {
        const separator = separatorOf(client);
        const parent = path.includes(separator) ? path.slice(0, path.lastIndexOf(separator)) : undefined;
        const newPath = childPath(client, parent, newName);
        if (newPath === undefined) return refuse('refused: this cannot be the name of a folder');
        if (newPath === path) return DONE;
        const affected = store
          .folders(accountId)
          .map((one) => one.path)
          .filter((one) => one === path || one.startsWith(path + separator));
        await renameMailbox(client, path, newPath);
        await readTree(client, accountId);
        // The server keeps the numbers of the messages, so nothing has to be fetched again.
        for (const old of affected) {
          const from = { accountId, path: old };
          const to = { accountId, path: newPath + old.slice(path.length) };
          const progress = store.progress(from);
          const uids = new Map([...store.knownUids(from).keys()].map((uid) => [uid, uid] as const));
          if (progress) {
            publish(store.saveProgress(to, progress));
            publish(store.moveCopies(from, to, progress.uidValidity, uids));
          }
          publish(store.forgetMailbox(from));
        }
        return DONE;
      });
    },

    /** The folder goes, its mail stays: it is in the Trash afterwards. */
    async delete(session: AccountSession, path: string): Promise<Verdict> {
      const accountId = session.config.account_id;
      const folder = customFolder(accountId, path);
      if (typeof folder === 'string') return refuse(folder);
      if (store.folders(accountId).some((one) => one.parentPath === path)) {
        return refuse('refused: this folder holds other folders');
      }
      if (folder.selectable) {
        const trash = await session.pathOfRole('trash');
        const isEmpty = await session.withImap(async (client) => {
          const uids = await search(client, {});
          for (let at = 0; at < uids.length; at += MOVED_AT_ONCE) {
            const slice = uids.slice(at, at + MOVED_AT_ONCE);
            const { uidValidity, uidMap } = await moveMessages(client, slice, trash);
            const moved = new Map(slice.map((uid) => [uid, uidMap.get(uid) ?? null]));
            publish(store.moveCopies({ accountId, path }, { accountId, path: trash }, uidValidity, moved));
          }
          return (await search(client, {})).length === 0;
        }, path);
        if (!isEmpty) return refuse('refused: new mail has arrived in this folder');
      }
      return session.withImap(async (client) => {
        await deleteMailbox(client, path);
        publish(store.forgetMailbox({ accountId, path }));
        await readTree(client, accountId);
        return DONE;
      });
    },
  };
}

const separatorOf = (client: ImapFlow): string => client.namespace?.delimiter || '/';

function childPath(client: ImapFlow, parent: string | undefined, name: string): string | undefined {
  const separator = separatorOf(client);
  const trimmed = name.trim();
  if (!trimmed || trimmed.includes(separator) || /\p{Cc}/u.test(trimmed)) return undefined;
  return parent ? `${parent}${separator}${trimmed}` : trimmed;
}
