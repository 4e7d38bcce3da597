/**
 * Mail that lies on this computer alone. Its exact bytes are kept beside the store: no server has them, so neither a
 * rebuilt store nor a deleted import file may lose them. In the store it stands in mailboxes of our own.
 */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isPlatformShapedAccountId, type AccountConfig } from '../../src/engine/accounts.ts';
import { folderKey, isWellKnownRole } from '../../src/engine/mail.ts';
import type { FlagTask, MessageTask } from '../../src/engine/tasks.ts';
import { LOCAL_MAILBOX_PREFIX, type MessageFlags } from '../store/types.ts';
import { sha256Hex } from '../system/digest.ts';
import type { Engine } from '../types.ts';
import { headerOf } from './mailFiles.ts';

export const IMPORTED_PATH = `${LOCAL_MAILBOX_PREFIX}imported`;
/** Our numbers are never given twice, so there is one generation of them. */
const GENERATION = '1';
const RESTORED_AT_ONCE = 200;
/** Each is a write to the disk, and a message may be large. */
const REMOVED_AT_ONCE = 20;

export const isLocalPath = (path: string) => path.startsWith(LOCAL_MAILBOX_PREFIX);

export interface LocalMessage {
  source: Buffer;
  flags: MessageFlags;
  receivedMs: number;
}

interface ImportedRow {
  uid: number;
  path: string;
  is_read: number;
  is_starred: number;
  is_draft: number;
  received_ms: number;
}

interface LocalCopy {
  path: string;
  uid: number;
  is_read: number;
  is_starred: number;
  is_draft: number;
}

/** "done" and a refusal end the change; "also_on_server" means that the server's copies are still to be changed. */
export type LocalOutcome = 'done' | 'also_on_server' | { refusal: string };

