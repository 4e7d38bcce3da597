/** Turns a letter's markup into plain text and back, so that a letter of plain text leaves as it was typed. */
import { htmlToText } from '../../data/render/htmlToText.ts';
import { escapeHtml } from '../escapeHtml.ts';

/** An empty line begins a paragraph. Spaces that markup would swallow are kept. */
export const plainTextToEditorHtml = (text: string): string => paragraphsOf(text.replaceAll('\t', '    '));

function paragraphsOf(text: string): string {
  const paragraphs = escapeHtml(text)
    .replace(/\r\n?/g, '\n')
    .replace(/^ | (?= |$)/gm, '&nbsp;')
    .split('\n\n');
  return paragraphs.map((paragraph) => `<p>${paragraph.replaceAll('\n', '<br>')}</p>`).join('');
}

export const plainTextOf = (html: string): string => htmlToText(html).replaceAll('\u{a0}', ' ');

// ----------------------------------------------------------------------------- letters of plain text

/** In front of what somebody typed as plain text: every character of it counts. */
const TYPED = '<!---->';
const CHARACTERS: Record<string, string> = {
  '</p><p>': '\n\n',
  '<br>': '\n',
  '&nbsp;': ' ',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
};
const CODED = new RegExp(Object.keys(CHARACTERS).join('|'), 'g');

export const typedTextToHtml = (text: string): string => TYPED + paragraphsOf(text);

export const isTypedText = (html: string): boolean =>
  html.startsWith(`${TYPED}<p>`) && /^[^<]*(?:<(?:\/?p|br)>[^<]*)*$/.test(html.slice(TYPED.length));

/** The next word may follow. */
const ENDS_WITH_SPACE = /[^\s>](?:&nbsp;|\u{a0})(?:<\/\w+>)*$/u;

/** What never was a letter of plain text is put into the nearest words. */
export const typedTextOf = (html: string): string =>
  isTypedText(html)
    ? html.slice(`${TYPED}<p>`.length, -'</p>'.length).replace(CODED, (code) => CHARACTERS[code]!)
    : plainTextOf(html) + (ENDS_WITH_SPACE.test(html) ? ' ' : '');
