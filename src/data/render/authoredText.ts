/** What someone wrote in a letter that they sent, without the mail that their program put below it. */
import { htmlToText } from './htmlToText.ts';
import { splitQuoted } from './quotedText.ts';

/** Longer letters hold forwarded designs; reading one of them would hold up the page. */
const MAX_READ_CHARS = 200_000;

const FORWARDED = /-{5,} ?(?:Forwarded|Original) message/i;
const EARLIER_HEADERS = /^[ \t>*]*From:[^\n]*\n(?:[^\n]+\n)?[ \t>*]*(?:Sent|Date):/m;

const before = (text: string, marker: RegExp) => text.slice(0, marker.exec(text)?.index);

export function authoredText({ html, text }: { html: string | null; text: string | null }): string {
  const fromHtml = html?.trim() ? splitQuoted(before(html, FORWARDED)) : undefined;
  const plain = fromHtml ? htmlToText(fromHtml.fresh.slice(0, MAX_READ_CHARS)) : (text ?? '').replace(/\r\n?/g, '\n');
  const split = splitQuoted(before(before(plain, FORWARDED), EARLIER_HEADERS).slice(0, MAX_READ_CHARS), 'text');
  const lines = split.fresh.trimEnd().split('\n');
  const end = lines.findLastIndex((line) => !/^\s*(?:>|$)/.test(line)) + 1;
  const hasQuote = fromHtml?.hasQuote || split.hasQuote || end < lines.length;
  const own = lines.slice(0, end).join('\n');
  return hasQuote ? withoutAttribution(own) : own;
}

/** In any language, what announces a quotation ends with a colon: "Am Freitag schrieb Ada:". It may take two lines. */
const withoutAttribution = (text: string) => text.replace(/(?:^|\n[ \t]*\n)(?:[^\n]+\n)?[^\n]+:\s*$/, '').trimEnd();
