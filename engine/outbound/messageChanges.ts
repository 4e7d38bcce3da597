/** Carries out changes to messages on an IMAP server, many in one command where the user changed many at once. */
import type { ImapFlow } from 'imapflow';
import { folderKey, isWellKnownRole, type FolderRole } from '../../src/engine/mail.ts';
import type { FlagTask, MessageTask } from '../../src/engine/tasks.ts';
import {
  addFlags,
  copyMessages,
  deleteMessages,
  moveMessages,
  removeFlags,
  search,
} from '../server/mailboxCommands.ts';
import { ServerFailure, type AccountSession, type Delta, type MailStore, type ServerCopy } from '../types.ts';

/** Where a message was when the user changed it: enough to find it again, even if the store has been rebuilt. */
export interface Target {
  messageIdHeader: string;
  copies: ServerCopy[];
}

export interface MessageChange {
  opId: number;
  messageId: string;
  target: Target;
  /** The store shows the change already, so it no longer tells where the message lies on the server. */
  isShown: boolean;
}

/** Why some of the changes can never be done. All others are. */
type Refusals = Map<number, string>;

export const MESSAGE_GONE = 'not_found: the message is no longer on the server';
const ONLY_FOLDER = 'refused: this is the only folder that holds the message';

/** Which copy a move takes when the message lies in several mailboxes and the sender named none. */
const MOVED_FIRST = ['inbox', 'spam', 'trash', 'archive'];
const MOVED_LAST = ['all', 'drafts', 'sent'];

interface Located extends MessageChange {
  uid: number;
}

export interface MessageChangePorts {
  store: MailStore;
  session: AccountSession;
  publish(delta: Delta): void;
}

