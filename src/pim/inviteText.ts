/** Finds the text of an invitation, without reading it. */
import { fieldsOf, isFilledText, isRecord } from '../../bridge/values.ts';

/** An invitation is a short text; whatever is larger is none. */
export const INVITE_PART_MAX_BYTES = 1_000_000;
export const ICS_ATTACHMENT_MAX_BYTES = INVITE_PART_MAX_BYTES;

/** The calendar object inside a text, with the line ends that it needs on its way. */
export function extractIcsText(text: string | null | undefined): string | null {
  // Two searches: one pattern for both ends would begin anew at each beginning that has no end.
  const start = text?.search(/BEGIN:VCALENDAR/i) ?? -1;
  if (start < 0) return null;
  const rest = text!.slice(start);
  const end = /END:VCALENDAR/i.exec(rest);
  return end && rest.slice(0, end.index + end[0].length).replace(/\r\n?|\n/g, '\r\n');
}

const CALENDAR_FIELDS = ['ics', 'invite_ics', 'calendar_ics', 'body_ics'];
const BODY_FIELDS = ['body_text', 'body_html', 'body', 'text', 'html'];
const CONTENT_FIELDS = ['content', 'data', 'text', 'body', 'ics'];

const filesOf = ({ attachments, inline_attachments }: Record<string, unknown>): Record<string, unknown>[] =>
  [attachments, inline_attachments].flatMap((list) => (Array.isArray(list) ? list.filter(isRecord) : []));

/** The first one in a message, whichever of its shapes that has. */
export function extractIcsFromMessage(message: unknown): string | null {
  if (typeof message === 'string') return extractIcsText(message);
  if (!isRecord(message)) return null;
  const nested = isRecord(message['message']) && extractIcsFromMessage(message['message']);
  if (nested) return nested;
  const fields = [
    ...[...CALENDAR_FIELDS, ...BODY_FIELDS].map((name) => message[name]),
    ...filesOf(message).flatMap((file) => CONTENT_FIELDS.map((name) => file[name])),
  ];
  for (const text of fields) {
    const found = typeof text === 'string' && extractIcsText(text);
    if (found) return found;
  }
  return null;
}

export const isCalendarFile = (mime: unknown, name: unknown): boolean =>
  /text\/calendar|application\/ics/i.test(String(mime)) || /\.ics\s*$/i.test(String(name));

const isListedCalendar = (file: Record<string, unknown>) =>
  isCalendarFile(
    file['mime_type'] ?? file['mime'] ?? file['content_type'],
    file['filename'] ?? file['file_name'] ?? file['name'],
  );

export interface IcsAttachmentRef {
  attachment_id: string;
  message_id?: string;
}

/** What has to be fetched where a message only names the file of its invitation. */
export function findIcsAttachmentRef(message: unknown): IcsAttachmentRef | null {
  const outer = fieldsOf(message);
  const root = isRecord(outer['message']) ? outer['message'] : outer;
  const messageId = [root['message_id'], outer['message_id']].find(isFilledText)?.trim();
  for (const file of filesOf(root).filter(isListedCalendar)) {
    const id = [file['attachment_id'], file['id']].find(isFilledText)?.trim();
    if (id) return { attachment_id: id, ...(messageId && { message_id: messageId }) };
  }
  return null;
}

export function messageHasIcsAttachmentMeta(message: unknown): boolean {
  const outer = fieldsOf(message);
  return filesOf(isRecord(outer['message']) ? outer['message'] : outer).some(isListedCalendar);
}
