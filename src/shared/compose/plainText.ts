/** Turns a letter's markup into plain text and back, so that a letter of plain text leaves as it was typed. */
import { htmlToText } from '../../data/render/htmlToText.ts';
import { escapeHtml } from '../escapeHtml.ts';

/** An empty line begins a paragraph. Spaces that markup would swallow are kept. */
export function plainTextToEditorHtml(text: string): string {
  const paragraphs = escapeHtml(text)
    .replace(/\r\n?/g, '\n')
    .replace(/\t/g, '    ')
    .replace(/^ | (?= |$)/gm, '&nbsp;')
    .split('\n\n');
  return paragraphs.map((paragraph) => `<p>${paragraph.replaceAll('\n', '<br>')}</p>`).join('');
}

export const plainTextOf = (html: string): string => htmlToText(html).replaceAll('\u{a0}', ' ');