export function createMessageChanges({ store, session, publish }: MessageChangePorts) {
  const accountId = session.config.account_id;
  const at = (path: string) => ({ accountId, path });
  const keyOf = (path: string) => store.folders(accountId).find((folder) => folder.path === path)?.key ?? path;
  const copiesOf = ({ messageId, target, isShown }: MessageChange) => {
    const known = isShown ? [] : store.copies(messageId);
    return known.length > 0 ? known : target.copies;
  };

  async function pathOf(role: FolderRole): Promise<string> {
    const known = knownPath(store, accountId, role);
    if (known !== undefined) return known;
    const key = folderKey(role);
    if (!isWellKnownRole(key)) return key;
    return session.pathOfRole(key === 'all' ? 'archive' : key);
  }

  /** Brings what was put into a mailbox into the store. One that has never been read is read by a look at all. */
  function lookAt(path: string): void {
    const isKnown = store.progress(at(path))?.isComplete;
    void session.synchronise(isKnown ? path : undefined).catch(() => {});
  }

  /** Runs work in each mailbox that holds one of the copies. What is nowhere to be found is reported as gone. */
  async function inEachMailbox(
    changes: { change: MessageChange; copies: ServerCopy[] }[],
    work: (client: ImapFlow, path: string, found: Located[]) => Promise<void>,
    whereElse?: string,
  ): Promise<Refusals> {
    const found = new Set<number>();
    const paths = new Set(changes.flatMap(({ copies }) => copies.map(({ path }) => path)));
    for (const path of paths) {
      const here = changes.flatMap(({ change, copies }) => {
        const copy = copies.find((one) => one.path === path);
        return copy ? [{ change, copy }] : [];
      });
      await session.withImap(async (client) => {
        const located = await locate(client, here);
        for (const { opId } of located) found.add(opId);
        if (located.length > 0) await work(client, path, located);
      }, path);
    }
    const missing = changes.filter(({ change }) => !found.has(change.opId)).map(({ change }) => change);
    if (missing.length > 0 && whereElse !== undefined) {
      // A move that was cut off before its answer has already happened.
      await session.withImap(async (client) => {
        for (const change of missing) if (await findByHeader(client, change)) found.add(change.opId);
      }, whereElse);
    }
    return new Map(missing.filter(({ opId }) => !found.has(opId)).map(({ opId }) => [opId, MESSAGE_GONE]));
  }

  async function setFlag(changes: MessageChange[], task: FlagTask): Promise<Refusals> {
    const flag = task.op === 'set_unread' ? '\\Seen' : '\\Flagged';
    const isSet = task.op === 'set_unread' ? !task.unread : task.starred;
    const all = changes.map((change) => ({ change, copies: copiesOf(change) }));
    return inEachMailbox(all, async (client, path, found) => {
      await changeFlags(client, found, isSet ? [flag] : [], isSet ? [] : [flag]);
      publish(showFlag(store, accountId, path, found, task));
    });
  }

  async function move(changes: MessageChange[], to: FolderRole, from?: FolderRole): Promise<Refusals> {
    const destination = await pathOf(to);
    const origin = from === undefined ? undefined : await pathOf(from);
    const moved = changes.flatMap((change) => {
      const copy = copyToMove(store, accountId, copiesOf(change), destination, origin);
      return copy === 'there already' ? [] : [{ change, copies: copy ? [copy] : [] }];
    });
    // The store has moved these already, and their new numbers are still to be learned.
    let hasUnknownNumbers = moved.some(({ change }) => change.isShown);
    const refusals = await inEachMailbox(
      moved,
      async (client, path, found) => {
        if (to === 'spam') await changeFlags(client, found, ['$Junk'], ['$NotJunk']);
        else if (keyOf(path) === 'spam' && to !== 'trash') await changeFlags(client, found, ['$NotJunk'], ['$Junk']);
        const uids = found.map(({ uid }) => uid);
        const { uidValidity, uidMap } = await moveMessages(client, uids, destination);
        hasUnknownNumbers ||= uidMap.size === 0;
        const unshown = found.filter(({ isShown }) => !isShown);
        const newUids = new Map(unshown.map(({ uid }) => [uid, uidMap.get(uid) ?? null]));
        publish(store.moveCopies(at(path), at(destination), uidValidity, newUids));
        // Those have their copy in the new place already; a look in between may have found the old one.
        const shown = found.filter(({ isShown }) => isShown).map(({ uid }) => uid);
        if (shown.length > 0) publish(store.removeCopies(at(path), shown));
      },
      destination,
    );
    if (hasUnknownNumbers) lookAt(destination);
    return refusals;
  }

  async function addLabel(changes: MessageChange[], label: FolderRole): Promise<Refusals> {
    // A message in Spam or Trash is nowhere else, so these two are places and not labels.
    if (label === 'spam' || label === 'trash') return move(changes, label);
    const destination = await pathOf(label);
    const unlabelled = changes.filter((change) => copiesOf(change).every(({ path }) => path !== destination));
    if (unlabelled.length === 0) return new Map();
    // The store may not know yet what an earlier attempt has copied.
    const present = new Set<number>();
    await session.withImap(async (client) => {
      for (const change of unlabelled) if (await findByHeader(client, change)) present.add(change.opId);
    }, destination);
    const missing = unlabelled
      .filter(({ opId }) => !present.has(opId))
      .map((change) => ({ change, copies: copiesOf(change).slice(0, 1) }));
    const refusals = await inEachMailbox(missing, async (client, _path, found) => {
      await copyMessages(
        client,
        found.map(({ uid }) => uid),
        destination,
      );
    });
    lookAt(destination);
    return refusals;
  }

  async function removeLabel(changes: MessageChange[], label: FolderRole): Promise<Refusals> {
    const path = await pathOf(label);
    const labelled = changes.flatMap((change) => {
      const copies = copiesOf(change).filter((copy) => copy.path === path);
      return copies.length > 0 ? [{ change, copies }] : [];
    });
    if (label === 'spam') {
      // The flag goes; the move to the Inbox that follows takes the message out of the junk mailbox.
      return inEachMailbox(labelled, (client, _path, found) => changeFlags(client, found, ['$NotJunk'], ['$Junk']));
    }
    const single: MessageChange[] = [];
    const double: typeof labelled = [];
    for (const entry of labelled) {
      if (await liesElsewhere(entry.change, path)) double.push(entry);
      else single.push(entry.change);
    }
    const refusals = await inEachMailbox(double, async (client, _path, found) => {
      const uids = found.map(({ uid }) => uid);
      await deleteMessages(client, uids);
      publish(store.removeCopies(at(path), uids));
    });
    // The last copy is the message itself: it loses its folder, never its existence.
    if (single.length === 0) return refusals;
    const isArchive = (await pathOf('archive')) === path;
    const kept = isArchive
      ? new Map(single.map(({ opId }) => [opId, ONLY_FOLDER]))
      : await move(single, 'archive', label);
    return new Map([...refusals, ...kept]);
  }

  /** Asks the server, because the store may not know yet that another program deleted the other copy. */
  async function liesElsewhere(change: MessageChange, path: string): Promise<boolean> {
    const other = copiesOf(change).find((copy) => copy.path !== path);
    if (!other) return false;
    return session.withImap(async (client) => {
      const located = await locate(client, [{ change, copy: other }]);
      return located.length > 0;
    }, other.path);
  }

  return {
    /** Does the same task for several messages. Rejects with `ServerFailure` when the server did not do it. */
    carryOut(task: MessageTask, changes: MessageChange[]): Promise<Refusals> {
      switch (task.op) {
        case 'set_unread':
        case 'set_starred':
          return setFlag(changes, task);
        case 'archive':
          return move(changes, 'archive');
        case 'move':
          return move(changes, task.to, task.from);
        case 'add_label':
          return addLabel(changes, task.label);
        case 'remove_label':
          return removeLabel(changes, task.label);
      }
    },
  };
}

