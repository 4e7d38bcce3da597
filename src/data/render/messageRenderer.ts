/**
 * The barrier between hostile mail and the application: one untrusted body in, markup out that runs nothing, posts
 * nothing and fetches nothing. What was kept from loading is counted, and marked where it can be loaded later.
 */
import createDOMPurify, { type Config, type WindowLike } from 'dompurify';
import { inspectLink, linkifyPlaintext } from './links.ts';
import { MOST_CHARS, shortenParagraphs } from './longParagraphs.ts';
import { PLACEHOLDER_PIXEL } from './markup.ts';
import { isInlineTarget, isRemoteTarget, neutralizeCss } from './neutralizeCss.ts';
import { splitQuoted } from './quotedText.ts';
import { SAFE_IFRAME_SANDBOX, type RenderedMessage, type RenderedText, type RenderOptions } from './renderedMessage.ts';
import { RASTER_TYPES, safeImageMime, sniffRasterMime } from './rasterType.ts';
import { classifyRemoteRef, isTrackerUrl, styleHides } from './remotePolicy.ts';
import { calmStyle, createShapeCount, withoutCostlyStyles, withoutDeepStyles } from './styleCost.ts';

export type DOMWindow = WindowLike;

const NAVIGABLE_HREF_PROTOCOLS = new Set(['http:', 'https:', 'mailto:']);
/** By which the reader finds what can be loaded later. No sender writes it. */
const TOKEN = 'tavren-blocked:';
const withoutToken = (text: string): string => (text.includes(TOKEN) ? withoutToken(text.replaceAll(TOKEN, '')) : text);
const OWN_CLASS = /(?:^|\s)tavren-\S*/g;

