/** Puts the answered letter below the answer. */
import { escapeHtml } from '../../../shared/escapeHtml.ts';
import type { SourceMessage } from '../draft.ts';
import { plainTextOf } from './plainText.ts';
import { directionAttribute } from './textDirection.ts';

/** The answer would lose what was written. */
export class EmptyQuoteError extends Error {
  override readonly name = 'EmptyQuoteError';
}

export interface QuotedLetter {
  html: string;
  /** Made when it is asked for: a long letter takes its time. */
  readonly text: string;
}

/** In the language of the line that it stands in, which is sent. A date that is already written for people stays as it is. */
function humanDate(date: string): string {
  const time = new Date(date);
  if (!/^\d{4}-\d\d-\d\dT/.test(date) || Number.isNaN(time.getTime())) return date;
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  const english = /^en\b/.test(locale) ? locale : 'en';
  return time.toLocaleString(english, { dateStyle: 'full', timeStyle: 'short', hourCycle: 'h23' });
}

export const attributionLine = ({ date, from }: SourceMessage): string => `On ${humanDate(date)}, ${from} wrote:`;

function requireBody({ sourceHadBody, bodyHtml }: SourceMessage): void {
  if (sourceHadBody && !bodyHtml.trim()) {
    throw new EmptyQuoteError('The message had a body but the quote is empty');
  }
}

/**
 * What a style draws above the quote would lie over the answer. To its sides and below, letters are often larger than the box
 * that holds them.
 */
const withUpperEdge = (html: string) =>
  /\sstyle=|<(?:math|svg)\b/i.test(html) ? `<div style="clip-path: inset(0 -9999px -999999px)">${html}</div>` : html;

export function buildQuotedReply(source: SourceMessage): QuotedLetter {
  requireBody(source);
  const { date, bodyHtml } = source;
  const line = attributionLine(source);
  const direction = directionAttribute(bodyHtml);
  return {
    html: `<p>${escapeHtml(line)}</p><blockquote data-source-date="${escapeHtml(date)}"${direction}>${withUpperEdge(bodyHtml)}</blockquote>`,
    get text() {
      return [
        line,
        ...plainTextOf(bodyHtml)
          .split('\n')
          .map((quoted) => `> ${quoted}`),
      ].join('\n');
    },
  };
}

export function buildForwardBody(source: SourceMessage): QuotedLetter {
  requireBody(source);
  const { from, date, subject, to = [], cc = [], bodyHtml } = source;
  const head = [
    '---------- Forwarded message ----------',
    `From: ${from}`,
    `Date: ${humanDate(date)}`,
    `Subject: ${subject}`,
    ...(to.length > 0 ? [`To: ${to.join(', ')}`] : []),
    ...(cc.length > 0 ? [`Cc: ${cc.join(', ')}`] : []),
  ];
  const headHtml = head.map(escapeHtml).join('<br>');
  const direction = directionAttribute(bodyHtml);
  const quoted = withUpperEdge(bodyHtml);
  const content = direction ? `<div${direction}>${quoted}</div>` : quoted;
  return {
    html: `<div data-source-date="${escapeHtml(date)}"><p>${headHtml}</p>${content}</div>`,
    get text() {
      return `${head.join('\n')}\n\n${plainTextOf(bodyHtml)}`;
    },
  };
}
