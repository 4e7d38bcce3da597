/**
 * Commands that change a mailbox. They touch the messages that they are given and no others: some servers can only
 * expunge everything that anyone has marked as deleted, and there the mark has to do.
 */
import type { FetchMessageObject, ImapFlow, SearchObject } from 'imapflow';
import { REFUSALS } from '../../src/engine/failures.ts';
import type { MessageFlags } from '../store/types.ts';
import { ServerFailure } from '../types.ts';
import { toServerFailure } from './failures.ts';
import { flagsOf, isDeleted } from './fetchedMessages.ts';
import { openMailbox, takeRefusal } from './imapClient.ts';

export interface CopyAnswer {
  /** Null when the server does not tell the numbers that the copies have in the other mailbox. */
  uidValidity: string | null;
  uidMap: Map<number, number>;
}

const BY_UID = { uid: true };
const LATEST = 200;
const DELETED = ['\\Deleted'];

/** The library answers a command that was refused with `false`, which must never read as "nothing there". */
export async function ask<Answer>(
  client: ImapFlow,
  command: () => Promise<Answer | false | undefined>,
): Promise<Answer> {
  takeRefusal(client);
  const answer = await command();
  if (answer !== false && answer !== undefined) return answer;
  if (!client.usable) throw new ServerFailure('offline', 'offline: the connection to the mail server was lost');
  const refusal = takeRefusal(client);
  if (refusal) throw toServerFailure(refusal, client.host);
  // The library does not even send what cannot be done there.
  if (client.mailbox && client.mailbox.readOnly) {
    throw new ServerFailure('refused', REFUSALS.read_only);
  }
  throw new ServerFailure('refused', 'provider rejected the request: the mail server did not carry it out');
}

/** Finds what is not marked as deleted. */
export const search = (client: ImapFlow, query: SearchObject): Promise<number[]> =>
  ask(client, () => client.search({ ...query, deleted: false }, BY_UID));

/** Finds what is marked as deleted, and still there. */
export const searchDeleted = (client: ImapFlow): Promise<number[]> =>
  ask(client, () => client.search({ deleted: true }, BY_UID));

/** With their Message-IDs. Some servers search for those slowly, or wrongly, and all of them can read out a list. */
export async function latestMessages(client: ImapFlow): Promise<FetchMessageObject[]> {
  const { exists } = openMailbox(client);
  if (exists === 0) return [];
  return client.fetchAll(`${Math.max(1, exists - LATEST + 1)}:*`, { uid: true, flags: true, envelope: true });
}

export async function addFlags(client: ImapFlow, uids: number[], flags: string[]): Promise<void> {
  await ask(client, () => client.messageFlagsAdd(toSequenceSet(uids), flags, BY_UID));
}

export async function removeFlags(client: ImapFlow, uids: number[], flags: string[]): Promise<void> {
  await ask(client, () => client.messageFlagsRemove(toSequenceSet(uids), flags, BY_UID));
}

/** Takes one of Google's labels off. Whatever is left to a message, it stays. */
export async function removeLabel(client: ImapFlow, uids: number[], label: string): Promise<void> {
  await ask(client, () => client.messageFlagsRemove(toSequenceSet(uids), [label], { ...BY_UID, useLabels: true }));
}

/** The flags of these messages, as far as they are there and not marked as deleted. */
export async function readFlags(client: ImapFlow, uids: number[]): Promise<Map<number, MessageFlags>> {
  const rows = await client.fetchAll(toSequenceSet(uids), { uid: true, flags: true }, BY_UID);
  return new Map(rows.filter((row) => !isDeleted(row)).map((row) => [row.uid, flagsOf(row)]));
}

export async function copyMessages(client: ImapFlow, uids: number[], destination: string): Promise<CopyAnswer> {
  return toCopyAnswer(await ask(client, () => client.messageCopy(toSequenceSet(uids), destination, BY_UID)));
}

export async function moveMessages(client: ImapFlow, uids: number[], destination: string): Promise<CopyAnswer> {
  if (client.capabilities.has('MOVE')) {
    return toCopyAnswer(await ask(client, () => client.messageMove(toSequenceSet(uids), destination, BY_UID)));
  }
  const copies = await copyMessages(client, uids, destination);
  await deleteMessages(client, uids);
  return copies;
}

