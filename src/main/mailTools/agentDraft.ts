/** Writes the letters that an agent composes, and says exactly what it has written. Whatever the agent gives is taken for text. */
import { fieldsOf } from '../../../bridge/values.ts';
import { parseAddressList, formatAddress } from '../../pim/addresses.ts';
import { inLines } from '../../pim/base64Lines.ts';
import { encodedWords, encodeSubject, foldHeader, stripHeaderInjection } from '../../pim/headers.ts';
import {
  type AccountSignature,
  sanitizeMailBodyHtml,
  signatureHtmlToText,
  type SignatureScope,
} from '../../data/render/signatures.ts';
import { asciiAddress, isValidRecipientAddress } from '../../shared/compose/recipientAddress.ts';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import type { ToolArguments } from '../auth/toolRequest.ts';

export const AGENT_MAX_HTML_BODY_CHARS = 1_000_000;
/** The composer marks its signatures with the same class. */
export const AGENT_SIGNATURE_MARKER_CLASS = 'tn-signature';

/** Where the signature comes from: "disabled" when the agent wants none, "unavailable" when nobody can say. */
export type SignatureState = SignatureScope | 'disabled' | 'unavailable';

export interface RenderedDraft {
  content_type: 'text/plain' | 'multipart/alternative';
  body_text: string;
  body_html: string | null;
  signature: { applied: boolean; scope: SignatureState; note?: string };
}

export type BuiltDraft = { ok: true; rfc822: string; rendered: RenderedDraft } | { ok: false; error: string };

/** An agent that names one of them would take it for done. */
const NOT_WRITTEN = ['attachments', 'reply_to', 'send_at'];
const isGiven = (value: unknown) => (Array.isArray(value) ? value.length > 0 : Boolean(value));

const draftMessageId = (draftId: string) => `<${draftId}@tavren-draft>`;

const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? '';

const bodyOf = ({ body_text, body }: ToolArguments) => firstText(body_text, body);

/** The sender as the agent names it; empty when it leaves that to the mailbox. */
export const senderOf = ({ from_identity, from }: ToolArguments): string => firstText(from_identity, from);

export function buildMinimalRfc822(args: ToolArguments, draftId: string): string {
  const body = bodyOf(args);
  const headers = [...letterHeaders(args, draftId), 'Content-Type: text/plain; charset=utf-8'];
  if (travelsAsItIs(body)) return written(headers, body);
  return written([...headers, 'Content-Transfer-Encoding: base64'], `${base64Lines(body)}\r\n`);
}

/**
 * A message that the agent has written itself, under the one name by which the composer knows the draft. By any other it would
 * go on with a copy, and by that of another draft it would take its place. Without a sender it gets this one.
 */
export function namedAsDraft(rfc822: string, draftId: string, sender: string): string {
  const end = /(?<![^\n])\r?\n/.exec(rfc822)?.index ?? rfc822.length;
  const headers = rfc822.slice(0, end).replace(/(?<![^\n])message-id[ \t]*:.*(?:\r?\n[ \t].*)*(?:\r?\n|$)/gi, '');
  const from = /(?<![^\n])from[ \t]*:/i.test(headers) ? '' : addressList(sender);
  const named = [`Message-ID: ${draftMessageId(draftId)}`, ...(from ? [foldHeader('From', from)] : [])];
  return `${named.join('\r\n')}\r\n${headers}${rfc822.slice(end)}`;
}

export function buildAgentDraft(
  args: ToolArguments,
  draftId: string,
  signature: AccountSignature | undefined,
  signatureState: SignatureState,
): BuiltDraft {
  const lost = NOT_WRITTEN.find((name) => isGiven(args[name]));
  if (lost) return { ok: false, error: `agents write letters without ${lost}; nothing was saved` };
  const unknown = ['to', 'cc', 'bcc'].find((name) => entriesIn(args[name]).includes(undefined));
  if (unknown) return { ok: false, error: `${unknown} names somebody without an address; nothing was saved` };
  const rawHtml = args['body_html'] ?? '';
  if (typeof rawHtml !== 'string') return { ok: false, error: 'body_html must be a string' };
  if (rawHtml.length > AGENT_MAX_HTML_BODY_CHARS) {
    return {
      ok: false,
      error: `body_html exceeds ${AGENT_MAX_HTML_BODY_CHARS} characters; nothing was saved`,
    };
  }
  const html = rawHtml.trim() ? sanitizeMailBodyHtml(rawHtml) : '';
  const text = bodyOf(args);
  const isSigned = bodyHasSignatureMarker(rawHtml);
  const applied = signature?.html.trim() && !isSigned ? signature : undefined;
  const notes = [
    ...(isSigned ? ['the body already carries a signature block; not signed twice'] : []),
    ...(html !== rawHtml && rawHtml.trim()
      ? ['body_html was sanitized (scripts, styles, event handlers, classes and unsafe URLs removed)']
      : []),
  ];
  const said = {
    applied: applied !== undefined,
    scope: signatureState,
    ...(notes.length > 0 && { note: notes.join('; ') }),
  };
  if (!html && !applied) {
    return {
      ok: true,
      rfc822: buildMinimalRfc822(args, draftId),
      rendered: { content_type: 'text/plain', body_text: text, body_html: null, signature: said },
    };
  }

  let bodyText = text || signatureHtmlToText(html);
  let bodyHtml = html || escapeHtml(text).replace(/\r\n?|\n/g, '<br>');
  if (applied) {
    bodyText += `\n\n-- \n${applied.text.trim() ? applied.text : signatureHtmlToText(applied.html)}`;
    bodyHtml += `<div class="${AGENT_SIGNATURE_MARKER_CLASS}">${applied.html}</div>`;
  }
  const boundary = `tavren-alt-${crypto.randomUUID()}`;
  const part = (subtype: string, content: string) =>
    `--${boundary}\r\n${written(
      [`Content-Type: text/${subtype}; charset=utf-8`, 'Content-Transfer-Encoding: base64'],
      base64Lines(content),
    )}\r\n`;
  return {
    ok: true,
    rfc822: written(
      [...letterHeaders(args, draftId), `Content-Type: multipart/alternative; boundary="${boundary}"`],
      `${part('plain', bodyText)}${part('html', bodyHtml)}--${boundary}--\r\n`,
    ),
    rendered: {
      content_type: 'multipart/alternative',
      body_text: bodyText,
      body_html: bodyHtml,
      signature: said,
    },
  };
}

