/**
 * Works on the document of a shown letter from outside: nothing of the mail's runs in it. Its frame is as tall as it is,
 * its links say where they lead, its keys reach the application, and pictures come into their places.
 */
import { inspectLink } from '../../../data/render/links.ts';
import {
  applyRemoteResolutions,
  backgroundProperty,
  BLOCKED_IMAGE_PLACEHOLDER_CLASS,
  renderBlockedImagePlaceholders,
  withLaterBackgrounds,
  type BlockedImageState,
} from '../../../data/render/remoteImages.ts';
import { absoluteRemoteUrl } from '../../../data/render/remotePolicy.ts';
import { decodeContentId } from '../../../shared/contentIds.ts';
import { decodeAttrEntities } from '../../../shared/escapeHtml.ts';
import { followDeeds } from '../../attendance.ts';
import { FRAME_ROOT_CLASS } from '../../message/frameDocument.ts';
import { withInlineSources, type CidResolver } from '../../message/inlineImages.ts';
import { createWidthFit } from './letterWidth.ts';

export type OnLinkStatus = (statusLine: string | null) => void;

/** Elements of a frame are no instances of this window's classes. */
const linkAt = (target: EventTarget | null): Element | null => {
  const node = target as (Element & { closest?: unknown }) | null;
  const link = typeof node?.closest === 'function' ? node.closest('a, area') : null;
  return link && destinationOf(link) !== null ? link : null;
};
/** A drawing has its own way to name it. */
const destinationOf = (link: Element) => link.getAttribute('href') ?? link.getAttribute('xlink:href');

/** What cannot take listeners yet gets none: the line is a help, and no reason to show no letter. */
export function bindLinkStatusListeners(root: Pick<Element, 'addEventListener'> | null, onLinkStatus: OnLinkStatus) {
  if (typeof root?.addEventListener !== 'function') return () => {};
  const container = root as HTMLElement;
  const tell = ({ target }: Event) => {
    const link = linkAt(target);
    if (link) onLinkStatus(inspectLink(destinationOf(link), link.textContent?.trim() ?? '').statusLine);
  };
  const leave = ({ relatedTarget }: MouseEvent) => {
    const next = relatedTarget as Node | null;
    const isStillOnLink = typeof next?.nodeType === 'number' && container.contains(next) && linkAt(next) !== null;
    if (!isStillOnLink) onLinkStatus(null);
  };
  const clear = () => onLinkStatus(null);
  container.addEventListener('mouseover', tell);
  container.addEventListener('focusin', tell);
  container.addEventListener('mouseout', leave);
  container.addEventListener('focusout', clear);
  return () => {
    container.removeEventListener('mouseover', tell);
    container.removeEventListener('focusin', tell);
    container.removeEventListener('mouseout', leave);
    container.removeEventListener('focusout', clear);
  };
}

/**
 * Puts the letter of a frame's `srcdoc` into it now, under the same sandbox. The browser would bring the same some frames
 * later; it drops that once the document is written.
 */
export function showAtOnce(frame: HTMLIFrameElement, letter: string): void {
  const shown = frame.contentDocument;
  shown?.open();
  shown?.write(letter);
  shown?.close();
}

/** Ends when the returned function is called. */
export function attendLetter(frame: HTMLIFrameElement, onLinkStatus: OnLinkStatus): () => void {
  const ends = [
    fitFrame(frame),
    shareKeys(frame),
    shareFocus(frame),
    followInnerLinks(frame),
    followDeeds(frame.contentDocument),
    bindLinkStatusListeners(frame.contentDocument?.body ?? null, onLinkStatus),
  ];
  return () => ends.forEach((end) => end());
}

/** Room for a line that the browser rounds up. */
const SLACK_PX = 2;
const UNMEASURABLE_PX = 480;
const LONG_LETTER_ELEMENTS = 2000;
const FIT_LONG_LETTER_AFTER_MS = 100;

