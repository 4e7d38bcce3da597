/**
 * Brings one mailbox at a time into the store: first its newest headers, then every message, then only what changed.
 * Each step can break off at any moment; the next one sees in the store what is still missing.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ImapFlow, SearchObject } from 'imapflow';
import { GOOGLE_TABS, type GoogleTab } from '../../src/engine/mail.ts';
import type { IncomingMessage, MailboxProgress, MailboxRef, MessageFlags } from '../store/types.ts';
import { ServerFailure, type Engine } from '../types.ts';
import { isServerError, toServerFailure } from './failures.ts';
import {
  flagsOf,
  googleFactsOf,
  incomingMessages,
  isDeleted,
  messageQuery,
  STATE_QUERY,
  type FetchedMessage,
} from './fetchedMessages.ts';
import { inMailbox, isGoogle, openMailbox } from './imapClient.ts';
import { readFlags, search, searchDeleted, toSequenceSet } from './mailboxCommands.ts';
import { fetchLarge, fetchUsual } from './wholeMessages.ts';

export const INBOX = 'INBOX';

/** A list of conversations is readable when it fills a window several times over. */
const READABLE_CONVERSATIONS = 200;
const READABLE_MESSAGES = 1000;

const PIECES_AT_ONCE = 2;
const LARGEST_REQUEST = 1000;

/** How many of the newest messages are compared where a server cannot say what changed. */
const COMPARED_MESSAGES = 2000;
/** After so many broken fetches a message is left at its header, and after one more out, until the engine starts again. */
const MOST_ATTEMPTS = 2;

/** Does a piece of work over a connection that is good for it. */
export type Connected = <T>(work: (client: ImapFlow) => Promise<T>) => Promise<T>;

/** Takes whole messages into the store while the next ones are fetched. */
interface Intake {
  take(uidValidity: bigint, rows: FetchedMessage[]): Promise<void>;
  /** Of messages that the server does not give whole. */
  takeHeaders(uidValidity: bigint, rows: FetchedMessage[]): Promise<void>;
  allStored(): Promise<unknown>;
}

/**
 * One provider's mailbox for archived mail holds every message of the account. Only those are read from it that lie
 * neither in the Inbox nor among sent mail and drafts, so that nothing is fetched twice.
 */
export const ARCHIVED_ONLY: SearchObject = { gmraw: '-in:inbox -in:sent -in:drafts -in:chats' };

/** Whoever drags a conversation to another tab may change nothing else. */
const TABS_MS = 5 * 60_000;
/** What is in none of the others stands in the first one. */
const SOUGHT_TABS = GOOGLE_TABS.slice(1);
const LINKED_AT_ONCE = 250;
/** Whoever reads mail waits for no more than these. */
const CHANGED_AT_ONCE = 100;

/** Of what is found in a mailbox that holds others' mail too, so many of the newest are looked at. */
const MOST_SIFTED = 1000;

/** What is asked first, to learn whether numbers still stand for the same messages. */
const RECOGNISED_FIRST = 20;

/** A provider's other connections may hear late of what the user has just changed over one. */
const HEARD_MS = 30_000;