const written = (headers: readonly string[], body: string) => `${headers.join('\r\n')}\r\n\r\n${body}`;

/** Exactly these bytes: what the agent is told must be what was saved. */
const base64Lines = (text: string) => inLines(Buffer.from(text).toString('base64'));

/** Some servers refuse a message with other line ends, and none takes a longer line. */
const travelsAsItIs = (body: string) =>
  !/[^\t\r\n -~]|\r(?!\n)|(?<!\r)\n/.test(body) && body.split('\r\n').every(({ length }) => length <= 998);

function letterHeaders(args: ToolArguments, draftId: string): string[] {
  const { to, cc, bcc, subject, in_reply_to, references } = args;
  const inReplyTo = messageIds(in_reply_to);
  const fields: [name: string, value: string][] = [
    ['MIME-Version', '1.0'],
    ['Date', new Date().toUTCString()],
    ['Message-ID', draftMessageId(draftId)],
    ['From', addressList(senderOf(args))],
    ['To', addressList(to)],
    ['Cc', addressList(cc)],
    ['Bcc', addressList(bcc)],
    ['Subject', encodeSubject(stripHeaderInjection(typeof subject === 'string' ? subject : '(no subject)'))],
    ['In-Reply-To', inReplyTo],
    ['References', messageIds(references) || inReplyTo],
  ];
  return fields.flatMap(([name, value]) => (value || name === 'Subject' ? [foldHeader(name, value)] : []));
}

/** Up to a comma that stands in no quotes or brackets. */
const ENTRIES = /(?:"(?:\\.|[^"\\])*"?|<[^>]*>?|[^",<])+/g;

/** Agents also name people as they have read them here. Undefined for what is nobody. */
function entryOf(person: unknown): string | undefined {
  if (typeof person === 'string') return person;
  const { email, address, display_name, name } = fieldsOf(person);
  const reached = firstText(email, address);
  return reached ? formatAddress(firstText(display_name, name), reached) : undefined;
}
const entriesIn = (value: unknown) => (isGiven(value) ? [value].flat() : []).map(entryOf);

function addressList(value: unknown): string {
  const list = stripHeaderInjection(entriesIn(value).join(', '));
  return /[^ -~]/.test(list) ? (list.match(ENTRIES) ?? []).map(encodeEntry).filter(Boolean).join(', ') : list;
}

/** What is no address stays in sight, in a form that nobody takes for one. */
function encodeEntry(entry: string): string {
  const people = parseAddressList(entry);
  const isReadable = people.length > 0 && people.every(({ email }) => isValidRecipientAddress(email));
  if (!isReadable) return entry.trim() && encodedWords(entry.trim());
  return people.map(({ name, email }) => formatAddress(name, asciiAddress(email)!)).join(', ');
}

/** Ids are ASCII; what else stands there would spoil them. */
function messageIds(value: unknown): string {
  const ids = stripHeaderInjection(firstText(value));
  return /[^ -~]/.test(ids) ? (ids.match(/<[!-;=?-~]+>/g) ?? []).join(' ') : ids;
}

function bodyHasSignatureMarker(html: string): boolean {
  const tags = html.match(/<[a-z][^<>]*>/gi) ?? [];
  return tags.some((tag) => {
    const [, ...values] = /\sclass\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(tag) ?? [];
    return values.some((classes) => classes?.split(/\s+/).includes(AGENT_SIGNATURE_MARKER_CLASS));
  });
}
