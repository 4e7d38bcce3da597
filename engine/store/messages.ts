/** Message rows, and which copies on the server are one message. */
import { createHash } from 'node:crypto';
import {
  roleOfFolderKey,
  type AttachmentRef,
  type EmailAddress,
  type FolderRole,
  type MessageImportance,
  type MessageModel,
} from '../../src/engine/mail.ts';
import type { MessageTask } from '../../src/engine/tasks.ts';
import { sortableTime, type ParsedBody, type ParsedMessage } from '../mime/parseMessage.ts';
import { isAmongDrafts, sortFolders, type createConversations, type Touched } from './conversations.ts';
import type { Sql } from './statements.ts';
import { LAST_OWN_UID, type IncomingMessage, type MessageFlags } from './types.ts';
import { isBin, NEW_MAILBOXES, withWishes } from './wishes.ts';

interface MessagePorts extends Pick<ReturnType<typeof createConversations>, 'place' | 'placeRescued' | 'placeSpam'> {
  sql: Sql;
  /** Under which key a mailbox is listed and counted. */
  folderKey(mailboxId: number): string;
  /** The mailbox that is listed under a key. */
  pathOf(accountId: string, key: string): string | undefined;
  areGoogleLabels(accountId: string): boolean;
  mailboxOf(accountId: string, path: string): number;
  /** What the user has changed and the server has not done yet, by message. */
  tasksFor(messageId: string): readonly MessageTask[];
  now(): number;
}

interface GoogleIdRow {
  google_id: string | null;
}

/** Of a message that Google has more than once, as a draft and the letter that it became. To the user they are one. */
export const SEVERAL_IDS = 'several';

export interface CopyRow {
  mailbox_id: number;
  is_read: number;
  is_starred: number;
  is_draft: number;
}

/** A message dated later than a day after its arrival has a wrong clock behind it, or a wrong intention. */
const DAY_MS = 86_400_000;
const MOST_LEFT = 10_000;
/** Of the latest messages it is known when they came: a sender's clock may be slow, and a server may hold a letter back. */
const MOST_LATECOMERS = 1000;

