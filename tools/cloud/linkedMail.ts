/** The mail of linked mailboxes, read and sorted on its mail server with what the cloud was lent for it. */
import { createHash } from 'node:crypto';
import { ImapFlow, type ListResponse } from 'imapflow';
import PostalMime, { type Email } from 'postal-mime';
import type { LinkedMailbox } from './mailboxes.ts';

export interface CloudMessage {
  /** Stays the same wherever the message lies. */
  id: number;
  mailbox: LinkedMailbox;
  /** Its name at the provider. */
  externalId: string;
  conversation: string;
  messageId: string;
  subject: string;
  dateMs: number;
  isInInbox: boolean;
  isSent: boolean;
  isRead: boolean;
  copies: { path: string; uid: number }[];
}

/** What a folder says of a message. */
interface Row {
  uid: number;
  isRead: boolean;
  messageId: string;
  /** What it answers, the oldest first. */
  answered: string[];
  subject: string;
  dateMs: number;
}

interface Folder {
  /** The same as long as nothing has changed in it. */
  state: string;
  rows: Map<number, Row>;
}

/** Nobody may read there any more: the grant has ended, or the mail server is away. */
export class NoMail extends Error {}

export type LinkedMail = ReturnType<typeof createLinkedMail>;

export function createLinkedMail() {
  const ids = new Map<string, number>();
  const folders = new Map<string, Folder>();
  const contents = new Map<number, Email>();
  /** What was there when the cloud could last look. */
  const lastSeen = new Map<LinkedMailbox, CloudMessage[]>();

  const idOf = ({ person, address }: LinkedMailbox, messageId: string) => {
    const key = JSON.stringify([person, address, messageId]);
    const id = ids.get(key) ?? 1000 + ids.size;
    ids.set(key, id);
    return id;
  };

  async function readFolder(client: ImapFlow, mailbox: LinkedMailbox, { path, status }: ListResponse) {
    const key = JSON.stringify([mailbox.id, path]);
    const { uidValidity, uidNext, messages, highestModseq } = status!;
    const state = [uidValidity, uidNext, messages, highestModseq].join(' ');
    const known = folders.get(key);
    if (known?.state === state) return known.rows;
    const before = known?.state.split(' ')[0] === String(uidValidity) ? known.rows : undefined;
    const rows = new Map<number, Row>();
    const lock = await client.getMailboxLock(path, { readOnly: true });
    try {
      const marks = messages ? await client.fetchAll('1:*', { uid: true, flags: true }) : [];
      const isRead = new Map(marks.map(({ uid, flags }) => [uid, flags!.has('\\Seen')]));
      for (const uid of isRead.keys())
        if (before?.has(uid)) rows.set(uid, { ...before.get(uid)!, isRead: isRead.get(uid)! });
      const unknown = [...isRead.keys()].filter((uid) => !rows.has(uid));
      const query = { uid: true, envelope: true, internalDate: true, headers: ['references'] };
      const news = unknown.length > 0 ? await client.fetchAll(unknown.join(','), query, { uid: true }) : [];
      for (const { uid, envelope, internalDate, headers } of news) {
        // Among the answers may be the news that somebody else has given a mark.
        if (!envelope) continue;
        const { subject = '', inReplyTo = '', date, messageId = `${path}/${uid}@${uidValidity}` } = envelope;
        const answered = `${headers?.toString() ?? ''} ${inReplyTo}`.match(/<[^<>\s]+>/g) ?? [];
        const dateMs = new Date(date ?? internalDate!).getTime();
        rows.set(uid, { uid, isRead: isRead.get(uid)!, messageId, answered, subject, dateMs });
      }
    } finally {
      lock.release();
    }
    folders.set(key, { state, rows });
    return rows;
  }

  /** All but drafts. */
  async function read(mailbox: LinkedMailbox, client: ImapFlow): Promise<CloudMessage[]> {
    const messages = new Map<string, CloudMessage>();
    const answeredBy = new Map<string, string[]>();
    for (const folder of await listFolders(client)) {
      for (const row of (await readFolder(client, mailbox, folder)).values()) {
        const { messageId, subject, dateMs, isRead, uid } = row;
        answeredBy.set(messageId, row.answered);
        const message = messages.get(messageId) ?? {
          id: idOf(mailbox, messageId),
          mailbox,
          externalId: externalIdOf(messageId),
          conversation: '',
          messageId,
          subject,
          dateMs,
          isInInbox: false,
          isSent: false,
          isRead,
          copies: [],
        };
        message.isRead &&= isRead;
        message.isInInbox ||= folder.path === 'INBOX';
        message.isSent ||= folder.specialUse === '\\Sent';
        message.copies.push({ path: folder.path, uid });
        messages.set(messageId, message);
      }
    }
    for (const message of messages.values()) message.conversation = firstOf(message.messageId, answeredBy);
    const all = [...messages.values()];
    lastSeen.set(mailbox, all);
    return all;
  }

  return {
    /** Once its grant has ended, as it was before. */
    read: (mailbox: LinkedMailbox) =>
      unlessGone(
        withMail(mailbox, (client) => read(mailbox, client)),
        () => lastSeen.get(mailbox) ?? [],
      ),

    /** Those in whose text or header the words stand. */
    search: (mailbox: LinkedMailbox, words: string) =>
      withMail(mailbox, async (client) => {
        const found = new Set<string>();
        for (const { path } of await listFolders(client)) {
          const lock = await client.getMailboxLock(path, { readOnly: true });
          const uids = (await client.search({ text: words }, { uid: true })) || [];
          for (const uid of uids) found.add(copyKey({ path, uid }));
          lock.release();
        }
        return ({ copies }: CloudMessage) => copies.some((copy) => found.has(copyKey(copy)));
      }),

    /** Their texts and files by their ids, all of one mailbox. What has just been moved is left out, and what the cloud had not read in time. */
    async open(messages: CloudMessage[]): Promise<ReadonlyMap<number, Email>> {
      const unknown = Map.groupBy(
        messages.filter(({ id }) => !contents.has(id)),
        ({ copies }) => copies[0]!.path,
      );
      if (unknown.size > 0) {
        const opening = withMail(messages[0]!.mailbox, async (client) => {
          for (const [path, wanted] of unknown) {
            const lock = await client.getMailboxLock(path, { readOnly: true });
            const byUid = new Map(wanted.map(({ id, copies }) => [copies[0]!.uid, id]));
            const rows = await client.fetchAll([...byUid.keys()].join(','), { uid: true, source: true }, { uid: true });
            for (const { uid, source } of rows)
              if (source) contents.set(byUid.get(uid)!, await PostalMime.parse(source));
            lock.release();
          }
        });
        await unlessGone(opening, () => {});
      }
      return contents;
    },
  };
}