const MOST_DEPTH = 200;
const MOST_ELEMENTS = 50_000;
const MOST_SPANNED_CELLS = 500_000;
const MOST_UNREAD = 20_000;
const BEGINS_PARAGRAPH = /^(?:blockquote|div|li|p|table|t[dhr])$/i;
/** No writing puts so many marks on one letter, and a browser needs long for thousands. */
const MARKS_IN_HEAPS = /(\p{M}{30})\p{M}+/u;
/** What holds no markup, and what answers with its fields instead of its own name. */
const KEPT_AT_ANY_DEPTH = /^(?:form|img|style|script|title|textarea|xmp|iframe|no\w+|\[object.*)$/i;

/** At each place that uses them, also in each other: ten lines can keep a browser busy for hours. */
const DRAWN_ANEW = ['marquee', 'clippath', 'filter', 'marker', 'mask', 'pattern'];

const PROFILE: Config = {
  // The styles of a whole document lie in its head.
  FORCE_BODY: true,
  ALLOW_DATA_ATTR: false,
  // Of the page itself: the colour of its words
  ADD_ATTR: ['text'],
  FORBID_TAGS: ['script', 'iframe', 'object', 'embed', 'meta', 'base', 'link', 'dialog', ...DRAWN_ANEW],
  FORBID_ATTR: ['action', 'formaction', 'srcset', 'ping', 'autofocus', 'popover', 'popovertarget', 'contenteditable'],
};
const WITHOUT_STYLE_BLOCKS: Config = { ...PROFILE, FORBID_TAGS: [...PROFILE.FORBID_TAGS!, 'style'] };

/** What one pass has found so far. */
class Pass {
  readonly options: Required<RenderOptions>;
  blocked = 0;
  other = 0;
  trackers = 0;
  readonly remoteRefUrls: string[] = [];
  /** The look that the sender gave the whole page. */
  bodyStyle = '';
  readonly #hidden = new Map<Element, boolean>();
  readonly #depths = new WeakMap<Node, number>();
  #elementCount = 0;
  #spannedCells = 0;
  /** What stays of them. */
  readonly elements = createShapeCount();
  /** Absent where the sanitiser has read nothing. */
  page: Element | undefined;
  #paragraphChars = 0;
  mayHoldEndlessParagraph = false;

  constructor(options: RenderOptions) {
    this.options = {
      allowRemoteImages: options.allowRemoteImages === true,
      allowStyleBlocks: options.allowStyleBlocks === true,
    };
  }

  readonly stash = (url: string): string | undefined => {
    if (isTrackerUrl(url)) {
      this.trackers++;
      return undefined;
    }
    return `${TOKEN}${this.remoteRefUrls.push(url.trim()) - 1}`;
  };

  neutralize(css: string): string | null {
    const trackersBefore = this.trackers;
    const { css: safe, blocked, stashed } = neutralizeCss(css, this.stash);
    this.blocked += blocked;
    this.other += Math.max(0, blocked - stashed - (this.trackers - trackersBefore));
    return safe;
  }

  block(): void {
    this.blocked++;
    this.other++;
  }

  /** Of too many elements, or too deep ones, only the content stays: a browser would lay them out for minutes. */
  flatten(node: Node): void {
    const { parentNode: parent, nodeName: name } = node;
    if (node.nodeType !== node.ELEMENT_NODE || !parent) return;
    const depth = (this.#depths.get(parent) ?? 0) + 1;
    const isKept = KEPT_AT_ANY_DEPTH.test(name);
    if (!isKept) this.#depths.set(node, depth);
    if (isKept || (depth <= MOST_DEPTH && ++this.#elementCount <= MOST_ELEMENTS)) {
      return this.elements.add(node, parent);
    }
    // Behind it: what comes to stand before it would count as cleaned.
    const next = node.nextSibling;
    while (node.firstChild) parent.insertBefore(node.firstChild, next);
    parent.removeChild(node);
  }

  /** Spares most letters a second look. Ends are not heard of, so that a paragraph may seem longer than it is, never shorter. */
  countText({ data }: Text): void {
    this.#paragraphChars += data.length;
    this.mayHoldEndlessParagraph ||= this.#paragraphChars > MOST_CHARS;
  }
  beginParagraph({ nodeName }: Element): void {
    if (BEGINS_PARAGRAPH.test(nodeName)) this.#paragraphChars = 0;
  }

  /** A cell may claim the room of millions, and a browser looks at each of them. */
  limitSpans(element: Element): void {
    const [columns, rows] = ['colspan', 'rowspan'].map((name) => Number(element.getAttribute(name) ?? 1));
    if (columns === 1 && rows === 1) return;
    this.#spannedCells += Math.abs(columns! * rows!) || 1;
    if (this.#spannedCells <= MOST_SPANNED_CELLS) return;
    element.removeAttribute('colspan');
    element.removeAttribute('rowspan');
  }

  /** Remembers each element on the way up: mail nests deeply. */
  isInsideHidden(element: Element): boolean {
    const path: Element[] = [];
    let above = element.parentElement;
    let isHidden = false;
    for (; above; above = above.parentElement) {
      const known = this.#hidden.get(above);
      if (known !== undefined || styleHides(above.getAttribute('style'))) {
        isHidden = known ?? true;
        if (known === undefined) this.#hidden.set(above, true);
        break;
      }
      path.push(above);
    }
    for (const one of path) this.#hidden.set(one, isHidden);
    return isHidden;
  }
}

export class MessageRenderer {
  readonly #purify: ReturnType<typeof createDOMPurify>;
  #pass = new Pass({});
  #lastPassRemovedCount = 0;

  constructor(window: DOMWindow) {
    this.#purify = createDOMPurify(window);
    this.#purify.addHook('beforeSanitizeElements', (node) => this.#pass.flatten(node));
    this.#purify.addHook('uponSanitizeElement', (node) => this.#checkNode(node));
    this.#purify.addHook('uponSanitizeAttribute', (element, attribute) => this.#checkAttribute(element, attribute));
    this.#purify.addHook('afterSanitizeAttributes', (element) => {
      this.#pass.page ??= element;
      this.#pass.beginParagraph(element);
      calmStyle(element, this.#pass.elements.shape.elementCount);
      this.#pass.limitSpans(element);
      if (!this.#pass.options.allowRemoteImages) this.#blockRemoteRefs(element);
      linkTitleHook(element);
    });
  }

  /** How much the last pass took out. */
  get lastRemovedCount(): number {
    return this.#lastPassRemovedCount;
  }

  render(html: string | null | undefined, options: RenderOptions = {}): RenderedMessage {
    const pass = new Pass(options);
    // What has no tag at all, the sanitiser does not even read.
    const isUnread = html && html.length > MOST_UNREAD && !html.includes('<');
    const { markup, removed } = html?.trim()
      ? this.#sanitizeOnce(isUnread ? `<div>${html}</div>` : html, pass, shortenParagraphs)
      : { markup: '', removed: [] };
    return {
      html: markup,
      iframeSandbox: SAFE_IFRAME_SANDBOX,
      blockedRemoteCount: pass.blocked,
      blockedOtherRemoteCount: pass.other,
      trackerCount: pass.trackers,
      remoteRefUrls: pass.remoteRefUrls,
      removed,
    };
  }

  renderText(text: string | null | undefined): RenderedText {
    if (!text?.trim()) return { fresh: '', quoted: '', hasQuote: false, removed: [] };
    const { fresh, quoted, hasQuote } = splitQuoted(text, 'text');
    const [top, history] = [this.renderPlainPart(fresh), this.renderPlainHistory(quoted)];
    return { fresh: top.markup, quoted: history.markup, hasQuote, removed: [...top.removed, ...history.removed] };
  }

  /** A part of a plain text that was split before. */
  renderPlainPart(text: string): { markup: string; removed: string[] } {
    if (!text.trim()) return { markup: '', removed: [] };
    return this.#sanitizeOnce(linkifyPlaintext(text), new Pass({ allowRemoteImages: true }));
  }

  /** The earlier mail below it. */
  renderPlainHistory(text: string): { markup: string; removed: string[] } {
    return this.renderPlainPart(MARKED_HISTORY.test(text) ? text.replace(/^[ \t]*>[> \t]*/gm, '') : text);
  }

  /** `change` tells whether it has changed what is clean. */
  #sanitizeOnce(dirty: string, pass: Pass, change?: (page: Element) => boolean): { markup: string; removed: string[] } {
    this.#pass = pass;
    const clean = this.#purify.sanitize(
      withoutEndlessNesting(withoutDeepStyles(dirty)),
      pass.options.allowStyleBlocks ? PROFILE : WITHOUT_STYLE_BLOCKS,
    );
    const isChanged = pass.mayHoldEndlessParagraph && pass.page && change?.(pass.page);
    const markup = isChanged ? pass.page!.innerHTML : clean;
    const removed = this.#purify.removed.map(describeRemoval).filter((entry) => entry !== 'element: remove');
    this.#lastPassRemovedCount = removed.length;
    const drawn = pass.options.allowStyleBlocks ? withoutCostlyStyles(markup, pass.elements.shape) : markup;
    return { markup: pass.bodyStyle ? `<div style="${pass.bodyStyle}">${drawn}</div>` : drawn, removed };
  }

  #checkNode(node: Node): void {
    if (node.nodeType === node.TEXT_NODE) {
      const text = node as Text;
      const isStyle = text.parentNode?.nodeName.toUpperCase() === 'STYLE';
      if (!isStyle) this.#pass.countText(text);
      if (!isStyle && text.data.includes(TOKEN)) text.data = withoutToken(text.data);
      if (MARKS_IN_HEAPS.test(text.data)) text.data = text.data.replace(new RegExp(MARKS_IN_HEAPS, 'gu'), '$1');
      return;
    }
    if (node.nodeName.toUpperCase() !== 'STYLE' || !this.#pass.options.allowStyleBlocks) return;
    // Old programs wrap styles into a comment, for which the sanitiser would drop them whole.
    const css = (node.textContent ?? '').replace(/<!--|-->/g, '').replace(/<(?=[/\w!])/g, '');
    node.textContent = this.#pass.options.allowRemoteImages ? css : (this.#pass.neutralize(css) ?? '');
  }

  #checkAttribute(
    element: Element,
    attribute: { attrName: string; attrValue: string; forceKeepAttr?: boolean | undefined },
  ) {
    const { attrName, attrValue } = attribute;
    if (attrName === 'background' && /^data:image\//i.test(attrValue)) attribute.forceKeepAttr = true;
    if (attrName === 'class' && attrValue.includes('tavren-')) {
      attribute.attrValue = attrValue.replace(OWN_CLASS, '').trim();
    } else if (attrName !== 'style' && attrValue.includes(TOKEN)) {
      attribute.attrValue = withoutToken(attrValue);
    }
  }

  #blockRemoteRefs(element: Element): void {
    const pass = this.#pass;
    const name = element.nodeName.toUpperCase();
    if (name === 'BODY') moveBackgroundIntoStyle(element);
    if (element.hasAttribute('style')) {
      const safe = pass.neutralize(element.getAttribute('style') ?? '');
      if (safe === null) element.removeAttribute('style');
      else if (safe !== element.getAttribute('style')) element.setAttribute('style', safe);
    }
    if (element.hasAttribute('background')) this.#blockBackground(element);
    switch (name) {
      case 'IMG':
        return this.#blockPicture(element);
      case 'BODY':
        pass.bodyStyle ||= styleOfBody(element);
        return;
      case 'VIDEO':
      case 'AUDIO':
        // Without its source a player is an empty box.
        element.setAttribute('hidden', '');
        return this.#dropRefs(element, ['src', 'poster']);
      case 'SOURCE':
      case 'TRACK':
      case 'INPUT':
        return this.#dropRefs(element, ['src']);
      default:
        if (element.namespaceURI?.endsWith('/svg')) this.#blockSvgRefs(element);
    }
  }

  #blockPicture(image: Element): void {
    const source = image.getAttribute('src');
    if (source === null || isInlineTarget(source)) return;
    if (!isRemoteTarget(source)) return this.#dropRefs(image, ['src']);
    const pass = this.#pass;
    const attributes = {
      width: image.getAttribute('width'),
      height: image.getAttribute('height'),
      style: image.getAttribute('style'),
    };
    const kind = classifyRemoteRef(source, attributes, { hiddenAncestor: pass.isInsideHidden(image) });
    pass.blocked++;
    image.setAttribute('src', PLACEHOLDER_PIXEL);
    image.setAttribute('data-tavren-blocked-src', source);
    if (kind === 'tracker') {
      pass.trackers++;
      image.setAttribute('data-tavren-tracker', '1');
    }
  }

  #blockBackground(element: Element): void {
    const url = element.getAttribute('background') ?? '';
    if (isInlineTarget(url)) return;
    element.removeAttribute('background');
    if (!isRemoteTarget(url)) return this.#pass.block();
    this.#pass.blocked++;
    const token = this.#pass.stash(url);
    if (token !== undefined) element.setAttribute('data-tavren-blocked-bg', token.slice(TOKEN.length));
  }

  #dropRefs(element: Element, names: readonly string[]): void {
    for (const name of names) {
      const target = element.getAttribute(name);
      if (!target || isInlineTarget(target)) continue;
      element.removeAttribute(name);
      this.#pass.block();
    }
  }

  /** A link in a drawing leads somewhere; everything else that it names would be loaded. */
  #blockSvgRefs(element: Element): void {
    if (element.nodeName.toUpperCase() !== 'A') this.#dropRefs(element, ['href', 'xlink:href']);
    for (const { name, value } of Array.from(element.attributes)) {
      if (name === 'style' || !/url\(/i.test(value)) continue;
      if (neutralizeCss(value).blocked === 0) continue;
      element.removeAttribute(name);
      this.#pass.block();
    }
  }
}

