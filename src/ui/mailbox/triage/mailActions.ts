/**
 * What can be done to conversations, one record for each action. List, toolbar, bulk bar, menus, keys and command bar draw
 * it from here and do what it says: a new record is in all of them at once.
 */
import type { FolderRole } from '../../../engine/mail.ts';
import { commandKey, type PressedKey } from '../../../shared/commandKey.ts';
import { TAKES_LETTERS } from '../../focus.ts';
import type { IconName } from '../../graphics/names.ts';
import { subjectOf, type ThreadRowVM } from '../../message/viewModels.ts';
import type { ActionItem } from './ActionMenu.tsx';
import {
  archiving,
  labelling,
  marking,
  moving,
  reportingJunk,
  reportingNotJunk,
  snoozing,
  starring,
  type TriageAction,
} from './triageActions.ts';

export interface ActionLook {
  text: string;
  icon: IconName;
  /** As `aria-keyshortcuts` writes them; the first is the one to show. */
  keys?: string;
}

/** What an action is told beside the conversations: the answer to what it asks, or which way round it is meant. */
export interface ActionDetails {
  to?: FolderRole;
  /** How the user knows that folder. */
  toName?: string;
  label?: { role: FolderRole; name: string; isCategory?: true };
  wakeAt?: Date;
  isJunk?: boolean;
  /** Whether what it toggles is on afterwards. Without it that is turned round: off only where all have it. */
  isOn?: boolean;
  /** It comes with something else that the user does, such as reading. */
  isByItself?: boolean;
}

export interface ActionContext extends ActionDetails {
  /** The folder that the list shows; null in a view or a search. */
  listFolder: FolderRole | null;
  isOn: boolean;
}

/** What this device remembers of a conversation, or of its sender. No mail server hears of it. */
export type DeviceMark = 'pinned' | 'muted' | 'vip';
export type ConversationMark = DeviceMark | 'starred';

/** A request for it in the user's own words. */
export interface ActionRequest {
  title: string;
  /** Whole words that ask for it. */
  words: RegExp;
  /** They may also say which mail is meant, as in "delete this unread message": any other request goes first. */
  isAlsoDescription?: true;
  details?: ActionDetails;
}

export interface OpenConversationState {
  starred: boolean;
  read: boolean;
  pinned: boolean;
}

export interface MailAction extends ActionLook {
  /** What it does to mail. Undefined as long as an answer is missing. Without it, it changes no mail. */
  change?(context: ActionContext): TriageAction | undefined;
  /** What this device remembers by it, also of mail that can't be changed. */
  marks?: DeviceMark;
  /** What it turns on, and off where all have it. Any other action turns on what it does. */
  toggles?: ConversationMark;
  /** What has to be chosen first. */
  asks?: 'folder' | 'label' | 'time';
  /** Its key works also while the extended keys are off. */
  hasBasicKey?: true;
  /** In the toolbar of the open conversation it has a button, or no more than its key. Otherwise it is in the menu there. */
  toolbar?: 'button' | 'key';
  /** In the bulk bar it has a button at any width, or no more than its key. Otherwise a button where there is room. */
  bulkBar?: 'always' | 'key';
  /** Goes on where its text leaves off, in a tooltip. */
  hint?: string;
  /** Whether it would change anything in the open conversation; always, if it doesn't say. */
  isPossible?(open: OpenConversationState): boolean;
  /** How the menu calls it, where that depends on the open conversation. */
  menuItem?(open: OpenConversationState): Pick<ActionItem, 'key' | 'label' | 'name' | 'isChecked'>;
  /** The name of its button in a row of the list. Without it there is none. */
  rowButton?(row: ThreadRowVM, isOn: boolean): string;
  /** What the menu of a row calls it. Without it, it isn't there. */
  rowMenuItem?(row: ThreadRowVM, isOn: boolean): string | undefined;
  /** What the command bar offers for it, by a name of its own. */
  requests?: Readonly<Record<string, ActionRequest>>;
}

const numberText = new Intl.NumberFormat();

