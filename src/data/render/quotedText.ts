/** Parts what someone wrote from the earlier mail that their program put below it. */
import { dataStateMask, endOfVisibleText } from './markup.ts';

export interface SplitBody {
  fresh: string;
  quoted: string;
  hasQuote: boolean;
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
  if (!body?.trim()) return { fresh: '', quoted: '', hasQuote: false };
  const cut = mode === 'html' ? cutOfHtml(body) : cutOfText(body);
  if (cut === undefined) return { fresh: body, quoted: '', hasQuote: false };
  return { fresh: body.slice(0, cut).trim(), quoted: body.slice(cut).trim(), hasQuote: true };
}

const startsOf = (body: string, markers: readonly RegExp[]) =>
  markers.flatMap((marker) => Array.from(body.matchAll(marker), ({ index }) => index)).sort((a, b) => a - b);

/** The first quotation after which nobody wrote anything: an answer between quoted parts stays in view. */
function cutOfHtml(html: string): number | undefined {
  const starts = startsOf(html, QUOTE_MARKERS);
  if (starts.length === 0) return undefined;
  const mask = dataStateMask(html);
  const visibleEnd = endOfVisibleText(html, mask);
  let rejectedTo = 0;
  for (const at of starts) {
    if (!mask[at] || at < rejectedTo) continue;
    const end = endOfQuotedRegion(html, at, mask);
    if (end >= visibleEnd) return at;
    rejectedTo = end;
  }
  return undefined;
}

function endOfQuotedRegion(html: string, at: number, mask: Uint8Array): number {
  const opening = html.slice(at, at + 600);
  if (/^<blockquote[\s>]/i.test(opening)) return endOfElement(html, at, 'blockquote', mask);
  if (/^<div\b/i.test(opening)) return endOfElement(html, at, 'div', mask);
  const [attribution] = /^(?:<br\s*\/?>)?\s*On\b[^<]{1,200}?\bwrote:/.exec(opening) ?? [];
  if (attribution === undefined) return html.length;
  const quote = /^(?:\s|&nbsp;|<(?!blockquote[\s>])[^>]{0,400}>){0,40}(?=<blockquote[\s>])/i.exec(
    html.slice(at + attribution.length, at + attribution.length + 4000),
  );
  if (!quote) return html.length;
  return endOfElement(html, at + attribution.length + quote[0].length, 'blockquote', mask);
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

function cutOfText(text: string): number | undefined {
  let rejectedTo = 0;
  for (const at of startsOf(text, TEXT_MARKERS)) {
    if (at < rejectedTo) continue;
    const end = endOfQuotedLines(text, text.indexOf('\n', at + text.slice(at).search(/wrote:|-----$/m)));
    if (!text.slice(end).trim()) return at;
    rejectedTo = end;
  }
  return undefined;
}

/** Without ">" before its lines, all that follows an attribution is the earlier mail. */
function endOfQuotedLines(text: string, from: number): number {
  if (from < 0) return text.length;
  const [marked] = /^(?:[ \t]*(?:>[^\n]*)?(?:\n|$))+/.exec(text.slice(from + 1)) ?? [''];
  return marked.includes('>') ? from + 1 + marked.length : text.length;
}