/** These have to be closed, so honest mail leaves few of them open. */
const CLOSED_TAG =
  /<(\/?)(?:div|span|b|i|u|s|a|em|strong|font|center|small|big|table|blockquote|ul|ol|g|svg|code|section|article)(?=[\s/>])[^>]*(?:>|$)/gi;
const MOST_OPEN = 1000;

/** For each tag a browser looks through all that are open. */
function withoutEndlessNesting(html: string): string {
  let open = 0;
  return html.replace(CLOSED_TAG, (tag, slash: string) => {
    if (slash) open = Math.max(0, open - 1);
    else if (open >= MOST_OPEN) return '';
    else open++;
    return tag;
  });
}

function describeRemoval(entry: unknown): string {
  const { element, attribute } = entry as { element?: Node; attribute?: Attr | null };
  if (!element) return `attribute: ${attribute?.name ?? ''}`;
  // A form answers with one of its fields where that bears the name.
  const name: unknown = element.nodeName;
  return `element: ${typeof name === 'string' ? name.toLowerCase() : 'form'}`;
}

/** Writes the real destination into every link, and lets none choose a window of its own. */
function linkTitleHook(element: Element): void {
  const name = element.nodeName.toUpperCase();
  if (name !== 'A' && name !== 'AREA') return;
  element.setAttribute('target', '_blank');
  element.setAttribute('rel', 'noopener noreferrer');
  const drawn = element.getAttribute('xlink:href');
  if (drawn !== null && !isAllowedMailHref(drawn)) element.removeAttribute('xlink:href');
  const destination = element.getAttribute('href') ?? element.getAttribute('xlink:href');
  if (!destination) return;
  if (!isAllowedMailHref(destination)) {
    element.removeAttribute('href');
    return;
  }
  element.setAttribute('title', inspectLink(destination).statusLine);
  if (destination.trim().startsWith('#')) {
    element.removeAttribute('target');
    element.removeAttribute('rel');
  }
}

