/**
 * Carries out changes to messages on an IMAP server, many in one command where the user changed many at once. A change is
 * done when the server has every copy of the message as the user wants it; where a copy is not where it was said to be,
 * nothing is guessed: the folders have to be looked at again.
 */
import type { ImapFlow } from 'imapflow';
import { areGoogleLabels, folderKey, isWellKnownRole, type FolderRole } from '../../src/engine/mail.ts';
import type { FlagTask, MessageTask } from '../../src/engine/tasks.ts';
import {
  addFlags,
  copyMessages,
  deleteMessages,
  moveMessages,
  removeFlags,
  search,
  toSequenceSet,
  type CopyAnswer,
} from '../server/mailboxCommands.ts';
import { isBin, isOnlyAdded } from '../store/wishes.ts';
import { LAST_OWN_UID, type Delta, type MailStore, type ServerCopy } from '../store/types.ts';
import { ServerFailure, type AccountSession } from '../types.ts';
import { isAnswer } from './attempts.ts';
import { readPlaces } from './filedSince.ts';
import { createGoogleLabels, NOT_KEPT } from './googleLabels.ts';

export interface MessageChange {
  opId: number;
  messageId: string;
  /** Where it was when the user changed it: for a store that does not know it yet. */
  places: ServerCopy[];
  /** An earlier try may have done it, or a part of it, without an answer. */
  wasTried: boolean;
  /** Of the rule that wants it, if it was not the user himself. */
  ruleId?: number;
  /** Whoever made it. Once nobody waits for the answer any more, it counts as one that had to wait. */
  asker?: { isWaiting: boolean };
}

/** Why changes are not done. All others are. */
export type Failures = Map<number, ServerFailure>;

/** The message is not where it was last seen. */
export const MESSAGE_GONE = new ServerFailure('not_found', 'not_found: the message is no longer on the server');
/** The user has filed it with another program, before a rule or a waiting change could. That is as it should be. */
export const FILED_ELSEWHERE = new ServerFailure('refused', 'refused: the message has left its folder meanwhile');
const NOT_THERE_YET = new ServerFailure('busy', 'temporarily unavailable: the message is not on the server yet');
const ONLY_FOLDER = new ServerFailure('refused', 'refused: this is the only folder that holds the message');

/** A change with the copies that it concerns. They are read from the store once: others work on it meanwhile. */
export interface Placed {
  change: MessageChange;
  copies: ServerCopy[];
}

export interface MessageChangePorts {
  store: MailStore;
  session: AccountSession;
  publish(delta: Delta): void;
}