export function createImportedMail({
  store,
  database,
  queue,
  publish,
}: Pick<Engine, 'store' | 'database' | 'queue' | 'publish'>) {
  const insert = queue.prepare(
    `INSERT OR IGNORE INTO imported (account_id, digest, path, is_read, is_starred, is_draft, received_ms)
     VALUES (?, ?, '${IMPORTED_PATH}', ?, ?, ?, ?)`,
  );
  const insertSource = queue.prepare('INSERT INTO imported_source (uid, rfc822) VALUES (?, ?)');
  const rowsOf = queue.prepare<[string], ImportedRow>('SELECT * FROM imported WHERE account_id = ? ORDER BY uid');
  const sourceOf = queue.prepare<[number], { rfc822: Buffer }>('SELECT rfc822 FROM imported_source WHERE uid = ?');
  const setFlags = queue.prepare('UPDATE imported SET is_read = ?, is_starred = ? WHERE uid = ?');
  const setPath = queue.prepare('UPDATE imported SET path = ? WHERE uid = ?');
  const deleteRow = queue.prepare('DELETE FROM imported WHERE uid = ?');
  const deleteSource = queue.prepare('DELETE FROM imported_source WHERE uid = ?');
  const copies = database.prepare<[string, string], LocalCopy>(
    `SELECT path, uid, copy.is_read, copy.is_starred, copy.is_draft FROM message
     JOIN known_copy AS copy ON message_row = row_id JOIN mailbox USING (mailbox_id)
     WHERE message_id = ? AND message.account_id = ? ORDER BY mailbox_id, uid`,
  );

  /** Brings messages from beside the store into it. */
  async function show(accountId: string, rows: ImportedRow[]): Promise<void> {
    store.showLocalFolder(accountId, IMPORTED_PATH, 'Imported');
    for (const path of new Set(rows.map((row) => row.path))) {
      const messages = rows
        .filter((row) => row.path === path)
        .flatMap(({ uid, is_read, is_starred, is_draft, received_ms }) => {
          const source = sourceOf.get(uid)?.rfc822;
          const flags = { isRead: !!is_read, isStarred: !!is_starred, isDraft: !!is_draft };
          const message = { uid, flags, receivedMs: received_ms, part: 'whole' as const };
          return source ? [{ ...message, source }] : [];
        });
      publish(await store.ingest({ accountId, path }, GENERATION, messages));
    }
  }

  const deleteRows = queue.transaction((uids: number[]) => {
    for (const uid of uids) {
      deleteRow.run(uid);
      deleteSource.run(uid);
    }
  });

  function remove(accountId: string, path: string, uids: number[]): void {
    publish(store.removeCopies({ accountId, path }, uids));
    deleteRows(uids);
  }

  function showFlags(accountId: string, here: LocalCopy[], task: FlagTask): void {
    for (const { path, uid, ...copy } of here) {
      const isRead = task.op === 'set_unread' ? !task.unread : copy.is_read !== 0;
      const isStarred = task.op === 'set_starred' ? task.starred : copy.is_starred !== 0;
      const flags = { isRead, isStarred, isDraft: copy.is_draft !== 0 };
      publish(store.setFlags({ accountId, path }, new Map([[uid, flags]])));
      setFlags.run(+isRead, +isStarred, uid);
    }
  }

  function move(accountId: string, here: LocalCopy[], key: string): LocalOutcome {
    const path = isLocalPath(key) ? key : LOCAL_MAILBOX_PREFIX + key;
    if (path !== IMPORTED_PATH && !isWellKnownRole(key)) {
      return { refusal: 'refused: imported mail lies on this computer only, and this folder on the server' };
    }
    for (const copy of here) {
      const [from, to] = [copy.path, path].map((one) => ({ accountId, path: one }));
      if (copy.path === path) continue;
      publish(store.moveCopies(from!, to!, GENERATION, new Map([[copy.uid, copy.uid]])));
      setPath.run(path, copy.uid);
    }
    return 'done';
  }

  return {
    /** Answers how many of them were not here yet. */
    async add(accountId: string, messages: LocalMessage[]): Promise<number> {
      const rows: ImportedRow[] = [];
      queue.transaction(() => {
        for (const { source, flags, receivedMs } of messages) {
          const [is_read, is_starred, is_draft] = [+flags.isRead, +flags.isStarred, +flags.isDraft];
          const values = [is_read, is_starred, is_draft, Math.round(receivedMs)];
          const { changes, lastInsertRowid } = insert.run(accountId, digestOf(source), ...values);
          if (changes === 0) continue;
          const uid = Number(lastInsertRowid);
          insertSource.run(uid, source);
          rows.push({ uid, path: IMPORTED_PATH, is_read, is_starred, is_draft, received_ms: values[3]! });
        }
      })();
      if (rows.length > 0) await show(accountId, rows);
      return rows.length;
    },

    /** Shows what is kept here and missing in the store: an import was cut off, or the store is a new one. */
    async restore(accountId: string, signal: AbortSignal): Promise<void> {
      const kept = rowsOf.all(accountId);
      const known = new Map<string, ReadonlyMap<number, unknown>>();
      const missing = kept.filter(({ path, uid }) => {
        if (!known.has(path)) known.set(path, store.knownUids({ accountId, path }));
        return !known.get(path)!.has(uid);
      });
      for (let at = 0; at < missing.length && !signal.aborted; at += RESTORED_AT_ONCE) {
        await show(accountId, missing.slice(at, at + RESTORED_AT_ONCE));
      }
    },

    /** The user changes a message. Nothing, when no copy of it lies here. */
    change(accountId: string, task: MessageTask): LocalOutcome | undefined {
      const all = copies.all(task.message_id, accountId);
      const here = all.filter(({ path }) => isLocalPath(path));
      const isOnServer = here.length < all.length;
      const target = task.op === 'move' ? folderKey(task.to) : task.op === 'add_label' ? folderKey(task.label) : '';
      if (isOnServer && isLocalPath(target)) {
        return { refusal: 'refused: this folder holds imported mail only' };
      }
      if (here.length === 0) return undefined;
      switch (task.op) {
        case 'set_unread':
        case 'set_starred':
          showFlags(accountId, here, task);
          return isOnServer ? 'also_on_server' : 'done';
        case 'archive':
        case 'move': {
          const from = task.op === 'move' && task.from !== undefined ? folderKey(task.from) : undefined;
          const key = task.op === 'archive' ? task.op : target;
          if (!isOnServer) return move(accountId, here, key);
          // What was imported goes along, and stays should another device delete the copy on the server.
          const leaving = here.filter(({ path }) =>
            [undefined, path, path.slice(LOCAL_MAILBOX_PREFIX.length)].includes(from),
          );
          if (from === IMPORTED_PATH && !isWellKnownRole(key)) {
            for (const { path, uid } of leaving) remove(accountId, path, [uid]);
          } else move(accountId, leaving, isWellKnownRole(key) ? key : IMPORTED_PATH);
          return 'also_on_server';
        }
        case 'add_label':
        case 'remove_label':
          if (isOnServer) {
            if (!isLocalPath(folderKey(task.label))) return 'also_on_server';
            for (const { path, uid } of here) remove(accountId, path, [uid]);
            return 'done';
          }
          // The move to the Inbox that follows takes it out of there.
          if (task.op === 'remove_label' && task.label === 'spam') return 'done';
          return { refusal: 'refused: imported mail lies on this computer only and has no labels' };
      }
    },

    emptyTrash(accountId: string): void {
      const path = `${LOCAL_MAILBOX_PREFIX}trash`;
      const spared = store.shownElsewhere({ accountId, path });
      const uids = [...store.knownUids({ accountId, path }).keys()].filter((uid) => !spared.includes(uid));
      if (uids.length > 0) remove(accountId, path, uids);
    },

    /** The exact message, for its attachments and for export. */
    source(accountId: string, messageId: string): Buffer | undefined {
      const copy = copies.all(messageId, accountId).find(({ path }) => isLocalPath(path));
      return copy && sourceOf.get(copy.uid)?.rfc822;
    },

    /**
     * Under which other ids a mailbox in the cloud was here before. Somebody else who has linked the same one must not see what
     * this person has imported.
     */
    formerIds({ account_id: accountId, email, oauth }: AccountConfig): string[] {
      if (oauth?.mode !== 'platform_brokered' || !oauth.person) return [];
      const names = JSON.stringify([oauth.person, oauth.provider, email.toLowerCase()]);
      const digest = createHash('sha256').update(names).digest('base64url');
      queue
        .prepare('INSERT OR REPLACE INTO cloud_mailbox (account_id, digest, person_sha256) VALUES (?, ?, ?)')
        .run(accountId, digest, sha256Hex(oauth.person));
      const others = queue.prepare<[string, string], string>(
        'SELECT account_id FROM cloud_mailbox WHERE digest = ? AND account_id <> ?',
      );
      return others.pluck().all(digest, accountId);
    },

    /** The account was removed, or goes on under another id. */
    async moveAccount(from: string, to: string | undefined): Promise<void> {
      // One in the cloud is only not listed here now, and the user was asked nothing.
      if (to === undefined && isPlatformShapedAccountId(from)) return;
      queue.prepare('DELETE FROM cloud_mailbox WHERE account_id = ?').run(from);
      if (to !== undefined) {
        queue.prepare('UPDATE OR IGNORE imported SET account_id = ? WHERE account_id = ?').run(to, from);
      }
      const next = queue.prepare('SELECT uid FROM imported WHERE account_id = ? LIMIT ?').pluck();
      for (let uids = next.all(from, REMOVED_AT_ONCE); uids.length > 0; uids = next.all(from, REMOVED_AT_ONCE)) {
        deleteRows(uids as number[]);
        await nextTurn();
      }
      // Until then the pages of deleted mail stand in the file.
      if (to === undefined) queue.pragma('wal_checkpoint(TRUNCATE)');
    },
  };
}

/** Fields that programs add or change while a message lies in a file. */
const CHANGING_FIELDS =
  /(?<![^\n])(?:status|x-status|x-mozilla-[\w-]+|x-uid|x-keywords|content-length|lines):[^]*?\n(?![ \t])/gi;

/** The same for the same message, whatever kind of file it came in. */
function digestOf(source: Buffer): string {
  const header = headerOf(source);
  let end = source.length;
  while (end > 0 && (source[end - 1] === 0x0a || source[end - 1] === 0x0d)) end--;
  const hash = createHash('sha256').update(header.replace(CHANGING_FIELDS, ''), 'latin1');
  return hash.update(source.subarray(header.length, end)).digest('base64url');
}
