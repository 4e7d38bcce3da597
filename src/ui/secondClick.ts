/**
 * The second click of a double click comes before anybody can have seen what the first one changed. Where that put another
 * thing under the pointer, or another conversation behind the same button, it does nothing. Up to the desktop's own limit for
 * a double click it still may do the same to the next one, as when somebody archives mail after mail.
 */

const UNSEEN_MS = 200;
/** No desktop waits longer for the second click. */
const LONGEST_DOUBLE_CLICK_MS = 5000;
/** A hand that clicks twice does not keep quite still. */
const STILL_PX = 10;

const THING =
  'a, button, summary, input, select, textarea, [contenteditable], [role="button"], [role="option"], [role="treeitem"], [role^="menuitem"]';
const LIST = 'ul, ol, [role="listbox"], [role="list"]';
const PARTS_OF_CLICK = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'];

/** What a control does, and to what, where it stays the same for one after another: `data-acts-on` names that. */
function meaningOf(target: EventTarget | null) {
  const element = target instanceof Element ? target : null;
  const thing = element?.closest(THING);
  return { thing, actsOn: element?.closest<HTMLElement>('[data-acts-on]')?.dataset['actsOn'] };
}

/** Rows keep their place under a pointer, so between two of one list the user has scrolled. */
const areRowsOfOneList = (one: Element | null | undefined, other: Element | null | undefined) =>
  one?.role === 'option' && one.isConnected && other?.role === 'option' && one.parentElement === other.parentElement;

/** What a control does. In a list its name may also say which of the items is meant, and its icon does not. */
function kindOf(thing: Element, list: Element | null): string {
  if (thing.role === 'option') return thing.role;
  const icon = list && thing.querySelector<SVGElement>('[data-icon]')?.dataset['icon'];
  return icon ?? thing.ariaLabel ?? thing.textContent;
}

function readPress(event: PointerEvent) {
  const meaning = meaningOf(event.target);
  const { thing } = meaning;
  const list = thing?.closest(LIST) ?? null;
  // All as it was when it was pressed: what that changes comes after.
  return { event, ...meaning, list, kind: thing && kindOf(thing, list), focused: document.activeElement };
}
type Press = ReturnType<typeof readPress>;

/** An equal control has come to where the first was. Whoever was led elsewhere by that, as into a letter, goes on there. */
function goesOn(first: Press, { kind, list, focused }: Press): boolean {
  const isInPlace = focused === first.focused || focused === document.body || first.list?.contains(focused);
  return kind === first.kind && list === first.list && isInPlace === true;
}

export function ignoreUnseenClicks(page: Window): void {
  /** The last one that did something. */
  let first: Press | undefined;
  let isSecond = false;
  let isMissed = false;
  let missedAtMs = -Infinity;
  /** Lies on another thing than the first. Only the next event tells whether both are one double click. */
  let held: Press | undefined;

  const isNear = ({ event }: Press, next: MouseEvent) =>
    Math.hypot(next.clientX - event.clientX, next.clientY - event.clientY) <= STILL_PX;
  const msSince = ({ event }: Press, next: MouseEvent) => next.timeStamp - event.timeStamp;

  function isElsewhere(press: Press): boolean {
    const { event, thing } = press;
    if (!first || event.pointerType !== 'mouse' || !isNear(first, event)) return false;
    return msSince(first, event) < LONGEST_DOUBLE_CLICK_MS && thing !== first.thing && !goesOn(first, press);
  }

  function begin(event: PointerEvent): void {
    const press = readPress(event);
    isMissed = false;
    isSecond = first !== undefined && msSince(first, event) < UNSEEN_MS && isNear(first, event);
    held = !isSecond && isElsewhere(press) ? press : undefined;
    if (held) event.stopImmediatePropagation();
    else if (!isSecond) first = press;
  }

  function decide(press: Press, event: MouseEvent): void {
    held = undefined;
    // Whoever has clicked in vain and clicks again after a look means it.
    const isThird = missedAtMs > first!.event.timeStamp && event.timeStamp - missedAtMs >= UNSEEN_MS;
    isMissed = event.detail > 1 && !isThird;
    if (isMissed) return;
    first = press;
    // Now for all who wait for it. Whoever takes it wants no more of this press.
    if (press.event.target!.dispatchEvent(new PointerEvent('pointerdown', press.event))) return;
    event.stopImmediatePropagation();
    event.preventDefault();
  }

  const judge = (happened: Event) => {
    const event = happened as MouseEvent;
    // Scripts, keys and screen readers press without a pointer.
    if (!event.isTrusted || event.button !== 0 || (event.type === 'click' && event.detail === 0)) return;
    if (event.type === 'pointerdown') begin(event as PointerEvent);
    else if (held) decide(held, event);
    if (isSecond && !isMissed) {
      // Up to the click itself: the change may come while the button is down.
      const { thing, actsOn } = meaningOf(event.target);
      isMissed = !((thing === first?.thing && actsOn === first?.actsOn) || areRowsOfOneList(first?.thing, thing));
    }
    if (!isMissed) return;
    missedAtMs = event.timeStamp;
    event.stopImmediatePropagation();
    // Of a pointer that is not wanted the browser tells no more, but still moves the focus.
    if (event.type !== 'pointerdown') event.preventDefault();
  };
  for (const type of PARTS_OF_CLICK) page.addEventListener(type, judge, true);
  // Whoever presses a key in between clicks anew.
  page.addEventListener('keydown', () => (first = undefined), true);
}