export function createMessages({
  sql,
  place,
  placeSpam,
  placeRescued,
  folderKey,
  pathOf,
  areGoogleLabels,
  mailboxOf,
  tasksFor,
  now,
}: MessagePorts) {
  const latecomers = new Map<string, { accountId: string; receivedMs: number }>();

  function noteLeaving(accountId: string, messageId: string) {
    const { lastInsertRowid } = sql('INSERT OR REPLACE INTO left_message (account_id, message_id) VALUES (?, ?)').run(
      accountId,
      messageId,
    );
    sql('DELETE FROM left_message WHERE row_id <= ?').run(Number(lastInsertRowid) - MOST_LEFT);
  }

  function putCopy(mailboxId: number, uid: number, messageRow: number, flags: MessageFlags, hasBody: boolean) {
    sql(
      `INSERT OR REPLACE INTO known_copy (mailbox_id, uid, message_row, is_read, is_starred, is_draft, has_body)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ).run(mailboxId, uid, messageRow, +flags.isRead, +flags.isStarred, +flags.isDraft, +hasBody);
  }

  /**
   * A message has come into a mailbox. At Google it is in a bin or elsewhere, never both: whatever its other folders have said
   * is older than this.
   */
  function leaveOthers(mailboxId: number, accountId: string, messageRow: number) {
    if (!areGoogleLabels(accountId) || googleIdOf(messageRow) === SEVERAL_IDS) return;
    const isHereBin = isBin(folderKey(mailboxId));
    const others = sql(
      `SELECT DISTINCT mailbox_id FROM known_copy WHERE message_row = ? AND mailbox_id <> ? AND uid > ${LAST_OWN_UID}`,
    )
      .pluck()
      .all(messageRow, mailboxId) as number[];
    for (const other of others) {
      if (!isHereBin && !isBin(folderKey(other))) continue;
      sql(`DELETE FROM known_copy WHERE message_row = ? AND mailbox_id = ? AND uid > ${LAST_OWN_UID}`).run(
        messageRow,
        other,
      );
    }
  }

  const googleIdOf = (messageRow: number) =>
    (sql('SELECT google_id FROM google_message WHERE message_row = ?').get(messageRow) as GoogleIdRow | undefined)
      ?.google_id;
  const isSameAtGoogle = (messageRow: number, { google }: IncomingMessage) =>
    google?.id !== undefined && google.id === googleIdOf(messageRow);

  /** Where a message will lie whose folder the server still lacks. Before its folders are known, nobody can tell. */
  const futurePathOf = (accountId: string, key: string): string | undefined =>
    pathOf(accountId, 'inbox') === undefined ? undefined : (NEW_MAILBOXES as Partial<Record<string, string>>)[key];

  /** Shows a message as the user wants it while the server has yet to do that, and as it is afterwards. */
  function layOver(messageRow: number, accountId: string, tasks: readonly MessageTask[]) {
    const read = (from: string, uid: string) =>
      (
        sql(
          `SELECT path, mailbox_id, ${uid} AS uid, is_read, is_starred, is_draft FROM ${from}
           JOIN mailbox USING (mailbox_id) WHERE message_row = ?`,
        ).all(messageRow) as (CopyRow & { path: string; uid: number })[]
      ).map((copy) => ({
        path: copy.path,
        key: folderKey(copy.mailbox_id),
        isWaiting: copy.uid <= LAST_OWN_UID,
        isRead: !!copy.is_read,
        isStarred: !!copy.is_starred,
        isDraft: !!copy.is_draft,
      }));
    const known = read('known_copy', 'uid');
    // A letter that was sent is no draft any more, even if the server still has it as one.
    const isSent = known.some(({ isWaiting, isDraft }) => isWaiting && !isDraft);
    const current = isSent ? known.filter(({ isDraft }) => !isDraft) : known;
    // On its way to another folder a message may be in none for a moment.
    const places = known.length || !tasks.length ? current : read('wished_copy', '0');
    sql('DELETE FROM wished_copy WHERE message_row = ?').run(messageRow);
    if (!tasks.length && current.length === known.length) return;
    const folders = {
      pathOf: (key: string) => pathOf(accountId, key) ?? futurePathOf(accountId, key),
      areGoogleLabels: areGoogleLabels(accountId),
    };
    for (const { path, isRead, isStarred, isDraft } of withWishes(places, tasks, folders)) {
      sql(
        `INSERT INTO wished_copy (message_row, mailbox_id, is_read, is_starred, is_draft) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET is_read = min(is_read, excluded.is_read),
           is_starred = max(is_starred, excluded.is_starred), is_draft = max(is_draft, excluded.is_draft)`,
      ).run(messageRow, mailboxOf(accountId, path), +isRead, +isStarred, +isDraft);
    }
  }

  /** Takes flags and folders of a message from its copies. Without any copy the message is gone. */
  function settle(messageRow: number, touched: Touched) {
    const message = sql(
      'SELECT message_id, account_id, thread_id, local_folder, labels_json FROM message WHERE row_id = ?',
    ).get(messageRow) as
      | { message_id: string; account_id: string; thread_id: string; local_folder: string | null; labels_json: string }
      | undefined;
    if (!message) return;
    const tasks = tasksFor(message.message_id);
    const differs = sql(
      `SELECT 1 FROM wished_copy WHERE message_row = @messageRow
       UNION ALL SELECT 1 FROM known_copy WHERE message_row = @messageRow AND uid <= ${LAST_OWN_UID}`,
    );
    if (tasks.length || differs.get({ messageRow })) {
      layOver(messageRow, message.account_id, tasks);
    }
    const copies = sql('SELECT mailbox_id, is_read, is_starred, is_draft FROM copy WHERE message_row = ?').all(
      messageRow,
    ) as CopyRow[];
    if (!copies.length) {
      sql('DELETE FROM message WHERE row_id = ?').run(messageRow);
      touched.texts.add(message.thread_id);
      noteLeaving(message.account_id, message.message_id);
      return;
    }
    const keys = message.local_folder === null ? copies.map((copy) => folderKey(copy.mailbox_id)) : [];
    const { changes } = sql(
      `UPDATE message SET is_read = @isRead, is_starred = @isStarred, is_draft = @isDraft, labels_json = @labels
       WHERE row_id = @messageRow
         AND (is_read, is_starred, is_draft, labels_json) IS NOT (@isRead, @isStarred, @isDraft, @labels)`,
    ).run({
      messageRow,
      // One's own copy in Sent is always read; the one in the Inbox tells whether the user has seen the message.
      isRead: +copies.every((copy) => copy.is_read),
      isStarred: +copies.some((copy) => copy.is_starred),
      isDraft: +copies.some((copy) => copy.is_draft),
      labels: labelsJson(keys),
    });
    if (changes > 0) touched.states.add(message.thread_id);
    if (message.labels_json === labelsJson(['spam']) && !keys.every(isBin)) {
      placeRescued(message.account_id, messageRow, touched);
    }
  }

  /**
   * The message of which this is another copy. Everything that the sender wrote must be the same: a message that
   * only carries the Message-ID of another must never take its place. Without one, the time has to be the same too.
   */
  function findTwin(inMailbox: number, accountId: string, incoming: IncomingMessage, parsed: ParsedMessage) {
    const rows = sql(
      'SELECT row_id, date_ms FROM message WHERE fingerprint = ? AND account_id = ? ORDER BY row_id',
    ).all(parsed.body?.fingerprint, accountId) as { row_id: number; date_ms: number }[];
    const dateMs = dateOf(incoming, parsed);
    return rows.find((row) => parsed.messageId !== null || row.date_ms === dateMs || isAwaited(inMailbox, row.row_id))
      ?.row_id;
  }

  const isAwaited = (mailboxId: number, messageRow: number) =>
    sql('SELECT 1 FROM known_copy WHERE mailbox_id = ? AND uid = ?').get(mailboxId, awaitedUid(messageRow)) !==
    undefined;

  /**
   * Ids follow from the message, so that one that is forgotten and found again is the same to everybody. They begin
   * with its time: mail arrives in that order, and so each index grows in one place instead of everywhere at once.
   */
  function freeId(kind: 'message' | 'thread', accountId: string, dateMs: number, headerDigest: string): string {
    // Threads of this transaction have no row of their own yet, but their messages have.
    const taken = sql(`SELECT 1 FROM message WHERE ${kind}_id = ?`);
    for (let attempt = 0; ; attempt++) {
      const digest = createHash('sha256').update(`${accountId}\n${headerDigest}\n${attempt}`).digest('hex');
      const id = `${kind[0]}-${sortableTime(dateMs)}-${digest.slice(0, 24)}`;
      if (!taken.get(id)) return id;
    }
  }

  function dateOf(incoming: IncomingMessage, { dateMs }: ParsedMessage): number {
    const receivedMs = incoming.receivedMs >= 0 && incoming.receivedMs < now() + DAY_MS ? incoming.receivedMs : now();
    return dateMs !== null && dateMs <= receivedMs + DAY_MS ? dateMs : receivedMs;
  }

  function insert(
    mailboxId: number,
    accountId: string,
    incoming: IncomingMessage,
    parsed: ParsedMessage,
    touched: Touched,
  ) {
    const { flags } = incoming;
    const dateMs = dateOf(incoming, parsed);
    const placeHere = folderKey(mailboxId) === 'spam' ? placeSpam : place;
    const threadId = placeHere(accountId, freeId('thread', accountId, dateMs, parsed.headerDigest), parsed, touched);
    const messageId = freeId('message', accountId, dateMs, parsed.headerDigest);
    const { lastInsertRowid } = sql(
      `INSERT INTO message (message_id, thread_id, account_id, date_ms, is_read, is_starred, is_draft, importance,
         labels_json, subject, from_json, to_json, cc_json, bcc_json, reply_to_json, in_reply_to, message_id_header,
         list_unsubscribe, list_unsubscribe_post, authentication_results, list_id)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      messageId,
      threadId,
      accountId,
      dateMs,
      +flags.isRead,
      +flags.isStarred,
      +flags.isDraft,
      parsed.importance,
      labelsJson([folderKey(mailboxId)]),
      ...subjectAndPeople(parsed),
      parsed.inReplyTo,
      parsed.messageId,
      parsed.listUnsubscribe,
      parsed.listUnsubscribePost,
      parsed.authenticationResults,
      parsed.listId,
    );
    const messageRow = Number(lastInsertRowid);
    if (parsed.body) complete(messageRow, parsed.body);
    const { receivedMs } = incoming;
    // An older one was put there by a program that moves mailboxes.
    if (dateMs < receivedMs && dateMs > receivedMs - DAY_MS) latecomers.set(messageId, { accountId, receivedMs });
    if (latecomers.size > MOST_LATECOMERS) latecomers.delete(latecomers.keys().next().value!);
    return { messageRow, messageId };
  }

  function complete(messageRow: number, body: ParsedBody) {
    sql(
      `UPDATE message SET snippet = ?, inline_attach_json = ?, attach_json = ?, body_rev = 1, fingerprint = ?,
         body_text = ?, search_text = ?, body_html = ? WHERE row_id = ?`,
    ).run(
      body.snippet,
      JSON.stringify(body.inlineAttachments),
      JSON.stringify(body.attachments),
      body.fingerprint,
      body.text,
      body.searchText,
      body.html,
      messageRow,
    );
    sql('UPDATE known_copy SET has_body = 1 WHERE message_row = ?').run(messageRow);
    if (!body.bounce) return;
    const { letterId, recipients } = body.bounce;
    sql('INSERT OR REPLACE INTO bounce (message_row, letter_id, recipients_json) VALUES (?, ?, ?)').run(
      messageRow,
      letterId,
      JSON.stringify(recipients),
    );
  }

  const threadOf = (messageRow: number) =>
    (sql('SELECT thread_id FROM message WHERE row_id = ?').get(messageRow) as { thread_id: string }).thread_id;

  const labelsOf = (messageRow: number) =>
    sql('SELECT labels_json FROM message WHERE row_id = ?').pluck().get(messageRow) as string;

  return {
    settle,
    threadOf,
    putCopy,
    leaveOthers,

    /** Another program moves a message, and it goes from one folder before it is met in the other: it is not new. */
    hasLeft: (messageId: string) => sql('SELECT 1 FROM left_message WHERE message_id = ?').get(messageId) !== undefined,

    cameLate: (accountId: string, sinceMs: number, untilMs: number): string[] =>
      [...latecomers]
        .filter(([, one]) => one.accountId === accountId && one.receivedMs >= sinceMs && one.receivedMs <= untilMs)
        .map(([messageId]) => messageId)
        .reverse(),

    /** Takes one message from the server. What counts as new may also be a draft that has now been sent. */
    take(
      mailboxId: number,
      accountId: string,
      incoming: IncomingMessage,
      parsed: ParsedMessage,
      touched: Touched,
    ): 'new' | 'to_oneself' | 'known' {
      const { uid, flags } = incoming;
      const { body } = parsed;
      const known = sql('SELECT message_row, has_body FROM known_copy WHERE mailbox_id = ? AND uid = ?').get(
        mailboxId,
        uid,
      ) as { message_row: number; has_body: number } | undefined;
      if (known && (known.has_body || !body)) {
        putCopy(mailboxId, uid, known.message_row, flags, known.has_body === 1);
        settle(known.message_row, touched);
        return 'known';
      }
      const twin = body ? findTwin(mailboxId, accountId, incoming, parsed) : undefined;
      if (twin !== undefined) {
        const isSentDraft = !known && folderKey(mailboxId) === 'sent' && isAmongDrafts(labelsOf(twin));
        const isToOneself =
          !known &&
          folderKey(mailboxId) === 'inbox' &&
          labelsOf(twin) === labelsJson(['sent']) &&
          !isAwaited(mailboxId, twin);
        sql('DELETE FROM known_copy WHERE mailbox_id = ? AND uid = ?').run(mailboxId, awaitedUid(twin));
        putCopy(mailboxId, uid, twin, flags, true);
        if (!known && isSameAtGoogle(twin, incoming)) leaveOthers(mailboxId, accountId, twin);
        settle(twin, touched);
        // Only the header was here, and nobody could tell yet whose copy it is.
        if (known) settle(known.message_row, touched);
        if (isToOneself) return 'to_oneself';
        return isSentDraft ? 'new' : 'known';
      }
      if (known) {
        complete(known.message_row, body!);
        // Some headers can only be read in the character set that the text below them names.
        sql(
          `UPDATE message SET subject = ?, from_json = ?, to_json = ?, cc_json = ?, bcc_json = ?, reply_to_json = ?
           WHERE row_id = ?`,
        ).run(...subjectAndPeople(parsed), known.message_row);
        putCopy(mailboxId, uid, known.message_row, flags, true);
        settle(known.message_row, touched);
        touched.texts.add(threadOf(known.message_row));
        return 'known';
      }
      const { messageRow, messageId } = insert(mailboxId, accountId, incoming, parsed, touched);
      putCopy(mailboxId, uid, messageRow, flags, body !== null);
      // It is back, in a new store for example, and what the user wanted of it still waits.
      if (tasksFor(messageId).length) settle(messageRow, touched);
      return 'new';
    },
  };
}

