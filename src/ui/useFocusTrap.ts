/** Keeps the keyboard inside a modal dialog while it is open, and gives focus back to whatever opened it. */
import { useEffectEvent, useLayoutEffect, type RefObject } from 'react';
import { focusModal, leaveFocus, moveFocus } from './focus.ts';

export interface FocusTrapOptions {
  active?: boolean;
  /** Called for Escape. Without it the dialog's own Escape handling stays in charge. */
  onClose?: () => void;
  initialFocus?: RefObject<HTMLElement | null>;
}

const FOCUSABLE = [
  'a[href]',
  'button:enabled',
  'input:enabled:not([type="hidden"])',
  'select:enabled',
  'textarea:enabled',
  'summary',
  'iframe',
  '[contenteditable]:not([contenteditable="false"])',
  '[tabindex]',
].join(',');

const isReachable = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  !element.closest('[hidden], [inert]') &&
  // Not every engine that runs this can tell; an element counts as visible until one says otherwise.
  element.checkVisibility?.({ visibilityProperty: true }) !== false;

const focusableIn = (container: HTMLElement) =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isReachable);

/** A list of tabs hands the focus on to the one that has it, and of a choice the keyboard reaches only what is chosen. */
const PASSED_OVER = '[role="tablist"]:focus-within, [role="radiogroup"]:has(:checked) [type="radio"]:not(:checked)';

function keepTabInside(event: KeyboardEvent, container: HTMLElement): void {
  const focusable = focusableIn(container).filter((element) => !element.matches(PASSED_OVER));
  const first = focusable[0];
  const last = focusable.at(-1);
  const { activeElement } = document;
  const isBeyond = (edge: HTMLElement | undefined) => {
    const side = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
    // A heading that was given the focus is no stop of its own, and may stand after the last one.
    return edge && activeElement && (edge.compareDocumentPosition(activeElement) & side) !== 0;
  };
  const edge = event.shiftKey ? first : last;
  const isAtEdge =
    activeElement === edge || activeElement === container || !container.contains(activeElement) || isBeyond(edge);
  if (first && !isAtEdge) return;
  event.preventDefault();
  moveFocus((event.shiftKey ? last : first) ?? container);
}

/** An open list of choices holds the focus in one of its options, and Escape closes that list alone. */
const isInOpenList = ({ target }: KeyboardEvent) => target instanceof HTMLOptionElement;

interface Trap {
  container: HTMLElement;
  /** Whatever had the focus below it, or asked for it since; the latest last. */
  returnPlaces: HTMLElement[];
  takeFocus(): void;
}

/** The one on top last. It alone has the keyboard. */
const openTraps: Trap[] = [];
/** A menu that is open below wants the focus back at once, and would never stop. */
let isTakingFocus = false;

/** What opens out of a dialog, such as a menu, stands after it in the page; all that the dialog covers stands before it. */
const isBelow = (container: HTMLElement, element: Node) =>
  element.isConnected &&
  !container.contains(element) &&
  (container.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;

/** What has opened the dialog, and before it what it stands in: that is still there when the dialog has made it needless. */
export function placesAround(opener: EventTarget | null): HTMLElement[] {
  if (!(opener instanceof HTMLElement) || opener === document.body) return [];
  const places = [opener];
  for (let around = opener.parentElement; around; around = around.parentElement) {
    if (around.hasAttribute('tabindex')) places.unshift(around);
  }
  return places;
}

function close(trap: Trap): void {
  const { container, returnPlaces } = trap;
  const above = openTraps[openTraps.indexOf(trap) + 1];
  openTraps.splice(openTraps.indexOf(trap), 1);
  if (above) {
    above.returnPlaces.unshift(...returnPlaces);
    return;
  }
  leaveFocus(
    container,
    returnPlaces.findLast((place) => place.isConnected && !container.contains(place)),
  );
  const { activeElement } = document;
  if (activeElement === document.body || container.contains(activeElement)) openTraps.at(-1)?.takeFocus();
}

/** The dialog on top gives the focus there as it closes. False where there is none. */
export function returnFocusTo(place: HTMLElement | null): boolean {
  if (place) openTraps.at(-1)?.returnPlaces.push(place);
  return openTraps.length > 0;
}

export function useFocusTrap(containerRef: RefObject<HTMLElement | null>, options: FocusTrapOptions = {}): void {
  const { active = true, onClose, initialFocus } = options;

  const handleKey = useEffectEvent((event: KeyboardEvent, container: HTMLElement) => {
    if (event.key === 'Tab') keepTabInside(event, container);
    if (event.key !== 'Escape' || !onClose || isInOpenList(event)) return;
    event.preventDefault();
    onClose();
  });
  const landingIn = useEffectEvent(
    (container: HTMLElement) => initialFocus?.current ?? focusableIn(container)[0] ?? container,
  );

  useLayoutEffect(() => {
    const container = containerRef.current;
    if (!active || !container) return;
    const opener = document.activeElement;
    let lastInside: HTMLElement | undefined;
    const land = () => {
      const landing = landingIn(container);
      if (landing.isConnected) focusModal(container, landing);
    };
    const trap: Trap = {
      container,
      returnPlaces: placesAround(opener),
      takeFocus() {
        // It may be gone, or disabled.
        leaveFocus(document.activeElement, lastInside);
        if (!container.contains(document.activeElement)) land();
      },
    };

    const onFocusIn = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement)) return;
      if (container.contains(target)) lastInside = target;
      if (isTakingFocus || openTraps.at(-1) !== trap || !isBelow(container, target)) return;
      trap.returnPlaces.push(target);
      isTakingFocus = true;
      trap.takeFocus();
      isTakingFocus = false;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (openTraps.at(-1) !== trap) return;
      // A control that had the focus may be gone, or disabled: its keys then go to the page.
      const target = event.target as Node;
      if (container.contains(target) || isBelow(container, target)) handleKey(event, container);
    };
    // A dialog that nobody asked for takes the keys itself.
    if (!container.hasAttribute('tabindex')) container.tabIndex = -1;
    openTraps.push(trap);
    land();
    // In the capture phase, so that no inner handler can move focus out first.
    document.addEventListener('keydown', onKeyDown, true);
    document.addEventListener('focusin', onFocusIn);
    return () => {
      document.removeEventListener('keydown', onKeyDown, true);
      document.removeEventListener('focusin', onFocusIn);
      close(trap);
    };
  }, [active, containerRef]);
}