export function createMailboxReader(
  { store, publish, now, steadyNow }: Pick<Engine, 'store' | 'publish' | 'now' | 'steadyNow'>,
  accountId: string,
  /** Which messages of a mailbox count; without an answer, all do. */
  filterOf: (path: string) => SearchObject | undefined,
  /** New mail in the Inbox is here from another mailbox, and may have been moved out of that. */
  onSeenElsewhere: (path: string) => void = () => {},
  /** The server has lost its latest mail, and numbers stand for other messages than before. */
  onWentBack: () => void = () => {},
) {
  /** How many messages each mailbox held at the last look, and which of them are not here. */
  const counts = new Map<string, { onServer: number; deleted: Set<number>; withheld: number }>();
  const latestTurn = new Map<string, Promise<void>>();
  /** Messages at which the server stumbled, with how often. */
  const attempts = new Map<string, number>();
  /** The one at which the last connection ended. Asked for beside others, it may have been on its way as the next one broke the line. */
  let lastStuck: { key: string; isAlone: boolean } | undefined;
  /** The tabs of a Google Inbox, as they were last read. */
  let tabs: ReadonlyMap<number, GoogleTab> = new Map();
  let tabsReadAtMs = -Infinity;
  /** When the server last had a read mark or a star from here. */
  let markedAtMs = -Infinity;
  /** How often in a row the newest headers did not come. */
  let brokenLists = 0;
  /** Folders as a connection has them open, once their latest message was found to be the one that is here. */
  const recognised = new WeakSet<object>();

  const refOf = (path: string): MailboxRef => ({ accountId, path });
  const attemptKey = (path: string, uid: number) => `${uid}:${path}`;

  const publishProgress = (ref: MailboxRef, progress: MailboxProgress) => publish(store.saveProgress(ref, progress));

  /**
   * Several connections may look at one mailbox, but not at once: the slower one would bring back what the other has just
   * replaced.
   */
  function inTurn<T>(path: string, work: () => Promise<T>): Promise<T> {
    const turn = (latestTurn.get(path) ?? Promise.resolve()).then(work);
    latestTurn.set(
      path,
      turn.then(
        () => {},
        () => {},
      ),
    );
    return turn;
  }

  /** Takes over what changed since the last look. The mailbox is open and locked. */
  const look = (client: ImapFlow, path: string) => inTurn(path, () => takeChanges(client, path));

  /** Takes over the flags of some messages, and answers them. The mailbox is open and locked. */
  const takeFlags = (client: ImapFlow, path: string, uids: number[]) =>
    inTurn(path, async () => {
      markedAtMs = steadyNow();
      const flags = await readFlags(client, uids);
      publish(store.setFlags(refOf(path), flags));
      return flags;
    });

  /**
   * Mends read marks and stars that are wrong here although the server tells of no change: a notice was lost, or never came.
   * Two searches find them, which takes far less than a list of all flags. The mailbox is open and locked. Answers whether
   * that is done, or has to wait until the user rests.
   */
  async function mendMarks(client: ImapFlow, path: string): Promise<boolean> {
    const ref = refOf(path);
    const uidValidity = String(openMailbox(client).uidValidity);
    const unread = new Set(await search(client, { seen: false }));
    const starred = new Set(await search(client, { flagged: true }));
    const doubtful = [...store.knownUids(ref)]
      .filter(([uid, { flags }]) => flags.isRead === unread.has(uid) || flags.isStarred !== starred.has(uid))
      .map(([uid]) => uid);
    for (let at = 0; at < doubtful.length; at += CHANGED_AT_ONCE) {
      const isMended = await inTurn(path, async () => {
        if (steadyNow() - markedAtMs < HEARD_MS || store.progress(ref)?.uidValidity !== uidValidity) return false;
        // Else its answer may be older than what was changed since the searches.
        await client.noop();
        publish(store.setFlags(ref, await readFlags(client, doubtful.slice(at, at + CHANGED_AT_ONCE))));
        return true;
      });
      if (!isMended) return false;
    }
    return true;
  }

  /**
   * Answers the newest messages that match, of those that count in the mailbox, once each of them can be listed. The mailbox
   * is open and locked.
   */
  async function findMessages(client: ImapFlow, path: string, query: SearchObject, most: number): Promise<number[]> {
    const ref = refOf(path);
    const { uidValidity } = openMailbox(client);
    if ((store.progress(ref)?.uidValidity ?? String(uidValidity)) !== String(uidValidity)) {
      throw new ServerFailure('not_found', 'not_found: the server has renumbered the folder; it is being read again');
    }
    const filter = filterOf(path);
    const newest = (found: number[], count: number) => found.sort((one, other) => other - one).slice(0, count);
    const found = newest(await search(client, query), filter ? MOST_SIFTED : most);
    // Not in one search: what somebody typed must not reach into the filter.
    const isSifted = filter && found.length > 0;
    const uids = isSifted ? newest(await search(client, { uid: toSequenceSet(found), ...filter }), most) : found;
    const known = store.knownUids(ref, uids);
    const unknown = uids.filter((uid) => !known.has(uid));
    if (unknown.length > 0) {
      const rows = await client.fetchAll(toSequenceSet(unknown), messageQuery('header'), { uid: true });
      await ingest(path, uidValidity, rows, 'header');
    }
    return uids;
  }

  /** Messages may be missing for good, because the server stumbles at them. */
  const hasGivenUp = (path: string) =>
    [...attempts].some(([key, count]) => count > MOST_ATTEMPTS && key.slice(key.indexOf(':') + 1) === path);

  async function takeChanges(client: ImapFlow, path: string): Promise<void> {
    const ref = refOf(path);
    const startedMs = now();
    // Only then is all that the server has told of the mailbox of one moment, and nothing older is still to come.
    await client.noop();
    const mailbox = openMailbox(client);
    const uidValidity = String(mailbox.uidValidity);
    // Old servers may not tell it.
    const toldNext = mailbox.uidNext || 0;
    const highestModseq = client.enabled.has('CONDSTORE') && !mailbox.noModseq ? mailbox.highestModseq : undefined;
    let progress = store.progress(ref);
    if (progress && progress.uidValidity !== uidValidity) {
      publish(store.forgetMailbox(ref));
      counts.delete(path);
      progress = undefined;
    }
    // Single messages may have come before the first look: found by a search, or sent and filed from here.
    if (!progress || progress.uidNext === 0) {
      publishProgress(ref, {
        uidValidity,
        uidNext: mailbox.uidNext,
        highestModseq: highestModseq === undefined ? null : String(highestModseq),
        isComplete: false,
      });
      return;
    }
    const isJustOpened = !recognised.has(mailbox);
    if (isJustOpened) progress = await followBack(client, path, progress);

    const since =
      highestModseq === undefined || progress.highestModseq === null ? null : BigInt(progress.highestModseq);
    // Not what went while nobody listened, should the server have lost count of its changes.
    const tellsRemovals = since !== null && client.enabled.has('QRESYNC') && !isJustOpened;
    const { rows, removed } = await readChanges(client, path, since);
    const known = store.knownUids(
      ref,
      rows.map(({ uid }) => uid),
    );
    const isFresh = (uid: number) => uid >= progress.uidNext;
    // What was moved or saved from here is in the store before the server tells of it. An older message that is not there
    // was marked as deleted until now, or will come with the others.
    const isAbsent = (uid: number) =>
      isFresh(uid) ? !known.get(uid)?.hasBody : progress.isComplete && !known.has(uid);
    const living = rows.filter((row) => !isDeleted(row));
    // New mail has its tab before it is shown.
    const hasTabs = path === INBOX && isGoogle(client);
    const areTabsOld = hasTabs && (rows.length + removed.length > 0 || steadyNow() - tabsReadAtMs >= TABS_MS);
    if (areTabsOld) await readTabs(client);
    const changedFlags = living.filter(({ uid }) => !isAbsent(uid)).map((row) => [row.uid, flagsOf(row)] as const);
    await saveFlags(ref, changedFlags);
    const told = living.filter((row) => row.labels && !isAbsent(row.uid));
    for (let at = 0; at < told.length; at += CHANGED_AT_ONCE) {
      const facts = told.slice(at, at + CHANGED_AT_ONCE).map((row) => [row.uid, googleFactsOf(row)] as const);
      publish(store.setGoogleFacts(ref, facts));
      await nextTurn();
    }
    const gone = [...removed, ...rows.filter((row) => isDeleted(row) && known.has(row.uid)).map(({ uid }) => uid)];
    if (gone.length > 0) publish(store.removeCopies(ref, gone));
    const absent = living.filter(({ uid }) => isAbsent(uid));
    const fresh = rows.map(({ uid }) => uid).filter(isFresh);
    if (!filterOf(path)) await fetchWhole(client, path, await linkCopies(path, uidValidity, absent), progress);
    if (path === INBOX && !isGoogle(client)) store.placesBeside(ref, fresh).forEach(onSeenElsewhere);
    if (areTabsOld) await showTabs(ref);
    if (progress.isComplete) await checkCount(client, path, rows, tellsRemovals, progress);
    const reached = store.progress(ref) ?? progress;
    publishProgress(ref, {
      ...reached,
      lookedMs: reached.isComplete && !hasGivenUp(path) ? startedMs : undefined,
      // What came and went since the last look has had a number too.
      uidNext: fresh.reduce((next, uid) => Math.max(next, uid + 1), Math.max(progress.uidNext, toldNext)),
      // Not what the rows say: one that changed meanwhile may be ahead of new mail that was not among them.
      highestModseq: highestModseq === undefined ? null : String(highestModseq > (since ?? 0n) ? highestModseq : since),
    });
  }

  /**
   * A server that was brought back from a copy, or has lost count of its changes, has news below the marks up to which the
   * folder was read. Answers from where to go on.
   */
  async function followBack(client: ImapFlow, path: string, seen: MailboxProgress): Promise<MailboxProgress> {
    const ref = refOf(path);
    const { uidNext, highestModseq = 0n } = openMailbox(client);
    let firstLost = await findReused(client, ref);
    if (firstLost === undefined && !recognised.has(openMailbox(client)) && uidNext > 0 && uidNext < seen.uidNext) {
      // Or another connection has heard of mail that came after this one had opened the folder.
      const told = await client.status(path, { uidNext: true });
      if (told && told.uidNext && told.uidNext < seen.uidNext) firstLost = told.uidNext;
    }
    if (firstLost === undefined) {
      const isCountedAnew = highestModseq < BigInt(seen.highestModseq ?? 0);
      return isCountedAnew ? { ...seen, highestModseq: null } : seen;
    }
    onWentBack();
    const back = { ...seen, uidNext: firstLost, highestModseq: null };
    publishProgress(ref, back);
    const lost = [...store.knownUids(ref).keys()].filter((uid) => uid >= firstLost);
    publish(store.removeCopies(ref, lost));
    return back;
  }

  /**
   * The first number that the server has given once more. New mail would pass for what is here under its number: it would never
   * show, and go when that is deleted. As soon as one message is the same, so are all before it.
   */
  async function findReused(client: ImapFlow, ref: MailboxRef): Promise<number | undefined> {
    const mailbox = openMailbox(client);
    let firstReused: number | undefined;
    let below = Number.MAX_SAFE_INTEGER;
    for (let most = RECOGNISED_FIRST; ; most *= 4) {
      const copies = store.latestCopies(ref, below, most);
      const uids = copies.map(({ uid }) => uid);
      const isFirst = below === Number.MAX_SAFE_INTEGER;
      if (isFirst && copies.length === 0) recognised.add(mailbox);
      if (copies.length === 0) return firstReused;
      const rows = await client.fetchAll(toSequenceSet(uids), { uid: true, envelope: true }, { uid: true });
      const envelopes = new Map(rows.map(({ uid, envelope }) => [uid, envelope]));
      for (const { uid, messageId, dateMs } of copies) {
        const envelope = envelopes.get(uid);
        if (!envelope?.messageId) continue;
        if (!envelope.messageId.includes(messageId) && new Date(envelope.date ?? NaN).getTime() !== dateMs) {
          firstReused = uid;
          continue;
        }
        // Where later ones are gone, new mail may be coming under their numbers just now.
        if (isFirst && uid === uids[0]) recognised.add(mailbox);
        return firstReused;
      }
      below = uids.at(-1)!;
    }
  }

  async function saveFlags(ref: MailboxRef, flags: (readonly [uid: number, MessageFlags])[]): Promise<void> {
    for (let at = 0; at < flags.length; at += CHANGED_AT_ONCE) {
      publish(store.setFlags(ref, new Map(flags.slice(at, at + CHANGED_AT_ONCE))));
      await nextTurn();
    }
  }

  async function readTabs(client: ImapFlow): Promise<void> {
    const found = new Map<number, GoogleTab>();
    for (const tab of SOUGHT_TABS) {
      const name = tab.slice('CATEGORY_'.length).toLowerCase();
      for (const uid of await search(client, { gmraw: `category:${name}` })) found.set(uid, tab);
    }
    tabs = found;
    tabsReadAtMs = steadyNow();
  }

  /** Of old mail all may have changed, and others want to be answered in between. */
  async function showTabs(inbox: MailboxRef): Promise<void> {
    for (const delta of store.setTabs(inbox, tabs)) {
      publish(delta);
      await nextTurn();
    }
  }

  /** What lies in another folder already comes from there. Answers what has to be fetched. */
  async function linkCopies(path: string, uidValidity: string, rows: readonly FetchedMessage[]): Promise<number[]> {
    const missing: number[] = [];
    for (let at = 0; at < rows.length; at += LINKED_AT_ONCE) {
      const some = rows.slice(at, at + LINKED_AT_ONCE);
      if (!some.some(({ labels }) => labels)) {
        missing.push(...some.map(({ uid }) => uid));
        continue;
      }
      const copies = some.map((row) => ({ uid: row.uid, flags: flagsOf(row), google: googleFactsOf(row) }));
      const linked = store.linkCopies(refOf(path), uidValidity, copies);
      publish(linked.delta);
      missing.push(...linked.missing);
      await nextTurn();
    }
    return missing;
  }

  /** The same for messages of which only the numbers are known. */
  async function linkKnown(client: ImapFlow, path: string, uids: number[]): Promise<number[]> {
    if (!isGoogle(client) || uids.length === 0) return uids;
    const rows = await client.fetchAll(toSequenceSet(uids), STATE_QUERY, { uid: true });
    const missing = new Set(await linkCopies(path, String(openMailbox(client).uidValidity), rows));
    return uids.filter((uid) => missing.has(uid));
  }

  /**
   * Compares a mailbox that does not hold as many messages on the server as here, or of which that says nothing. What was
   * moved there from here may have been moved on by another program before anybody looked.
   */
  async function checkCount(
    client: ImapFlow,
    path: string,
    changed: FetchedMessage[],
    tellsRemovals: boolean,
    seen: MailboxProgress,
  ): Promise<void> {
    const ref = refOf(path);
    // As it was before a comparison: what comes or goes meanwhile makes a difference at the next look.
    const { exists: onServer } = openMailbox(client);
    const counted = counts.get(path);
    let { deleted, withheld } = counted ?? { deleted: new Set<number>(), withheld: 0 };
    for (const row of changed) deleted[isDeleted(row) ? 'add' : 'delete'](row.uid);
    const isAsExpected = () => onServer === store.countCopies(ref) + deleted.size + withheld;
    const isWhole = !filterOf(path);
    const isSame = isWhole && ((tellsRemovals && counted !== undefined) || isAsExpected());
    if (!isSame) {
      const missing = await compare(client, path);
      await fetchWhole(client, path, await linkKnown(client, path, missing), seen);
      withheld = missing.length - store.knownUids(ref, missing).size;
      deleted = new Set(isWhole && onServer > 0 ? await searchDeleted(client) : []);
    }
    counts.set(path, { onServer, deleted, withheld });
  }

  /** Rows that may have changed, and messages that the server says are gone. */
  async function readChanges(client: ImapFlow, path: string, since: bigint | null) {
    const removed: number[] = [];
    const noteRemoval = ({ uid }: { uid?: number }) => {
      if (uid !== undefined) removed.push(uid);
    };
    client.on('expunge', noteRemoval);
    try {
      const { exists } = openMailbox(client);
      if (since !== null) {
        const rows = await client.fetchAll('1:*', STATE_QUERY, { uid: true, changedSince: since });
        return { rows, removed };
      }
      // The first look of a run compares all of them, the later ones what people are likely to touch.
      const first = counts.has(path) ? Math.max(1, exists - COMPARED_MESSAGES + 1) : 1;
      const rows = exists === 0 ? [] : await client.fetchAll(`${first}:*`, STATE_QUERY);
      return { rows, removed };
    } finally {
      client.off('expunge', noteRemoval);
    }
  }

  /** Forgets what the server no longer has, and answers what is missing here, oldest first. */
  async function compare(client: ImapFlow, path: string): Promise<number[]> {
    const ref = refOf(path);
    // Before the server is asked: what is put there from here meanwhile is newer than its answer.
    const known = store.knownUids(ref);
    await client.noop();
    const found = openMailbox(client).exists === 0 ? [] : await search(client, filterOf(path) ?? {});
    const uids = found.sort((a, b) => a - b);
    const present = new Set(uids);
    const gone = [...known.keys()].filter((uid) => !present.has(uid));
    if (gone.length > 0) publish(store.removeCopies(ref, gone));
    return uids.filter((uid) => !known.get(uid)?.hasBody);
  }

  /** Makes a first list of conversations readable before anything else is fetched. */
  async function fetchNewestHeaders(client: ImapFlow, path: string): Promise<void> {
    // One message may cost the connection each time. Who fetches them whole finds out which, and leaves it out.
    if (brokenLists >= MOST_ATTEMPTS) return;
    brokenLists++;
    if (isGoogle(client)) await readTabs(client);
    const conversations = new Set<string>();
    let last = openMailbox(client).exists;
    const oldest = Math.max(1, last - READABLE_MESSAGES + 1);
    for (let size = 50; last >= oldest && conversations.size < READABLE_CONVERSATIONS; size *= 2) {
      const first = Math.max(oldest, last - size + 1);
      const rows = await client.fetchAll(`${first}:${last}`, messageQuery('header'));
      const delta = await ingest(path, openMailbox(client).uidValidity, rows, 'header');
      for (const { thread_id } of [...delta.added, ...delta.updated]) conversations.add(thread_id);
      last = first - 1;
    }
    brokenLists = 0;
  }

  /**
   * Fetches every message that is not here yet, newest first, and lets others at the connection in between. Each piece may
   * come over another one: none lives for as long as a large mailbox takes.
   */
  async function fillBacklog(connected: Connected, path: string, onStored: (count: number) => void): Promise<void> {
    const ref = refOf(path);
    const startedAt = store.progress(ref);
    const within = <T>(work: (client: ImapFlow) => Promise<T>) =>
      connected((client) => inMailbox(client, path, () => work(client)));
    const missing = await within(async (client) => {
      const uids = await compare(client, path);
      onStored(openMailbox(client).exists - uids.length);
      return uids;
    });
    // New mail may come between the first look and this one.
    const intake = createIntake(path, startedAt, onStored);
    try {
      for (const uids of newestFirst(missing)) {
        await within(async (client) => {
          const wanted = await linkKnown(client, path, uids);
          onStored(uids.length - wanted.length);
          await requestWhole(client, path, wanted, intake);
        });
      }
    } finally {
      await intake.allStored();
    }
    const finish = async (client: ImapFlow) => {
      const progress = store.progress(ref);
      // Renumbered meanwhile: the next pass begins anew.
      if (!progress || progress.uidValidity !== startedAt?.uidValidity) return;
      // What did not come just now was put here by a change of the user's, or has come before an earlier try broke off. It
      // may have been marked since.
      const brought = new Set(missing);
      const others = [...store.knownUids(ref).keys()].filter((uid) => !brought.has(uid));
      if (others.length > 0) await saveFlags(ref, [...(await readFlags(client, others))]);
      // Flags that changed while their message was on its way here are read once more.
      publishProgress(ref, { ...progress, highestModseq: startedAt.highestModseq, isComplete: true });
      await takeChanges(client, path);
    };
    await within((client) => inTurn(path, () => finish(client)));
  }

  async function fetchWhole(client: ImapFlow, path: string, uids: number[], seen: MailboxProgress): Promise<void> {
    const intake = createIntake(path, seen);
    try {
      await requestWhole(client, path, uids, intake);
    } finally {
      await intake.allStored();
    }
  }

  /** One for each fetch: it has to learn what became of its own messages, whatever other connections fetch meanwhile. */
  function createIntake(
    path: string,
    seen: MailboxProgress | undefined,
    onStored: (count: number) => void = () => {},
  ): Intake {
    /** Once it is renumbered, old mail has new numbers too. Before the first look all of it is old. */
    const newsFrom = (uidValidity: bigint) =>
      seen?.uidValidity === String(uidValidity) && seen.uidNext > 0 ? seen.uidNext : Infinity;
    /** Pieces on their way, oldest first. */
    const storing: Promise<void>[] = [];
    return {
      async take(uidValidity: bigint, rows: FetchedMessage[]): Promise<void> {
        const stored = ingest(path, uidValidity, rows, 'whole', newsFrom(uidValidity)).then(() =>
          onStored(rows.length),
        );
        // Whoever awaits it later sees the failure.
        stored.catch(() => {});
        storing.push(stored);
        if (storing.length >= PIECES_AT_ONCE) await storing.shift();
      },
      async takeHeaders(uidValidity: bigint, rows: FetchedMessage[]): Promise<void> {
        await ingest(path, uidValidity, rows, 'header', newsFrom(uidValidity));
      },
      allStored: () => Promise.all(storing.splice(0)),
    };
  }

  /**
   * Asks for whole messages; the last of them may still be on their way into the store afterwards. One at which the
   * server stumbles every time does not keep the others from coming.
   */
  async function requestWhole(client: ImapFlow, path: string, uids: number[], intake: Intake): Promise<void> {
    const attemptsAt = (uid: number) => attempts.get(attemptKey(path, uid)) ?? 0;
    const suspects = uids.filter((uid) => attemptsAt(uid) > 0);
    const waiting = uids.filter((uid) => attemptsAt(uid) === 0);
    const large: number[] = [];
    while (waiting.length + large.length + suspects.length > 0) {
      const queue = [waiting, large].find(({ length }) => length > 0) ?? suspects;
      const isSuspect = queue === suspects;
      const request = queue.splice(0, queue === waiting ? LARGEST_REQUEST : 1);
      if (isSuspect && attemptsAt(request[0]!) > MOST_ATTEMPTS) continue;
      const arrived = new Set<number>();
      try {
        if (isSuspect && attemptsAt(request[0]!) === MOST_ATTEMPTS) await requestHeaders(client, request, intake);
        else if (queue === large) await requestLarge(client, request[0]!, intake);
        else await requestUsual(client, request, arrived, large, intake);
      } catch (error) {
        const { kind } = toServerFailure(error, '');
        const stuck = request.find((uid) => !arrived.has(uid));
        if (kind === 'busy' && !(await givesOthers(client, path, request, stuck))) throw error;
        const key = stuck === undefined ? undefined : attemptKey(path, stuck);
        // Twice at the same message is no accident of the network.
        if (key === lastStuck?.key) blameMessage();
        lastStuck = key === undefined ? undefined : { key, isAlone: request.length === 1 };
        if (!client.usable || !isServerError(error) || !['refused', 'busy'].includes(kind)) throw error;
        if (stuck === undefined) continue;
        blameMessage();
        suspects.push(stuck);
        waiting.unshift(...request.filter((uid) => uid !== stuck && !arrived.has(uid)));
      }
    }
  }

  /** A server that is busy refuses all messages alike; one that stumbles at a single message still gives the others. */
  async function givesOthers(client: ImapFlow, path: string, request: number[], stuck?: number): Promise<boolean> {
    const stored = [...store.knownUids(refOf(path))].filter(([, { hasBody }]) => hasBody).map(([uid]) => uid);
    const others = (stored.length > 0 ? stored : request).filter((uid) => uid !== stuck);
    const one = others[Math.floor(Math.random() * others.length)];
    if (one === undefined) return false;
    const query = { uid: true, source: { start: 0, maxLength: 1 } };
    const row = await client.fetchOne(`${one}`, query, { uid: true }).catch(() => false as const);
    return row !== false && row?.source !== undefined;
  }

  /** Notes that the server failed at a message and not the network, if there is one to blame. */
  function blameMessage(): boolean {
    if (lastStuck === undefined) return false;
    const { key, isAlone } = lastStuck;
    // From the first on it is asked for alone, and only that tells whether it is to blame.
    attempts.set(key, isAlone ? (attempts.get(key) ?? 0) + 1 : 1);
    lastStuck = undefined;
    return true;
  }

  /** One piece is parsed while the one before it is written. */
  async function requestUsual(client: ImapFlow, uids: number[], arrived: Set<number>, large: number[], intake: Intake) {
    const { uidValidity } = openMailbox(client);
    await fetchUsual(client, uids, {
      take: (rows) => intake.take(uidValidity, rows),
      onLarge: (uid) => large.push(uid),
      onArrived: (uid) => arrived.add(uid),
    });
  }

  async function requestHeaders(client: ImapFlow, uids: number[], intake: Intake) {
    const rows = await client.fetchAll(toSequenceSet(uids), messageQuery('header'), { uid: true });
    await intake.takeHeaders(openMailbox(client).uidValidity, rows);
  }

  async function requestLarge(client: ImapFlow, uid: number, intake: Intake) {
    const { uidValidity } = openMailbox(client);
    const row = await fetchLarge(client, uid);
    if (row) await intake.take(uidValidity, [row]);
  }

  async function ingest(
    path: string,
    uidValidity: bigint,
    rows: FetchedMessage[],
    part: IncomingMessage['part'],
    newsFrom = Infinity,
  ) {
    // A header alone would pass for another message beside the one that is here.
    const missing = part === 'header' ? new Set(await linkCopies(path, String(uidValidity), rows)) : undefined;
    const wanted = missing ? rows.filter(({ uid }) => missing.has(uid)) : rows;
    const messages = incomingMessages(wanted, part, now());
    if (path === INBOX) for (const { uid, google } of messages) if (google) google.tab = tabs.get(uid);
    const delta = await store.ingest(refOf(path), String(uidValidity), messages, newsFrom);
    publish(delta);
    return delta;
  }

  return {
    look,
    takeFlags,
    mendMarks,
    findMessages,
    fetchNewestHeaders,
    fillBacklog,
    blameMessage,
    /** The server's figures told that all it had then is here. */
    noteUnchanged(path: string, lookedMs: number): void {
      const progress = store.progress(refOf(path));
      if (progress?.isComplete && !hasGivenUp(path)) publishProgress(refOf(path), { ...progress, lookedMs });
    },
    /** Whether the server's figures differ from what was last taken over. */
    hasChanged(
      path: string,
      status: { uidValidity?: bigint; uidNext?: number; messages?: number; highestModseq?: bigint },
    ) {
      const progress = store.progress(refOf(path));
      return (
        !progress?.isComplete ||
        !counts.has(path) ||
        status.messages !== counts.get(path)?.onServer ||
        status.uidNext !== progress.uidNext ||
        String(status.uidValidity) !== progress.uidValidity ||
        status.highestModseq === undefined ||
        String(status.highestModseq) !== progress.highestModseq
      );
    },
  };
}

/** Small requests first, so that the newest mail is here at once; then larger ones, so that all of it is soon. */
function* newestFirst(uids: number[]): Generator<number[]> {
  let end = uids.length;
  for (let size = 50; end > 0; size = Math.min(size * 2, LARGEST_REQUEST)) {
    yield uids.slice(Math.max(0, end - size), end);
    end -= size;
  }
}
