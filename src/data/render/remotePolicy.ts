/** Tells pictures from trackers, and keeps the user's choices of whose pictures load. */
import { isRecord } from '../../../bridge/values.ts';

/** Trackers are often one pixel wide, some two. */
const TRACKER_MAX_PX = 2;

/** Services that count openings and clicks. Subdomains are meant too. */
const KNOWN_TRACKER_HOSTS = [
  'mailtrack.io',
  'mltrk.io',
  'getnotify.com',
  'readnotify.com',
  'bananatag.com',
  'yesware.com',
  'mailstat.us',
  'cirrusinsight.com',
  'boomeranggmail.com',
  'mixmax.com',
  'streak.com',
  'superhuman.com',
  'emltrk.com',
  'sidekickopen.com',
  'open.mkt.com',
  'pixel.app.returnpath.net',
  'doubleclick.net',
  'google-analytics.com',
  'demdex.net',
  'litmus-analytics.com',
];

/** One service spreads its counters over numbered domains. */
const NUMBERED_TRACKER_HOST = /(?:^|\.)t\.sidekickopen\d*\.com$/;

const TRACKER_PATH_PATTERNS = [
  /\/(?:pixel|spacer|blank|beacon|clear|transparent|1x1|o|open|track(?:er|ing)?)\.(?:gif|png|jpe?g|php|aspx)$/,
  /\/(?:wf|e|ss|ls|trk|track|tracking|email|mail|mpss)\/(?:o|open|opened|pixel|beacon)(?:[./]|$)/,
  /\/(?:open|track|read)[-_]?(?:tracking|receipt|pixel|beacon)(?:[./]|$)/,
];

export type RemoteRefKind = 'tracker' | 'image';

/** The value that counts among several, in lower case and without its importance. */
export function cssDeclaration(style: string | null | undefined, property: string): string | null {
  if (!style) return null;
  const found = [...style.matchAll(new RegExp(`(?:^|[;{\\s])${property}\\s*:\\s*([^;}]*)`, 'gi'))].at(-1)?.[1];
  return (
    found
      ?.trim()
      .toLowerCase()
      .replace(/!important$/, '')
      .trim() ?? null
  );
}

export function styleHides(style: string | null | undefined): boolean {
  if (!style || !/display|visibility|opacity|max-/i.test(style)) return false;
  const valueOf = (property: string) => cssDeclaration(style, property) ?? '';
  return (
    valueOf('display') === 'none' ||
    /^(?:hidden|collapse)$/.test(valueOf('visibility')) ||
    /^(?:0+(?:\.0*)?|\.0+)%?$/.test(valueOf('opacity')) ||
    pixels(valueOf('max-height')) === 0 ||
    pixels(valueOf('max-width')) === 0
  );
}

/** Undefined for other units: "1%" or "1em" may be any size. */
function pixels(length: string | null | undefined): number | undefined {
  const [, number] = /^\s*(\d+(?:\.\d+)?|\.\d+)\s*(?:px)?\s*$/i.exec(length ?? '') ?? [];
  return number === undefined ? undefined : Number(number);
}

/** A reference without a scheme of its own takes the frame's, which is no web address. */
export const absoluteRemoteUrl = (url: string): string => {
  const trimmed = url.trim();
  return trimmed.startsWith('//') ? `https:${trimmed}` : trimmed;
};

export function isTrackerUrl(address: string): boolean {
  const url = URL.parse(absoluteRemoteUrl(address));
  if (!url) return false;
  const host = url.hostname.toLowerCase();
  const path = url.pathname.toLowerCase();
  return (
    KNOWN_TRACKER_HOSTS.some((known) => host === known || host.endsWith(`.${known}`)) ||
    NUMBERED_TRACKER_HOST.test(host) ||
    TRACKER_PATH_PATTERNS.some((pattern) => pattern.test(path))
  );
}

export interface RemoteRefAttributes {
  width?: string | null;
  height?: string | null;
  style?: string | null;
}

export function classifyRemoteRef(
  url: string,
  { width, height, style }: RemoteRefAttributes = {},
  { hiddenAncestor = false }: { hiddenAncestor?: boolean } = {},
): RemoteRefKind {
  const isTiny = (length: string | null | undefined) => (pixels(length) ?? Infinity) <= TRACKER_MAX_PX;
  const isTracker =
    isTiny(width) ||
    isTiny(height) ||
    (style && (isTiny(cssDeclaration(style, 'width')) || isTiny(cssDeclaration(style, 'height')))) ||
    styleHides(style) ||
    hiddenAncestor ||
    isTrackerUrl(url);
  return isTracker ? 'tracker' : 'image';
}

export type RemoteImageRule = 'allow' | 'block';

export interface RemoteImageRules {
  /** By address, in lower case. */
  readonly senders: Readonly<Record<string, RemoteImageRule>>;
  readonly domains: Readonly<Record<string, RemoteImageRule>>;
}

const MAX_REMOTE_IMAGE_RULES = 500;
/** No address is longer. */
const MAX_RULE_NAME_LEN = 320;

export const EMPTY_REMOTE_IMAGE_RULES: RemoteImageRules = Object.freeze({
  senders: Object.freeze({}),
  domains: Object.freeze({}),
});

/** Whatever a file or a page holds becomes rules that can be relied on. */
export function normaliseRemoteImageRules(raw: unknown): RemoteImageRules {
  if (!isRecord(raw)) return EMPTY_REMOTE_IMAGE_RULES;
  return Object.freeze({ senders: rulesOf(raw['senders']), domains: rulesOf(raw['domains']) });
}

function rulesOf(raw: unknown): Readonly<Record<string, RemoteImageRule>> {
  const rules = new Map<string, RemoteImageRule>();
  for (const [key, rule] of isRecord(raw) ? Object.entries(raw) : []) {
    if (rules.size >= MAX_REMOTE_IMAGE_RULES) break;
    const name = key.trim().toLowerCase();
    const isName = name !== '' && name.length <= MAX_RULE_NAME_LEN;
    if (isName && (rule === 'allow' || rule === 'block')) rules.set(name, rule);
  }
  return Object.freeze(Object.fromEntries(rules));
}

/** A rule for the sender beats one for the domain, and both beat the setting for everyone. */
export function mayLoadRemoteImages(rules: RemoteImageRules, senderEmail: string, byDefault: boolean): boolean {
  const address = senderEmail.trim().toLowerCase();
  const ownRule = (table: Readonly<Record<string, RemoteImageRule>>, key: string) =>
    Object.hasOwn(table, key) ? table[key] : undefined;
  const rule = ownRule(rules.senders, address) ?? ownRule(rules.domains, address.slice(address.lastIndexOf('@') + 1));
  return rule ? rule === 'allow' : byDefault;
}
