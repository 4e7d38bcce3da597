/** Mail as it crosses processes: the one shape that the store, the engine's events and every view share. */

export interface EmailAddress {
  display_name: string | null;
  email: string;
}

export const WELL_KNOWN_ROLES = ['inbox', 'sent', 'drafts', 'spam', 'trash', 'archive', 'all'] as const;
export type WellKnownRole = (typeof WELL_KNOWN_ROLES)[number];

export const isWellKnownRole = (key: string): key is WellKnownRole =>
  (WELL_KNOWN_ROLES as readonly string[]).includes(key);

/** A well-known folder, or any other by its own key. */
export type FolderRole = WellKnownRole | { custom: string };

export type MessageImportance = 'high' | 'normal' | 'low';

export interface AttachmentRef {
  attachment_id: string;
  filename: string;
  mime_type: string;
  size_bytes: number;
  content_id: string | null;
}

export interface ThreadHeader {
  thread_id: string;
  account_id: string;
  subject: string | null;
  snippet: string | null;
  /** The first is the conversation's lead sender. */
  participants: EmailAddress[];
  message_count: number;
  unread_count: number;
  has_attachment: boolean;
  labels: FolderRole[];
  /** UTC, ISO 8601 with milliseconds, so that comparing texts compares times. */
  last_message_at: string;
  importance: MessageImportance;
  /** Absent in headers that were not read from the store; absent means not starred. */
  starred?: boolean;
  /** The newest draft, by which Drafts lists the conversation. Only the engine's events tell it. */
  draft?: { snippet: string | null; written_at: string };
  /** When the first of its snoozed messages comes back, as an ISO time. Only the list of what is snoozed tells it. */
  wakes_at?: string;
}

export interface MessageModel {
  message_id: string;
  thread_id: string;
  account_id: string;
  subject: string | null;
  from: EmailAddress;
  to: EmailAddress[];
  cc: EmailAddress[];
  bcc: EmailAddress[];
  reply_to: EmailAddress | null;
  date: string;
  /** Null until the body has been fetched; an empty body is the empty string. */
  body_html: string | null;
  body_text: string | null;
  inline_attachments: AttachmentRef[];
  attachments: AttachmentRef[];
  in_reply_to: string | null;
  message_id_header: string | null;
  list_unsubscribe?: string | null;
  labels: FolderRole[];
  is_read: boolean;
  is_starred: boolean;
  importance: MessageImportance;
  list_unsubscribe_post?: string | null;
  /** Text that the sender can influence, never a verdict. */
  authentication_results?: string | null;
  list_id?: string | null;
  body_rev?: 0 | 1;
  /** Of a draft whose letter has left: on its server nothing tells them apart. */
  was_sent?: true;
}

/**
 * Whether a mailbox is Google's. Its folders are labels there: a message bears several, and without any it lies in the
 * archive. What tells it are the paths of its system folders, also without a connection. Any server may have an Inbox.
 */
export function areGoogleLabels(folders: readonly { path: string; key: string }[]): boolean {
  const system = folders.filter(({ path, key }) => isWellKnownRole(key) && path.toUpperCase() !== 'INBOX');
  return system.length > 0 && system.every(({ path }) => /^\[(Gmail|Google Mail)\]\//.test(path));
}

/** The tabs of a Google mailbox's Inbox; the first is Primary. */
export const GOOGLE_TABS = [
  'CATEGORY_PERSONAL',
  'CATEGORY_PROMOTIONS',
  'CATEGORY_SOCIAL',
  'CATEGORY_UPDATES',
  'CATEGORY_FORUMS',
] as const;
export type GoogleTab = (typeof GOOGLE_TABS)[number];
export const GOOGLE_IMPORTANT = 'IMPORTANT';
/** They stand among a conversation's labels, and are no places: no mail lies there. */
export const GOOGLE_MARKS: readonly string[] = [GOOGLE_IMPORTANT, ...GOOGLE_TABS];

/** The key under which folder membership and counts are kept. */
export function folderKey(role: FolderRole): string {
  return typeof role === 'string' ? role : role.custom;
}

export function roleOfFolderKey(key: string): FolderRole {
  return isWellKnownRole(key) ? key : { custom: key };
}
