/**
 * A message made ready to be drawn: cleaned, its history folded away, its links and pictures known. It is done once, and
 * for the next conversation before anybody asks for it.
 */
import { textOfMarkup } from '../../../data/render/markup.ts';
import type { MessageRenderer } from '../../../data/render/messageRenderer.ts';
import { foldQuoted, hasReplyContext, messageFirstLine } from '../../../data/render/quoteFold.ts';
import { collectRemoteRefs } from '../../../data/render/remoteImages.ts';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { endOfLetter, isDesigned } from '../../message/frameDocument.ts';

export interface PreparedHtml {
  kind: 'html';
  /** Only the beginning of a very long letter. */
  isCut: boolean;
  /** The whole letter, its history included. */
  html: string;
  fresh: string;
  trimmed: string;
  isDesigned: boolean;
  /** What is trimmed as a letter of its own, made once somebody wants to see it. */
  history(): { html: string; isDesigned: boolean };
  blockedRemoteCount: number;
  blockedOtherRemoteCount: number;
  trackerCount: number;
  remoteRefUrls: readonly string[];
  /** What may be loaded later. */
  remoteRefs: readonly string[];
}

export interface PreparedText {
  kind: 'text';
  isCut: boolean;
  fresh: string;
  trimmed: string;
}

/** "missing": not downloaded yet. "empty": downloaded, and without a word. */
export type PreparedBody = PreparedHtml | PreparedText | { kind: 'missing' } | { kind: 'empty' };

const showsSomething = (html: string) =>
  /<(?:img|svg|hr|input)\b|background(?:-image)?\s*:[^:;"]*(?:url\(|var\()|data-tavren-blocked-bg/i.test(html) ||
  textOfMarkup(html).trim() !== '';

export interface Preparation {
  /** Of a very long one, so many times as much as is shown at first. */
  body(message: ReaderMessageVM, threadSubject: string, times?: number): PreparedBody;
  /** The same for one that stays open: among many long ones it would be forgotten, and cleaned anew with each drawing. */
  bodyInView(): Preparation['body'];
  /** For whoever prefers words alone. */
  plainText(message: ReaderMessageVM, threadSubject: string, times?: number): PreparedBody;
  firstLine(message: ReaderMessageVM): string;
}

/** Far more than most people read. Drawing more would hold up the window, so it takes a wish. */
const MOST_SHOWN_CHARS = 1_000_000;

/** Pictures that are written into a letter cost little, so they do not count. */
function beginningOf(body: string, times: number): { shown: string; isCut: boolean } {
  let end = MOST_SHOWN_CHARS * times;
  if (body.length > end) {
    for (const { index, 0: picture } of body.matchAll(/data:image\/[^"'\s)>]{1000,}/gi)) {
      if (index > end) break;
      end += picture.length;
    }
  }
  return { shown: body.slice(0, end), isCut: body.length > end };
}

/** The character that a reference such as "&uuml;" stands for: the document knows them all. */
function characterOf(entity: string): string {
  const reader = document.createElement('textarea');
  reader.innerHTML = entity;
  return reader.value;
}

/** Letters are kept together with their text, within this many characters of it. */
const KEPT_CHARS = 4_000_000;

export function createPreparation(renderer: MessageRenderer, keptChars = KEPT_CHARS): Preparation {
  const bodies = createCache<PreparedBody>(keptChars);
  const lines = createCache<string>(keptChars);
  const contextOf = ({ references, subject }: ReaderMessageVM, threadSubject: string) =>
    hasReplyContext({ references, ...(subject !== undefined && { subject }) }, threadSubject);

  function prepareHtml(message: ReaderMessageVM, replyContext: boolean, times: number): PreparedHtml | undefined {
    const { shown, isCut } = beginningOf(message.bodyHtml!, times);
    const rendered = renderer.render(shown, { allowStyleBlocks: true });
    if (!showsSomething(rendered.html)) return undefined;
    const { fresh, trimmed } = foldQuoted(rendered.html, 'html', { replyContext });
    return {
      kind: 'html',
      isCut,
      html: rendered.html,
      fresh,
      trimmed,
      isDesigned: isDesigned(fresh),
      history: once(() => {
        const html = endOfLetter(fresh, trimmed);
        return { html, isDesigned: isDesigned(html) };
      }),
      blockedRemoteCount: rendered.blockedRemoteCount,
      blockedOtherRemoteCount: rendered.blockedOtherRemoteCount,
      trackerCount: rendered.trackerCount,
      remoteRefUrls: rendered.remoteRefUrls,
      remoteRefs: rendered.blockedRemoteCount > 0 ? collectRemoteRefs(rendered.html, rendered.remoteRefUrls) : [],
    };
  }

  function prepareText(message: ReaderMessageVM, replyContext: boolean, times: number): PreparedBody {
    if (!message.bodyText?.trim()) return { kind: 'empty' };
    const { shown, isCut } = beginningOf(message.bodyText, times);
    const { fresh, trimmed } = foldQuoted(shown, 'text', { replyContext });
    return {
      kind: 'text',
      isCut,
      fresh: renderer.renderPlainPart(fresh).markup,
      trimmed: renderer.renderPlainHistory(trimmed).markup,
    };
  }

  const keyOf = ({ accountId, messageId, bodyRev }: ReaderMessageVM, part: string) =>
    JSON.stringify([accountId, messageId, bodyRev, part]);

  const preparation: Preparation = {
    body(message, threadSubject, times = 1) {
      if (message.bodyHtml === null && message.bodyText === null) return { kind: 'missing' };
      const replyContext = contextOf(message, threadSubject);
      return bodies(keyOf(message, `html ${replyContext} ${times}`), [message.bodyHtml, message.bodyText], () => {
        const html = message.bodyHtml?.trim() ? prepareHtml(message, replyContext, times) : undefined;
        return html ?? prepareText(message, replyContext, times);
      });
    },
    bodyInView() {
      const last = createCache<PreparedBody>(0);
      return (message, threadSubject, times = 1) =>
        last(
          keyOf(message, `${contextOf(message, threadSubject)} ${times}`),
          [message.bodyHtml, message.bodyText],
          () => preparation.body(message, threadSubject, times),
        );
    },
    plainText(message, threadSubject, times = 1) {
      const replyContext = contextOf(message, threadSubject);
      return bodies(keyOf(message, `text ${replyContext} ${times}`), [message.bodyText], () =>
        prepareText(message, replyContext, times),
      );
    },
    firstLine: (message) =>
      lines(keyOf(message, 'line'), [message.bodyHtml, message.bodyText], () => messageFirstLine(message, characterOf)),
  };
  return preparation;
}

function once<Value>(make: () => Value): () => Value {
  let made: { value: Value } | undefined;
  return () => (made ??= { value: make() }).value;
}

/** The least recently used goes first. `source` tells whether a value was made from the same text. */
function createCache<Value>(most: number) {
  const entries = new Map<string, { source: readonly (string | null)[]; size: number; value: Value }>();
  let total = 0;
  const drop = (key: string) => {
    total -= entries.get(key)?.size ?? 0;
    entries.delete(key);
  };
  return (key: string, source: readonly (string | null)[], make: () => Value): Value => {
    const known = entries.get(key);
    const isSame = known?.source.every((text, index) => text === source[index]);
    const size = source.reduce((sum, text) => sum + (text?.length ?? 0), key.length);
    const entry = known && isSame ? known : { source, size, value: make() };
    drop(key);
    entries.set(key, entry);
    total += size;
    for (const oldest of entries.keys()) {
      if (total <= most || oldest === key) break;
      drop(oldest);
    }
    return entry.value;
  };
}