/** Keeps the frame as tall as its letter. Ends when the returned function is called. */
export function fitFrame(frame: HTMLIFrameElement): () => void {
  const letter = frame.contentDocument;
  const root = letter?.querySelector<HTMLElement>(`body > .${FRAME_ROOT_CLASS}`);
  if (!letter || !root) return () => {};
  const rootHeight = () => root.getBoundingClientRect().height;
  const padding = () => {
    const { paddingTop, paddingBottom } = frame.contentWindow!.getComputedStyle(letter.body);
    return (Number.parseFloat(paddingTop) || 0) + (Number.parseFloat(paddingBottom) || 0);
  };
  const width = createWidthFit(frame, root);
  /** To fit its width takes another layout. A long letter is read first. */
  let isWidthDue = !width.isFitted() && root.getElementsByTagName('*').length > LONG_LETTER_ELEMENTS;
  if (isWidthDue) {
    letter.documentElement.style.overflow = 'hidden';
    width.believe();
  }
  const setHeight = (height: number) => {
    frame.style.height = `${Math.ceil(height) + SLACK_PX}px`;
    if (isWidthDue) return;
    // What is still too wide has a bar at its foot.
    const barPx = frame.clientHeight - letter.documentElement.clientHeight;
    if (barPx > 0) frame.style.height = `${Math.ceil(height) + SLACK_PX + barPx}px`;
  };
  /**
   * Some letters want to be as tall as the window, which in theirs would be ever taller, and some place their words
   * outside of what holds them. These are measured in a frame without a height.
   */
  let isUnruly = false;
  const fit = () => {
    if (!isWidthDue) width.fit();
    if (!isUnruly) {
      const height = rootHeight();
      setHeight(height + padding());
      const { scrollHeight, clientHeight } = letter.documentElement;
      isUnruly = rootHeight() !== height || scrollHeight > clientHeight || height === 0;
    }
    if (!isUnruly) return;
    frame.style.height = '0px';
    const height = Math.max(rootHeight() + padding(), letter.documentElement.scrollHeight);
    // Without a window it would show nothing at all.
    setHeight(rootHeight() === 0 && height <= padding() ? UNMEASURABLE_PX : height);
  };
  fit();
  let due = 0;
  let later: ReturnType<typeof setTimeout> | undefined;
  const fitLater = () => {
    isWidthDue = false;
    letter.documentElement.style.overflow = '';
    fit();
  };
  // The first frame comes before the letter is painted, the second after it.
  let painting = isWidthDue
    ? requestAnimationFrame(() => {
        painting = requestAnimationFrame(() => (later = setTimeout(fitLater, FIT_LONG_LETTER_AFTER_MS)));
      })
    : 0;
  // What answers at once to a letter that never rests would hold up everything else.
  const fitSoon = () => {
    cancelAnimationFrame(due);
    due = requestAnimationFrame(fit);
  };
  const observer = typeof ResizeObserver === 'undefined' ? undefined : new ResizeObserver(fitSoon);
  observer?.observe(root);
  window.addEventListener('resize', fit);
  return () => {
    cancelAnimationFrame(painting);
    clearTimeout(later);
    if (due > 0) cancelAnimationFrame(due);
    observer?.disconnect();
    window.removeEventListener('resize', fit);
  };
}

/** A key that is pressed in a letter means what it means beside it. */
export function shareKeys(frame: HTMLIFrameElement): () => void {
  const letter = frame.contentDocument;
  const pass = (event: KeyboardEvent) => {
    const isTyping = (event.target as Element).closest('input, textarea, select') !== null;
    if (isTyping && !event.ctrlKey && !event.metaKey && event.key !== 'Escape') return;
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat, location } = event;
    // A link under the focus has its own Enter.
    if (key === 'Enter' && linkAt(event.target)) return;
    const copy = { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat, location, bubbles: true, cancelable: true };
    if (!frame.dispatchEvent(new KeyboardEvent(event.type, copy))) event.preventDefault();
  };
  letter?.addEventListener('keydown', pass);
  return () => letter?.removeEventListener('keydown', pass);
}

/** Whoever clicks into a letter is in its message, of which the browser tells the page nothing. */
export function shareFocus(frame: HTMLIFrameElement): () => void {
  const letter = frame.contentWindow;
  const tell = () => frame.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
  letter?.addEventListener('focus', tell);
  return () => letter?.removeEventListener('focus', tell);
}