export function isAllowedMailHref(rawHref: string): boolean {
  const href = rawHref.trim();
  if (!href) return false;
  if (href.startsWith('#')) return true;
  const url = URL.parse(href.startsWith('//') ? `https:${href}` : href);
  return url !== null && NAVIGABLE_HREF_PROTOCOLS.has(url.protocol);
}

/**
 * Names its writer and marks each line: there the marks say nothing more. Elsewhere they tell question from answer, or
 * are words of their own ("> 5 mm").
 */
const MARKED_HISTORY = /^\s*On\b[^]{1,300}?\bwrote:[ \t]*\n(?:[ \t]*(?:>[^\n]*)?(?:\n|$))+$/;

/** Of the page itself only its style is kept. */
function moveBackgroundIntoStyle(body: Element): void {
  const url = body.getAttribute('background');
  if (!url) return;
  body.removeAttribute('background');
  const target = url.replace(/["\\\s]/g, encodeURIComponent);
  body.setAttribute('style', `background-image:url("${target}");${body.getAttribute('style') ?? ''}`);
}

/** The page's own colours, as light words on a dark page are unreadable without it, and the direction of its lines. */
function styleOfBody(body: Element): string {
  const color = (name: string) => /^(?:#?[\da-f]{3,8}|[a-z]+)$/i.exec(body.getAttribute(name)?.trim() ?? '')?.[0];
  const asCss = (value: string) => (/^[\da-f]{6}$/i.test(value) ? `#${value}` : value);
  const direction = body.getAttribute('dir') ?? body.parentElement?.getAttribute('dir');
  const declarations = [
    ['direction', /^rtl$/i.exec(direction ?? '')?.[0]],
    ['background-color', color('bgcolor')],
    ['color', color('text')],
  ].flatMap(([property, value]) => (value ? [`${property}:${asCss(value)}`] : []));
  const own = body.getAttribute('style')?.trim();
  return [...declarations, ...(own ? [own] : [])].join(';').replaceAll('&', '&amp;').replaceAll('"', '&quot;');
}

const SAFE_DATA_URI = new RegExp(`^data:(?:${RASTER_TYPES.join('|')});base64,[A-Za-z\\d+/=]+$`);
const DRAWN_PLACEHOLDER = /^data:image\/svg\+xml;utf8,(?:[\w.!~*()\-,:;=/?@&$+]|%[\da-f]{2})*$/i;

/**
 * An inline picture as an address that a frame may show; null for anything that is no plain picture. Many programs call all
 * files the same, so that only the bytes tell.
 */
export function safeCidDataUri(mime: string, base64: string): string | null {
  if (!/^[A-Za-z\d+/]+={0,2}$/.test(base64)) return null;
  const type = safeImageMime(mime) ?? sniffRasterMime(firstBytes(base64));
  return type && `data:${type};base64,${base64}`;
}

function firstBytes(base64: string): Uint8Array {
  const whole = base64.slice(0, 24);
  return Uint8Array.from(atob(whole.slice(0, whole.length - (whole.length % 4))), (byte) => byte.charCodeAt(0));
}

export const isSafeCidDataUri = (uri: string): boolean => SAFE_DATA_URI.test(uri) || DRAWN_PLACEHOLDER.test(uri);
