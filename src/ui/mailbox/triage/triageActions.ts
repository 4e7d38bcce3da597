/** Each thing that can be done to a conversation: the messages it reaches, their tasks, and what takes it back. */
import { folderKey, type FolderRole } from '../../../engine/mail.ts';
import { firstToLeave } from '../../../engine/leaving.ts';
import {
  addLabel,
  archive,
  copyInto,
  move,
  removeLabel,
  setStarred,
  setUnread,
  snooze,
  takeBackCategory,
  type MessageTask,
} from '../../../engine/tasks.ts';
import type { ThreadMessageRef } from '../../../data/readerPort.ts';
import { JUNK_ROLE, junkTask, NOT_JUNK_ROLE, notJunkTasks } from './junk.ts';
import { carries, folderRolesEqual, type ThreadTargetKind } from './threadTargets.ts';

/** What the cloud can do to a conversation. */
export type PlatformAction = 'archive' | 'star' | 'unstar' | 'mark_read' | 'mark_unread';

export type TriageFlag = 'starred' | 'unread';

export interface TriageAction {
  kind: ThreadTargetKind;
  /** As in "The message wasn't archived". */
  verb: string;
  /** The folder that the list showed; null in a view. */
  listFolder: FolderRole | null;
  /** None for a message that is as wanted already. */
  tasksFor(message: ThreadMessageRef): MessageTask[];
  /** For a message as it was before. None where nothing was changed. */
  undoTasksFor(message: ThreadMessageRef): MessageTask[];
  platformAction: PlatformAction | null;
  platformUndo: PlatformAction | null;
  /** What the list shows before the engine has answered: the conversation gone, or a flag changed. */
  shows: 'gone' | { flag: TriageFlag; value: boolean } | null;
  /** Why there may be nothing to do, for whoever asked for it. */
  nothingToDo: string;
  /** Done beside it to those that it reaches. Gives the way back. */
  alsoDoes?: ((threadIds: readonly string[]) => () => void) | undefined;
  /** Nobody has asked for it, so nobody needs to hear that it failed. */
  isByItself?: boolean | undefined;
  /** What is said of one conversation, with the way back. Null where the list shows enough. */
  notice: string | null;
  /** The same of several. */
  noticeOfMany(count: string): string;
}

const isBin = (label: FolderRole): boolean => label === 'trash' || label === 'spam';

/** Takes a message out of where an action has put it, back to where it lay. */
export function reverseArchive(
  { messageId, labels, isAtGoogle }: ThreadMessageRef,
  went: FolderRole,
  listFolder: FolderRole | null,
  namedFolder: FolderRole | null = null,
): MessageTask[] {
  const others = labels.filter((label) => !folderRolesEqual(label, went));
  const named = others.find((label) => namedFolder !== null && folderRolesEqual(label, namedFolder));
  const origin = named ?? firstToLeave(others, folderKey) ?? listFolder ?? 'inbox';
  // It lay in both places, so it stays in this one.
  if (others.length < labels.length) return [copyInto(messageId, origin)];
  const lost = isAtGoogle && isBin(went) ? others.filter((label) => !folderRolesEqual(label, origin)) : [];
  return [move(messageId, origin, went), ...lost.map((label) => copyInto(messageId, label))];
}

/** A message that was so before the action stays so. */
export function reverseFlags(message: ThreadMessageRef, flag: TriageFlag, value: boolean): MessageTask[] {
  if (message[flag] === value) return [];
  return [(flag === 'starred' ? setStarred : setUnread)(message.messageId, !value)];
}

export const reverseLabel = (message: ThreadMessageRef, label: FolderRole): MessageTask[] =>
  carries(message, label) ? [] : [removeLabel(message.messageId, label)];

/** What is listed in the folder that it is to go to would never leave that list, wherever else it lies. */
const staysListed = (to: FolderRole, listFolder: FolderRole | null): boolean =>
  listFolder !== null && folderRolesEqual(listFolder, to);

const needsNoMove = ({ labels }: ThreadMessageRef, to: FolderRole, listFolder: FolderRole | null): boolean =>
  staysListed(to, listFolder) || (labels.length > 0 && labels.every((label) => folderRolesEqual(label, to)));

const NO_CLOUD_FORM = { platformAction: null, platformUndo: null };

export const archiving = (listFolder: FolderRole | null): TriageAction => ({
  kind: 'archive',
  verb: 'archived',
  listFolder,
  tasksFor: (message) => (needsNoMove(message, 'archive', listFolder) ? [] : [archive(message.messageId)]),
  undoTasksFor: (message) => reverseArchive(message, 'archive', listFolder),
  platformAction: 'archive',
  platformUndo: null,
  shows: staysListed('archive', listFolder) ? null : 'gone',
  nothingToDo: 'There is nothing to archive: this mail isn’t in the Inbox.',
  notice: 'Archived',
  noticeOfMany: (count) => (count === '1' ? 'Archived' : `Archived ${count}`),
});

