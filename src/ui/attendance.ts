/** Whether somebody is at this window. What costs them something, or sends a letter away, waits for that. */

const DEEDS = ['keydown', 'compositionupdate', 'pointerdown', 'pointermove', 'wheel', 'click'] as const;
/** The first thing that one does may well lead away from what is open. */
const MOMENT_MS = 1000;

let isFollowing = false;
let wasAnybodyHere = false;
/** Where the pointer was last, on the screen. A window that comes up below it is told of one too. */
let pointerPlace: string | undefined;
const waiting = new Set<() => void>();

function note(event: Event): void {
  if (event.type === 'pointermove') {
    const { screenX, screenY } = event as PointerEvent;
    const before = pointerPlace;
    pointerPlace = `${screenX} ${screenY}`;
    if (before === undefined || before === pointerPlace) return;
  }
  wasAnybodyHere = true;
  for (const begin of waiting) begin();
  waiting.clear();
}

/** Also for each letter: the page hears nothing of a pointer within one. */
export function followDeeds(place: Document | null): () => void {
  isFollowing ||= place === document;
  const listening = { capture: true, passive: true };
  for (const deed of DEEDS) place?.addEventListener(deed, note, listening);
  return () => {
    for (const deed of DEEDS) place?.removeEventListener(deed, note, listening);
    isFollowing &&= place !== document;
  };
}

/** False while the window may have opened by itself. Where nobody follows, as in a test of a single view, all is the user's. */
export const hasBeenUsed = (): boolean => wasAnybodyHere || !isFollowing;

/** Calls a moment after the next thing that somebody does here, unless the returned function is called before. */
export function onceSomebodyIsHere(then: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const begin = () => void (timer = setTimeout(then, MOMENT_MS));
  if (isFollowing) waiting.add(begin);
  else begin();
  return () => {
    waiting.delete(begin);
    clearTimeout(timer);
  };
}
