/** Keeps the keyboard inside a modal dialog while it is open, and gives focus back to whatever opened it. */
import { useEffectEvent, useLayoutEffect, type RefObject } from 'react';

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

function keepTabInside(event: KeyboardEvent, container: HTMLElement): void {
  const focusable = focusableIn(container);
  const first = focusable[0];
  const last = focusable.at(-1);
  const { activeElement } = document;
  const isAtEdge =
    activeElement === (event.shiftKey ? first : last) ||
    activeElement === container ||
    !container.contains(activeElement);
  if (first && !isAtEdge) return;
  event.preventDefault();
  ((event.shiftKey ? last : first) ?? container).focus();
}

/** An open list of choices holds the focus in one of its options, and Escape closes that list alone. */
const isInOpenList = ({ target }: KeyboardEvent) => target instanceof HTMLOptionElement;

/** The one on top last. */
const openTraps: HTMLElement[] = [];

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
    const landing = landingIn(container);
    if (landing.isConnected) landing.focus();

    const onKeyDown = (event: KeyboardEvent) => {
      // A control that had the focus may be gone, or disabled: its keys then go to the page.
      const isLost = event.target === document.body && openTraps.at(-1) === container;
      if (isLost || container.contains(event.target as Node)) handleKey(event, container);
    };
    openTraps.push(container);
    // In the capture phase, so that no inner handler can move focus out first.
    document.addEventListener('keydown', onKeyDown, true);
    return () => {
      document.removeEventListener('keydown', onKeyDown, true);
      openTraps.splice(openTraps.indexOf(container), 1);
      if (opener instanceof HTMLElement && opener.isConnected) opener.focus();
    };
  }, [active, containerRef]);
}
