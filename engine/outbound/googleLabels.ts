/**
 * Takes labels off at Google. A folder is a label there, and what becomes of a message that is expunged from its last one
 * is a setting of the account: it may be deleted for good. So nothing is ever expunged. A label goes by its name, in
 * another folder that shows the message.
 */
import type { ImapFlow } from 'imapflow';
import { STATE_QUERY } from '../server/fetchedMessages.ts';
import { openMailbox } from '../server/imapClient.ts';
import { removeLabel, search, toSequenceSet } from '../server/mailboxCommands.ts';
import { isBin } from '../store/wishes.ts';
import { ServerFailure } from '../types.ts';
import { isAnswer } from './attempts.ts';
import type { Failures, MessageChangePorts, Placed } from './messageChanges.ts';

export const NOT_KEPT = new ServerFailure('refused', 'refused: the mail server did not keep this change');

/** Servers need not take longer commands than some 8000 characters. */
const SOUGHT_AT_ONCE = 100;

const LABEL_OF_KEY: Record<string, string> = { inbox: '\\Inbox', sent: '\\Sent', drafts: '\\Draft' };
const LABELS_BESIDE_ARCHIVE = Object.values(LABEL_OF_KEY);

export function createGoogleLabels({ store, session, publish }: MessageChangePorts) {
  const accountId = session.config.account_id;
  const at = (path: string) => ({ accountId, path });
  const keyOf = (path: string) => store.folders(accountId).find((folder) => folder.path === path)?.key ?? path;
  /** Nothing, where the user hides it from mail programs. */
  const allMail = () => store.folders(accountId).find(({ key }) => key === 'archive')?.path;
  const holderOf = (path: string, { copies }: Placed) =>
    allMail() ?? copies.find((copy) => copy.path !== path && !isBin(keyOf(copy.path)))?.path;

  /** Google's ids. Where the store knows none, or several, the copies in the folder tell them. */
  async function idsOf(path: string, placed: Placed[]): Promise<Map<string, Placed>> {
    const ids = new Map<string, Placed>();
    const untold: Placed[] = [];
    for (const one of placed) {
      const id = store.googleId(one.change.messageId);
      if (id === undefined) untold.push(one);
      else ids.set(id, one);
    }
    if (untold.length === 0) return ids;
    await session.withImap(async (client) => {
      const uidValidity = String(openMailbox(client).uidValidity);
      const byUid = new Map(
        untold.flatMap((one) =>
          one.copies
            .filter((copy) => copy.path === path && copy.uid > 0 && copy.uidValidity === uidValidity)
            .map(({ uid }) => [uid, one] as const),
        ),
      );
      for (const { uid, emailId } of await readStates(client, [...byUid.keys()])) {
        const one = byUid.get(uid);
        if (one && emailId !== undefined) ids.set(emailId, one);
      }
    }, path);
    return ids;
  }

  /** Answers those that have lost the label. What the holder does not show any more has gone elsewhere. */
  async function takeOffIn(holder: string, path: string, placed: Placed[], failures: Failures): Promise<Placed[]> {
    const label = LABEL_OF_KEY[keyOf(path)] ?? path;
    const done = new Set<Placed>();
    const work = async (client: ImapFlow, ids: Map<string, Placed>) => {
      const sought = [...ids.keys()];
      const uids: number[] = [];
      for (let start = 0; start < sought.length; start += SOUGHT_AT_ONCE) {
        const some = sought.slice(start, start + SOUGHT_AT_ONCE).map((emailId) => ({ emailId }));
        uids.push(...(await search(client, { or: some })));
      }
      if (uids.length === 0) return;
      await removeLabel(client, uids, label);
      const rows = await readStates(client, uids);
      const archived: (readonly [messageId: string, uid: number])[] = [];
      for (const { uid, emailId = '', labels = new Set<string>() } of rows) {
        const one = ids.get(emailId);
        if (!one) continue;
        if (labels.has(label)) failures.set(one.change.opId, NOT_KEPT);
        else done.add(one);
        if (LABELS_BESIDE_ARCHIVE.every((other) => !labels.has(other))) archived.push([one.change.messageId, uid]);
      }
      if (holder === allMail()) {
        publish(store.addCopies(at(holder), String(openMailbox(client).uidValidity), archived));
      }
    };
    try {
      const ids = await idsOf(path, placed);
      if (ids.size > 0) await session.withImap((client) => work(client, ids), holder);
    } catch (error) {
      if (!isAnswer(error)) throw error;
      for (const { change } of placed) failures.set(change.opId, error as ServerFailure);
    }
    return [...done].filter(({ change }) => !failures.has(change.opId));
  }

  return {
    allMail,

    /** Whether All Mail is meant, which holds the message anyway, and here lists only what is archived. */
    isUnlistedIn: (path: string, { copies }: Placed): boolean =>
      path === allMail() && copies.some((copy) => Object.hasOwn(LABEL_OF_KEY, keyOf(copy.path))),

    /** Whether the message is seen in another folder, in which its label can be taken off. */
    isKept: (path: string, one: Placed): boolean =>
      path !== allMail() && !isBin(keyOf(path)) && holderOf(path, one) !== undefined,

    /** Answers those that lie in the folder no more. */
    async takeOff(path: string, placed: Placed[], failures: Failures): Promise<Placed[]> {
      const done: Placed[] = [];
      // Nothing leaves All Mail. Here it lists what is archived, which these are no more.
      if (path === allMail()) done.push(...placed);
      else {
        for (const [holder, those] of Map.groupBy(placed, (one) => holderOf(path, one))) {
          if (holder !== undefined) done.push(...(await takeOffIn(holder, path, those, failures)));
        }
      }
      const left = done.flatMap(({ copies }) => copies.filter((copy) => copy.path === path).map(({ uid }) => uid));
      publish(store.removeCopies(at(path), left));
      return done;
    },
  };
}

const readStates = async (client: ImapFlow, uids: number[]) =>
  uids.length === 0 ? [] : client.fetchAll(toSequenceSet(uids), STATE_QUERY, { uid: true });
