/** How much an event may say. Pages refuse or cut by the same measures as the main process, and the engine shows events by them. */
import { readInOrder } from './readInOrder.ts';

export const MAX_EVENT_ATTENDEES = 50;
export const MAX_TITLE = 500;
export const MAX_LOCATION = 500;
export const MAX_NOTES = 20_000;
export const MAX_GUEST_NAME = 200;
export const MAX_GUEST_STATUS = 40;

const CONTROLS = /(?!\s)\p{Cc}/gu;
const ALL_BUT_LINE_ENDS = /(?!\n)[\p{Cc}\u{2028}\u{2029}]/gu;

/** Cleaning a clean text changes nothing, so an event that nobody touched comes back as it was given. */
export function cleanEventText(text: string, most: number, hasLines = false): string {
  const inOrder = readInOrder(text);
  const clean = hasLines
    ? inOrder.replace(/\r\n?/g, '\n').replace(/\t/g, ' ').replace(ALL_BUT_LINE_ENDS, '')
    : inOrder.replace(CONTROLS, '').replace(/\s+/g, ' ');
  return clean
    .trim()
    .slice(0, most)
    .replace(/[\u{d800}-\u{dbff}]$/u, '')
    .trim();
}

/** Whether somebody can be invited by it. */
export function isPlausibleEmail(text: string): boolean {
  const address = text.trim();
  const [local, domain, ...more] = address.split('@');
  return (
    address.length <= 254 &&
    !/[\s\p{C}]/u.test(address) &&
    !!local &&
    !!domain &&
    more.length === 0 &&
    domain.includes('.') &&
    !domain.startsWith('.') &&
    !domain.endsWith('.')
  );
}
