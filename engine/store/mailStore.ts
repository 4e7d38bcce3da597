/**
 * The only writer of mail. Each call is one transaction: it changes messages and their copies, then brings every
 * conversation that it touched up to date.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { MessageSource, ParsedMessage } from '../mime/parseMessage.ts';
import { areGoogleLabels, folderKey as folderKeyOf, isWellKnownRole, type GoogleTab } from '../../src/engine/mail.ts';
import type { MessageTask } from '../../src/engine/tasks.ts';
import { createAccountMail, joinIndex } from './accountMail.ts';
import { encounters, learnContacts, type Encounter } from './contacts.ts';
import { createConversations, threadHeader, type ThreadHeaderRow, type Touched } from './conversations.ts';
import {
  awaitedUid,
  createMessages,
  MESSAGE_COLUMNS,
  messageModel,
  SEVERAL_IDS,
  type CopyRow,
  type MessageModelRow,
} from './messages.ts';
import { createRuledMail } from './ruledMail.ts';
import { createSql } from './statements.ts';
import { isDamage } from './storeFile.ts';
import {
  LAST_OWN_UID,
  LOCAL_MAILBOX_PREFIX,
  type Delta,
  type DiscoveredFolder,
  type GoogleFacts,
  type MailboxRef,
  type MailStore,
  type NewMail,
} from './types.ts';

export interface MailStorePorts {
  db: Database;
  /**
   * Must answer one parsed message for each source, in the same order: `ingest` pairs the two
   * lists by index.
   */
  parse(messages: MessageSource[]): Promise<ParsedMessage[]>;
  now(): number;
  /** Mail has taught the address book something. */
  onContactsLearned?(accountId: string): void;
  /** The file is broken; nothing that it says can be relied on. */
  onDamage?(): void;
}

/**
 * A `uid_validity` of null means that no numbering of the server is known for the mailbox, either
 * because it has only been named so far or because it was forgotten. `progress` then answers
 * undefined, whatever the other columns hold.
 */
interface MailboxRow {
  mailbox_id: number;
  uid_validity: string | null;
  uid_next: number;
  highest_modseq: string | null;
  is_complete: number;
}

interface GoogleRow {
  google_id: string | null;
  is_important: number;
  tab: string | null;
}

/**
 * A copy joins a mailbox and a uid to a message. Uids above zero are the server's. Those below
 * zero but above `LAST_OWN_UID` stand in for a number that is still awaited, and those from
 * `LAST_OWN_UID` down are our own, so nothing that forgets the server may delete them.
 */
type KnownCopyRow = CopyRow & { message_row: number; has_body: number };

/** Of one conversation at a time. A quarter of an answer to the main process, where some characters take more room. */
const MAX_TEXT_BYTES = 16 * 1024 * 1024;

/** Nobody is answered meanwhile. */
const FORGOTTEN_AT_ONCE = 50;

/**
 * Counts row ids of the thread table, not threads found to be wrong, so a batch may well hold
 * fewer or none.
 */
const CORRECTED_AT_ONCE = 100;
const TABBED_AT_ONCE = 100;

/** Mailboxes of our own stand between the Inbox with its like and the folders that the user has made. */
const LOCAL_FOLDER_ORDER = 50;

/** What comes to these the user has written, or does not want. */
const NO_NEWS_IN = new Set(['sent', 'drafts', 'spam', 'trash']);

/**
 * Holds the uid and not the message's row or conversation, since `receive` looks those up once the
 * whole batch has been taken.
 */
interface News {
  uid: number;
  parsed: ParsedMessage;
  isToOneself: boolean;
}

/**
 * Without a body only the header has come, so `hasAttachment` stays undefined, which says "not
 * known" rather than "none".
 */
const newMail = ({ messageId, parsed: { from, subject, body } }: News & { messageId: string }): NewMail => ({
  messageId,
  senderAddress: from.email,
  subject,
  hasAttachment: body ? body.attachments.length > 0 : undefined,
});

/** A rule has taken it from the Inbox to where nobody looks for news. */
function isPutAway(task: MessageTask): boolean {
  // The archive is added here only. Mail that the server itself delivers to an archive folder
  // still passes the `NO_NEWS_IN` test in `ingest`, while mail that a rule sends there is no news.
  return task.op === 'archive' || (task.op === 'move' && [...NO_NEWS_IN, 'archive'].includes(folderKeyOf(task.to)));
}

/**
 * The helpers below call each other in a circle: messages ask for folder keys, and `isGoogle` asks
 * `store`, which is assigned last. This works because nothing calls them until the store has been
 * built, so keep calls to them out of the set-up itself.
 */
