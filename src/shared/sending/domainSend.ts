/**
 * Reads what is to be sent from a domain of the user's own. Each value keeps to one header line and each entry to one
 * mailbox, so that none can bring a header or a second recipient along.
 */
import * as z from 'zod';
import { isFilledText } from '../../../bridge/values.ts';
import { sanitizeMailBodyHtml } from '../../data/render/signatures.ts';

export interface ResendSendFields {
  from: string;
  to: string[];
  cc: string[];
  bcc: string[];
  reply_to: string[];
  subject: string;
  /** One of the two bodies is always there. */
  html: string | null;
  text: string | null;
}

export type ResendSendFieldsResult = { ok: true; fields: ResendSendFields } | { ok: false; error: string };

/** Names one confirmed message, and keeps it from being taken twice. */
export const SEND_ID_PATTERN = /^[A-Za-z0-9_-]{8,128}$/;

export const RESEND_MAX_TO = 50;
export const DOMAIN_SEND_MAX_SUBJECT_CHARS = 900;
export const DOMAIN_SEND_MAX_BODY_CHARS = 5_000_000;
export const MAX_ADDRESS_CHARS = 320;

/** Whatever might end a header line somewhere. */
export const CONTROL = /[\p{Cc}\u{2028}\u{2029}]/u;

const BRACKETED = /^([^<>]*)<([^<>]*)>$/;
const QUOTED_NAME = /^\s*"[^"\\]*"\s*$/;
const PLAIN_NAME = /^[^"\\,;]*$/;
const ADDRESS = /^[A-Za-z0-9.!#$%&'*+/=?^_`{|}~-]+@([A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+)$/;

/** The address alone, without the name before it. */
function mailboxAddress(mailbox: string): string | undefined {
  const text = mailbox.trim();
  const [, name, inner] = BRACKETED.exec(text) ?? [];
  if (name === undefined || inner === undefined) return /[<>",;:\s]/.test(text) ? undefined : text;
  return QUOTED_NAME.test(name) || PLAIN_NAME.test(name) ? inner.trim() : undefined;
}

/** The domain in lower case, or null for anything but one mailbox. */
export function mailboxDomain(address: unknown): string | null {
  if (typeof address !== 'string' || address.length > MAX_ADDRESS_CHARS || CONTROL.test(address)) return null;
  const domain = ADDRESS.exec(mailboxAddress(address) ?? '')?.[1]?.toLowerCase();
  return domain === undefined || /^-|-$|\.-|-\./.test(domain) ? null : domain;
}

const isMailbox = (text: string) => mailboxDomain(text) !== null;

/** The first of those that name the same mailbox. */
function distinct(mailboxes: readonly string[]): string[] {
  const byAddress = new Map<string, string>();
  for (const mailbox of mailboxes) {
    const address = mailboxAddress(mailbox)!.toLowerCase();
    if (!byAddress.has(address)) byAddress.set(address, mailbox.trim());
  }
  return [...byAddress.values()];
}

function mailboxes(field: string) {
  const fault = `${field} contains an address that is not a single valid mailbox`;
  const list = z.array(z.string(fault).refine(isMailbox, fault), `${field} must be an address or a list of addresses`);
  return z.preprocess((raw) => (typeof raw === 'string' ? [raw] : (raw ?? [])), list).transform(distinct);
}

const body = (field: string) =>
  z
    .string(`${field} must be a string`)
    .max(DOMAIN_SEND_MAX_BODY_CHARS, `${field} exceeds ${DOMAIN_SEND_MAX_BODY_CHARS} characters`)
    .nullish()
    .transform((text) => (isFilledText(text) ? text : null));

const NO_FILES = 'domain send does not carry attachments; nothing was sent (send it from a connected mailbox instead)';
const NO_SENDER = 'from must be one address on a domain verified in your Resend account';
const NO_SUBJECT = 'subject is required';

const FIELDS = z
  .object(
    {
      attachments: z.array(z.unknown(), NO_FILES).max(0, NO_FILES).nullish(),
      from: z.string(NO_SENDER).refine(isMailbox, NO_SENDER).trim(),
      to: mailboxes('to')
        .refine(({ length }) => length > 0, 'to needs at least one recipient')
        .refine(({ length }) => length <= RESEND_MAX_TO, `to allows at most ${RESEND_MAX_TO} recipients`),
      cc: mailboxes('cc'),
      bcc: mailboxes('bcc'),
      reply_to: mailboxes('reply_to'),
      subject: z
        .string(NO_SUBJECT)
        .refine(isFilledText, NO_SUBJECT)
        .refine((text) => !CONTROL.test(text), 'subject must be a single line')
        .max(DOMAIN_SEND_MAX_SUBJECT_CHARS, `subject exceeds ${DOMAIN_SEND_MAX_SUBJECT_CHARS} characters`),
      html: body('html'),
      text: body('text'),
    },
    'send fields must be an object',
  )
  .refine(({ html, text }) => html !== null || text !== null, {
    error: 'an html or text body is required (an empty message is never sent)',
  });

/** The first fault, in the order of the fields, is the error. */
export function parseResendSendFields(raw: unknown): ResendSendFieldsResult {
  const { data, error } = FIELDS.safeParse(raw);
  if (error) return { ok: false, error: error.issues[0]!.message };
  const { attachments: _, ...fields } = data;
  return { ok: true, fields };
}

/** Made safe; null when nobody would see a word of it, so that it never leaves as an empty message. */
export function htmlForSend(html: string | null): string | null {
  if (html === null) return null;
  const clean = sanitizeMailBodyHtml(html);
  const shown = clean.replace(/<[^>]*>/g, ' ').replace(/&nbsp;/gi, ' ');
  return shown.trim() ? clean : null;
}
