/** What is printed: messages with a short header each, on light paper, and nothing of the application around them. */
import { BLOCKED_IMAGE_PLACEHOLDER_CSS } from '../../data/render/remoteImages.ts';
import { formatDate } from '../../pim/headers.ts';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import {
  parseExportMessage,
  type ExportAddress,
  type ExportConversation,
  type ExportMessage,
} from '../../shared/export/exportMessage.ts';

/**
 * The two shapes are told apart by the key `messages` alone, here and again in `buildDocumentOf`.
 */
export type PrintTarget = ExportMessage | ExportConversation;

/** Undefined unless every message of it can be read. */
export function parsePrintTarget(payload: unknown): PrintTarget | undefined {
  // The cast only allows the look at `messages`. Null, undefined or a payload without a list goes
  // on to `parseExportMessage` as a single message.
  const list = (payload as { messages?: unknown } | null | undefined)?.messages;
  if (!Array.isArray(list)) return parseExportMessage(payload);
  // Entries that cannot be read fall out, so a shorter list betrays them: three entries of which
  // one is unreadable leave two, and the answer is undefined rather than a conversation with a
  // gap. An empty list is refused too.
  const messages = list.flatMap((entry) => parseExportMessage(entry) ?? []);
  return messages.length > 0 && messages.length === list.length ? { messages } : undefined;
}

/** Makes markup harmless, without any remote picture. */
export type PrintSanitizer = (html: string | null) => string;

/** The body as the reader showed it, else as it came. */
export function sanitizeBodyForPrint({ renderedHtml, bodyHtml }: ExportMessage, sanitize: PrintSanitizer): string {
  // A rendering of nothing but white space counts as missing, and `bodyHtml` is taken, which may
  // be null.
  return sanitize(renderedHtml?.trim() ? renderedHtml : bodyHtml);
}

/**
 * Pictures can come only from `data:` URLs, and scripts from nowhere. Inline styles have to stay
 * allowed, because `STYLE` and the styles in the letters are inline themselves.
 */
const PRINT_CSP =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; font-src 'none'; script-src 'none'; connect-src 'none'; frame-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none';";

/**
 * A letter stays in its place: no sender can write over a header or over another message. What keeps it there lies around
 * the body, which the sender's own styles reach.
 */
const STYLE = `
@page { margin: 1.5cm }
:root { color-scheme: only light }
body { margin: 0; padding: 1.5cm; background: #fff; color: #1a1c21; font: 12pt/1.45 -apple-system, 'Segoe UI', system-ui, sans-serif }
@media print { body { padding: 0 } }
.print-message + .print-message { break-before: page }
.print-header { margin-bottom: 14pt; padding-bottom: 8pt; border-bottom: 1px solid #c4c7cc }
.print-subject { margin: 0 0 6pt; font-size: 16pt; font-weight: 600; line-height: 1.3 }
.print-meta { margin: 0; font-size: 10pt }
.print-meta dt { float: left; clear: left; width: 4.5em; color: #5b606a }
.print-meta dd { margin: 0 0 0 5em; text-align: left }
.print-subject, .print-meta dd, .print-body { overflow-wrap: anywhere }
.print-letter { contain: layout paint }
.print-letter > .print-body { position: relative !important }
.print-body img { max-width: 100%; height: auto }
.print-body pre { white-space: pre-wrap }
.print-text { margin: 0; font: 12px/1.5 ui-monospace, Menlo, Consolas, monospace; white-space: pre-wrap; unicode-bidi: isolate }
.print-empty { margin: 0; color: #6b7280 }
${BLOCKED_IMAGE_PLACEHOLDER_CSS}`;

/**
 * Escapes the title but puts `inner` in as it is, so whoever calls it must hand over finished
 * markup.
 */