const unlessGone = <T>(work: Promise<T>, otherwise: () => T): Promise<T> =>
  work.catch((error: unknown) => {
    if (error instanceof NoMail) return otherwise();
    throw error;
  });

export const externalIdOf = (messageId: string) => createHash('sha256').update(messageId).digest('hex').slice(0, 16);
const copyKey = ({ path, uid }: { path: string; uid: number }) => `${uid} ${path}`;

/** Without drafts, and without Google's views on what lies elsewhere. */
async function listFolders(client: ImapFlow): Promise<ListResponse[]> {
  const statusQuery = { uidValidity: true, uidNext: true, messages: true, highestModseq: true };
  const folders = await client.list({ statusQuery });
  return folders.filter(
    ({ status, specialUse = '', flags }) =>
      status && !flags.has('\\Noselect') && !['\\Drafts', '\\Important', '\\Flagged'].includes(specialUse),
  );
}

/** The message that a conversation began with, also when it is not there itself. */
function firstOf(messageId: string, answeredBy: Map<string, string[]>, seen = new Set<string>()): string {
  const before = answeredBy.get(messageId)?.[0];
  if (before === undefined || seen.has(messageId)) return messageId;
  return firstOf(before, answeredBy, seen.add(messageId));
}

export async function withMail<T>(mailbox: LinkedMailbox, work: (client: ImapFlow) => Promise<T>): Promise<T> {
  const { server, signIn } = mailbox.mail;
  const auth = await signIn();
  if (!auth) throw new NoMail(`${mailbox.address} gives the cloud no token`);
  const client = new ImapFlow({
    host: server.host,
    port: server.imapPort,
    secure: false,
    doSTARTTLS: false,
    auth,
    logger: false,
  });
  client.on('error', () => {});
  await client.connect().catch((error: Error) => {
    throw new NoMail(error.message);
  });
  try {
    return await work(client);
  } finally {
    await client.logout();
  }
}
