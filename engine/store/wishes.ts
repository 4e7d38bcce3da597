/**
 * What the user has changed and the server has not done yet. It lies over what the server says of a message and is never
 * mixed into it: when a change is done, or has failed, it only leaves this layer.
 */
import { folderKey } from '../../src/engine/mail.ts';
import { firstToLeave, leavesLast } from '../../src/engine/leaving.ts';
import type { MessageTask } from '../../src/engine/tasks.ts';
import { LOCAL_MAILBOX_PREFIX } from '../types.ts';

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

/** The folder that a move takes the message out of. None, when it is where it should be. */
export function folderToLeave(
  places: Place[],
  destination: string,
  origin: string | undefined,
  isGoogleArchive: boolean,
): string | undefined {
  // Labels stay on what is archived there.
  if (isGoogleArchive && origin === undefined) {
    return places.find(({ key }) => key === 'inbox' || isBin(key))?.path;
  }
  const others = places.filter(({ path }) => path !== destination && !path.startsWith(LOCAL_MAILBOX_PREFIX));
  if (others.some(({ path }) => path === origin)) return origin;
  const isThere = places.some(({ path }) => path === destination);
  // It has left the named folder, or never lay there on the server, as a snoozed message does.
  if (isThere && origin !== undefined) return undefined;
  const first = firstToLeave(others, ({ key }) => key);
  // With a copy in the right place, the sent copy of a message to oneself stays where it is.
  return first && isThere && leavesLast(first.key) ? undefined : first?.path;
}

/** The folders of an account. */
export interface Folders {
  /** The path of the folder that is listed under a key. */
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
    const left = folderToLeave(places, destination, origin, areGoogleLabels && key === 'archive');
    const moved = places.find(({ path }) => path === left);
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
      return others.length > 0 || places.length === 0 ? others : move('archive', key);
    }
  }
}