export function moving(to: FolderRole, listFolder: FolderRole | null, name?: string): TriageAction {
  const where = to === 'trash' ? ' to Trash' : name ? ` to ${name}` : '';
  const kind = to === 'trash' || to === 'spam' ? to : 'move';
  return {
    kind,
    verb: to === 'trash' ? 'moved to Trash' : 'moved',
    listFolder,
    tasksFor: (message) =>
      needsNoMove(message, to, listFolder) ? [] : [move(message.messageId, to, listFolder ?? undefined)],
    undoTasksFor: (message) => reverseArchive(message, to, listFolder, listFolder),
    ...NO_CLOUD_FORM,
    shows: staysListed(to, listFolder) ? null : 'gone',
    nothingToDo: to === 'trash' ? 'This is in the Trash already.' : 'This is in that folder already.',
    notice: `Moved${where}`,
    noticeOfMany: (count) => `Moved ${count}${where}`,
  };
}

export const reportingJunk = (listFolder: FolderRole | null): TriageAction => ({
  ...moving(JUNK_ROLE, listFolder, 'Spam'),
  verb: 'moved to Spam',
  tasksFor: (message) => (needsNoMove(message, JUNK_ROLE, listFolder) ? [] : [junkTask(message.messageId)]),
  undoTasksFor: (message) => reverseArchive(message, JUNK_ROLE, listFolder),
});

export const reportingNotJunk = (listFolder: FolderRole | null): TriageAction => ({
  ...moving(NOT_JUNK_ROLE, listFolder, 'Inbox'),
  kind: 'label',
  verb: 'moved to the Inbox',
  tasksFor: (message) =>
    message.labels.length > 0 && !carries(message, JUNK_ROLE) ? [] : notJunkTasks(message.messageId),
  undoTasksFor: (message) => reverseArchive(message, NOT_JUNK_ROLE, JUNK_ROLE, JUNK_ROLE),
  nothingToDo: 'This isn’t in Spam.',
});

export function snoozing(wakeAt: Date, listFolder: FolderRole | null): TriageAction {
  const { to } = snooze('', wakeAt);
  return {
    kind: 'snooze',
    verb: 'snoozed',
    listFolder,
    tasksFor: ({ messageId }) => [snooze(messageId, wakeAt)],
    undoTasksFor: (message) => reverseArchive(message, to, listFolder),
    ...NO_CLOUD_FORM,
    shows: 'gone',
    nothingToDo: 'There is nothing to snooze: this mail isn’t in the Inbox.',
    notice: 'Snoozed',
    noticeOfMany: (count) => `Snoozed ${count}`,
  };
}

export const starring = (value: boolean): TriageAction => ({
  kind: value ? 'star' : 'unstar',
  verb: value ? 'starred' : 'unstarred',
  listFolder: null,
  tasksFor: ({ messageId }) => [setStarred(messageId, value)],
  undoTasksFor: (message) => reverseFlags(message, 'starred', value),
  platformAction: value ? 'star' : 'unstar',
  platformUndo: value ? 'unstar' : 'star',
  shows: { flag: 'starred', value },
  nothingToDo: '',
  notice: null,
  noticeOfMany: (count) => `${value ? 'Starred' : 'Unstarred'} ${count}`,
});

export const marking = (isRead: boolean): TriageAction => ({
  kind: isRead ? 'read' : 'unread',
  verb: isRead ? 'marked read' : 'marked unread',
  listFolder: null,
  tasksFor: ({ messageId }) => [setUnread(messageId, !isRead)],
  undoTasksFor: (message) => reverseFlags(message, 'unread', !isRead),
  platformAction: isRead ? 'mark_read' : 'mark_unread',
  platformUndo: isRead ? 'mark_unread' : 'mark_read',
  shows: { flag: 'unread', value: !isRead },
  nothingToDo: '',
  notice: null,
  noticeOfMany: (count) => `Marked ${count} ${isRead ? 'read' : 'unread'}`,
});

/** Nothing here knows which categories a message had before. The engine does. */
export const labelling = (label: FolderRole, name: string, isCategory = false): TriageAction => ({
  kind: 'label',
  verb: 'labeled',
  listFolder: null,
  // At Google a label would take the message out of the bin.
  tasksFor: ({ messageId, labels, isAtGoogle }) =>
    isAtGoogle && labels.some(isBin) ? [] : [addLabel(messageId, label)],
  undoTasksFor: (message) => (isCategory ? [takeBackCategory(message.messageId, label)] : reverseLabel(message, label)),
  ...NO_CLOUD_FORM,
  shows: null,
  nothingToDo: 'Mail in Trash or Spam has no labels. Move it out of there first.',
  notice: `Labeled “${name}”`,
  noticeOfMany: (count) => `Labeled ${count}`,
});
