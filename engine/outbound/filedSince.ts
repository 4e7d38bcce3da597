/**
 * A change that had to wait for its server is older than what the user has done meanwhile with another program, on the phone
 * for example. It gives way where the message has left its folder, and follows it where only the folder has another name.
 */
import { areGoogleLabels } from '../../src/engine/mail.ts';
import type { MailStore, ServerCopy } from '../store/types.ts';
import { folderToLeave, isBin, type Destination, type Place } from '../store/wishes.ts';
import type { Placed } from './messageChanges.ts';

/** Reads the folders of an account once, for many messages. */
export function readPlaces(store: MailStore, accountId: string) {
  const folders = store.folders(accountId);
  const keys = new Map(folders.map(({ path, key }) => [path, key]));
  const keyOf = (path: string): string => keys.get(path) ?? path;
  const toPlace = ({ path }: ServerCopy): Place => ({ path, key: keyOf(path) });
  const isInBin = ({ path }: ServerCopy) => isBin(keyOf(path));

  /** The name that a folder has now, if the message still lies in it. Renamed, it keeps the numbers of its messages. */
  function presentPath(path: string | undefined, { change, copies }: Placed): string | undefined {
    if (path === undefined || copies.some((copy) => copy.path === path)) return path;
    const before = change.places.filter((place) => place.path === path && place.uid > 0);
    const uidValidity = store.progress({ accountId, path })?.uidValidity;
    const isSame = (copy: ServerCopy) =>
      copy.uidValidity !== uidValidity &&
      before.some((place) => place.uid === copy.uid && place.uidValidity === copy.uidValidity);
    return copies.find(isSame)?.path;
  }

  /** Whether the message has been thrown away since. */
  const isBinnedSince = ({ change, copies }: Placed): boolean =>
    !change.asker?.isWaiting && copies.every(isInBin) && change.places.some((place) => !isInBin(place));

  return {
    areLabels: areGoogleLabels(folders),
    keyOf,
    isBinnedSince,

    /** The folder that a change takes the message out of. None, when it is where it should be, or only has to be there too. */
    leftBy(one: Placed, target: Destination): { path: string | undefined } | 'filed since' {
      const { change, copies } = one;
      const now = copies.map(toPlace);
      // Rules file what lies in the Inbox.
      if (change.ruleId !== undefined && now.every(({ key }) => key !== 'inbox')) return 'filed since';
      const hasWaited = change.ruleId === undefined && !change.asker?.isWaiting && change.places.length > 0;
      if (!hasWaited) return { path: folderToLeave(now, target) };
      const before = change.places.map(toPlace);
      const left = folderToLeave(before, target);
      const origin = presentPath(target.origin, one) ?? presentPath(left, one);
      // At Google it may have been in no folder that it had to leave.
      const isAdded = left === undefined && before.every(({ path }) => path !== target.path);
      if (origin === undefined && (!isAdded || isBinnedSince(one))) {
        // What is still where the user found it, and wanted it, was never filed.
        const isThere = ({ path }: Place) => path === target.path;
        return left === undefined && before.some(isThere) && now.some(isThere) ? { path: undefined } : 'filed since';
      }
      return { path: folderToLeave(now, { ...target, origin: origin ?? target.origin }) };
    },
  };
}