const ACTIONS = {
  archive: {
    text: 'Archive',
    icon: 'archive',
    keys: 'e',
    hasBasicKey: true,
    toolbar: 'button',
    bulkBar: 'always',
    rowButton: (row) =>
      row.messageCount > 1
        ? `Archive conversation ${subjectOf(row)} (${numberText.format(row.messageCount)} messages)`
        : `Archive ${subjectOf(row)}`,
    requests: { archive: { title: 'Archive this message', words: /\barchive\b/i } },
    change: ({ listFolder }) => archiving(listFolder),
  },
  delete: {
    text: 'Delete',
    icon: 'trash',
    keys: '# Delete Backspace',
    toolbar: 'button',
    bulkBar: 'always',
    hint: 'move to Trash',
    requests: { trash: { title: 'Delete this message', words: /\b(delete|bin|trash)\b/i } },
    change: ({ listFolder }) => moving('trash', listFolder),
  },
  star: {
    text: 'Star',
    icon: 'star',
    keys: 's',
    toggles: 'starred',
    menuItem: ({ starred }) => ({ label: 'Star', name: starred ? 'Unstar' : 'Star', isChecked: starred }),
    rowButton: (row, isStarred) => `${isStarred ? 'Unstar' : 'Star'} ${subjectOf(row)}`,
    requests: {
      unstar: { title: 'Remove the star', words: /\bunstar\b|\bremove\b.*\bstar\b/i, details: { isOn: false } },
      star: { title: 'Star this message', words: /\bstar\b/i, details: { isOn: true } },
    },
    change: ({ isOn }) => starring(isOn),
  },
  move: {
    text: 'Move',
    icon: 'move',
    keys: 'v',
    asks: 'folder',
    bulkBar: 'always',
    menuItem: () => ({ label: 'Move to folder' }),
    change: ({ to, toName, listFolder }) => to && moving(to, listFolder, toName),
  },
  label: {
    text: 'Label',
    icon: 'label',
    keys: 'l',
    asks: 'label',
    toolbar: 'key',
    change: ({ label }) => label && labelling(label.role, label.name, label.isCategory),
  },
  spam: {
    text: 'Junk',
    icon: 'spam',
    keys: '!',
    toolbar: 'key',
    bulkBar: 'key',
    change: ({ isJunk = true, listFolder }) => (isJunk ? reportingJunk : reportingNotJunk)(listFolder),
  },
  snooze: {
    text: 'Snooze',
    icon: 'snooze',
    asks: 'time',
    toolbar: 'button',
    bulkBar: 'key',
    change: ({ wakeAt, listFolder }) =>
      wakeAt && !Number.isNaN(wakeAt.getTime()) ? snoozing(wakeAt, listFolder) : undefined,
  },
  pin: {
    text: 'Pin',
    icon: 'pin',
    bulkBar: 'key',
    toggles: 'pinned',
    marks: 'pinned',
    menuItem: ({ pinned }) => ({ label: 'Pin', name: pinned ? 'Unpin thread' : 'Pin thread', isChecked: pinned }),
    rowButton: (row, isPinned) => `${isPinned ? 'Unpin' : 'Pin'} ${subjectOf(row)}`,
    requests: {
      unpin: { title: 'Unpin this conversation', words: /\bunpin\b|\bremove\b.*\bpin\b/i, details: { isOn: false } },
      pin: { title: 'Pin this conversation', words: /\bpin\b/i, details: { isOn: true } },
    },
  },
  mute: {
    text: 'Mute',
    icon: 'mute',
    toolbar: 'key',
    bulkBar: 'key',
    toggles: 'muted',
    marks: 'muted',
    rowMenuItem: (row, isMuted) => `${isMuted ? 'Unmute' : 'Mute'} ${subjectOf(row)}`,
    requests: {
      unmute: { title: 'Unmute this conversation', words: /\bunmute\b/i, details: { isOn: false } },
      mute: { title: 'Mute this conversation', words: /\bmute\b/i, details: { isOn: true } },
    },
  },
  vip: {
    text: 'VIP',
    icon: 'vip',
    toolbar: 'key',
    bulkBar: 'key',
    toggles: 'vip',
    marks: 'vip',
    rowMenuItem({ from, fromEmail }, isVip) {
      if (!fromEmail) return undefined;
      return isVip ? `Remove ${from} from VIPs` : `Mark ${from} as VIP`;
    },
    requests: {
      notVip: {
        title: 'Remove this sender from VIPs',
        words: /\b(remove|no|not)\b.*\bvips?\b/i,
        details: { isOn: false },
      },
      vip: { title: 'Mark this sender as VIP', words: /\bvip\b/i, details: { isOn: true } },
    },
  },
  'mark-read': {
    text: 'Mark read',
    icon: 'mark-read',
    keys: 'Shift+I',
    isPossible: ({ read }) => !read,
    menuItem: () => ({ key: 'read', label: 'Mark as read' }),
    requests: {
      markRead: { title: 'Mark this message read', words: /\bmark\b.*\bread\b/i, isAlsoDescription: true },
    },
    change: () => marking(true),
  },
  'mark-unread': {
    text: 'Mark unread',
    icon: 'mark-unread',
    keys: 'Shift+U',
    isPossible: ({ read }) => read,
    // With the key of its counterpart, which it replaces while the menu may be open
    menuItem: () => ({ key: 'read', label: 'Mark as unread' }),
    requests: {
      markUnread: { title: 'Mark this message unread', words: /\bunread\b/i, isAlsoDescription: true },
    },
    change: () => marking(false),
  },
} satisfies Record<string, MailAction>;

export type MailActionId = keyof typeof ACTIONS;

type RequestIdOf<Action> = Action extends { requests: infer Requests } ? keyof Requests & string : never;
export type ActionRequestId = { [Id in MailActionId]: RequestIdOf<(typeof ACTIONS)[Id]> }[MailActionId];

export const MAIL_ACTIONS: Readonly<Record<MailActionId, MailAction>> = ACTIONS;
export const MAIL_ACTION_IDS = Object.keys(ACTIONS) as MailActionId[];

/** After it a conversation is not in its list any more. Nobody knows that of one that asks first. */
export const takesAway = (id: MailActionId): boolean =>
  MAIL_ACTIONS[id].change?.({ listFolder: null, isOn: true })?.shows === 'gone';