export function createMessageChanges(ports: MessageChangePorts) {
  const { store, session, publish } = ports;
  const accountId = session.config.account_id;
  const googleLabels = createGoogleLabels(ports);
  const at = (path: string) => ({ accountId, path });

  /** Folders that waiting changes have been looked for in. */
  const looked = new Set<string>();

  /** What a message shows that only lies here, such as a draft on its way, is no copy to change. */
  function locate(changes: MessageChange[]): Placed[] {
    return changes.map((change) => {
      const known = store.copies(change.messageId);
      return { change, copies: (known.length > 0 ? known : change.places).filter(({ uid }) => uid > LAST_OWN_UID) };
    });
  }

  async function pathOf(role: FolderRole): Promise<string> {
    const key = folderKey(role);
    const known = store.folders(accountId).find((folder) => folder.key === key)?.path;
    if (known !== undefined) return known;
    return isWellKnownRole(key) ? session.pathOfRole(key === 'all' ? 'archive' : key) : key;
  }

  /** Brings what was put into a mailbox into the store. One that has never been read is read by a look at all. */
  function lookAt(path: string): void {
    const isKnown = store.progress(at(path))?.isComplete;
    void session.synchronise(isKnown ? path : undefined).catch(() => {});
  }

  /**
   * Opens a mailbox and works there on the messages of which every copy is where the store says. Answers those with which
   * it went well. What the server says to one message does not stop the others.
   */
  async function workIn(
    path: string,
    placed: Placed[],
    failures: Failures,
    work: (client: ImapFlow, there: Placed[], uids: number[]) => Promise<void>,
  ): Promise<Placed[]> {
    if (placed.length === 0) return [];
    let there: Placed[] = [];
    try {
      await session.withImap(async (client) => {
        const uidValidity = client.mailbox ? String(client.mailbox.uidValidity) : '';
        const isNumbered = (copy: ServerCopy) => copy.uid > 0 && copy.uidValidity === uidValidity;
        const numbered = placed.flatMap(({ copies }) => copies.filter(isNumbered).map(({ uid }) => uid));
        const present = new Set(numbered.length > 0 ? await search(client, { uid: toSequenceSet(numbered) }) : []);
        there = placed.filter(({ copies }) => copies.every((copy) => isNumbered(copy) && present.has(copy.uid)));
        if (there.length > 0) await work(client, there, there.flatMap(uidsOf));
      }, path);
      return there.filter(({ change }) => !failures.has(change.opId));
    } catch (error) {
      if (!isAnswer(error)) throw error;
      if ((error as ServerFailure).kind === 'refused' && placed.length > 1) {
        const done: Placed[] = [];
        for (const one of placed) done.push(...(await workIn(path, [one], failures, work)));
        return done;
      }
      for (const { change } of placed) failures.set(change.opId, error as ServerFailure);
      return [];
    }
  }

  async function setFlag(placed: Placed[], task: FlagTask, failures: Failures): Promise<Placed[]> {
    const isSet = task.op === 'set_unread' ? !task.unread : task.starred;
    const [flag, name] =
      task.op === 'set_unread' ? (['\\Seen', 'isRead'] as const) : (['\\Flagged', 'isStarred'] as const);
    const undone = new Set<MessageChange>();
    for (const path of new Set(placed.flatMap(({ copies }) => copies.map((copy) => copy.path)))) {
      const here = within(path, placed);
      const done = await workIn(path, here, failures, async (client, there, uids) => {
        await (isSet ? addFlags : removeFlags)(client, uids, [flag]);
        const flags = await session.takeFlags(client, path, uids);
        for (const { change, copies } of there) {
          const now = copies.map(({ uid }) => flags.get(uid));
          if (now.includes(undefined)) failures.set(change.opId, MESSAGE_GONE);
          else if (now.some((one) => one![name] !== isSet)) failures.set(change.opId, NOT_KEPT);
        }
      });
      const doneHere = new Set(done.map(({ change }) => change));
      for (const { change } of here) if (!doneHere.has(change)) undone.add(change);
    }
    return placed.filter(({ change }) => !undone.has(change));
  }

  async function move(placed: Placed[], to: FolderRole, failures: Failures, from?: FolderRole): Promise<Placed[]> {
    const destination = await pathOf(to);
    const origin = from === undefined ? undefined : await pathOf(from);
    const { areLabels, keyOf, leftBy } = readPlaces(store, accountId);
    const target = { path: destination, key: folderKey(to), origin, areGoogleLabels: areLabels };

    const arrived = new Set(
      (await workIn(destination, within(destination, placed), failures, async () => {})).map(({ change }) => change),
    );
    // Google keeps there whatever is in no bin. Here it lists only what is archived.
    const isInAllMail = ({ copies }: Placed) =>
      areLabels && destination === googleLabels.allMail() && copies.some(({ path }) => !isBin(keyOf(path)));
    const done: Placed[] = [];
    const added: Placed[] = [];
    const leaving = new Map<string, Placed[]>();
    for (const one of placed) {
      const isThere = one.copies.some(({ path }) => path === destination);
      // It was to be there and is not.
      if (isThere && !arrived.has(one.change)) continue;
      const left = leftBy(one, target);
      if (left === 'filed since') {
        // Or an earlier try has moved it. What the user wanted next still counts then.
        if ((isThere || isInAllMail(one)) && (one.change.wasTried || one.change.ruleId !== undefined)) done.push(one);
        else failures.set(one.change.opId, FILED_ELSEWHERE);
        continue;
      }
      const { path } = left;
      if (path === undefined) (isThere || !isOnlyAdded(target.key, areLabels) ? done : added).push(one);
      else leaving.set(path, [...(leaving.get(path) ?? []), one]);
    }
    if (added.length > 0) done.push(...(await addLabel(added, to, failures)));
    for (const [path, those] of leaving) {
      // Into a bin, or out of one, Google moves the message itself and not a label. All Mail holds all others already.
      const isMoved = areLabels && [keyOf(path), target.key].some(isBin);
      const isThere = ({ change }: Placed) =>
        !isMoved && (arrived.has(change) || (areLabels && destination === googleLabels.allMail()));
      const takeOut = areLabels ? googleLabels.takeOff : removeCopies;
      const removed = await takeOut(path, those.filter(isThere), failures);
      const single = within(
        path,
        those.filter((one) => !isThere(one)),
      );
      const moved = await workIn(path, single, failures, async (client, there, uids) => {
        if (to === 'spam') await markJunk(client, uids, true);
        else if (keyOf(path) === 'spam' && to !== 'trash') await markJunk(client, uids, false);
        const left = arrive(client, destination, there, await moveMessages(client, uids, destination), failures);
        publish(store.removeCopies(at(path), left.flatMap(uidsOf)));
      });
      done.push(...removed, ...moved);
    }
    return done;
  }

  /** Of messages that lie in another folder too, as the server has just said. */
  const removeCopies = (path: string, placed: Placed[], failures: Failures) =>
    workIn(path, within(path, placed), failures, async (client, _there, uids) => {
      await deleteMessages(client, uids);
      publish(store.removeCopies(at(path), uids));
    });

  /** Notes where messages lie now. One that was gone at the last moment has no new number among the others. */
  function arrive(
    { capabilities }: ImapFlow,
    path: string,
    placed: Placed[],
    { uidValidity, uidMap }: CopyAnswer,
    failures: Failures,
  ): Placed[] {
    const isNew = ({ copies }: Placed) => !capabilities.has('UIDPLUS') || copies.every(({ uid }) => uidMap.has(uid));
    const arrived = placed.filter(isNew);
    for (const one of placed) if (!isNew(one)) failures.set(one.change.opId, MESSAGE_GONE);
    const numbers = arrived.flatMap(({ change, copies }) =>
      copies.map(({ uid }) => [change.messageId, uidMap.get(uid) ?? null] as const),
    );
    publish(store.addCopies(at(path), uidValidity, numbers));
    if (uidMap.size === 0 || arrived.some(({ change }) => !store.accountOf(change.messageId))) lookAt(path);
    return arrived;
  }

  async function addLabel(all: Placed[], label: FolderRole, failures: Failures): Promise<Placed[]> {
    const destination = await pathOf(label);
    const { areLabels, isBinnedSince } = readPlaces(store, accountId);
    for (const one of all) if (isBinnedSince(one)) failures.set(one.change.opId, FILED_ELSEWHERE);
    const placed = all.filter(({ change }) => !failures.has(change.opId));
    const labelled = within(destination, placed);
    const done = await workIn(destination, labelled, failures, async () => {});
    const others = placed.filter(({ copies }) => copies.every(({ path }) => path !== destination));
    const isHeld = (one: Placed) => areLabels && googleLabels.isUnlistedIn(destination, one);
    done.push(...others.filter(isHeld));
    const bare = others.filter((one) => !isHeld(one));
    for (const path of new Set(bare.map(({ copies }) => copies[0]!.path))) {
      const first = bare
        .filter(({ copies }) => copies[0]!.path === path)
        .map(({ change, copies }) => ({ change, copies: copies.slice(0, 1) }));
      const copied = await workIn(path, first, failures, async (client, there, uids) => {
        arrive(client, destination, there, await copyMessages(client, uids, destination), failures);
      });
      done.push(...copied);
    }
    return done;
  }

  async function removeLabel(placed: Placed[], label: FolderRole, failures: Failures): Promise<Placed[]> {
    const path = await pathOf(label);
    const isLabelled = ({ copies }: Placed) => copies.some((copy) => copy.path === path);
    const labelled = placed.filter(isLabelled);
    const done = placed.filter((one) => !isLabelled(one));
    if (label === 'spam') {
      // The flag goes; the move to the Inbox that follows takes the message out of the junk mailbox.
      const unmark = (client: ImapFlow, _: Placed[], uids: number[]) => markJunk(client, uids, false);
      return [...done, ...(await workIn(path, within(path, labelled), failures, unmark))];
    }
    // The last copy is the message itself: it loses its folder, never its existence. So the server has to have another.
    const areLabels = areGoogleLabels(store.folders(accountId));
    // What lies in a bin is none: it may be deleted for good at any time.
    const { keyOf } = readPlaces(store, accountId);
    const otherPath = ({ copies }: Placed) =>
      copies.find((copy) => copy.path !== path && !isBin(keyOf(copy.path)))?.path;
    const isKept = (one: Placed) => (areLabels ? googleLabels.isKept(path, one) : otherPath(one) !== undefined);
    const several = labelled.filter(isKept);
    if (areLabels) done.push(...(await googleLabels.takeOff(path, several, failures)));
    else {
      for (const [other, those] of Map.groupBy(several, (one) => otherPath(one)!)) {
        const kept = await workIn(other, within(other, those), failures, async () => {});
        const isThere = new Set(kept.map(({ change }) => change));
        const doubled = those.filter(({ change }) => isThere.has(change));
        done.push(...(await removeCopies(path, doubled, failures)));
      }
    }
    const single = labelled.filter((one) => !isKept(one));
    if (single.length === 0) return done;
    if ((await pathOf('archive')) !== path) return [...done, ...(await move(single, 'archive', failures, label))];
    for (const { change } of single) failures.set(change.opId, ONLY_FOLDER);
    return done;
  }

  /** Answers the changes that are done. */
  function run(task: MessageTask, placed: Placed[], failures: Failures): Promise<Placed[]> {
    switch (task.op) {
      case 'set_unread':
      case 'set_starred':
        return setFlag(placed, task, failures);
      case 'archive':
        return move(placed, 'archive', failures);
      case 'move':
        return move(placed, task.to, failures, task.from);
      case 'add_label':
        // A message in Spam or Trash is nowhere else, so these two are places and not labels.
        if (task.label === 'spam' || task.label === 'trash') return move(placed, task.label, failures);
        return addLabel(placed, task.label, failures);
      case 'remove_label':
        return removeLabel(placed, task.label, failures);
    }
  }

  /** Learns what the server has not told: the numbers of copies, and what a try without an answer has copied. */
  async function lookFirst(task: MessageTask, changes: MessageChange[]): Promise<void> {
    // A server that was brought back from a copy may have given the number of one to another message.
    const waited = changes.filter(({ ruleId, asker }) => ruleId === undefined && !asker?.isWaiting);
    for (const path of new Set(locate(waited).flatMap(({ copies }) => copies.map((copy) => copy.path)))) {
      if (looked.has(path) || !store.progress(at(path))?.isComplete) continue;
      looked.add(path);
      await session.synchronise(path).catch((error: unknown) => {
        if (!isAnswer(error)) throw error;
      });
    }
    const unnumbered = locate(changes).flatMap(({ copies }) => copies.filter(({ uid }) => uid < 0));
    const paths = new Set(unnumbered.map(({ path }) => path));
    const target = targetOf(task);
    if (target !== undefined && changes.some(({ wasTried }) => wasTried)) {
      const isMoved = task.op !== 'add_label' && (await session.withImap(async (one) => one.capabilities.has('MOVE')));
      if (!isMoved) paths.add(await pathOf(target));
    }
    for (const path of paths) {
      await session.synchronise(path);
      if (!store.progress(at(path))?.isComplete) continue;
      // What has no number even now is not there.
      const missed = unnumbered.filter((copy) => copy.path === path).map(({ uid }) => uid);
      if (missed.length > 0) publish(store.removeCopies(at(path), missed));
    }
  }

  return {
    /** Does the same task for several messages, and says of each that is not done why. Rejects when the server cannot be asked. */
    async carryOut(task: MessageTask, changes: MessageChange[]): Promise<Failures> {
      const failures: Failures = new Map();
      const done = new Set<number>();
      try {
        await lookFirst(task, changes);
        const placed = locate(changes);
        for (const { change, copies } of placed) {
          const known = store.copies(change.messageId);
          // Beside a draft on its way an older version may be there, which is not the one to change.
          const isOnItsWay = known.some(({ uid }) => uid <= LAST_OWN_UID);
          if (isOnItsWay || (known.length > 0 && copies.every(({ uid }) => uid < 0)))
            failures.set(change.opId, NOT_THERE_YET);
        }
        const known = placed.filter(({ change, copies }) => copies.length > 0 && !failures.has(change.opId));
        if (known.length > 0) for (const { change } of await run(task, known, failures)) done.add(change.opId);
      } catch (error) {
        // What the server said to a question that concerns them all.
        if (!isAnswer(error)) throw error;
        for (const { opId } of changes) if (!failures.has(opId)) failures.set(opId, error as ServerFailure);
      }
      for (const { opId } of changes) if (!done.has(opId) && !failures.has(opId)) failures.set(opId, MESSAGE_GONE);
      return failures;
    },
  };
}

