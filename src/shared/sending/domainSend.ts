/**
 * Reads what is to be sent from a domain of the user's own. Each value keeps to one header line and each entry to one
 * mailbox, so that none can bring a header or a second recipient along.
 */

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

export type AddressListResult = { ok: true; value: string[] } | { ok: false; error: string };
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

export function addressList(raw: unknown, field: string): AddressListResult {
  const items: unknown = typeof raw === 'string' ? [raw] : (raw ?? []);
  if (!Array.isArray(items)) return fail(`${field} must be an address or a list of addresses`);
  if (!items.every((item): item is string => mailboxDomain(item) !== null)) {
    return fail(`${field} contains an address that is not a single valid mailbox`);
  }
  const byAddress = new Map<string, string>();
  for (const item of items) {
    const address = mailboxAddress(item)!.toLowerCase();
    if (!byAddress.has(address)) byAddress.set(address, item.trim());
  }
  return { ok: true, value: [...byAddress.values()] };
}

export function parseResendSendFields(raw: unknown): ResendSendFieldsResult {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return fail('send fields must be an object');
  const { attachments, from, subject, ...rest } = raw as Record<string, unknown>;
  if (attachments != null && !(Array.isArray(attachments) && attachments.length === 0)) {
    return fail('domain send does not carry attachments; nothing was sent (send it from a connected mailbox instead)');
  }
  if (typeof from !== 'string' || mailboxDomain(from) === null) {
    return fail('from must be one address on a domain verified in your Resend account');
  }

  const to = addressList(rest['to'], 'to');
  if (!to.ok) return to;
  if (to.value.length === 0) return fail('to needs at least one recipient');
  if (to.value.length > RESEND_MAX_TO) return fail(`to allows at most ${RESEND_MAX_TO} recipients`);
  const cc = addressList(rest['cc'], 'cc');
  if (!cc.ok) return cc;
  const bcc = addressList(rest['bcc'], 'bcc');
  if (!bcc.ok) return bcc;
  const replyTo = addressList(rest['reply_to'], 'reply_to');
  if (!replyTo.ok) return replyTo;

  if (typeof subject !== 'string' || subject.trim() === '') return fail('subject is required');
  if (CONTROL.test(subject)) return fail('subject must be a single line');
  if (subject.length > DOMAIN_SEND_MAX_SUBJECT_CHARS) {
    return fail(`subject exceeds ${DOMAIN_SEND_MAX_SUBJECT_CHARS} characters`);
  }

  const html = body(rest['html'], 'html');
  if (!html.ok) return html;
  const text = body(rest['text'], 'text');
  if (!text.ok) return text;
  if (html.value === null && text.value === null) {
    return fail('an html or text body is required (an empty message is never sent)');
  }
  const lists = { to: to.value, cc: cc.value, bcc: bcc.value, reply_to: replyTo.value };
  return { ok: true, fields: { from: from.trim(), ...lists, subject, html: html.value, text: text.value } };
}

const fail = (error: string) => ({ ok: false, error }) as const;

function body(raw: unknown, field: string): { ok: true; value: string | null } | { ok: false; error: string } {
  if (raw == null) return { ok: true, value: null };
  if (typeof raw !== 'string') return fail(`${field} must be a string`);
  if (raw.length > DOMAIN_SEND_MAX_BODY_CHARS) return fail(`${field} exceeds ${DOMAIN_SEND_MAX_BODY_CHARS} characters`);
  return { ok: true, value: raw.trim() === '' ? null : raw };
}