export function createMailStore({ db, parse, now, onContactsLearned, onDamage }: MailStorePorts): MailStore {
  const sql = createSql(db);
  const { refileAll, spellPlainly, ...places } = createConversations(sql);
  // Both maps cache answers drawn from `account_folder` and `mailbox`. Whoever changes the listed
  // server folders has to call `forgetKeys`, or messages go on being filed under the old keys.
  const folderKeys = new Map<number, string>();
  const googleAccounts = new Map<string, boolean>();
  const ruled = createRuledMail(sql);
  // Read anew through the closure below on each call, so a source that `followWishes` sets later
  // takes effect without rebuilding the messages.
  let tasksFor: (messageId: string) => readonly MessageTask[] = () => [];
  const { take, settle, threadOf, putCopy, leaveOthers, hasLeft, cameLate } = createMessages({
    sql,
    ...places,
    folderKey,
    pathOf,
    areGoogleLabels: isGoogle,
    // Creates the mailbox row when there is none, so a message can be shown in a folder from which
    // nothing has been fetched yet.
    mailboxOf: (accountId, path) => ensureMailbox({ accountId, path }).mailbox_id,
    tasksFor: (messageId) => ruled.withTasks(messageId, tasksFor(messageId)),
    now,
  });

  // Runs `work` in one transaction. It notes in `touched` which conversations changed, `refileAll`
  // then brings exactly those up to date, and the outcome is sorted into the delta. An error in
  // either part rolls back both, so lists and messages cannot drift apart. `work` has to be
  // synchronous, as better-sqlite3 transactions are.
  function change(accountId: string, work: (touched: Touched) => void): Delta {
    const touched: Touched = { texts: new Set(), states: new Set() };
    const delta: Delta = { accountId, added: [], updated: [], removed: [] };
    try {
      // Begun as immediate, it takes the write lock at the start and not at the first write, so
      // what `work` reads cannot be changed by another writer before it writes.
      db.transaction(() => {
        work(touched);
        for (const refiled of refileAll(accountId, touched)) {
          // A removed conversation has only its id left to tell. For the others the kind is itself
          // the name of the list in the delta.
          if (refiled.kind === 'removed') delta.removed.push(refiled.threadId);
          else delta[refiled.kind].push(refiled.header);
        }
      }).immediate();
      return delta;
    } catch (error) {
      // The rollback may have undone mailbox or folder rows from which keys were cached during
      // `work`, so the caches are emptied rather than trusted.
      forgetKeys();
      if (isDamage(error)) onDamage?.();
      throw error;
    }
  }

  function forgetKeys() {
    folderKeys.clear();
    googleAccounts.clear();
  }

  /** Hoisted, since the messages ask it. */
  function isGoogle(accountId: string): boolean {
    let answer = googleAccounts.get(accountId);
    if (answer === undefined) {
      // An account whose folders are not saved yet gets an answer too, and it is cached;
      // `saveFolders` clears it when the real list comes.
      answer = areGoogleLabels(store.folders(accountId));
      googleAccounts.set(accountId, answer);
    }
    return answer;
  }

  const findMailbox = ({ accountId, path }: MailboxRef) =>
    sql('SELECT * FROM mailbox WHERE account_id = ? AND path = ?').get(accountId, path) as MailboxRow | undefined;

  // Writes if the mailbox is new, so call it within `change`: a failure then takes the new row
  // back as well.
  const ensureMailbox = (mailbox: MailboxRef) =>
    findMailbox(mailbox) ??
    (sql('INSERT INTO mailbox (account_id, path) VALUES (?, ?) RETURNING *').get(
      mailbox.accountId,
      mailbox.path,
    ) as MailboxRow);

  /** Under which key a mailbox is listed and counted. */
  function folderKey(mailboxId: number): string {
    let key = folderKeys.get(mailboxId);
    if (key === undefined) {
      // The left join keeps mailboxes that no folder row lists. Their role comes out as null and
      // the key is made from the path instead. An id without a mailbox row throws here.
      const { path, role } = sql(
        `SELECT path, role FROM mailbox LEFT JOIN account_folder AS folder
           ON folder.account_id = mailbox.account_id AND scope_key = path
         WHERE mailbox_id = ?`,
      ).get(mailboxId) as { path: string; role: string | null };
      key = role ?? keyOfUnlisted(path);
      folderKeys.set(mailboxId, key);
    }
    return key;
  }

  // The way back from a key to a path. Where several folders carry the same role, the one with the
  // lowest sort order wins; where none does, the answer is undefined.
  function pathOf(accountId: string, key: string): string | undefined {
    const row = sql('SELECT scope_key FROM account_folder WHERE account_id = ? AND role = ? ORDER BY sort_order').get(
      accountId,
      key,
    );
    return (row as { scope_key: string } | undefined)?.scope_key;
  }

  /** The messages that lie or show in a mailbox. */
  const rowsOf = (mailboxId: number) =>
    sql(`SELECT message_row FROM known_copy WHERE mailbox_id = @mailboxId
         UNION SELECT message_row FROM wished_copy WHERE mailbox_id = @mailboxId`)
      .pluck()
      .all({ mailboxId }) as number[];

  function rowOfUid(mailboxId: number, uid: number): number | undefined {
    const row = sql('SELECT message_row FROM known_copy WHERE mailbox_id = ? AND uid = ?').get(mailboxId, uid);
    return (row as { message_row: number } | undefined)?.message_row;
  }

  /** Takes copies that the server has put into a mailbox, with their numbers there as far as it has told them. */
  function arrivalsIn(mailbox: MailboxRef, uidValidity: string | null, touched: Touched) {
    // The mailbox is looked up once and the function that is returned then takes one copy after
    // another. If the server has told a validity and none was known, it is adopted before the
    // first copy goes in.
    const { mailbox_id: id, uid_validity: known } = ensureMailbox(mailbox);
    if (known === null && uidValidity !== null) {
      sql('UPDATE mailbox SET uid_validity = ? WHERE mailbox_id = ?').run(uidValidity, id);
    }
    // Numbers of another generation of the mailbox would name other messages.
    const isSameGeneration = uidValidity !== null && (known ?? uidValidity) === uidValidity;
    return (copy: Omit<KnownCopyRow, 'mailbox_id'>, newUid: number | null) => {
      const { message_row: row } = copy;
      const flags = { isRead: !!copy.is_read, isStarred: !!copy.is_starred, isDraft: !!copy.is_draft };
      const uid = isSameGeneration && newUid !== null ? newUid : awaitedUid(row);
      // Another connection may have met it there before the answer came. Without a Message-ID it passed for a message of
      // its own.
      const met = rowOfUid(id, uid);
      // What the server has said of this very copy is newer than what another one tells.
      if (met !== row) putCopy(id, uid, row, flags, copy.has_body !== 0);
      leaveOthers(id, mailbox.accountId, row);
      settle(row, touched);
      // The message that held this uid until now has lost it to `row`, so it has to be settled as
      // well, or its conversation would go on showing it here.
      if (met !== undefined && met !== row) settle(met, touched);
    };
  }

  /** Conversations show all of it but the id. */
  function saveFacts(messageRow: number, { id, isImportant, tab }: GoogleFacts, touched: Touched): void {
    // Merges what is told into what is known: an undefined id or importance, and a missing tab,
    // leave the old value. A tab therefore cannot be taken away here; `setTabs` does that.
    const columns = 'google_id, is_important, tab';
    const before = sql(`SELECT ${columns} FROM google_message WHERE message_row = ?`).get(messageRow) as
      | GoogleRow
      | undefined;
    const known = before ?? { google_id: null, is_important: 0, tab: null };
    // Two different ids for one message collapse into `SEVERAL_IDS`. If "5" is known and "6" is
    // told, the mark is stored, and a later "5" differs from the mark too, so it stays.
    const now: GoogleRow = {
      google_id:
        known.google_id !== null && id !== undefined && id !== known.google_id ? SEVERAL_IDS : (id ?? known.google_id),
      is_important: isImportant === undefined ? known.is_important : +isImportant,
      tab: tab ?? known.tab,
    };
    const isMarkedAnew = now.is_important !== known.is_important || now.tab !== known.tab;
    // Spares the write when nothing differs. A message without a row still gets one, even if all
    // that is told is empty.
    if (before && !isMarkedAnew && now.google_id === known.google_id) return;
    sql(`INSERT OR REPLACE INTO google_message (message_row, ${columns}) VALUES (?, ?, ?, ?)`).run(
      messageRow,
      now.google_id,
      now.is_important,
      now.tab,
    );
    // A new id alone is stored without touching the conversation, which would otherwise be refiled
    // and reported for a change that nobody can see.
    if (isMarkedAnew) touched.states.add(threadOf(messageRow));
  }

  const dropCopy = (mailboxId: number, uid: number) =>
    sql('DELETE FROM known_copy WHERE mailbox_id = ? AND uid = ?').run(mailboxId, uid);

  /** Forgets what the server has said of a mailbox. */
  function forget(mailboxId: number, touched: Touched) {
    // Collected before the delete, for afterwards nothing tells which messages had a copy here.
    const rows = rowsOf(mailboxId);
    sql(`DELETE FROM known_copy WHERE mailbox_id = ? AND uid > ${LAST_OWN_UID}`).run(mailboxId);
    for (const row of rows) settle(row, touched);
  }

  /** Has rules judge what newly came into a mailbox, and answers the conversations that have news of it. */
  function receive(accountId: string, mailboxId: number, news: News[], touched: Touched): Set<string> {
    // Only now is it known which conversation each belongs to: a later one may have joined two.
    const arrivals = news
      .map((one) => {
        // Expects the copy to be still under its uid. If it were not, reading `row_id` below would
        // throw and the whole batch would be rolled back.
        const message = sql(
          `SELECT row_id, message_id, thread_id FROM known_copy JOIN message ON row_id = message_row
           WHERE mailbox_id = ? AND uid = ?`,
        ).get(mailboxId, one.uid) as { row_id: number; message_id: string; thread_id: string };
        return { ...one, row: message.row_id, messageId: message.message_id, threadId: message.thread_id };
      })
      .filter(({ messageId }) => !hasLeft(messageId));
    const isInbox = folderKey(mailboxId) === 'inbox';
    // Called with an empty list for other mailboxes: rules judge only what comes into the Inbox.
    const tasks = ruled.judge(accountId, isInbox ? arrivals.map(newMail) : []);
    // Messages were settled before the rules had spoken. Those that now have tasks are settled
    // again, so that they show where the rules want them within the same transaction.
    for (const { row, messageId } of arrivals) if (tasks.has(messageId)) settle(row, touched);
    const isNews = ({ messageId, isToOneself }: (typeof arrivals)[number]) =>
      !isToOneself && !tasks.get(messageId)?.some(({ task }) => isPutAway(task));
    // Built of conversations, not messages. If a rule archives one of two new messages in a
    // conversation and leaves the other, the conversation still counts as news, and it is named
    // once.
    return new Set(arrivals.filter(isNews).map(({ threadId }) => threadId));
  }

  const store: MailStore = {
    cameLate,

    // Replaces the list of server folders and refiles the messages of each mailbox whose key has
    // changed by it. With an error only the attempt is noted: the old list and `discovered_at_ms`
    // stay as they were.
    saveFolders(accountId, folders, error) {
      return change(accountId, (touched) => {
        sql(
          `INSERT INTO account_folder_meta (account_id, attempted_at_ms, last_error_class) VALUES (?, ?, ?)
           ON CONFLICT DO UPDATE SET attempted_at_ms = excluded.attempted_at_ms,
             last_error_class = excluded.last_error_class`,
        ).run(accountId, now(), error ?? null);
        if (error !== undefined) return;

        const mailboxes = sql('SELECT mailbox_id FROM mailbox WHERE account_id = ?').all(accountId) as MailboxRow[];
        // Has to be read before the delete below, since the keys come from the very rows that are
        // about to go.
        const before = new Map(mailboxes.map(({ mailbox_id: id }) => [id, folderKey(id)]));
        // Folders added by `showLocalFolder` are spared, as the server's list does not name them.
        sql(`DELETE FROM account_folder WHERE account_id = ? AND ${IS_ON_SERVER('scope_key')}`).run(accountId);
        for (const folder of folders) {
          sql(
            `INSERT OR REPLACE INTO account_folder (account_id, scope_key, parent, role, display_name, selectable,
               sort_order) VALUES (?, ?, ?, ?, ?, ?, ?)`,
          ).run(
            accountId,
            folder.path,
            folder.parentPath,
            folder.key,
            folder.displayName,
            +folder.selectable,
            folder.sortOrder,
          );
        }
        // A folder whose key is its own path has no special role, so it counts as the user's. Of
        // 10 folders with 7 such, 3 are stored as system folders and 7 as labels.
        const customCount = folders.filter(({ key, path }) => key === path).length;
        sql(
          'UPDATE account_folder_meta SET discovered_at_ms = ?, system_count = ?, label_count = ? WHERE account_id = ?',
        ).run(now(), folders.length - customCount, customCount, accountId);
        // Without this the loop below would compare the cached keys with themselves, find no
        // difference and refile nothing.
        forgetKeys();
        for (const [mailboxId, key] of before) {
          if (folderKey(mailboxId) !== key) for (const row of rowsOf(mailboxId)) settle(row, touched);
        }
      });
    },

    folders(accountId) {
      const rows = sql(
        `SELECT scope_key AS path, parent AS parentPath, display_name AS displayName, role AS key, selectable,
           sort_order AS sortOrder FROM account_folder WHERE account_id = ? AND ${IS_ON_SERVER('scope_key')}
         ORDER BY sort_order, scope_key`,
      ).all(accountId) as (Omit<DiscoveredFolder, 'selectable'> & { selectable: number })[];
      return rows.map((row) => Object.assign(row, { selectable: row.selectable !== 0 }));
    },

    // The path serves as the role too, so the folder is listed and counted under its own path. A
    // second call with another name changes nothing, because the insert is ignored once the row
    // exists.
    showLocalFolder(accountId, path, displayName) {
      sql(
        `INSERT OR IGNORE INTO account_folder (account_id, scope_key, role, display_name, selectable, sort_order)
         VALUES (?, ?, ?, ?, 1, ?)`,
      ).run(accountId, path, path, displayName, LOCAL_FOLDER_ORDER);
    },

    progress(mailbox) {
      const row = findMailbox(mailbox);
      if (!row || row.uid_validity === null) return undefined;
      return {
        uidValidity: row.uid_validity,
        uidNext: row.uid_next,
        highestModseq: row.highest_modseq,
        isComplete: row.is_complete !== 0,
      };
    },

    // Call it after the new messages have been given to `ingest`: as soon as `uidNext` has grown,
    // copies here that still wait for their number are given up. Without `lookedMs` the stored
    // time of the last look is kept.
    saveProgress(mailbox, { uidValidity, uidNext, highestModseq, isComplete, lookedMs = null }) {
      return change(mailbox.accountId, (touched) => {
        const { mailbox_id: id, uid_next: before } = ensureMailbox(mailbox);
        sql(
          `UPDATE mailbox SET uid_validity = ?, uid_next = ?, highest_modseq = ?, is_complete = ?,
             looked_ms = coalesce(?, looked_ms) WHERE mailbox_id = ?`,
        ).run(uidValidity, uidNext, highestModseq, +isComplete, lookedMs, id);
        // If 120 was stored and 120 comes again, nothing new has been seen and awaited copies may
        // still turn up. With 125 the numbers up to 124 have been looked through, so a copy that
        // is still waiting was not among them.
        if (uidNext <= before) return;
        // What was moved here and has not been met among the new messages is somewhere else by now.
        const lost = sql(
          `DELETE FROM known_copy WHERE mailbox_id = ? AND uid < 0 AND uid > ${LAST_OWN_UID} RETURNING message_row`,
        ).all(id);
        for (const { message_row: row } of lost as { message_row: number }[]) settle(row, touched);
      });
    },

    // Copies that await their number count as filling a mailbox; copies of our own do not.
    filledMailboxes: (accountId) =>
      sql(
        `SELECT path FROM mailbox WHERE account_id = ? AND ${IS_ON_SERVER('path')} AND EXISTS (
           SELECT 1 FROM known_copy WHERE known_copy.mailbox_id = mailbox.mailbox_id AND uid > ${LAST_OWN_UID})`,
      )
        .pluck()
        .all(accountId) as string[],

    forgetMailbox(mailbox) {
      return change(mailbox.accountId, (touched) => {
        const row = findMailbox(mailbox);
        if (!row) return;
        // What the user wants may still show in it, so it is not deleted itself.
        sql(
          `UPDATE mailbox SET uid_validity = NULL, uid_next = 0, highest_modseq = NULL, is_complete = 0, looked_ms = NULL
           WHERE mailbox_id = ?`,
        ).run(row.mailbox_id);
        forget(row.mailbox_id, touched);
      });
    },

    servedBy: (accountId) =>
      sql('SELECT login FROM served_by WHERE account_id = ?').pluck().get(accountId) as string | undefined,

    saveServedBy(accountId, login) {
      sql('INSERT OR REPLACE INTO served_by (account_id, login) VALUES (?, ?)').run(accountId, login);
    },

    // Each step is a transaction of its own and runs only when the caller asks for the next one,
    // so other work can go in between. Leaving it halfway leaves a consistent store with some
    // copies still to forget.
    *forgetServer(accountId) {
      const mailboxes = sql(`SELECT mailbox_id, path FROM mailbox WHERE account_id = ? AND ${IS_ON_SERVER('path')}`);
      for (const { mailbox_id: id, path } of mailboxes.all(accountId) as { mailbox_id: number; path: string }[]) {
        const next = () =>
          sql(`SELECT uid FROM known_copy WHERE mailbox_id = ? AND uid > ${LAST_OWN_UID} LIMIT ${FORGOTTEN_AT_ONCE}`)
            .pluck()
            .all(id) as number[];
        // No offset is needed, since the copies just read have been removed before the next query.
        // With 120 copies the steps take 50, 50 and 20, and an empty answer ends the loop.
        for (let uids = next(); uids.length > 0; uids = next()) yield store.removeCopies({ accountId, path }, uids);
        // Resets the numbering and progress once the copies are gone; done first, it would delete
        // them all in a single long transaction.
        yield store.forgetMailbox({ accountId, path });
      }
    },

    // Parses first, then takes all messages in one transaction, and tells the listeners last.
    // `newsFrom` is the first uid that counts as news; by default no uid reaches it, so a caller
    // that fills in old mail raises none.
    async ingest(mailbox, uidValidity, messages, newsFrom = Infinity) {
      // Awaited outside the transaction, which cannot span an await. The store may change
      // meanwhile, so the state of the mailbox is read only inside `change`.
      const parsed = await parse(
        messages.map(({ source, part, large }) => ({ source, part, ...(large && { large }) })),
      );
      const met: Encounter[] = [];
      let arrived = new Set<string>();
      const delta = change(mailbox.accountId, (touched) => {
        const { mailbox_id: id, uid_validity: known } = ensureMailbox(mailbox);
        // The server has numbered the mailbox anew, or it is seen for the first time. Old copies
        // have to go before `take` runs, or a new message could be mistaken for the old one with
        // the same uid. Progress starts from zero again.
        if (known !== uidValidity) {
          if (known !== null) forget(id, touched);
          sql(
            `UPDATE mailbox SET uid_validity = ?, uid_next = 0, highest_modseq = NULL, is_complete = 0, looked_ms = NULL
             WHERE mailbox_id = ?`,
          ).run(uidValidity, id);
        }
        const key = folderKey(id);
        const news: News[] = [];
        messages.forEach((message, index) => {
          const kind = take(id, mailbox.accountId, message, parsed[index]!, touched);
          const row = message.google && rowOfUid(id, message.uid);
          // Done before the check for known messages, so Google's facts are brought up to date
          // even when the message itself is not new.
          if (row !== undefined) saveFacts(row, message.google!, touched);
          if (kind === 'known') return;
          // With `newsFrom` at 500, uid 499 is passed over and uid 500 is news, unless the mailbox
          // is one of those that bring none.
          if (message.uid >= newsFrom && !NO_NEWS_IN.has(key)) {
            news.push({ uid: message.uid, parsed: parsed[index]!, isToOneself: kind === 'to_oneself' });
          }
          // Mail to oneself has already been put among the news, so rules can judge it, but it
          // teaches no contacts, and `receive` does not report it.
          if (kind === 'to_oneself') return;
          // A sender's clock may run ahead. A date that lies in the future is cut to the present,
          // so it cannot make a contact look more recently met than is possible.
          const atMs = Math.min(parsed[index]!.dateMs ?? message.receivedMs, now());
          met.push(...encounters(mailbox.accountId, key, parsed[index]!, atMs));
        });
        arrived = receive(mailbox.accountId, id, news, touched);
        learnContacts(sql, mailbox.accountId, met);
      });
      // Listeners are told only after `change` has returned, that is, after the commit. If it
      // throws, neither this nor the call about contacts happens.
      ruled.announce();
      if (met.length) onContactsLearned?.(mailbox.accountId);
      return arrived.size > 0 ? { ...delta, arrived: [...arrived] } : delta;
    },

    // Given uids, it answers those of them that are there; without, all that the server has
    // numbered. An unknown mailbox gives an empty map, since -1 stands for no mailbox in the
    // query. The list travels as one JSON parameter, whatever its length.
    knownUids(mailbox, uids) {
      const id = findMailbox(mailbox)?.mailbox_id ?? -1;
      const among = uids ? 'uid IN (SELECT value FROM json_each(?))' : 'uid > 0';
      const rows = sql(
        `SELECT uid, is_read, is_starred, is_draft, has_body FROM known_copy WHERE mailbox_id = ? AND ${among}`,
      )
        .raw()
        .all(id, ...(uids ? [JSON.stringify(uids)] : [])) as [number, number, number, number, number][];
      return new Map(
        rows.map(([uid, isRead, isStarred, isDraft, hasBody]) => [
          uid,
          { flags: { isRead: !!isRead, isStarred: !!isStarred, isDraft: !!isDraft }, hasBody: !!hasBody },
        ]),
      );
    },

    countCopies: (mailbox) =>
      sql('SELECT count(*) FROM known_copy WHERE mailbox_id = ? AND uid > 0')
        .pluck()
        .get(findMailbox(mailbox)?.mailbox_id ?? -1) as number,

    // Pages downwards: pass the lowest uid of one answer as `below` for the next, as the bound
    // itself is left out. Messages without a Message-ID header are skipped, so a page says nothing
    // about them.
    latestCopies: (mailbox, below, most) =>
      sql(
        `SELECT uid, message_id_header AS messageId, date_ms AS dateMs FROM known_copy
         JOIN message ON row_id = message_row
         WHERE mailbox_id = ? AND uid > 0 AND uid < ? AND message_id_header IS NOT NULL
         ORDER BY uid DESC LIMIT ?`,
      ).all(findMailbox(mailbox)?.mailbox_id ?? -1, below, most) as ReturnType<MailStore['latestCopies']>,

    // The paths of other server mailboxes that hold a copy of at least one of these messages, each
    // path once.
    placesBeside(mailbox, uids) {
      return sql(
        `SELECT DISTINCT path FROM known_copy AS here JOIN known_copy AS other USING (message_row)
         JOIN mailbox ON mailbox.mailbox_id = other.mailbox_id
         WHERE here.mailbox_id = ? AND here.uid IN (SELECT value FROM json_each(?))
           AND other.mailbox_id <> here.mailbox_id AND ${IS_ON_SERVER('path')}`,
      )
        .pluck()
        .all(findMailbox(mailbox)?.mailbox_id ?? -1, JSON.stringify(uids)) as string[];
    },

    setFlags(mailbox, flags) {
      return change(mailbox.accountId, (touched) => {
        const id = findMailbox(mailbox)?.mailbox_id;
        if (id === undefined) return;
        for (const [uid, { isRead, isStarred, isDraft }] of flags) {
          // The comparison in the query lets only real changes through. If the server repeats the
          // flags that are stored, no row comes back, nothing is settled and the delta stays
          // empty.
          const changed = sql(
            `UPDATE known_copy SET is_read = @isRead, is_starred = @isStarred, is_draft = @isDraft
             WHERE mailbox_id = @id AND uid = @uid AND (is_read, is_starred, is_draft) <> (@isRead, @isStarred, @isDraft)
             RETURNING message_row`,
          ).get({ id, uid, isRead: +isRead, isStarred: +isStarred, isDraft: +isDraft }) as
            | { message_row: number }
            | undefined;
          if (changed) settle(changed.message_row, touched);
        }
      });
    },

    setGoogleFacts(mailbox, facts) {
      return change(mailbox.accountId, (touched) => {
        const id = findMailbox(mailbox)?.mailbox_id ?? -1;
        for (const [uid, told] of facts) {
          const row = rowOfUid(id, uid);
          if (row !== undefined) saveFacts(row, told, touched);
        }
      });
    },

    // `tabs` has to cover the whole mailbox, since a uid that it lacks loses its tab. If 10 and 11
    // are both stored under one tab and the map names only 10, then 11 is set to null and 10 is
    // left alone.
    *setTabs(mailbox, tabs) {
      const id = findMailbox(mailbox)?.mailbox_id ?? -1;
      const known = sql(
        `SELECT uid, message_row, tab FROM known_copy LEFT JOIN google_message USING (message_row)
         WHERE mailbox_id = ? AND uid > 0`,
      )
        .raw()
        .all(id) as [uid: number, messageRow: number, tab: string | null][];
      // The differences are worked out once, before the first step, and then written in batches of
      // 100, each in its own transaction.
      const changed = known.flatMap(([uid, row, tab]): [number, GoogleTab | null][] => {
        const wanted = tabs.get(uid) ?? null;
        return wanted === tab ? [] : [[row, wanted]];
      });
      for (let at = 0; at < changed.length; at += TABBED_AT_ONCE) {
        yield change(mailbox.accountId, (touched) => {
          for (const [row, tab] of changed.slice(at, at + TABBED_AT_ONCE)) {
            // It may have gone in between.
            const isThere = sql(
              `INSERT INTO google_message (message_row, tab) SELECT row_id, ? FROM message WHERE row_id = ?
               ON CONFLICT DO UPDATE SET tab = excluded.tab`,
            ).run(tab, row);
            // No row changes when the message has been deleted since the list was read, and then
            // there is no conversation to look up.
            if (isThere.changes > 0) touched.states.add(threadOf(row));
          }
        });
      }
    },

    // Files messages that are already here under another mailbox by their Google id, so their text
    // need not be fetched again. `missing` names the uids whose text is still wanted.
    linkCopies(mailbox, uidValidity, copies) {
      const missing: number[] = [];
      const delta = change(mailbox.accountId, (touched) => {
        const { mailbox_id: id, uid_validity: known } = ensureMailbox(mailbox);
        if (known === null) sql('UPDATE mailbox SET uid_validity = ? WHERE mailbox_id = ?').run(uidValidity, id);
        // If the validity is another than the known one, no copy is linked and each uid is
        // reported as missing. Fetching those through `ingest` is what moves the mailbox to the
        // new generation.
        const isSameGeneration = (known ?? uidValidity) === uidValidity;
        for (const { uid, flags, google } of copies) {
          // One id may belong to several stored messages; the order puts one with text first. A
          // uid found without text is both linked and reported as missing.
          const found =
            isSameGeneration && google.id !== undefined
              ? (sql(
                  `SELECT row_id AS row, fingerprint IS NOT NULL AS has_body
                   FROM google_message JOIN message ON row_id = message_row
                   WHERE google_id = ? AND account_id = ? ORDER BY has_body DESC`,
                ).get(google.id, mailbox.accountId) as { row: number; has_body: number } | undefined)
              : undefined;
          // The text of a header that a search has found comes with any of its copies.
          if (!found?.has_body) missing.push(uid);
          if (!found) continue;
          const { row } = found;
          // Read before `putCopy` gives the uid to `row`, since the former holder could not be
          // found afterwards.
          const met = rowOfUid(id, uid);
          dropCopy(id, awaitedUid(row));
          putCopy(id, uid, row, flags, found.has_body !== 0);
          leaveOthers(id, mailbox.accountId, row);
          saveFacts(row, google, touched);
          settle(row, touched);
          // Only its header was here, as a message of its own.
          if (met !== undefined && met !== row) settle(met, touched);
        }
      });
      return { delta, missing };
    },

    removeCopies(mailbox, uids) {
      return change(mailbox.accountId, (touched) => {
        const id = findMailbox(mailbox)?.mailbox_id;
        if (id === undefined) return;
        // Looked up before the copies are dropped. The set settles a message only once if it had
        // several of these uids, and a uid that is not here gives undefined, which is skipped
        // below.
        const rows = new Set(uids.map((uid) => rowOfUid(id, uid)));
        for (const uid of uids) dropCopy(id, uid);
        for (const row of rows) if (row !== undefined) settle(row, touched);
      });
    },

    moveCopies(from, to, uidValidity, uids) {
      return change(from.accountId, (touched) => {
        const source = findMailbox(from);
        if (!source) return;
        // Comes after the check of the source, so a move out of an unknown mailbox does not create
        // the target either.
        const arrive = arrivalsIn(to, uidValidity, touched);
        for (const [uid, newUid] of uids) {
          const copy = sql('SELECT * FROM known_copy WHERE mailbox_id = ? AND uid = ?').get(source.mailbox_id, uid) as
            | KnownCopyRow
            | undefined;
          if (!copy) continue;
          // The row has been read in full already, since its flags go along. It leaves the old
          // place before it arrives, so that settling sees it in the new one only.
          dropCopy(source.mailbox_id, uid);
          arrive(copy, newUid);
        }
      });
    },

    // For copies that the server has made of messages known by their id. Flags come from a known
    // copy if there is one, else from the message itself. Ids that are not in this account are
    // passed over.
    addCopies(mailbox, uidValidity, uids) {
      return change(mailbox.accountId, (touched) => {
        const arrive = arrivalsIn(mailbox, uidValidity, touched);
        for (const [messageId, uid] of uids) {
          // Another connection may have seen already that the first copy is gone.
          const copy = sql(
            `SELECT row_id AS message_row, coalesce(known.is_read, message.is_read) AS is_read,
               coalesce(known.is_starred, message.is_starred) AS is_starred,
               coalesce(known.is_draft, message.is_draft) AS is_draft, fingerprint IS NOT NULL AS has_body
             FROM message LEFT JOIN known_copy AS known ON message_row = row_id WHERE message_id = ? AND account_id = ?`,
          ).get(messageId, mailbox.accountId) as Omit<KnownCopyRow, 'mailbox_id'> | undefined;
          if (copy) arrive(copy, uid);
        }
      });
    },

    // Points the older uids at the message of the newer one. If 12 replaces 10 and 11, all three
    // stay known in the mailbox and so are not fetched again, but they name a single message.
    supersede(mailbox, uid, olderUids) {
      return change(mailbox.accountId, (touched) => {
        const id = findMailbox(mailbox)?.mailbox_id;
        const row = id === undefined ? undefined : rowOfUid(id, uid);
        if (id === undefined || row === undefined) return;
        for (const older of olderUids) {
          const before = rowOfUid(id, older);
          // Passes over uids that are not here and those that were pointed at this message before,
          // so repeating the call does no harm.
          if (before === undefined || before === row) continue;
          // Its own text is wanted no more.
          sql('UPDATE known_copy SET message_row = ?, has_body = 1 WHERE mailbox_id = ? AND uid = ?').run(
            row,
            id,
            older,
          );
          // The old message has lost a copy and the new one has gained one, so both have to be
          // settled.
          for (const changed of [before, row]) settle(changed, touched);
        }
      });
    },

    setLocalFolders(accountId, places) {
      return change(accountId, (touched) => {
        for (const [messageId, key] of places) {
          const row = sql(
            'UPDATE message SET local_folder = ? WHERE message_id = ? AND account_id = ? RETURNING row_id, thread_id',
          ).get(key, messageId, accountId) as { row_id: number; thread_id: string } | undefined;
          if (!row) continue;
          settle(row.row_id, touched);
          // The folder is kept on the message, not on a copy, so its conversation is marked here
          // outright.
          touched.states.add(row.thread_id);
        }
      });
    },

    // Only exchanges the source. Messages that are already filed stay where they are until
    // `showWishes` names them or something else settles them.
    followWishes(source) {
      tasksFor = source;
    },

    followRules: ruled.follow,
    ruledTasks: ruled.waiting,
    endRuledTasks: ruled.end,

    // Writes nothing of its own. It has each message settled again, against the tasks that the
    // source answers at that moment, so change the tasks first and call this after.
    showWishes(accountId, messageIds) {
      return change(accountId, (touched) => {
        for (const messageId of messageIds) {
          const row = sql('SELECT row_id FROM message WHERE message_id = ? AND account_id = ?').get(
            messageId,
            accountId,
          );
          if (row) settle((row as { row_id: number }).row_id, touched);
        }
      });
    },

    // Refiles conversations with sent or drafted mail whose sender does not match the end of the
    // account id. The marker counts down through the row ids: from 250 the steps cover 151 to 250,
    // 51 to 150 and the rest up to 50, and then it is deleted. Without a marker there is nothing
    // to do.
    *correctSenders() {
      for (;;) {
        const upTo = sql('SELECT thread_row FROM mistaken_sender').pluck().get() as number | undefined;
        if (upTo === undefined) return;
        const after = upTo - CORRECTED_AT_ONCE;
        const mistaken = sql(
          `SELECT thread_id, account_id FROM thread WHERE row_id > ? AND row_id <= ? AND EXISTS (
             SELECT 1 FROM message WHERE message.thread_id = thread.thread_id
               AND (message.labels_json LIKE '%"sent"%' OR message.labels_json LIKE '%"drafts"%')
               AND substr(account_id, -length(from_json ->> 'email')) <> lower(from_json ->> 'email'))`,
        ).all(after, upTo) as { thread_id: string; account_id: string }[];
        // A delta belongs to one account, so each account in the batch gets a change of its own.
        const byAccount = Map.groupBy(mistaken, ({ account_id }) => account_id);
        yield Array.from(byAccount, ([accountId, threads]) =>
          change(accountId, ({ states }) => {
            for (const { thread_id } of threads) states.add(thread_id);
          }),
        );
        // Moved only when the caller asks for the next step. If the work stops before that, the
        // same batch is done once more instead of being skipped.
        if (after > 0) sql('UPDATE mistaken_sender SET thread_row = ?').run(after);
        else sql('DELETE FROM mistaken_sender').run();
      }
    },

    *spellPlainly() {
      // The work and the marker share one transaction, so after a stop it goes on exactly where it
      // left off. The `spellPlainly` called inside is the function of the conversations, not this
      // method.
      const goOn = db.transaction(() => {
        const fromRow = sql('SELECT thread_row FROM unspelled_mail').pluck().get() as number | undefined;
        if (fromRow === undefined) return false;
        const next = spellPlainly(fromRow);
        if (next > 0) sql('UPDATE unspelled_mail SET thread_row = ?').run(next);
        else sql('DELETE FROM unspelled_mail').run();
        return next > 0;
      });
      while (goOn.immediate()) {
        yield;
        // Else the index would do so by itself, at one go and for up to a second.
        yield* joinIndex(db, sql, 'many');
      }
    },

    wished() {
      return sql(
        `SELECT DISTINCT message_id AS messageId, account_id AS accountId FROM wished_copy
         JOIN message ON row_id = message_row`,
      ).all() as ReturnType<MailStore['wished']>;
    },

    // Copies that the server has here while the user sees them elsewhere: the message is in a
    // local folder, or it has wished places and this mailbox is not among them. A message that is
    // wished for both here and in another place is not listed.
    shownElsewhere(mailbox) {
      return sql(
        `SELECT uid FROM known_copy AS known JOIN message ON row_id = message_row
         WHERE mailbox_id = ? AND (local_folder IS NOT NULL OR (
           EXISTS (SELECT 1 FROM wished_copy WHERE message_row = row_id)
           AND mailbox_id NOT IN (SELECT mailbox_id FROM wished_copy WHERE message_row = row_id)))`,
      )
        .pluck()
        .all(findMailbox(mailbox)?.mailbox_id ?? -1) as number[];
    },

    // The prefix is compared in code and not in the query, so characters that SQL patterns treat
    // specially count as themselves.
    localFolders(accountId, keyPrefix) {
      const rows = sql(
        `SELECT message_id AS messageId, local_folder AS key FROM message
         WHERE account_id = ? AND local_folder IS NOT NULL ORDER BY local_folder, message_id`,
      ).all(accountId) as { messageId: string; key: string }[];
      return rows.filter(({ key }) => key.startsWith(keyPrefix));
    },

    accountOf(messageId) {
      const row = sql('SELECT account_id FROM message WHERE message_id = ?').get(messageId);
      return (row as { account_id: string } | undefined)?.account_id;
    },

    // A copy that still awaits its number is included with its uid below zero, and an unknown
    // validity comes as an empty text, so callers have to check both before they ask the server
    // for it.
    copies(messageId) {
      return sql(
        `SELECT path, coalesce(uid_validity, '') AS uidValidity, uid FROM message
         JOIN known_copy ON message_row = row_id JOIN mailbox USING (mailbox_id)
         WHERE message_id = ? AND ${IS_ON_SERVER('path')} ORDER BY mailbox_id, uid`,
      ).all(messageId) as ReturnType<MailStore['copies']>;
    },

    googleId(messageId) {
      const id = sql('SELECT google_id FROM google_message JOIN message ON row_id = message_row WHERE message_id = ?')
        .pluck()
        .get(messageId) as string | null | undefined;
      // With several ids no single one names the message, so the answer is the same as for none.
      return id === SEVERAL_IDS ? undefined : (id ?? undefined);
    },

    message(messageId) {
      const row = sql(`SELECT ${MESSAGE_COLUMNS} FROM message WHERE message_id = ?`).get(messageId);
      return row ? messageModel(row as MessageModelRow) : undefined;
    },

    // Texts are granted from the newest message back, and the newest keeps its own whatever its
    // size. With 10, 4, 5 and 1 MiB from new to old, the first two stay (14 of 16), the third
    // would make 19, and the fourth is left out as well because the sum counts what was left out.
    // The answer runs from old to new.
    thread(threadId) {
      // How long a text is stands in its row; a text that is left out is never read.
      const rows = sql(
        `SELECT ${MESSAGE_COLUMNS.replace(/body_(?:html|text)/g, 'iif(newer_bytes = 0 OR newer_bytes + own_bytes <= @limit, $&, NULL) AS $&')}
         FROM (SELECT *, sum(own_bytes) OVER (ORDER BY date_ms DESC, row_id DESC) - own_bytes AS newer_bytes
           FROM (SELECT row_id, coalesce(octet_length(body_html), 0) + coalesce(octet_length(body_text), 0) AS own_bytes
             FROM message WHERE thread_id = @threadId) JOIN message USING (row_id))
         ORDER BY date_ms, row_id`,
      );
      return (rows.all({ threadId, limit: MAX_TEXT_BYTES }) as MessageModelRow[]).map(messageModel);
    },

    threadHeader(threadId) {
      const row = sql('SELECT * FROM thread WHERE thread_id = ?').get(threadId);
      return row ? threadHeader(row as ThreadHeaderRow) : undefined;
    },

    // A null folder means the whole account. The thread id breaks ties between equal times, so
    // that pages neither repeat nor skip a conversation while the mail stays the same.
    threadHeaders(accountId, folder, limit, offset) {
      const rows =
        folder === null
          ? sql(
              `SELECT * FROM thread WHERE account_id = ? ORDER BY last_message_at_ms DESC, thread_id LIMIT ? OFFSET ?`,
            ).all(accountId, limit, offset)
          : sql(
              `SELECT thread.* FROM thread_label AS label JOIN thread USING (thread_id)
               WHERE label.account_id = ? AND folder = ?
               ORDER BY label.last_message_at_ms DESC, thread_id LIMIT ? OFFSET ?`,
            ).all(accountId, folder, limit, offset);
      return (rows as ThreadHeaderRow[]).map(threadHeader);
    },

    threadsOf(mailbox, uids) {
      const rows = sql(
        `SELECT thread.* FROM json_each(?) AS wanted
         JOIN known_copy ON mailbox_id = ? AND uid = wanted.value
         JOIN message ON message.row_id = message_row JOIN thread USING (thread_id) ORDER BY wanted.key`,
      ).all(JSON.stringify(uids), findMailbox(mailbox)?.mailbox_id ?? -1) as ThreadHeaderRow[];
      // A map keeps a key where it was first set, so each conversation stands at the place of its
      // first uid. For 9, 4 and 7, with 9 and 7 in one conversation, the answer is that of 9, then
      // that of 4.
      return [...new Map(rows.map((row) => [row.thread_id, row])).values()].map(threadHeader);
    },

    accountMail: createAccountMail(db, sql, forgetKeys),

    close() {
      db.close();
    },
  };
  return store;
}

/**
 * Pasted into the SQL as it is, so pass only column names written in the code. It stands below its
 * users, which works because they run only after the module has loaded.
 */
const IS_ON_SERVER = (column: string) => `${column} NOT GLOB '${LOCAL_MAILBOX_PREFIX}*'`;

/** Under which key a mailbox counts that is not among the folders. */
function keyOfUnlisted(path: string): string {
  // The name of the Inbox has no fixed case in IMAP, so "Inbox" and "INBOX" have to come to the
  // same key.
  if (path.toUpperCase() === 'INBOX') return 'inbox';
  const role = path.startsWith(LOCAL_MAILBOX_PREFIX) ? path.slice(LOCAL_MAILBOX_PREFIX.length) : '';
  // The local prefix followed by "archive" counts as the archive if that is a well-known role. A
  // path with any other ending, or without the prefix, is its own key.
  return isWellKnownRole(role) ? role : path;
}
