/**
 * The second click of a double click comes before anybody can have seen what the first one changed. Where that put another
 * thing under the pointer, or another conversation behind the same button, it does nothing.
 */

const UNSEEN_MS = 200;
/** A hand that clicks twice does not keep quite still. */
const STILL_PX = 10;

const THING =
  'a, button, summary, input, select, textarea, [contenteditable], [role="button"], [role="option"], [role="treeitem"], [role^="menuitem"]';
const PARTS_OF_CLICK = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'];

/** What a control acts on, where it stays the same for one after another: `data-acts-on` names that. */
const meaningOf = (target: EventTarget | null) => {
  const element = target instanceof Element ? target : null;
  return { thing: element?.closest(THING), actsOn: element?.closest<HTMLElement>('[data-acts-on]')?.dataset['actsOn'] };
};

/** Rows keep their place under a pointer, so between two of one list the user has scrolled. */
const areRowsOfOneList = (one: Element | null | undefined, other: Element | null | undefined) =>
  one?.role === 'option' && one.isConnected && other?.role === 'option' && one.parentElement === other.parentElement;

interface Press extends ReturnType<typeof meaningOf> {
  event: MouseEvent;
}

export function ignoreUnseenClicks(page: Window): void {
  let first: Press | undefined;
  let isSecond = false;
  let isMissed = false;

  const isSoonAfter = ({ event: { timeStamp, clientX, clientY } }: Press, next: MouseEvent) =>
    next.timeStamp - timeStamp < UNSEEN_MS && Math.hypot(next.clientX - clientX, next.clientY - clientY) <= STILL_PX;

  const judge = (happened: Event) => {
    const event = happened as MouseEvent;
    // Scripts, keys and screen readers press without a pointer.
    if (!event.isTrusted || event.button !== 0 || (event.type === 'click' && event.detail === 0)) return;
    const { thing, actsOn } = meaningOf(event.target);
    if (event.type === 'pointerdown') {
      isSecond = first !== undefined && isSoonAfter(first, event);
      isMissed = false;
      if (!isSecond) first = { event, thing, actsOn };
    }
    // Up to the click itself: the change may come while the button is down.
    const isSame = (thing === first?.thing && actsOn === first?.actsOn) || areRowsOfOneList(first?.thing, thing);
    isMissed ||= isSecond && !isSame;
    if (!isMissed) return;
    event.stopImmediatePropagation();
    // Of a pointer that is not wanted the browser tells no more, but still moves the focus.
    if (event.type !== 'pointerdown') event.preventDefault();
  };
  for (const type of PARTS_OF_CLICK) page.addEventListener(type, judge, true);
  // Whoever presses a key in between clicks anew.
  page.addEventListener('keydown', () => (first = undefined), true);
}
