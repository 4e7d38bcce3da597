/** Parts what someone wrote from the earlier mail that their program put below it. */
import { dataStateMask, endOfVisibleText, textOfMarkup } from './markup.ts';

export interface SplitBody {
  fresh: string;
  quoted: string;
  hasQuote: boolean;
  /** Quotations in `fresh`, below which somebody wrote on. */
  answered: readonly Region[];
}

export interface Region {
  from: number;
  to: number;
}

export type BodyMode = 'html' | 'text';

/** Each begins a quoted history. "On Friday you wrote: …" inside a sentence is none: the line ends with the colon. */
const QUOTE_MARKERS = [
  /<blockquote(?=[\s>])/gi,
  /<div\b[^>]{0,400}?\bclass\s*=\s*["']?[^"'>]{0,200}gmail_quote/gi,
  /(?:<br\s*\/?>|(?<=^|>|\n))\s{0,20}On\b[^<]{1,200}?\bwrote:(?=\s*(?:<|$))/g,
  /-----\s?Original Message\s?-----/gi,
];

const TEXT_MARKERS = [
  /^[ \t]*On\b(?:(?!\n[ \t]*\n)[^]){1,300}?\bwrote:[ \t]*$/gm,
  /^[ \t]*-----\s?Original Message\s?-----/gim,
];

export function splitQuoted(body: string | null | undefined, mode: BodyMode = 'html'): SplitBody {
  if (!body?.trim()) return { fresh: '', quoted: '', hasQuote: false, answered: [] };
  const { cut, answered } = mode === 'html' ? cutOfHtml(body) : cutOfText(body);
  if (cut === undefined) return { fresh: body, quoted: '', hasQuote: false, answered };
  const blank = body.length - body.trimStart().length;
  return {
    fresh: body.slice(0, cut).trim(),
    quoted: body.slice(cut).trim(),
    hasQuote: true,
    answered: answered.map(({ from, to }) => ({ from: from - blank, to: to - blank })),
  };
}

interface Cut {
  cut?: number;
  answered: Region[];
}

const startsOf = (body: string, markers: readonly RegExp[]) =>
  markers.flatMap((marker) => Array.from(body.matchAll(marker), ({ index }) => index)).sort((a, b) => a - b);

/** The first quotation after which nobody wrote anything: an answer between quoted parts stays in view. */
function cutOfHtml(html: string): Cut {
  const answered: Region[] = [];
  const starts = startsOf(html, QUOTE_MARKERS);
  if (starts.length === 0) return { answered };
  const mask = dataStateMask(html);
  const visibleEnd = endOfVisibleText(html, mask);
  for (const from of starts) {
    if (!mask[from] || from < (answered.at(-1)?.to ?? 0)) continue;
    const to = endOfQuotedRegion(html, from, mask);
    if (to >= visibleEnd) return { cut: from, answered };
    answered.push({ from, to });
  }
  return { answered };
}

function endOfQuotedRegion(html: string, at: number, mask: Uint8Array): number {
  const opening = html.slice(at, at + 600);
  if (/^<blockquote[\s>]/i.test(opening)) return endOfElement(html, at, 'blockquote', mask);
  if (/^<div\b/i.test(opening)) return endOfFirstQuoteIn(html, at, mask) ?? endOfElement(html, at, 'div', mask);
  const [attribution] = /^(?:<br\s*\/?>)?\s*On\b[^<]{1,200}?\bwrote:/.exec(opening) ?? [];
  if (attribution === undefined) return html.length;
  const quote = /^(?:\s|&nbsp;|<(?!blockquote[\s>])[^>]{0,400}>){0,40}(?=<blockquote[\s>])/i.exec(
    html.slice(at + attribution.length, at + attribution.length + 4000),
  );
  if (!quote) return html.length;
  return endOfElement(html, at + attribution.length + quote[0].length, 'blockquote', mask);
}

/** In any language, and with signs after it that only turn the direction of writing. */
const ATTRIBUTION = /^(?:(?!-{5})[^]){0,400}[:\uff1a][\s\p{Cf}]*$/u;

/** Answers between quoted lines lie in Gmail's wrapper too. What it forwards is quoted whole. */
function endOfFirstQuoteIn(html: string, wrapperAt: number, mask: Uint8Array): number | undefined {
  const beginning = html.slice(wrapperAt, wrapperAt + 4000);
  const quoteAt = beginning.search(/<blockquote[\s>]/i);
  if (quoteAt < 0 || !mask[wrapperAt + quoteAt]) return undefined;
  const above = textOfMarkup(beginning.slice(0, quoteAt)).trim();
  return !above || ATTRIBUTION.test(above) ? endOfElement(html, wrapperAt + quoteAt, 'blockquote', mask) : undefined;
}

function endOfElement(html: string, at: number, name: string, mask: Uint8Array): number {
  const tags = new RegExp(`<(/?)${name}(?=[\\s/>])[^>]*>?`, 'gi');
  tags.lastIndex = at;
  let depth = 0;
  for (let tag = tags.exec(html); tag; tag = tags.exec(html)) {
    if (!mask[tag.index]) continue;
    depth += tag[1] ? -1 : 1;
    if (depth <= 0) return tags.lastIndex;
  }
  return html.length;
}

function cutOfText(text: string): Cut {
  const answered: Region[] = [];
  for (const from of startsOf(text, TEXT_MARKERS)) {
    if (from < (answered.at(-1)?.to ?? 0)) continue;
    const to = endOfQuotedLines(text, text.indexOf('\n', from + text.slice(from).search(/wrote:|-----$/m)));
    if (!text.slice(to).trim()) return { cut: from, answered };
    answered.push({ from, to });
  }
  return { answered };
}

/** Without ">" before its lines, all that follows an attribution is the earlier mail. */
function endOfQuotedLines(text: string, from: number): number {
  if (from < 0) return text.length;
  const [marked] = /^(?:[ \t]*(?:>[^\n]*)?(?:\n|$))+/.exec(text.slice(from + 1)) ?? [''];
  return marked.includes('>') ? from + 1 + marked.length : text.length;
}