/** The number under which a copy waits that the server has moved without telling its new one. */
export const awaitedUid = (messageRow: number) => -messageRow;

const subjectAndPeople = ({ subject, from, to, cc, bcc, replyTo }: ParsedMessage) => [
  subject,
  ...[from, to, cc, bcc].map((people) => JSON.stringify(people)),
  replyTo && JSON.stringify(replyTo),
];

const labelsJson = (keys: string[]) => JSON.stringify(sortFolders(keys).map(roleOfFolderKey));

export const MESSAGE_COLUMNS = `message_id, thread_id, account_id, subject, from_json, to_json, cc_json, bcc_json,
  reply_to_json, date_ms, body_html, body_text, inline_attach_json, attach_json, in_reply_to, message_id_header,
  list_unsubscribe, labels_json, is_read, is_starred, importance, list_unsubscribe_post, authentication_results,
  list_id, body_rev`;

export interface MessageModelRow {
  message_id: string;
  thread_id: string;
  account_id: string;
  subject: string | null;
  from_json: string;
  to_json: string;
  cc_json: string;
  bcc_json: string;
  reply_to_json: string | null;
  date_ms: number;
  body_html: string | null;
  body_text: string | null;
  inline_attach_json: string;
  attach_json: string;
  in_reply_to: string | null;
  message_id_header: string | null;
  list_unsubscribe: string | null;
  labels_json: string;
  is_read: number;
  is_starred: number;
  importance: MessageImportance;
  list_unsubscribe_post: string | null;
  authentication_results: string | null;
  list_id: string | null;
  body_rev: 0 | 1 | null;
}

