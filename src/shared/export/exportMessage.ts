/** A message on its way out of the program, on paper or as a file, and what is made of a page's word for it. */
import { isRecord } from '../../../bridge/values.ts';
import type { AccountId } from '../../engine/accounts.ts';

export interface ExportAddress {
  /** Empty only where no sender could be read. */
  email: string;
  name?: string;
}

export interface ExportAttachmentPart {
  attachmentId: string;
  filename: string;
  mime: string;
  /** Absent or empty when the bytes are not at hand. */
  contentBase64?: string;
}

export interface ExportMessage {
  accountId: AccountId;
  messageId: string;
  subject: string | null;
  from: ExportAddress;
  to: ExportAddress[];
  cc?: ExportAddress[];
  bcc?: ExportAddress[];
  date: string;
  messageIdHeader: string | null;
  inReplyTo: string | null;
  bodyHtml: string | null;
  bodyText: string | null;
  /** The body as the reading pane shows it, with its inline pictures. */
  renderedHtml?: string;
  attachments?: ExportAttachmentPart[];
}

export interface ExportConversation {
  messages: ExportMessage[];
}

const EPOCH = new Date(0).toISOString();

const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string');
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Undefined for what names no message. */
export function parseExportMessage(payload: unknown): ExportMessage | undefined {
  if (!isRecord(payload)) return undefined;
  const accountId = firstText(payload['accountId'])?.trim();
  const messageId = firstText(payload['messageId'])?.trim();
  if (!accountId || !messageId) return undefined;
  const cc = addressesOf(payload['cc']);
  const bcc = addressesOf(payload['bcc']);
  const renderedHtml = firstText(payload['renderedHtml']);
  const attachments = listOf(payload['attachments']).flatMap(attachmentOf);
  return {
    accountId,
    messageId,
    subject: firstText(payload['subject']) ?? null,
    from: parseAddress(payload['from']) ?? { email: '' },
    to: addressesOf(payload['to']),
    ...(cc.length > 0 && { cc }),
    ...(bcc.length > 0 && { bcc }),
    date: firstText(payload['date']) ?? EPOCH,
    messageIdHeader: firstText(payload['messageIdHeader'], payload['message_id_header']) ?? null,
    inReplyTo: firstText(payload['inReplyTo'], payload['in_reply_to']) ?? null,
    bodyHtml: firstText(payload['bodyHtml']) ?? null,
    bodyText: firstText(payload['bodyText']) ?? null,
    ...(renderedHtml !== undefined && { renderedHtml }),
    ...(attachments.length > 0 && { attachments }),
  };
}

const addressesOf = (list: unknown): ExportAddress[] => listOf(list).flatMap((entry) => parseAddress(entry) ?? []);

function attachmentOf(entry: unknown): ExportAttachmentPart[] {
  if (!isRecord(entry)) return [];
  const attachmentId = firstText(entry['attachmentId'], entry['id'], entry['attachment_id'])?.trim();
  if (!attachmentId) return [];
  const contentBase64 = firstText(entry['contentBase64'], entry['content_base64']);
  return [
    {
      attachmentId,
      filename: firstText(entry['filename'], entry['name']) ?? `attachment-${attachmentId}`,
      mime: firstText(entry['mime'], entry['mime_type']) ?? 'application/octet-stream',
      ...(contentBase64 !== undefined && { contentBase64 }),
    },
  ];
}

/** Reads a record, an address, or one behind a name as headers have it. */
export function parseAddress(value: unknown): ExportAddress | undefined {
  if (typeof value === 'string') {
    const text = value.trim();
    const [, before, inBrackets] = /^([^]*?)<([^<>]*)>$/.exec(text) ?? [];
    return addressOf(inBrackets ?? text, before?.trim().replace(/^"|"$/g, ''));
  }
  if (!isRecord(value)) return undefined;
  return addressOf(firstText(value['email'], value['address']), firstText(value['name'], value['display_name']));
}

function addressOf(rawEmail = '', rawName = ''): ExportAddress | undefined {
  const email = rawEmail.trim();
  const name = rawName.trim();
  return email ? { email, ...(name && { name }) } : undefined;
}
