/** Says where a link really leads, and makes links of the web addresses in a plain text. */
import { LinkifyIt } from 'linkify-it';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import { punycodeDecodeLabel } from './punycode.ts';

/** "userinfo": a name before the real host; "punycode": letters that may only look familiar. */
export type LinkWarningKind = 'userinfo' | 'punycode' | 'mismatch';

export interface LinkSafety {
  readonly href: string;
  /** The host fields are empty for anything but a web address. */
  readonly hostname: string;
  readonly hostnameAscii: string;
  readonly hostnameUnicode: string;
  readonly warnings: readonly LinkWarningKind[];
  /** What the user is shown. */
  readonly statusLine: string;
}

export function inspectLink(rawHref: string | null | undefined, anchorText = ''): LinkSafety {
  const href = rawHref?.trim() ?? '';
  const url = parseWebUrl(href);
  if (!url) {
    const statusLine = writtenOut(href) || '(no link)';
    return { href, hostname: '', hostnameAscii: '', hostnameUnicode: '', warnings: [], statusLine };
  }
  const { ascii, unicode } = hostForms(url.hostname);
  const named = normaliseHost(extractDomainish(anchorText) ?? '');
  const warnings: LinkWarningKind[] = [];
  if (url.username || url.password) warnings.push('userinfo');
  if (/xn--/i.test(ascii) || ascii !== unicode) warnings.push('punycode');
  if (named && ![ascii, unicode].some((host) => hostsMatchOrParent(named, normaliseHost(host)))) {
    warnings.push('mismatch');
  }
  return {
    href,
    hostname: url.hostname,
    hostnameAscii: ascii,
    hostnameUnicode: unicode,
    warnings,
    statusLine: buildLinkStatusLine(readableHref(href, url), ascii, unicode, warnings),
  };
}

const LONGEST_SHOWN_HREF = 300;

/** What turns the reading direction round or shows nothing is written out. */
const writtenOut = (text: string) => text.replace(/[\p{Cc}\p{Cf}\u{2028}\u{2029}]/gu, encodeURIComponent);

/** No length pushes the host out of view. */
function readableHref(href: string, url: URL): string {
  if (href.length <= LONGEST_SHOWN_HREF) return writtenOut(href);
  const user = url.username || url.password ? `${url.username.slice(0, 40)}…@` : '';
  return `${url.protocol}//${user}${url.host}${writtenOut((url.pathname + url.search).slice(0, 100))}…`;
}

function parseWebUrl(href: string): URL | undefined {
  const url = URL.parse(href.startsWith('//') ? `https:${href}` : href);
  return url && /^https?:$/.test(url.protocol) ? url : undefined;
}

export function buildLinkStatusLine(
  href: string,
  ascii: string,
  unicode: string,
  warnings: readonly LinkWarningKind[],
): string {
  const parts = [href];
  if (warnings.includes('punycode') && ascii) {
    const areBothKnown = unicode !== '' && unicode !== ascii;
    parts.push(areBothKnown ? `(IDN: ${unicode} · punycode: ${ascii})` : `(punycode: ${ascii})`);
  }
  if (warnings.includes('userinfo')) parts.push('⚠ URL hides the real host behind userinfo (user@host)');
  if (warnings.includes('mismatch')) parts.push('⚠ link text does not match destination');
  return parts.join(' ');
}

export function hostForms(host: string): { ascii: string; unicode: string } {
  const labels = normaliseHost(host).split('.');
  return {
    ascii: labels.join('.'),
    unicode: labels.map((label) => (label.startsWith('xn--') ? punycodeDecodeLabel(label) : label)).join('.'),
  };
}

const normaliseHost = (host: string) => host.trim().toLowerCase().replace(/\.$/, '');

const hostsMatchOrParent = (named: string, destination: string) =>
  destination === named || destination.endsWith(`.${named}`) || `www.${destination}` === named;

const FILE_NAME =
  /\.(?:pdf|docx?|xlsx?|pptx?|txt|md|csv|ics|eml|html?|css|js|json|ts|xml|py|zip|png|jpe?g|gif|mp[34]|mov)$/i;

/** A host that the text names, as an address or alone. File names such as "report.pdf" look the same and are none. */
function extractDomainish(text: string): string | undefined {
  const [, host] =
    /(?:^|[\s(<"'])(?:https?:\/\/)?((?:[\p{L}\p{N}](?:[\p{L}\p{N}-]{0,61}[\p{L}\p{N}])?\.)+(?:xn--[a-z\d-]{2,59}|\p{L}{2,24}))(?=$|[\s/:?#)>"',.;!])/iu.exec(
      text.slice(0, 500),
    ) ?? [];
  return host && FILE_NAME.test(host) && !/https?:/i.test(text) ? undefined : host;
}

const webLinks = new LinkifyIt({ fuzzyEmail: false, urlAuth: true });
for (const scheme of ['ftp:', '//', 'mailto:']) webLinks.add(scheme, null);

export interface TextLink {
  url: string;
  /** Where it stands in the text. */
  at: number;
}

/** A plain text, with each whole web address by itself. */
export function splitAtLinks(text: string): (string | TextLink)[] {
  if (!/https?:\/\//i.test(text)) return [text];
  const parts: (string | TextLink)[] = [];
  let done = 0;
  for (const { index, lastIndex, url } of webLinks.match(text) ?? []) {
    parts.push(text.slice(done, index), { url, at: index });
    done = lastIndex;
  }
  return [...parts, text.slice(done)];
}

/** For places that show no links: a long address is told by its beginning there too. */
export const withShortLinks = (text: string): string =>
  splitAtLinks(text)
    .map((part) => (typeof part === 'string' ? part : displayLabel(part.url)))
    .join('');

/** Escaped markup in which whole web addresses are links. */
export function linkifyPlaintext(text: string): string {
  const markup = splitAtLinks(text).map((part) => {
    if (typeof part === 'string') return escapeHtml(part);
    const { url } = part;
    return `<a href="${escapeHtml(url)}" target="_blank" rel="noopener noreferrer">${escapeHtml(displayLabel(url))}</a>`;
  });
  return markup.join('');
}

const MAX_DISPLAY_LEN = 80;
const TRACKING_PARAMETER =
  /^(?:utm_\w+|fbclid|gclid|dclid|msclkid|mc_[ce]id|_hs(?:enc|mi)|mkt_tok|vero_id|oly_\w+_id)$/i;

/** Long addresses are shown by their beginning. Where the link leads never changes. */
export function displayLabel(text: string): string {
  const url = URL.parse(text);
  if (!url) return text.length > MAX_DISPLAY_LEN ? `${text.slice(0, MAX_DISPLAY_LEN)}…` : text;
  const hasTracking = [...url.searchParams.keys()].some((name) => TRACKING_PARAMETER.test(name));
  if (!hasTracking && text.length <= MAX_DISPLAY_LEN) return text;
  const origin = `${url.protocol}//${url.host}`;
  const budget = MAX_DISPLAY_LEN - origin.length;
  const path = url.pathname === '/' ? '' : url.pathname;
  return `${origin}${budget > 1 ? path.slice(0, budget) : path}…`;
}
