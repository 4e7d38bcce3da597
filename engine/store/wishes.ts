/**
 * What the user has changed and the server has not done yet. It lies over what the server says of a message and is never
 * mixed into it: when a change is done, or has failed, it only leaves this layer.
 */
import { folderKey, type WellKnownRole } from '../../src/engine/mail.ts';
import { firstToLeave, leavesLast } from '../../src/engine/leaving.ts';
import type { MessageTask } from '../../src/engine/tasks.ts';
import { LOCAL_MAILBOX_PREFIX } from './types.ts';

/** Under which names the mailboxes are made that a server lacks. */
export const NEW_MAILBOXES: Record<Exclude<WellKnownRole, 'all'>, string> = {
  inbox: 'INBOX',
  sent: 'Sent',
  drafts: 'Drafts',
  spam: 'Junk',
  trash: 'Trash',
  archive: 'Archive',
};

/** A folder in which a message lies, or shows. */
export interface Place {
  path: string;
  /** Under which the folder is listed: a well-known role, or its path. */
  key: string;
}

export interface Shown extends Place {
  isRead: boolean;
  isStarred: boolean;
  isDraft: boolean;
}

export interface Destination extends Place {
  /** The path of the folder that the message is to leave, if one was named. */
  origin: string | undefined;
  /** Nothing is taken there from a folder that nobody named, but for the Inbox: it would lose a label. */
  areGoogleLabels: boolean;
}

/** The folder that a move takes the message out of. None, when it is where it should be, or only has to be there too. */
export function folderToLeave(places: Place[], destination: Destination): string | undefined {
  const { path: wanted, key, origin, areGoogleLabels } = destination;
  const others = places.filter(({ path }) => path !== wanted && !path.startsWith(LOCAL_MAILBOX_PREFIX));
  if (others.some(({ path }) => path === origin)) return origin;
  if (areGoogleLabels) {
    const isLeft = (other: string) => isBin(other) || isBin(key) || (other === 'inbox' && origin === undefined);
    return others.find((other) => isLeft(other.key))?.path;
  }
  const isThere = places.some(({ path }) => path === wanted);
  // It has left the named folder, or never lay there on the server, as a snoozed message does.
  if (isThere && origin !== undefined) return undefined;
  const first = firstToLeave(others, (other) => other.key);
  // With a copy in the right place, the sent copy of a message to oneself stays where it is.
  return first && isThere && leavesLast(first.key) ? undefined : first?.path;
}

/** What leaves no folder at Google still has to come into the new one. All that is kept there lies in the archive already. */
export const isOnlyAdded = (key: string, areGoogleLabels: boolean): boolean => areGoogleLabels && key !== 'archive';

/** The folders of an account. */
export interface Folders {
  /** The path of the folder that is listed under a key, or will be. */
  pathOf(key: string): string | undefined;
  /** At Google, what goes to a bin leaves every other folder. */
  areGoogleLabels: boolean;
}

export const isBin = (key: string): boolean => key === 'trash' || key === 'spam';

/** Where and how a message shows once these tasks are done. */
export function withWishes(places: Shown[], tasks: readonly MessageTask[], folders: Folders): Shown[] {
  return tasks.reduce((shown, task) => withWish(shown, task, folders), places);
}

function withWish(places: Shown[], task: MessageTask, { pathOf, areGoogleLabels }: Folders): Shown[] {
  const move = (key: string, fromKey?: string): Shown[] => {
    const destination = pathOf(key);
    if (destination === undefined) return places;
    const origin = fromKey === undefined ? undefined : (pathOf(fromKey) ?? fromKey);
    const left = folderToLeave(places, { path: destination, key, origin, areGoogleLabels });
    const moved =
      places.find(({ path }) => path === left) ?? (isOnlyAdded(key, areGoogleLabels) ? places[0] : undefined);
    if (!moved) return places;
    if (areGoogleLabels && isBin(key)) return [{ ...moved, path: destination, key }];
    const others = places.filter(({ path }) => path !== left);
    return others.some(({ path }) => path === destination) ? others : [...others, { ...moved, path: destination, key }];
  };
  switch (task.op) {
    case 'set_unread':
      return places.map((place) => ({ ...place, isRead: !task.unread }));
    case 'set_starred':
      return places.map((place) => ({ ...place, isStarred: task.starred }));
    case 'archive':
      return move('archive');
    case 'move':
      return move(folderKey(task.to), task.from === undefined ? undefined : folderKey(task.from));
    case 'add_label': {
      const key = folderKey(task.label);
      // A message in Spam or Trash is nowhere else, so these two are places and not labels.
      if (key === 'spam' || key === 'trash') return move(key);
      const path = pathOf(key);
      const isThere = places.some((place) => place.path === path);
      return path === undefined || isThere || !places[0] ? places : [...places, { ...places[0], path, key }];
    }
    case 'remove_label': {
      const key = folderKey(task.label);
      // The move to the Inbox that follows takes it out of there.
      if (key === 'spam') return places;
      const others = places.filter((place) => place.key !== key);
      const isKept = others.length === places.length || others.some((place) => !isBin(place.key));
      return isKept ? others : move('archive', key);
    }
  }
}
