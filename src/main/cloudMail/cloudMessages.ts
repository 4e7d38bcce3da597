/** Reads the cloud's records of messages, and turns them into the mail that every view knows. */
import * as z from 'zod';
import type { AccountId } from '../../engine/accounts.ts';
import type { AttachmentRef, EmailAddress, MessageImportance, MessageModel, ThreadHeader } from '../../engine/mail.ts';
import { beginningOf } from '../../shared/beginningOf.ts';
import { threadIdFor } from '../../shared/cloudIds.ts';
import { listOf, perhaps, trimmedName, trimmedText } from '../channels/schemas.ts';
import type { MailChannel } from './linkedMailboxes.ts';

const HIGH_URGENCY = 0.66;
const SNIPPET_LENGTH = 200;

const count = z.number().nonnegative();
const text = z.string().catch('');

/** How the cloud names a file: by a number or a text. */
const FILE_ID = z
  .union([z.string(), z.number()])
  .transform((id) => String(id).trim())
  .pipe(trimmedName);
export const FILE = z.object({
  id: FILE_ID,
  filename: trimmedName.catch('attachment'),
  mime_type: trimmedName.catch('application/octet-stream'),
  size_bytes: count.catch(0),
});

const MESSAGE = z.object({
  id: z.int().nonnegative(),
  channel_type: text,
  /** Of the mailbox, mostly by its address. */
  account_id: text,
  external_id: trimmedText,
  /** Names the conversation. */
  chat_external_id: trimmedText,
  subject: trimmedText,
  /** Like an entry of `recipient_addresses`. */
  sender: text,
  recipient_addresses: text,
  body_preview: text,
  body_text: perhaps(z.string()),
  body_html: trimmedText,
  received_at: text,
  urgency_score: z.number().catch(0),
  /** Of its conversation. */
  message_count: count.catch(1),
  unread_count: count.catch(0),
  has_attachment: z.boolean().catch(false),
  is_read: z.boolean().catch(true),
  message_id_header: text,
  attachments: listOf(FILE.extend({ is_inline: z.unknown().optional() })),
});

export type PlatformMessage = z.output<typeof MESSAGE>;

/** Null for what is no message. */
export const parseMessage = (raw: unknown): PlatformMessage | null => MESSAGE.safeParse(raw).data ?? null;

// --------------------------------------------------------------------------------------- whose it is

/** The cloud lists the mail of all mailboxes of a provider together. Only an address tells that a message is another's. */
export function belongsToAccount(
  { account_id: owner }: PlatformMessage,
  { email }: Pick<MailChannel, 'email'>,
): boolean {
  const address = owner.trim().toLowerCase();
  return email === '' || !address.includes('@') || address === email;
}

/** For one that was asked for by its id, which leads to any message of the user. */
export const ownedBy = (message: PlatformMessage, mailbox: MailChannel): boolean =>
  message.channel_type === mailbox.channelType && belongsToAccount(message, mailbox);

// ---------------------------------------------------------------------------------------- what it says

export function messageToThreadHeader(accountId: AccountId, message: PlatformMessage): ThreadHeader {
  const { id, unread_count: unreadCount } = message;
  return {
    thread_id: threadIdFor(accountId, id),
    account_id: accountId,
    subject: message.subject || null,
    snippet: message.body_preview.trim() || beginningOf(message.body_text ?? '', SNIPPET_LENGTH).trim() || null,
    participants: [senderOf(message)],
    message_count: message.message_count,
    unread_count: unreadCount || (message.is_read ? 0 : 1),
    has_attachment: message.has_attachment,
    labels: ['inbox'],
    last_message_at: dateOf(message),
    importance: importanceOf(message),
  };
}

export function messageToModel(accountId: AccountId, message: PlatformMessage): MessageModel {
  const id = threadIdFor(accountId, message.id);
  return {
    message_id: id,
    thread_id: id,
    account_id: accountId,
    subject: message.subject || null,
    from: senderOf(message),
    to: parseAddressList(message.recipient_addresses),
    cc: [],
    bcc: [],
    reply_to: null,
    date: dateOf(message),
    body_html: message.body_html || null,
    body_text: (message.body_text ?? message.body_preview) || null,
    inline_attachments: [],
    attachments: projectAttachments(message),
    in_reply_to: null,
    message_id_header: message.message_id_header || null,
    list_unsubscribe: null,
    labels: ['inbox'],
    is_read: message.is_read,
    is_starred: false,
    importance: importanceOf(message),
  };
}

const senderOf = ({ sender }: PlatformMessage): EmailAddress =>
  parseAddressToken(sender) ?? { display_name: null, email: '' };

/** In the form in which times can be compared as texts. */
export function dateOf({ received_at: received }: Pick<PlatformMessage, 'received_at'>): string {
  const ms = Date.parse(received);
  return new Date(Number.isNaN(ms) ? 0 : ms).toISOString();
}

const importanceOf = ({ urgency_score: urgency }: PlatformMessage): MessageImportance =>
  urgency >= HIGH_URGENCY ? 'high' : 'normal';

const projectAttachments = ({ attachments }: PlatformMessage): AttachmentRef[] =>
  attachments
    .filter((file) => file.is_inline !== true)
    .map(({ id, filename, mime_type, size_bytes }) => ({
      attachment_id: id,
      filename,
      mime_type,
      size_bytes,
      content_id: null,
    }));

/** Commas within quotes and angle brackets part nobody. */
export function parseAddressList(list: string): EmailAddress[] {
  const tokens = [''];
  let isQuoted = false;
  let isBracketed = false;
  for (const character of list) {
    if (character === '"' && !isBracketed) isQuoted = !isQuoted;
    else if (character === '<' && !isQuoted) isBracketed = true;
    else if (character === '>' && !isQuoted) isBracketed = false;
    if (character === ',' && !isQuoted && !isBracketed) tokens.push('');
    else tokens[tokens.length - 1] += character;
  }
  return tokens.flatMap((token) => parseAddressToken(token) ?? []);
}

export function parseAddressToken(token: string): EmailAddress | null {
  const trimmed = token.trim();
  const start = trimmed.endsWith('>') ? trimmed.lastIndexOf('<') : -1;
  const inside = trimmed.slice(start + 1, -1);
  if (start < 0 || inside.includes('>')) return trimmed ? { display_name: null, email: trimmed } : null;
  const name = trimmed
    .slice(0, start)
    .trim()
    .replace(/^"(.*)"$/s, '$1')
    .trim();
  const email = inside.trim();
  return email ? { display_name: name || null, email } : null;
}