/** Where the server cannot expunge single messages, they stay behind with their mark, which hides them everywhere. */
export async function deleteMessages(client: ImapFlow, uids: number[]): Promise<void> {
  if (!client.capabilities.has('UIDPLUS')) return addFlags(client, uids, DELETED);
  await ask(client, () => client.messageDelete(toSequenceSet(uids), BY_UID));
}

/** Some servers mark messages as deleted and then refuse to remove them. The mark alone would hide what still lies there. */
export async function orShowAgain(client: ImapFlow, uids: number[], deletion: () => Promise<unknown>): Promise<void> {
  try {
    await deletion();
  } catch (error) {
    if (client.usable && uids.length > 0) await removeFlags(client, uids, DELETED).catch(() => {});
    throw error;
  }
}

/**
 * Deletes these messages of the open mailbox for good, with what anyone has marked as deleted there: that shows nowhere any
 * more, and only takes room. Answers which are gone, and whether that was all.
 */
export async function purge(client: ImapFlow, uids: number[]): Promise<{ gone: Set<number>; isEmpty: boolean }> {
  const marked = await ask(client, () => client.search({ deleted: true }, BY_UID));
  const present = await ask(client, () => client.search({ all: true }, BY_UID));
  const wanted = new Set([...uids, ...marked]);
  const gone = new Set(present.filter((uid) => wanted.has(uid)));
  // A range may span numbers that no message has: they are never given again.
  const ranges: [first: number, last: number][] = [];
  present.forEach((uid, index) => {
    if (!gone.has(uid)) return;
    if (gone.has(present[index - 1]!)) ranges.at(-1)![1] = uid;
    else ranges.push([uid, uid]);
  });
  const set = ranges.map(([first, last]) => `${first}:${last}`).join();
  const shown = uids.filter((uid) => gone.has(uid) && !marked.includes(uid));
  if (set) await orShowAgain(client, shown, () => ask(client, () => client.messageDelete(set, BY_UID)));
  return { gone, isEmpty: gone.size === present.length };
}

/** Closing expunges what anyone has marked as deleted, unless the mailbox was opened for reading only. */
export async function leaveMailbox(client: ImapFlow): Promise<void> {
  if (!client.mailbox) return;
  if (!client.mailbox.readOnly) await client.mailboxOpen(client.mailbox.path, { readOnly: true });
  await client.mailboxClose();
}

/** Whatever else works over this connection waits: it would go on in another mailbox than its own. */
async function betweenMailboxes<T>(client: ImapFlow, work: () => Promise<T>): Promise<T> {
  const lock = await client.getMailboxLock('INBOX');
  try {
    return await work();
  } finally {
    lock.release();
  }
}

export const renameMailbox = (client: ImapFlow, path: string, newPath: string): Promise<unknown> =>
  betweenMailboxes(client, async () => {
    await leaveMailbox(client);
    return ask(client, () => client.mailboxRename(path, newPath));
  });

/** `onLastLook` may open the mailbox once more, and prevents the end of it by an error. */
export const deleteMailbox = (client: ImapFlow, path: string, onLastLook = async () => {}): Promise<unknown> =>
  betweenMailboxes(client, async () => {
    await onLastLook();
    await leaveMailbox(client);
    return ask(client, () => client.mailboxDelete(path));
  });

function toCopyAnswer({ uidValidity, uidMap }: { uidValidity?: bigint; uidMap?: Map<number, number> }): CopyAnswer {
  return { uidValidity: uidValidity === undefined ? null : String(uidValidity), uidMap: uidMap ?? new Map() };
}

/** Writes numbers as the protocol does: "1:3,7". */
export function toSequenceSet(uids: number[]): string {
  const ranges: [first: number, last: number][] = [];
  for (const uid of uids.toSorted((a, b) => a - b)) {
    const range = ranges.at(-1);
    if (range && range[1] + 1 === uid) range[1] = uid;
    else ranges.push([uid, uid]);
  }
  return ranges.map(([first, last]) => (first === last ? `${first}` : `${first}:${last}`)).join(',');
}
