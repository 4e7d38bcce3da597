/**
 * Remembers letters that the window did not survive. A new page opens the same one first and would stop again, so from
 * then on only their words are shown, until somebody wants the whole letter.
 */
import { clearList, pageStorage, readList, writeList, writeText } from '../../storedList.ts';

/** Each has its own entry: a conversation may have hundreds. */
const DRAWN_KEY = 'tavren.letters.beingDrawn.';
const STOPPED_KEY = 'tavren.letters.wordsAlone';
const MOST = 100;
/** What holds up the browser after its first picture has done so by then. */
const SURVIVED_AFTER_MS = 10_000;

export type SurvivedLetters = ReturnType<typeof createSurvivedLetters>;

/** One for a page: what is noted as being drawn when it begins is what the page before has died of. */
export function createSurvivedLetters(storage = pageStorage()) {
  const left = Object.keys(storage ?? {}).filter((key) => key.startsWith(DRAWN_KEY));
  const stopped = new Set([...readList(STOPPED_KEY, storage), ...left.map((key) => key.slice(DRAWN_KEY.length))]);
  const write = () => writeList(STOPPED_KEY, [...stopped].slice(-MOST), storage);
  if (left.length > 0) write();
  for (const key of left) clearList(key, storage);
  /** What is drawn from then on may not be painted before the program has ended. */
  let isLeaving = false;
  window.addEventListener('pagehide', () => (isLeaving = true));

  return {
    hasStopped: (messageId: string): boolean => stopped.has(messageId),

    /** To be called before the browser lays it out. Ends by itself once it is painted, or by the returned function. */
    draw(messageId: string): () => void {
      if (isLeaving) return () => {};
      writeText(DRAWN_KEY + messageId, '', storage);
      let frame = 0;
      const end = () => {
        cancelAnimationFrame(frame);
        clearTimeout(timer);
        window.removeEventListener('pagehide', end);
        clearList(DRAWN_KEY + messageId, storage);
      };
      // A window that nobody sees paints nothing.
      let timer = document.hidden ? setTimeout(end) : undefined;
      // The first frame comes before it is painted, the second after it.
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(() => (timer = setTimeout(end)));
      });
      window.addEventListener('pagehide', end);
      return end;
    },

    /** The next page hears of it only if this one survives. */
    allow(messageId: string): void {
      stopped.delete(messageId);
      setTimeout(write, SURVIVED_AFTER_MS);
    },
  };
}

let ofPage: SurvivedLetters | undefined;
export const survivedLetters = (): SurvivedLetters => (ofPage ??= createSurvivedLetters());