export function printDocumentShell(title: string, inner: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${PRINT_CSP}">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
${inner}
</body>
</html>`;
}

/**
 * A name that only repeats the address is left out. The result is plain text with angle brackets
 * in it and must be escaped before it goes into markup.
 */
const addressText = ({ email, name }: ExportAddress) => (name && name !== email ? `${name} <${email}>` : email);
const listText = (addresses: readonly ExportAddress[] = []) => addresses.map(addressText).join(', ');

/**
 * A date that cannot be parsed is printed as it came. It is then text from outside, which is why
 * the rows are escaped as a whole.
 */
function dateText(date: string): string {
  const parsed = new Date(date);
  return Number.isNaN(parsed.getTime()) ? date : formatDate(parsed);
}

/** The mail engine keeps no more characters of a text, and often fewer; then the whole of it is among the files. */
const MOST_KEPT = 8_000_000;
/**
 * From this length on a text may have been cut, but only a text file among the attachments tells.
 * With 3,000,000 characters the note appears if there is a `text/html` attachment and not
 * otherwise; with 8,000,000 it appears either way.
 */
const FEWEST_CUT = 2_000_000;
const CUT_NOTE = '<p class="print-empty">This message is very long. Only its beginning is printed.</p>';

/**
 * Measures the text as it was delivered, not the sanitized one, whose length says nothing about a
 * cut.
 */
function noteOnCut(text: string | null, { attachments = [] }: ExportMessage): string {
  const length = text?.length ?? 0;
  const hasWhole = attachments.some(({ mime }) => /^text\/(?:plain|html)\b/i.test(mime));
  return length >= MOST_KEPT || (length >= FEWEST_CUT && hasWhole) ? CUT_NOTE : '';
}

/**
 * Takes the first that has content: the sanitized HTML, then the plain text, then a line that says
 * the message is empty. HTML of which the sanitizer leaves nothing thus falls back to the text.
 * Only the plain text is escaped here.
 */
function bodyMarkup(message: ExportMessage, sanitizedBody: string): string {
  const { bodyHtml, bodyText } = message;
  if (sanitizedBody.trim()) return noteOnCut(bodyHtml, message) + sanitizedBody;
  if (bodyText?.trim())
    return `${noteOnCut(bodyText, message)}<pre class="print-text" dir="auto">${escapeHtml(bodyText)}</pre>`;
  return '<p class="print-empty">(empty message)</p>';
}

const subjectOf = ({ subject }: ExportMessage) => subject?.trim() || '(no subject)';

/**
 * `sanitizedBody` must have been through a `PrintSanitizer`, as it lands in the article unescaped.
 */
export function messagePrintInner(message: ExportMessage, sanitizedBody: string): string {
  const cc = listText(message.cc);
  const rows = [
    ['From', addressText(message.from) || '—'],
    ['To', listText(message.to) || '—'],
    ...(cc ? [['Cc', cc]] : []),
    ['Date', dateText(message.date)],
    ['Subject', subjectOf(message)],
  ];
  // The one place where the values of all rows are escaped; the labels are fixed words.
  // `dir="auto"` lets each value run in its own direction.
  const meta = rows.map(([label, value]) => `<dt>${label}</dt> <dd dir="auto">${escapeHtml(value!)}</dd>`).join('\n');
  return `<article class="print-message">
<header class="print-header">
<h1 class="print-subject" dir="auto">${escapeHtml(subjectOf(message))}</h1>
<dl class="print-meta">
${meta}
</dl>
</header>
<main class="print-letter"><div class="print-body">${bodyMarkup(message, sanitizedBody)}</div></main>
</article>`;
}

export function buildPrintDocumentHtml(message: ExportMessage, sanitizedBody: string): string {
  return printDocumentShell(subjectOf(message), messagePrintInner(message, sanitizedBody));
}

export function buildConversationPrintDocumentHtml(
  messages: readonly ExportMessage[],
  sanitizedBodies: readonly string[],
): string {
  // The first subject that is not blank names the whole document.
  const title = messages.map(({ subject }) => subject?.trim()).find(Boolean) ?? 'Conversation';
  // Bodies belong to messages by position. Where one is missing, the empty string makes
  // `bodyMarkup` fall back to the plain text.
  const articles = messages.map((message, index) => messagePrintInner(message, sanitizedBodies[index] ?? ''));
  return printDocumentShell(title, articles.join('\n'));
}

export function buildDocumentOf(target: PrintTarget, sanitize: PrintSanitizer): string {
  if (!('messages' in target)) return buildPrintDocumentHtml(target, sanitizeBodyForPrint(target, sanitize));
  const bodies = target.messages.map((message) => sanitizeBodyForPrint(message, sanitize));
  return buildConversationPrintDocumentHtml(target.messages, bodies);
}