/** Each with its copies in one mailbox: some messages arrive twice. */
const within = (path: string, placed: Placed[]): Placed[] =>
  placed
    .map(({ change, copies }) => ({ change, copies: copies.filter((copy) => copy.path === path) }))
    .filter(({ copies }) => copies.length > 0);

/** The folder into which a task puts messages. */
function targetOf(task: MessageTask): FolderRole | undefined {
  if (task.op === 'archive') return 'archive';
  if (task.op === 'move') return task.to;
  return task.op === 'add_label' ? task.label : undefined;
}

const uidsOf = ({ copies }: Pick<Placed, 'copies'>): number[] => copies.map(({ uid }) => uid);

async function markJunk(client: ImapFlow, uids: number[], isJunk: boolean): Promise<void> {
  const [add, remove] = isJunk ? (['$Junk', '$NotJunk'] as const) : (['$NotJunk', '$Junk'] as const);
  for (const change of [() => addFlags(client, uids, [add]), () => removeFlags(client, uids, [remove])]) {
    await change().catch((error: unknown) => {
      // Some mailboxes keep no keywords.
      if (!(error instanceof ServerFailure && error.kind === 'refused')) throw error;
    });
  }
}

/** A refusal stays a refusal. What may pass: no connection, a password to renew, a busy server, a full disk. */
export function isFinal(error: unknown): boolean {
  if (error instanceof ServerFailure) return error.kind === 'refused' || error.kind === 'not_found';
  return !/^SQLITE_(FULL|BUSY|IOERR)/.test(String((error as { code?: unknown } | undefined)?.code));
}
