/** Reads mail links (RFC 6068). Only recipients, subject and text are taken, so no link can forge a sender. */

export interface MailtoDraft {
  readonly to: readonly string[];
  readonly cc: readonly string[];
  readonly bcc: readonly string[];
  readonly subject: string;
  readonly body: string;
}

export const EMPTY_MAILTO_DRAFT: MailtoDraft = Object.freeze({
  to: Object.freeze([]),
  cc: Object.freeze([]),
  bcc: Object.freeze([]),
  subject: '',
  body: '',
});

export const ALLOWED_HFIELDS = ['to', 'cc', 'bcc', 'subject', 'body'] as const;

const isAllowed = (name: string): name is (typeof ALLOWED_HFIELDS)[number] =>
  (ALLOWED_HFIELDS as readonly string[]).includes(name);

export function isMailtoUrl(url: unknown): url is string {
  return typeof url === 'string' && /^\s*mailto:/i.test(url);
}

function tryDecode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** Never throws: a stray "%" stands for itself. A "+" stays one, because mail links are no form data. */
export function percentDecode(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  return tryDecode(raw) ?? tryDecode(raw.replace(/%(?![0-9a-f]{2})/gi, '%25')) ?? raw;
}

/** Splits before decoding, so that an encoded comma stays inside its address. */
const splitAddresses = (raw: string) =>
  raw
    .split(',')
    .map((address) => percentDecode(address).trim())
    .filter(Boolean);

/** The text before the first `separator` and the text after it. */
function splitAt(text: string, separator: string): [before: string, after: string] {
  const at = text.indexOf(separator);
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + 1)];
}

export function parseMailto(url: unknown): MailtoDraft {
  if (!isMailtoUrl(url)) return EMPTY_MAILTO_DRAFT;
  const [path, query] = splitAt(splitAt(url.trim(), ':')[1], '?');
  const draft = { to: splitAddresses(path), cc: [] as string[], bcc: [] as string[], subject: '', body: '' };
  for (const pair of query.split('&')) {
    const [key, value] = splitAt(pair, '=');
    const name = percentDecode(key).trim().toLowerCase();
    if (!isAllowed(name)) continue;
    if (name === 'subject' || name === 'body') draft[name] = percentDecode(value);
    else for (const address of splitAddresses(value)) draft[name].push(address);
  }
  return draft;
}
