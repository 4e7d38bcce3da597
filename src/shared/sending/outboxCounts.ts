/** What the outbox says of itself in numbers: how many letters wait, and for how long. */

export interface OutboxCounts {
  waiting: number;
  failed: number;
  uncertain: number;
  held: number;
}

export function splitOutboxCounts(items: readonly { status: string }[]): OutboxCounts {
  const countOf = (status: string) => items.filter((item) => item.status === status).length;
  const [failed, uncertain, held] = [countOf('failed'), countOf('uncertain'), countOf('held')];
  return { waiting: items.length - failed - uncertain - held, failed, uncertain, held };
}

/** Whether the server has had too many requests. */
export const isRateLimited = (reason: unknown): reason is string =>
  typeof reason === 'string' && /^http_429(?!\d)/.test(reason);

/** Whoever asks for more has made a mistake, and the letter would never leave. */
const LONGEST_ASKED_SECONDS = 24 * 60 * 60;

/** How long the server asked to be left alone. */
export function retryAfterSeconds(reason: unknown): number | null {
  const [, seconds] = (isRateLimited(reason) && /retry[- ](?:after|in)\D{0,3}(\d+)/i.exec(reason)) || [];
  return seconds === undefined ? null : Math.min(Number(seconds), LONGEST_ASKED_SECONDS);
}

export function retryAfterHint(reason: unknown): string | null {
  const seconds = retryAfterSeconds(reason);
  return seconds === null ? null : `Retrying in ~${seconds}s`;
}

export function formatRetryIn(ms: number): string {
  const seconds = Math.max(1, Math.ceil(ms / 1000));
  return `Retrying in ~${seconds < 120 ? `${seconds}s` : `${Math.round(seconds / 60)}m`}`;
}