export function messageModel(row: MessageModelRow): MessageModel {
  return {
    message_id: row.message_id,
    thread_id: row.thread_id,
    account_id: row.account_id,
    subject: row.subject,
    from: JSON.parse(row.from_json) as EmailAddress,
    to: JSON.parse(row.to_json) as EmailAddress[],
    cc: JSON.parse(row.cc_json) as EmailAddress[],
    bcc: JSON.parse(row.bcc_json) as EmailAddress[],
    reply_to: row.reply_to_json === null ? null : (JSON.parse(row.reply_to_json) as EmailAddress),
    date: new Date(row.date_ms).toISOString(),
    body_html: row.body_html,
    body_text: row.body_text,
    inline_attachments: JSON.parse(row.inline_attach_json) as AttachmentRef[],
    attachments: JSON.parse(row.attach_json) as AttachmentRef[],
    in_reply_to: row.in_reply_to,
    message_id_header: row.message_id_header,
    list_unsubscribe: row.list_unsubscribe,
    labels: JSON.parse(row.labels_json) as FolderRole[],
    is_read: row.is_read !== 0,
    is_starred: row.is_starred !== 0,
    importance: row.importance,
    list_unsubscribe_post: row.list_unsubscribe_post,
    authentication_results: row.authentication_results,
    list_id: row.list_id,
    body_rev: row.body_rev ?? 0,
  };
}