/** A link to a place in the same letter goes there. Without this it would ask for a new window. */
export function followInnerLinks(frame: HTMLIFrameElement): () => void {
  const letter = frame.contentDocument;
  const go = (event: MouseEvent) => {
    const link = linkAt(event.target);
    const href = link && destinationOf(link)?.trim();
    if (!letter || !href?.startsWith('#')) return;
    event.preventDefault();
    const name = decodeName(href.slice(1));
    const place = name ? (letter.getElementById(name) ?? letter.getElementsByName(name)[0]) : letter.body;
    place?.scrollIntoView({ block: 'start' });
  };
  const kinds = ['click', 'auxclick'] as const;
  for (const kind of kinds) letter?.addEventListener(kind, go);
  return () => kinds.forEach((kind) => letter?.removeEventListener(kind, go));
}

function decodeName(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

export interface LetterPictures {
  /** Those that came with the letter. */
  inline: CidResolver;
  remoteRefUrls: readonly string[];
  resolved: ReadonlyMap<string, string>;
  stateOf(url: string): BlockedImageState;
}

const sourceUrl = (encodedSource: string) => absoluteRemoteUrl(decodeAttrEntities(encodedSource));

/** Markup with every picture that is there, and a box for each that is not. */
const withPictures = (html: string, { remoteRefUrls, resolved, stateOf }: LetterPictures): string =>
  renderBlockedImagePlaceholders(applyRemoteResolutions(html, resolved, remoteRefUrls), {
    state: (source) => stateOf(sourceUrl(source)),
  });

/** A letter as it is first shown. Its styles ask for backgrounds by a name, under which they can still arrive. */
export function drawLetter(html: string, pictures: LetterPictures): string {
  const backgrounds = pictures.remoteRefUrls.flatMap((url, number) => {
    const picture = pictures.resolved.get(absoluteRemoteUrl(url));
    return picture ? [`${backgroundProperty(number)}:url(${picture})`] : [];
  });
  const styles = backgrounds.length > 0 ? `<style>:root{${backgrounds.join(';')}}</style>` : '';
  return styles + withPictures(withInlineSources(withLaterBackgrounds(html), pictures.inline), pictures);
}

const boxOf = (image: Element) => image.closest(`.${BLOCKED_IMAGE_PLACEHOLDER_CLASS}`);

/** Brings a shown letter up to date, so that it need not be drawn anew and stays where it is scrolled to. */
export function updatePictures(letter: Document, pictures: LetterPictures): void {
  const { inline, remoteRefUrls, resolved, stateOf } = pictures;
  for (const image of letter.querySelectorAll('img[data-tavren-cid]')) {
    const place = boxOf(image) ?? image;
    const contentId = decodeContentId(image.getAttribute('data-tavren-cid')!);
    const picture = inline.resolve(contentId);
    const state = inline.state(contentId);
    if (picture) {
      for (const name of ['data-tavren-cid', 'data-tavren-cid-ph']) image.removeAttribute(name);
      image.setAttribute('src', picture);
      if (place !== image) place.replaceWith(image);
    } else if (state && state !== image.getAttribute('data-tavren-cid-ph')) {
      image.setAttribute('data-tavren-cid-ph', state);
      place.outerHTML = withPictures(image.outerHTML, pictures);
    }
  }
  for (const image of letter.querySelectorAll('img[data-tavren-blocked-src]:not([data-tavren-tracker])')) {
    const box = boxOf(image);
    const shown = box?.getAttribute('data-tavren-ph') ?? 'resolved';
    const wanted = stateOf(absoluteRemoteUrl(image.getAttribute('data-tavren-blocked-src') ?? ''));
    if (shown !== wanted) (box ?? image).outerHTML = withPictures(image.outerHTML, pictures);
  }
  for (const [number, url] of remoteRefUrls.entries()) {
    const picture = resolved.get(absoluteRemoteUrl(url));
    if (!picture) continue;
    letter.documentElement.style.setProperty(backgroundProperty(number), `url(${picture})`);
    for (const element of letter.querySelectorAll(`[data-tavren-blocked-bg="${number}"]:not([background])`)) {
      element.setAttribute('background', picture);
    }
  }
}
