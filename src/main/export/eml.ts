/** Writes a message anew from what is stored of it, for when the mail server does not give it as it travelled. */
import { htmlToText } from '../../data/render/htmlToText.ts';
import { formatAddressList, quotedName } from '../../pim/addresses.ts';
import { inLines, textInBase64Lines } from '../../pim/base64Lines.ts';
import {
  encodedWords,
  encodeHeaderWord,
  foldHeader,
  formatDate,
  partType,
  stripHeaderInjection,
} from '../../pim/headers.ts';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import { sanitizeExportFilename } from '../attachments/fileNames.ts';
import { UNAVAILABLE_FILE } from '../../engine/notices.ts';
import type { ExportAddress, ExportAttachmentPart, ExportMessage } from '../../shared/export/exportMessage.ts';
import { pureSanitizeEmailHtml } from '../../shared/export/sanitizeExportHtml.ts';

/**
 * The limit of the mail format for one line, not counting its closing CRLF.
 */
const LONGEST_LINE_BYTES = 998;

/**
 * Without attachments the text and HTML parts are the whole body under one boundary. With them,
 * that same block becomes the first part of an outer `multipart/mixed`, and each file follows as a
 * part of its own.
 */
export function reconstructEml(message: ExportMessage): string {
  // Only word characters and hyphens are kept, so the boundary can stand in quotes unescaped:
  // `<1.a@x>` gives `1ax`. At 24 characters the longest boundary has 33, well under the 70 that
  // MIME allows. An id with nothing left gives `export`.
  const seed = message.messageId.replace(/[^\w-]/g, '').slice(0, 24) || 'export';
  const { attachments = [] } = message;
  const alternative = `tn-alt-${seed}`;
  const mixed = `tn-mixed-${seed}`;
  const [kind, boundary] = attachments.length > 0 ? ['mixed', mixed] : ['alternative', alternative];
  const headers = [
    ...messageHeaders(message),
    'MIME-Version: 1.0',
    `Content-Type: multipart/${kind}; boundary="${boundary}"`,
    '',
  ];
  const texts = textParts(message, alternative);
  if (attachments.length === 0) return written([...headers, ...texts]);
  return written([
    ...headers,
    `--${mixed}`,
    `Content-Type: multipart/alternative; boundary="${alternative}"`,
    '',
    ...texts,
    '',
    ...attachments.flatMap((attachment) => [`--${mixed}`, ...filePart(attachment)]),
    `--${mixed}--`,
  ]);
}

/**
 * An entry may itself hold several lines already joined by CRLF, such as a folded header. The last
 * line gets its CRLF too.
 */
const written = (lines: readonly string[]) => lines.map((line) => `${line}\r\n`).join('');

// ---------------------------------------------------------------------------------------- headers

function messageHeaders({ from, to, cc, bcc, subject, messageIdHeader, date, inReplyTo }: ExportMessage): string[] {
  // A date that cannot be parsed is written as it was stored, only without line breaks.
  const sentMs = Date.parse(date);
  const fields: [name: string, value: string][] = [
    ['From', people([from])],
    ['To', people(to)],
    ['Cc', people(cc)],
    ['Bcc', people(bcc)],
    ['Subject', encodeHeaderWord(stripHeaderInjection(subject?.trim() || '(no subject)'))],
    ['Message-ID', stripHeaderInjection(messageIdHeader ?? '').trim()],
    ['Date', Number.isNaN(sentMs) ? stripHeaderInjection(date) : formatDate(new Date(sentMs))],
    ['In-Reply-To', stripHeaderInjection(inReplyTo ?? '').trim()],
  ];
  // A field with an empty value is left out altogether, so a message without Cc has no bare `Cc:`
  // line.
  return fields.flatMap(([name, value]) => (value ? [headerLines(name, value)] : []));
}

const people = (addresses: readonly ExportAddress[] = []): string =>
  formatAddressList(
    addresses.map(({ name = '', email }) => ({ name: stripHeaderInjection(name), email: stripHeaderInjection(email) })),
  );

/** What cannot be folded is encoded: a longer line would be cut. */
function headerLines(name: string, value: string): string {
  const lines = foldHeader(name, value);
  // Measured in bytes, since 600 letters `é` fill 1200 of them.
  const isTooLong = lines.split('\r\n').some((line) => new TextEncoder().encode(line).length > LONGEST_LINE_BYTES);
  return isTooLong ? foldHeader(name, encodedWords(value)) : lines;
}

// ------------------------------------------------------------------------------------------ parts

function textParts({ bodyText, bodyHtml }: ExportMessage, boundary: string): string[] {
  // Each body stands in for the other when it is missing or blank: the text `a < b` gives `<pre>a
  // &lt; b</pre>`. With no text either, the HTML part stays empty and gets no empty `<pre>`. Both
  // parts are written in every case.
  const text = bodyText?.trim() ? bodyText : htmlToText(bodyHtml ?? '');
  const html = bodyHtml?.trim() ? pureSanitizeEmailHtml(bodyHtml) : text && `<pre>${escapeHtml(text)}</pre>`;
  const part = (subtype: string, content: string) => [
    `--${boundary}`,
    `Content-Type: text/${subtype}; charset=utf-8`,
    'Content-Transfer-Encoding: base64',
    '',
    textInBase64Lines(content),
  ];
  return [...part('plain', text), ...part('html', html), `--${boundary}--`];
}

/** One without bytes still shows that the message came with it. */
function filePart({ attachmentId, filename, mime, contentBase64 }: ExportAttachmentPart): string[] {
  const name = quotedName(sanitizeExportFilename(filename, `attachment-${attachmentId}`));
  // Line breaks and other foreign characters go first, so that `inLines` can break the data anew.
  const content = contentBase64?.replace(/[^A-Za-z\d+/=]/g, '');
  // Parameters of the stored type are cut off, as in `text/plain; charset=x`, because the name is
  // added here.
  return [
    `Content-Type: ${partType(stripHeaderInjection(mime).split(';')[0]!.trim())}; name=${name}`,
    `Content-Transfer-Encoding: ${content ? 'base64' : '7bit'}`,
    `Content-Disposition: attachment; filename=${name}`,
    ...(content ? ['', inLines(content)] : ['X-Tavren-Attachment-Unavailable: true', '', UNAVAILABLE_FILE]),
  ];
}
