/** Reads from a finished message to whom it goes, and takes out what no recipient may see. */
import { domainToASCII } from 'node:url';
import addressparser from 'nodemailer/lib/addressparser';

export interface Outgoing {
  sender: string;
  recipients: string[];
  /** With its angle brackets, as the header has it; empty when the message has none. */
  messageIdHeader: string;
  /** What goes over the wire: the message without its hidden recipients and with domains in ASCII, else byte for byte. */
  wire: Buffer;
}

export type ReadOutgoingResult = { ok: true; outgoing: Outgoing } | { ok: false; reason: string };

interface HeaderField {
  name: string;
  value: string;
  /** The field as it stands in the message, folded lines and line ends included. */
  raw: string;
}

const ADDRESS_FIELDS = new Set(['from', 'sender', 'reply-to', 'to', 'cc']);
const HIDDEN_FIELDS = new Set(['bcc', 'resent-bcc']);
/** Twice one of these would let the user confirm one list while the mail goes to another. */
const SINGLE_FIELDS = ['from', 'to', 'cc', 'bcc', 'message-id'];

export function readOutgoing(message: Buffer): ReadOutgoingResult {
  const { head, bodyStart } = splitHead(message);
  // A line end that only some programs recognise can hide a header from one of them.
  if (/\r(?!\n)/.test(head) || head.includes('\0')) return refused('its header block is damaged');
  const fields = parseFields(head);
  if (!fields) return refused('its header block is damaged');
  const repeated = SINGLE_FIELDS.find((name) => fields.filter((field) => field.name === name).length > 1);
  if (repeated) return refused(`it has more than one ${repeated} header`);

  const valueOf = (name: string) => fields.find((field) => field.name === name)?.value ?? '';
  const senders = addressesOf(valueOf('from'));
  // Addresses of an earlier forwarding (Resent-To) get nothing: the user confirmed To, Cc and Bcc.
  const recipients = ['to', 'cc', 'bcc'].map((name) => addressesOf(valueOf(name)));
  if (!senders || recipients.includes(undefined)) return refused('an address in it cannot be read');
  const unique = [...new Set(recipients.flatMap((list) => list ?? []))];
  const sender = senders[0];
  if (!sender) return refused('it has no sender');
  if (unique.length === 0) return refused('no recipients');

  const visible = fields
    .filter(({ name }) => !HIDDEN_FIELDS.has(name))
    .map(({ name, raw }) => (ADDRESS_FIELDS.has(name) ? withAsciiDomains(raw) : raw));
  const wire = Buffer.concat([Buffer.from(visible.join(''), 'latin1'), message.subarray(bodyStart)]);
  return { ok: true, outgoing: { sender, recipients: unique, messageIdHeader: valueOf('message-id').trim(), wire } };
}

/**
 * Adds what a writer may leave to us: the sender, and the id by which the message is found again in Sent. `stamp` is that
 * id up to its domain.
 */
export function completed(message: Buffer, sender: string, stamp: string): Buffer {
  const fields = parseFields(splitHead(message).head) ?? [];
  const valueOf = (name: string) => fields.find((field) => field.name === name)?.value;
  // Read as an address and not taken as text, or it could bring further headers along.
  const [address = ''] = addressesOf(valueOf('from') || sender) ?? [];
  const missing = [
    ...(valueOf('from') ? [] : [`From: ${address}\r\n`]),
    ...(valueOf('message-id') ? [] : [`Message-ID: <${stamp}${address.split('@').at(-1)}>\r\n`]),
  ];
  return missing.length > 0 ? Buffer.concat([Buffer.from(missing.join('')), message]) : message;
}

/** The head ends before the empty line, which belongs to the rest. Latin-1 keeps each byte one character. */
function splitHead(message: Buffer): { head: string; bodyStart: number } {
  const ends = [message.indexOf('\r\n\r\n'), message.indexOf('\n\n')];
  const [crlf, lf] = ends.map((at) => (at < 0 ? Infinity : at)) as [number, number];
  const bodyStart = Math.min(crlf + 2, lf + 1, message.length);
  return { head: message.toString('latin1', 0, bodyStart), bodyStart };
}

function parseFields(head: string): HeaderField[] | undefined {
  const raws = head.match(/[^\n]*\n(?:[ \t][^\n]*(?:\n|$))*|[^\n]+$/g) ?? [];
  const fields = raws.map((raw) => {
    const [, name, value] = /^([!-9;-~]+)[ \t]*:([\s\S]*)$/.exec(raw) ?? [];
    if (name === undefined || value === undefined) return undefined;
    const text = Buffer.from(value, 'latin1').toString('utf8');
    return { name: name.toLowerCase(), value: text.replace(/\r?\n(?=[ \t])/g, '').trim(), raw };
  });
  return fields.every((field) => field !== undefined) ? fields : undefined;
}

/** Mail servers know a domain by its ASCII form alone. What is no domain stays as it is. */
const toAscii = (domain: string) => domainToASCII(domain) || domain;

const withAsciiDomains = (raw: string) =>
  raw.replace(/(?<=@)[^\s@<>(),:;"]*[\u0080-\u00ff][^\s@<>(),:;"]*/g, (domain) =>
    Buffer.from(toAscii(Buffer.from(domain, 'latin1').toString('utf8'))).toString('latin1'),
  );

function addressesOf(value: string): string[] | undefined {
  const addresses = addressparser(value, { flatten: true }).map(({ address }) =>
    address.replace(/(?<=@)[^@]*[^\0-\u007f][^@]*$/, toAscii),
  );
  return addresses.every((address) => /^[^\s<>@]+@[^\s<>@]+$/.test(address)) ? addresses : undefined;
}

const refused = (reason: string): ReadOutgoingResult => ({ ok: false, reason });
