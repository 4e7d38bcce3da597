/**
 * Keeps a flood of new mail from flooding the screen: the first banners of a burst show at once, one counts the rest when it
 * is over, and only the first is heard.
 */
import type { NotificationOptions } from '../../runtime/desktop.ts';

const SHOWN_BANNERS = 3;
/** The engine tells of many letters in portions. */
const PAUSE_MS = 2000;
/** Letters that never stop coming are counted in between. */
const LONGEST_MS = 30_000;

export interface BannerBurstPorts {
  show(banner: NotificationOptions): void;
  /** A click on the banner that counts. */
  openWindow(): void;
}

export function createBannerBurst({ show, openWindow }: BannerBurstPorts) {
  let shownCount = 0;
  let restCount = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;
  let longest: ReturnType<typeof setTimeout> | undefined;

  function stop(): void {
    clearTimeout(pause);
    clearTimeout(longest);
    [shownCount, restCount, pause, longest] = [0, 0, undefined, undefined];
  }

  function end(): void {
    const count = restCount;
    stop();
    if (count === 0) return;
    const title = `${count} more new ${count === 1 ? 'conversation' : 'conversations'}`;
    show({ title, body: '', silent: true, onClick: openWindow });
  }

  return {
    show(banner: NotificationOptions): void {
      clearTimeout(pause);
      pause = setTimeout(end, PAUSE_MS);
      longest ??= setTimeout(end, LONGEST_MS);
      if (shownCount === SHOWN_BANNERS) restCount++;
      else show(shownCount++ === 0 ? banner : { ...banner, silent: true });
    },
    stop,
  };
}
