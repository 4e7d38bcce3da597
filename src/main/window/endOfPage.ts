/** Tells when a page has ended: after that nothing runs any more of what it was doing, also when its window shows it anew. */
import type { PageContents, Unsubscribe } from '../../runtime/desktop.ts';

const ENDS = ['load-started', 'process-gone', 'destroyed'] as const;

export function onEndOfPage(page: Pick<PageContents, 'on'>, listener: () => void): Unsubscribe {
  const stops = ENDS.map((event) => page.on(event, listener));
  return () => stops.forEach((stop) => stop());
}
