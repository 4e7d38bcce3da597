/** What decides a list in the store, applied to a conversation at hand: whether it belongs there, and before which. */
import { folderKey, type ThreadHeader } from '../../engine/mail.ts';
import {
  GMAIL_CATEGORY_IDS,
  GMAIL_IMPORTANT_LABEL,
  INBOX_FOLDER_KEY,
  type ThreadListScope,
  type ThreadListSort,
  type ThreadQueryOptions,
  type ThreadView,
} from '../threadLists.ts';

/** Whether a conversation belongs to the list; undefined when that cannot be told, and it stays as it is. */
export type ScopePredicate = (header: ThreadHeader) => boolean | undefined;

/** Under what a conversation is listed: where its messages lie, and Google's marks. */
const foldersOf = ({ labels }: ThreadHeader): string[] => labels.map(folderKey);

const isBin = (key: string) => key === 'trash' || key === 'spam';
const isKept = (header: ThreadHeader) => foldersOf(header).some((key) => !isBin(key));
/** What the user wrote in it may have stayed where it was. */
export const isThrownAway = (header: ThreadHeader): boolean => {
  const keys = foldersOf(header);
  return keys.some(isBin) && keys.every((key) => isBin(key) || key === 'drafts' || key === 'sent');
};

/** Follows a folder's list by the labels of each conversation. A list of the whole account takes every one. */
export function folderPredicate(folder: string | null): ScopePredicate | undefined {
  return folder === null ? undefined : (header) => foldersOf(header).includes(folder);
}

/** Drafts tells of the newest draft in each conversation, and lists them by it. */
export function headerIn(folder: string | null, header: ThreadHeader): ThreadHeader {
  if (!header.draft) return header;
  const { draft, ...rest } = header;
  if (folder !== 'drafts') return rest;
  return { ...rest, snippet: draft.snippet ?? rest.snippet, last_message_at: draft.written_at };
}

export function viewPredicate(view: ThreadView): ScopePredicate {
  switch (view) {
    case 'all':
      return isKept;
    case 'starred':
      return (header) => header.starred === true && isKept(header);
    case 'important':
      return (header) => foldersOf(header).includes(GMAIL_IMPORTANT_LABEL);
    case 'snoozed':
      return () => undefined;
  }
  const category = view.slice('category:'.length);
  return (header) => {
    const keys = foldersOf(header);
    if (!keys.includes(INBOX_FOLDER_KEY)) return false;
    // Gmail shows mail without any category under Primary.
    const isUnsorted = !keys.some((key) => (GMAIL_CATEGORY_IDS as readonly string[]).includes(key));
    return keys.includes(category) || (category === 'CATEGORY_PERSONAL' && isUnsorted);
  };
}

export function passesFilter({ filter, vipEmails = [] }: ThreadQueryOptions, header: ThreadHeader): boolean {
  switch (filter) {
    case undefined:
      return true;
    case 'unread':
      return header.unread_count > 0;
    case 'flagged':
      return header.starred === true;
    case 'has-attachment':
      return header.has_attachment;
    case 'vip': {
      const lead = header.participants[0]?.email.trim().toLowerCase();
      return vipEmails.some((email) => email.trim().toLowerCase() === lead);
    }
  }
}

/** What has been read stays among the unread until the list is opened again: nobody's mail vanishes while they read it. */
export function filteredPredicate(inScope: ScopePredicate | undefined, options: ThreadQueryOptions): ScopePredicate {
  return (header) => {
    const isMember = inScope ? inScope(header) : true;
    return isMember && !passesFilter(options, header) ? undefined : isMember;
  };
}

export type ThreadOrder = (a: ThreadHeader, b: ThreadHeader) => number;

type Place = Pick<ThreadHeader, 'last_message_at' | 'thread_id'>;

/** The order in which the store lists an account. Equal times are told apart, so that rows never swap places. */
export function compareNewestFirst(a: Place, b: Place): number {
  if (a.last_message_at !== b.last_message_at) return a.last_message_at > b.last_message_at ? -1 : 1;
  if (a.thread_id === b.thread_id) return 0;
  return a.thread_id < b.thread_id ? -1 : 1;
}

/** The store takes only the letters from A to Z for the same in both cases. */
const folded = (text: string) => text.replaceAll(/[A-Z]+/g, (letters) => letters.toLowerCase());

function compareTexts(textOf: (header: ThreadHeader) => string): ThreadOrder {
  return (a, b) => {
    const [one, other] = [folded(textOf(a)), folded(textOf(b))];
    if (one === other) return compareNewestFirst(a, b);
    return one < other ? -1 : 1;
  };
}

const ORDERS: Record<ThreadListSort, ThreadOrder> = {
  date: compareNewestFirst,
  sender: compareTexts(({ participants: [lead] }) => lead?.display_name ?? lead?.email ?? ''),
  subject: compareTexts(({ subject }) => subject ?? ''),
  'unread-first': (a, b) => Number(b.unread_count > 0) - Number(a.unread_count > 0) || compareNewestFirst(a, b),
};

function compareSoonestFirst(a: ThreadHeader, b: ThreadHeader): number {
  const [one = '', other = ''] = [a.wakes_at, b.wakes_at];
  if (one === other) return compareNewestFirst(a, b);
  return one < other ? -1 : 1;
}

/** What is snoozed is listed by the time at which it comes back. */
export const orderOf = (sort: ThreadListSort = 'date', scope?: ThreadListScope, fromEnd = false): ThreadOrder => {
  const isSnoozed = scope?.kind === 'view' && scope.view === 'snoozed';
  const order = sort === 'date' && isSnoozed ? compareSoonestFirst : ORDERS[sort];
  return fromEnd ? (a, b) => order(b, a) : order;
};
