/**
 * Reads the marks that the renderer left for what was kept from loading: lists what may be loaded, puts it in its place
 * once it is there, and draws a box where a picture is missing. Works on text, so nothing here can come to life.
 */
import { beginningOf } from '../../shared/beginningOf.ts';
import { decodeAttrEntities, escapeHtml } from '../../shared/escapeHtml.ts';
import { isRemoteTarget } from './neutralizeCss.ts';
import { absoluteRemoteUrl, classifyRemoteRef, cssDeclaration } from './remotePolicy.ts';

export type BlockedImageState = 'blocked' | 'loading' | 'failed' | 'resolved';

/** From an address to a picture as data. */
export type Resolutions = ReadonlyMap<string, string>;

/** Complete, and nothing behind it: what the proxy answers can never name another address. */
export const SAFE_PROXIED_IMAGE = /^data:image\/[a-z\d.+-]+;base64,[A-Za-z\d+/]+={0,2}$/;

const TAG = /<[a-z](?:[^>"']|"[^"]*"|'[^']*')*>/gi;
const ATTRIBUTE = /\s([^\s=>"'/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>"']+)))?/g;
const BLOCKED_BG = /\sdata-tavren-blocked-bg="(\d+)"/g;
const BLOCKED_URL = /url\(tavren-blocked:(\d+)\)/g;

/** As it is written; undefined when the tag has no such attribute. What stands inside another one's value is none. */
function attributeOf(tag: string, wanted: string): string | undefined {
  for (const [, name, quoted, singleQuoted, bare] of tag.matchAll(ATTRIBUTE)) {
    if (name!.toLowerCase() === wanted) return quoted ?? singleQuoted ?? bare;
  }
  return undefined;
}

/** Older browsers leave a "<" in an attribute as it is, so every tag is read, and pictures are picked among them. */
const isPicture = (tag: string) => /^<img\b/i.test(tag);
const replacePictures = (html: string, change: (tag: string) => string) =>
  html.replace(TAG, (tag) => (isPicture(tag) ? change(tag) : tag));

const isTracker = (tag: string) => attributeOf(tag, 'data-tavren-tracker') === '1';
const blockedTags = (html: string) =>
  html.includes('data-tavren-blocked-src')
    ? (html.match(TAG) ?? []).filter((tag) => isPicture(tag) && attributeOf(tag, 'data-tavren-blocked-src'))
    : [];

/** For a letter that is quoted: nobody who reads the answer is to be watched by the first sender. */
export const withoutTrackers = (html: string): string =>
  replacePictures(html, (tag) => {
    const source = decodeAttrEntities(attributeOf(tag, 'src') ?? '');
    const look = {
      width: attributeOf(tag, 'width') ?? null,
      height: attributeOf(tag, 'height') ?? null,
      style: attributeOf(tag, 'style') ?? null,
    };
    return isRemoteTarget(source) && classifyRemoteRef(source, look) === 'tracker' ? '' : tag;
  });

export const countTrackerImages = (html: string): number => blockedTags(html).filter(isTracker).length;

export function collectBlockedSrcs(html: string): string[] {
  const sources = blockedTags(html).flatMap((tag) =>
    isTracker(tag) ? [] : [attributeOf(tag, 'data-tavren-blocked-src') ?? ''],
  );
  return [...new Set(sources.filter(Boolean))];
}

/** Every address that may be asked for, once. Trackers are never among them. */
export function collectRemoteRefs(html: string, remoteRefUrls: readonly string[]): string[] {
  const numbers = [...html.matchAll(BLOCKED_BG), ...html.matchAll(BLOCKED_URL)].map(([, number]) => Number(number));
  const backgrounds = [...new Set(numbers)].sort((a, b) => a - b).flatMap((number) => remoteRefUrls[number] ?? []);
  return [...new Set([...collectBlockedSrcs(html).map(decodeAttrEntities), ...backgrounds].map(absoluteRemoteUrl))];
}

function resolutionOf(resolutions: Resolutions, url: string | undefined): string | undefined {
  if (url === undefined) return undefined;
  const found = resolutions.get(absoluteRemoteUrl(url)) ?? resolutions.get(url);
  return found !== undefined && SAFE_PROXIED_IMAGE.test(found) ? found : undefined;
}

const withSource = (tag: string, dataUri: string) =>
  attributeOf(tag, 'src') === undefined
    ? tag.replace(/^<img/i, `<img src="${dataUri}"`)
    : tag.replace(ATTRIBUTE, (whole, name: string) => (name.toLowerCase() === 'src' ? ` src="${dataUri}"` : whole));

export function applyRemoteResolutions(
  html: string,
  resolutions: Resolutions,
  remoteRefUrls: readonly string[],
): string {
  return showPictures(html, (source) => resolutionOf(resolutions, decodeAttrEntities(source)))
    .replace(BLOCKED_BG, (mark, number: string) => {
      const dataUri = resolutionOf(resolutions, remoteRefUrls[Number(number)]);
      return dataUri ? `${mark} background="${dataUri}"` : mark;
    })
    .replace(BLOCKED_URL, (_, number: string) => {
      const dataUri = resolutionOf(resolutions, remoteRefUrls[Number(number)]);
      return dataUri ? `url(${dataUri})` : 'none';
    });
}

/** For pictures alone, by their sources as they are written. */
export const applyResolvedRemoteImages = (html: string, resolutions: Resolutions): string =>
  resolutions.size === 0 ? html : showPictures(html, (source) => resolutions.get(source));

function showPictures(html: string, pictureOf: (encodedSource: string) => string | undefined): string {
  if (!html.includes('data-tavren-blocked-src')) return html;
  return replacePictures(html, (tag) => {
    const source = attributeOf(tag, 'data-tavren-blocked-src');
    const dataUri = source === undefined || isTracker(tag) ? undefined : pictureOf(source);
    return dataUri?.startsWith('data:') ? withSource(tag, dataUri) : tag;
  });
}

/** Under this name a frame's document is given a background that arrives later. */
export const backgroundProperty = (number: number | string): string => `--tavren-bg-${number}`;

/** Backgrounds come into a shown letter without drawing it anew. */
export const withLaterBackgrounds = (html: string): string =>
  html.replace(BLOCKED_URL, (_, number: string) => `var(${backgroundProperty(number)},none)`);

export const BLOCKED_IMAGE_PLACEHOLDER_CLASS = 'tavren-img-ph';
const PH_TRACKER_MAX_PX = 3;
const PH_ICON_ONLY_MAX_PX = 88;
const PH_LABEL_MAX_CHARS = 60;
const PH_GLYPH =
  '<svg viewBox="0 0 24 24" width="16" height="16" fill="none" stroke="currentColor" stroke-width="1.75" aria-hidden="true">' +
  '<rect x="3" y="4" width="18" height="16" rx="2"/><circle cx="9" cy="10" r="1.5"/><path d="m5 18 5-4 3 2 3-3 4 4"/></svg>';

export const BLOCKED_IMAGE_PLACEHOLDER_CSS = `
.tavren-img-ph{all:revert;box-sizing:border-box;display:inline-flex;align-items:center;justify-content:center;gap:6px;max-width:100%;min-width:28px;min-height:28px;padding:6px;overflow:hidden;vertical-align:middle;border:1px solid color-mix(in srgb,currentColor 24%,transparent);border-radius:4px;background:color-mix(in srgb,currentColor 6%,transparent);font:12px/1.4 system-ui,sans-serif}
.tavren-img-ph>img{display:none!important}
.tavren-img-ph[style*="aspect-ratio"]{content-visibility:auto}
.tavren-img-ph>svg{flex:none;opacity:.7}
.tavren-img-ph-label{all:revert;min-width:0;overflow:hidden;white-space:nowrap;word-break:normal;overflow-wrap:normal;text-overflow:ellipsis}
[data-tavren-ph-compact="1"]>.tavren-img-ph-label{display:none}
`;

export interface PlaceholderOptions {
  /** Gets the source of a blocked picture as it is written. */
  state(encodedSource: string): BlockedImageState;
}

export function renderBlockedImagePlaceholders(html: string, { state }: PlaceholderOptions): string {
  if (!/data-tavren-(?:blocked-src|cid-ph)/.test(html)) return html;
  return replacePictures(html, (tag) => {
    const inline = attributeOf(tag, 'data-tavren-cid-ph');
    if (inline === 'loading' || inline === 'failed') return placeholderOf(tag, inline, 'Inline image');
    const source = attributeOf(tag, 'data-tavren-blocked-src');
    if (source === undefined || isTracker(tag)) return tag;
    const known = state(source);
    return known === 'resolved' ? tag : placeholderOf(tag, known, 'Image');
  });
}

function placeholderOf(tag: string, state: Exclude<BlockedImageState, 'resolved'>, noun: string): string {
  const [width, height] = [sizeOf(tag, 'width'), sizeOf(tag, 'height')];
  if ([width, height].some((size) => size !== undefined && size <= PH_TRACKER_MAX_PX)) return tag;
  const alt = decodeAttrEntities(attributeOf(tag, 'alt') ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  const short = alt.length > PH_LABEL_MAX_CHARS ? `${beginningOf(alt, PH_LABEL_MAX_CHARS - 1)}…` : alt;
  const subject = short || noun;
  const label = { failed: `Couldn’t load · ${subject}`, loading: `Loading · ${subject}`, blocked: subject }[state];
  const what = {
    failed: `${noun} couldn’t load`,
    loading: `Loading ${noun.toLowerCase()}`,
    blocked: `Blocked ${noun.toLowerCase()}`,
  }[state];
  const isCompact = width !== undefined && width < PH_ICON_ONLY_MAX_PX;
  const geometry = boxOf(width, height);
  return (
    `<span class="${BLOCKED_IMAGE_PLACEHOLDER_CLASS}" data-tavren-ph="${state}"${isCompact ? ' data-tavren-ph-compact="1"' : ''}` +
    ` role="img" aria-label="${escapeHtml(short ? `${what}: ${short}` : what)}" title="${escapeHtml(label)}"` +
    `${geometry ? ` style="${geometry}"` : ''}>${tag}${PH_GLYPH}` +
    `<span class="${BLOCKED_IMAGE_PLACEHOLDER_CLASS}-label" aria-hidden="true">${escapeHtml(label)}</span></span>`
  );
}

function sizeOf(tag: string, side: 'width' | 'height'): number | undefined {
  const lengths = [attributeOf(tag, side), cssDeclaration(attributeOf(tag, 'style'), side)];
  const [, pixels] = lengths.map((length) => /^\s*(\d+(?:\.\d+)?)(?:px)?\s*$/i.exec(length ?? '')).find(Boolean) ?? [];
  return pixels === undefined ? undefined : Number(pixels);
}

/** The place that the picture will take, so that the text below does not jump when it comes. */
function boxOf(width: number | undefined, height: number | undefined): string {
  if (width !== undefined && height !== undefined) return `width:${width}px;aspect-ratio:${width}/${height}`;
  if (width !== undefined) return `width:${width}px;aspect-ratio:2/1;max-height:200px`;
  return height === undefined ? '' : `height:${height}px`;
}
