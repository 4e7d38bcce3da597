/**
 * What the lists and the reading pane draw, shaped from the mail's own records. Only this file knows those records'
 * field names. What a message lacks stays absent here: nothing is made up for it.
 */
import { correspondentsOf } from '../../data/correspondents.ts';
import { honestName } from '../../data/render/senderSignals.ts';
import type {
  AttachmentRef,
  EmailAddress,
  FolderRole,
  MessageImportance,
  MessageModel,
  ThreadHeader,
} from '../../engine/mail.ts';
import { localTimeFormat } from '../../shared/localTime.ts';
import { readInOrder } from '../../shared/readInOrder.ts';
import { accountInitials } from '../accountsHub/accountLooks.ts';

export interface ThreadRowVM {
  threadId: string;
  accountId: string;
  from: string;
  fromEmail?: string | null;
  /** Whom the mailbox's owner has written to, where nobody else has written. */
  sentTo?: string[];
  monogram: string;
  subject: string;
  snippet: string;
  /** As the row shows it; `iso` is the same moment for machines. */
  time: string;
  iso: string;
  /** When it comes back, in a list of what is snoozed. Its time is that one's then. */
  wakesAt?: string;
  unread: boolean;
  starred: boolean;
  hasAttachment: boolean;
  importance: MessageImportance;
  messageCount: number;
  /** Where its messages lie. */
  labels: readonly FolderRole[];
  inBrief: boolean;
}

/** As it is shown, and as whatever acts on the row calls it. */
export const subjectOf = ({ subject }: Pick<ThreadRowVM, 'subject'>): string => subject || '(no subject)';

export interface ReaderAttachment {
  id: string;
  name: string;
  sizeBytes: number;
  mime: string;
}

export interface ReaderInlineAttachment extends ReaderAttachment {
  contentId: string | null;
}

export interface ReaderMessageVM {
  messageId: string;
  /** The message that this one answers, if it says so. */
  references: string[];
  accountId: string;
  /** The mailbox's own address. The mail's record does not know it; whoever opens the message adds it. */
  accountEmail: string | null;
  fromName: string;
  fromEmail: string;
  /** Absent where the message has none of its own. */
  subject?: string;
  monogram: string;
  replyTo?: [EmailAddress];
  to: string[];
  cc: string[];
  toAddresses: string[];
  ccAddresses: string[];
  time: string;
  iso: string;
  /** Both null: the body has not been downloaded. An empty one is an empty text. */
  bodyHtml: string | null;
  bodyText: string | null;
  bodyRev: number;
  starred: boolean;
  read: boolean;
  /** It lies in Drafts: it can be written on, not answered. */
  isDraft?: true;
  /** A draft whose letter has left. */
  wasSent?: true;
  /** It lies among what was sent: anybody can write in the user's name, but not there. */
  isSent?: true;
  /** It lies in Spam: its sender learns of nothing unasked. */
  isJunk?: true;
  messageIdHeader: string | null;
  attachments: ReaderAttachment[];
  inlineAttachments: ReaderInlineAttachment[];
  listUnsubscribe?: string;
  listUnsubscribePost?: string;
}

export function correspondentsLabel(header: ThreadHeader): string {
  const { people, isToThem } = correspondentsOf(header);
  return `${isToThem ? 'To ' : ''}${people.map(addressLabel).join(', ')}`;
}

export function threadRowFromHeader(
  header: ThreadHeader,
  { inBrief = false, now = Date.now() }: { inBrief?: boolean; now?: number } = {},
): ThreadRowVM {
  const { people, isToThem } = correspondentsOf(header);
  return {
    threadId: header.thread_id,
    accountId: header.account_id,
    from: correspondentsLabel(header),
    ...(isToThem ? { sentTo: people.map(({ email }) => email) } : people[0] && { fromEmail: people[0].email }),
    monogram: monogramOf(people[0] ? addressLabel(people[0]) : ''),
    subject: readInOrder(header.subject ?? ''),
    snippet: readInOrder(header.snippet ?? ''),
    time: relativeTime(header.last_message_at, now),
    iso: header.last_message_at,
    unread: header.unread_count > 0,
    starred: header.starred ?? false,
    hasAttachment: header.has_attachment,
    importance: header.importance,
    messageCount: header.message_count,
    labels: header.labels,
    inBrief,
  };
}