/** An action without its function is not offered. */
export type MailActionHandlers = Partial<Record<MailActionId, (() => void) | undefined>>;

/** For all that can be done without a question. */
export const handlersOf = (run: (id: MailActionId) => void): MailActionHandlers =>
  Object.fromEntries(MAIL_ACTION_IDS.filter((id) => !MAIL_ACTIONS[id].asks).map((id) => [id, () => run(id)]));

export type ResponseId = 'reply' | 'reply-all' | 'forward';

/** For what lies in Drafts. */
export const EDIT_DRAFT: ActionLook = { text: 'Edit draft', icon: 'edit' };

/** What can be written in answer to the open conversation. */
export const RESPONSES: Readonly<Record<ResponseId, ActionLook & { keys: string }>> = {
  reply: { text: 'Reply', icon: 'reply', keys: 'r' },
  'reply-all': { text: 'Reply all', icon: 'reply-all', keys: 'a' },
  forward: { text: 'Forward', icon: 'forward', keys: 'f' },
};

/** The answer that a key stands for. */
export function responseOfKey(press: KeyPress): ResponseId | undefined {
  if (press.metaKey || press.ctrlKey || press.altKey) return undefined;
  const key = commandKey(press);
  return (Object.keys(RESPONSES) as ResponseId[]).find((id) => RESPONSES[id].keys === key);
}

/** As a button or a menu shows it. */
export function keyHint(keys: string | undefined): string | undefined {
  const first = keys?.split(' ')[0];
  return first?.length === 1 ? first.toUpperCase() : first;
}

export type KeyPress = PressedKey & Pick<KeyboardEvent, 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'>;

/** The action that a key stands for. */
export function actionOfKey(press: KeyPress, hasExtendedKeys: boolean): MailActionId | undefined {
  if (press.metaKey || press.ctrlKey || press.altKey) return undefined;
  const key = commandKey(press);
  const pressed = press.shiftKey && /^[a-z]$/i.test(key) ? `Shift+${key.toUpperCase()}` : key;
  return MAIL_ACTION_IDS.find((id) => {
    const { keys = '', hasBasicKey } = MAIL_ACTIONS[id];
    return (hasExtendedKeys || hasBasicKey) && keys.split(' ').includes(pressed);
  });
}

/** Whoever presses it types on: a letter, or the name of a folder. On the mail these words would archive and delete. */
export function leadsToWords(event: KeyPress): boolean {
  const action = actionOfKey(event, true);
  return responseOfKey(event) !== undefined || (action !== undefined && MAIL_ACTIONS[action].asks !== undefined);
}

const MODAL = '[aria-modal="true"]';
const DIALOG = `dialog, [role="dialog"], [role="alertdialog"], ${MODAL}`;
/** The conversation that is still seen there is being left. */
const LEAVING = '.reading-pane[aria-busy="true"]';
const MENU = '[role="menu"]';
const OVER_THE_MAIL = `${DIALOG}, ${MENU}, [data-over-mail], ${LEAVING}`;

/** Neither a place where someone types, nor one that lies open over the mail. */
export function isWithinMail(target: EventTarget | null): boolean {
  // A click on what can't have the focus takes it out of a dialog that is still open.
  if (target === document.body && document.querySelector(MODAL)) return false;
  // One that was opened by a click leaves the focus where it was.
  if (document.querySelector(MENU)) return false;
  return !(target instanceof Element && target.closest(`${TAKES_LETTERS}, ${OVER_THE_MAIL}`));
}

const COVERED_MAIL = '.tavren-under-peek[inert]';
const OPEN_LETTER = '.letter-sheet:not([hidden])';

/**
 * Whether a command of the application's menu, which comes from anywhere, is meant for the mail that a part of the page
 * belongs to: nothing lies over it, and nobody is at work elsewhere.
 */
export function isMeantForMail(part: Element | null): boolean {
  const { activeElement } = document;
  if (document.querySelector(MODAL) || part?.closest(`[inert], ${LEAVING}`)) return false;
  if (activeElement === document.body && document.querySelector(OPEN_LETTER)) return false;
  return !activeElement?.closest(OVER_THE_MAIL);
}

/** Single keys are for the mail only. */
export function isKeyForMail(event: KeyboardEvent): boolean {
  if (event.defaultPrevented || event.metaKey || event.ctrlKey || event.altKey) return false;
  // With a letter open and the focus nowhere, they are words that somebody thinks to be writing.
  if (event.target === document.body && document.querySelector(OPEN_LETTER)) return false;
  // Nobody changes mail that they can't see, wherever the focus is.
  if (document.querySelector(COVERED_MAIL)) return false;
  return isWithinMail(event.target);
}

/** Folded letters and notices. Whoever deletes there means them, and no mail. */
const NO_MAIL = '.folded-letters, .tavren-toasts';

/** Whether it may change, answer or choose mail. The others also work with the focus on what stands beside it. */
export const mayActOnMail = (event: KeyboardEvent): boolean =>
  isKeyForMail(event) && !(event.target instanceof Element && event.target.closest(NO_MAIL));
