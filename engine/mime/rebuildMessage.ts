/**
 * Writes a message anew from what the store keeps of it. What its sender wrote stays as it was: whatever opens a mailbox
 * guards itself against mail.
 */
import type { AttachmentRef, EmailAddress, MessageModel } from '../../src/engine/mail.ts';
import { UNAVAILABLE_FILE } from '../../src/engine/notices.ts';
import { formatAddressList, quotedName } from '../../src/pim/addresses.ts';
import {
  encodeHeaderWord,
  foldHeader,
  formatDate,
  needsEncodedWord,
  partType,
  stripHeaderInjection,
} from '../../src/pim/headers.ts';

/**
 * Base64 lines in MIME hold at most 76 characters. As a multiple of 4 it also lets each line
 * decode by itself: 76 characters are 57 bytes.
 */
const LINE_LENGTH = 76;

const people = (list: readonly EmailAddress[]): string =>
  formatAddressList(
    list.flatMap(({ display_name, email }) => {
      // Cleaned before it is tested, so an address of which nothing remains drops out together
      // with its name.
      const address = stripHeaderInjection(email);
      return address ? [{ email: address, name: stripHeaderInjection(display_name ?? '') }] : [];
    }),
  );

function headerLines(message: MessageModel): string[] {
  const fields = {
    From: people([message.from]),
    'Reply-To': people(message.reply_to ? [message.reply_to] : []),
    To: people(message.to),
    Cc: people(message.cc),
    Bcc: people(message.bcc),
    Subject: encodeHeaderWord(stripHeaderInjection(message.subject ?? '')),
    Date: formatDate(new Date(message.date)),
    'Message-ID': stripHeaderInjection(message.message_id_header ?? ''),
    'In-Reply-To': stripHeaderInjection(message.in_reply_to ?? ''),
    'MIME-Version': '1.0',
  };
  // A field with an empty value gets no line at all, so a message without Cc has no empty Cc
  // header. Folded headers come with CRLF, which becomes a bare LF because `rebuildMessage` ends
  // its other lines that way.
  return Object.entries(fields).flatMap(([name, value]) =>
    value ? [foldHeader(name, value).replaceAll('\r\n', '\n')] : [],
  );
}

/** A header block, an empty line, and what stands below. */
type Part = string[];

function textPart(subtype: 'plain' | 'html', text: string): Part {
  // Text inside Base64 must carry CRLF itself. The pattern tries `\r\n` first, so an existing pair
  // stays one break and is not doubled.
  const base64 = Buffer.from(text.replace(/\r\n?|\n/g, '\r\n')).toString('base64');
  const lines = [`Content-Type: text/${subtype}; charset=utf-8`, 'Content-Transfer-Encoding: base64', ''];
  for (let at = 0; at < base64.length; at += LINE_LENGTH) lines.push(base64.slice(at, at + LINE_LENGTH));
  return lines;
}

/** Its bytes are not here, but whoever looks for it sees that it was there. */
function filePart({ filename, mime_type }: AttachmentRef): Part {
  // `encodeURIComponent` throws on half of a surrogate pair, and a single odd filename would then
  // stop the whole message.
  const name = stripHeaderInjection(filename).toWellFormed();
  // `encodeURIComponent` leaves ' ( ) * as they are, though the extended form does not allow them
  // in a value; "it's" becomes it%27s.
  const written = needsEncodedWord(name)
    ? `filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`)}`
    : `filename=${quotedName(name)}`;
  return [
    `Content-Type: ${partType(mime_type)}`,
    'Content-Transfer-Encoding: 7bit',
    `Content-Disposition: attachment; ${written}`,
    'X-Tavren-Attachment-Unavailable: true',
    '',
    UNAVAILABLE_FILE,
  ];
}

function joined(subtype: 'alternative' | 'mixed', parts: Part[]): Part {
  const [only] = parts;
  // One part needs no wrapper: a plain message without files passes through both calls in
  // `rebuildMessage` and stays a simple text part.
  if (only && parts.length === 1) return only;
  // No line of Base64 and no header begins like this.
  const boundary = `=_${subtype}`;
  return [
    `Content-Type: multipart/${subtype}; boundary="${boundary}"`,
    '',
    ...parts.flatMap((part) => [`--${boundary}`, ...part]),
    `--${boundary}--`,
  ];
}

export function rebuildMessage(message: MessageModel): Buffer {
  const { body_text: text, body_html: html, attachments, inline_attachments: pictures } = message;
  // There is at least one text: with both bodies null an empty plain part is written, while HTML
  // alone gets no plain twin. Plain comes first because alternatives are listed from the simplest
  // to the preferred.
  const texts = [
    ...(text !== null || html === null ? [textPart('plain', text ?? '')] : []),
    ...(html !== null ? [textPart('html', html)] : []),
  ];
  // The body's first lines are its Content-Type and related headers. They continue the block from
  // `headerLines`, and the empty line within the part ends it, so none may be put between the two.
  const body = joined('mixed', [joined('alternative', texts), ...[...attachments, ...pictures].map(filePart)]);
  return Buffer.from(`${[...headerLines(message), ...body].join('\n')}\n`);
}