export function readerMessageFromModel(model: MessageModel, now = Date.now()): ReaderMessageVM {
  const fromName = addressLabel(model.from);
  const parent = model.in_reply_to?.trim();
  return {
    messageId: model.message_id,
    references: parent ? [parent] : [],
    accountId: model.account_id,
    accountEmail: null,
    fromName,
    fromEmail: model.from.email,
    ...(model.subject?.trim() && { subject: readInOrder(model.subject) }),
    monogram: monogramOf(fromName),
    ...(model.reply_to?.email && { replyTo: [model.reply_to] as [EmailAddress] }),
    to: model.to.map(addressLabel),
    cc: model.cc.map(addressLabel),
    toAddresses: model.to.map(displayAddress).filter(Boolean),
    ccAddresses: model.cc.map(displayAddress).filter(Boolean),
    time: relativeTime(model.date, now),
    iso: model.date,
    bodyHtml: model.body_html,
    bodyText: model.body_text,
    bodyRev: model.body_rev ?? 0,
    starred: model.is_starred,
    read: model.is_read,
    ...(model.labels.includes('drafts') && { isDraft: true }),
    ...(model.was_sent && { wasSent: true }),
    ...(model.labels.includes('sent') && { isSent: true }),
    ...(model.labels.includes('spam') && { isJunk: true }),
    messageIdHeader: model.message_id_header,
    attachments: model.attachments.map(fileOf),
    inlineAttachments: model.inline_attachments.map((ref) => ({ ...fileOf(ref), contentId: ref.content_id })),
  };
}

const fileOf = ({ attachment_id, filename, size_bytes, mime_type }: AttachmentRef): ReaderAttachment => ({
  id: attachment_id,
  name: readInOrder(filename),
  sizeBytes: size_bytes,
  mime: mime_type,
});

/** How a person is called in passing: by name, else by what stands before the "@". Whoever poses is shown by the address. */
export function addressLabel(person: EmailAddress): string {
  const { display_name: name, email } = person;
  return honestName(person) || (name?.trim() ? email : email.split('@')[0]) || email;
}

/** The whole address, as in "Ada Lovelace <ada@example.org>". */
export function displayAddress(person: EmailAddress): string {
  const { email } = person;
  const name = honestName(person);
  if (!name || name === email) return email;
  return email ? `${name} <${email}>` : name;
}

export const monogramOf = (name: string): string => accountInitials(name) || '?';

const DAY_MS = 86_400_000;
const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** The clock's time today, then "Yesterday", the weekday within a week, the date before. Unreadable times show nothing. */
export function relativeTime(iso: string, now = Date.now()): string {
  const date = new Date(iso);
  if (Number.isNaN(date.getTime())) return '';
  const dayOf = (moment: Date) => Date.UTC(moment.getFullYear(), moment.getMonth(), moment.getDate()) / DAY_MS;
  const daysAgo = dayOf(new Date(now)) - dayOf(date);
  if (daysAgo === 0) return [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
  if (daysAgo === 1) return 'Yesterday';
  if (daysAgo > 1 && daysAgo < 7) return WEEKDAYS[date.getDay()]!;
  return `${date.getDate()} ${MONTHS[date.getMonth()]}`;
}

const fullTime = localTimeFormat({ dateStyle: 'full', timeStyle: 'short' });

export function absoluteTimeTitle(iso: string): string {
  const date = new Date(iso);
  return Number.isNaN(date.getTime()) ? '' : fullTime.format(date);
}