export function showFlag(
  store: MailStore,
  accountId: string,
  path: string,
  found: { messageId: string; uid: number }[],
  task: FlagTask,
): Delta {
  const isDraft = store.folders(accountId).some((folder) => folder.path === path && folder.key === 'drafts');
  const flags = found.flatMap(({ messageId, uid }) => {
    const message = store.message(messageId);
    if (!message) return [];
    const isRead = task.op === 'set_unread' ? !task.unread : message.is_read;
    const isStarred = task.op === 'set_starred' ? task.starred : message.is_starred;
    return [[uid, { isRead, isStarred, isDraft }] as const];
  });
  return store.setFlags({ accountId, path }, new Map(flags));
}

/** The mailbox that stands for this role or label, as far as it is known without asking. */
export function knownPath(store: MailStore, accountId: string, role: FolderRole): string | undefined {
  const key = folderKey(role);
  return store.folders(accountId).find((folder) => folder.key === key)?.path;
}

export function copyToMove(
  store: MailStore,
  accountId: string,
  copies: ServerCopy[],
  destination: string,
  origin: string | undefined,
): ServerCopy | 'there already' | undefined {
  const folders = store.folders(accountId);
  const keyOf = (path: string) => folders.find((folder) => folder.path === path)?.key ?? path;
  const movable = copies.filter(({ path }) => path !== destination);
  const named = movable.find(({ path }) => path === origin);
  if (named) return named;
  const rank = ({ path }: ServerCopy) => {
    const key = keyOf(path);
    if (MOVED_LAST.includes(key)) return 100 + MOVED_LAST.indexOf(key);
    return MOVED_FIRST.includes(key) ? MOVED_FIRST.indexOf(key) : 50;
  };
  const first = movable.toSorted((a, b) => rank(a) - rank(b))[0];
  // With a copy in the right place, the sent copy of a message to oneself stays where it is.
  if (copies.length > movable.length && (!first || rank(first) >= 100)) return 'there already';
  return first;
}

async function locate(client: ImapFlow, wanted: { change: MessageChange; copy: ServerCopy }[]): Promise<Located[]> {
  const uidValidity = client.mailbox ? String(client.mailbox.uidValidity) : '';
  const numbered = wanted.filter(({ copy }) => copy.uid > 0 && copy.uidValidity === uidValidity);
  const present = new Set(
    numbered.length > 0 ? await search(client, { uid: numbered.map(({ copy }) => copy.uid).join(',') }) : [],
  );
  const located: Located[] = [];
  for (const { change, copy } of wanted) {
    const isKnown = copy.uidValidity === uidValidity && present.has(copy.uid);
    const uid = isKnown ? copy.uid : await findByHeader(client, change);
    if (uid) located.push({ ...change, uid });
  }
  return located;
}

async function findByHeader(client: ImapFlow, { target }: MessageChange): Promise<number | undefined> {
  if (!target.messageIdHeader) return undefined;
  return (await search(client, { header: { 'message-id': target.messageIdHeader } })).at(-1);
}

async function changeFlags(client: ImapFlow, found: Located[], add: string[], remove: string[]): Promise<void> {
  const uids = found.map(({ uid }) => uid);
  for (const [change, flags] of [
    [addFlags, add],
    [removeFlags, remove],
  ] as const) {
    if (flags.length === 0) continue;
    await change(client, uids, flags).catch((error: unknown) => {
      // Some mailboxes keep no keywords.
      if (!isFinal(error) || !flags.every((flag) => flag.startsWith('$'))) throw error;
    });
  }
}

/** A refusal stays a refusal. What may pass: no connection, a password to renew, a busy server, a full disk. */
export function isFinal(error: unknown): boolean {
  if (error instanceof ServerFailure) return error.kind === 'refused' || error.kind === 'not_found';
  return !/^SQLITE_(FULL|BUSY|IOERR)/.test(String((error as { code?: unknown } | undefined)?.code));
}
