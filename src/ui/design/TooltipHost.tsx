/**
 * Tooltips for the whole window. An element asks for one with `data-tooltip` and, if it has a key,
 * `data-tooltip-shortcut`; one listener serves them all, so a list of thousands of buttons costs nothing.
 * A tooltip repeats or adds to what its element is called: nothing may be learnt from it alone.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';

const SHOW_AFTER_MS = 500;
/** A pointer that goes from one button to the next is reading: the next tooltip comes at once. */
const STAYS_WARM_MS = 400;
const GAP_PX = 6;
const MARGIN_PX = 8;

interface ShownTooltip {
  owner: HTMLElement;
  text: string;
  shortcut: string | undefined;
}

const ownerOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-tooltip]') : null;

export function TooltipHost() {
  const [shown, setShown] = useState<ShownTooltip | null>(null);
  const boxRef = useRef<HTMLDivElement>(null);

  useEffect(() => watchTooltipOwners(setShown), []);

  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box || !shown) return;
    const owner = shown.owner.getBoundingClientRect();
    const { width, height } = box.getBoundingClientRect();
    const centred = owner.left + (owner.width - width) / 2;
    const fitsBelow = owner.bottom + GAP_PX + height + MARGIN_PX <= window.innerHeight;
    box.style.left = `${Math.max(MARGIN_PX, Math.min(centred, window.innerWidth - width - MARGIN_PX))}px`;
    box.style.top = `${fitsBelow ? owner.bottom + GAP_PX : owner.top - GAP_PX - height}px`;
  }, [shown]);

  if (!shown) return null;
  return (
    <div ref={boxRef} className="tavren-tooltip" role="tooltip">
      {shown.text}
      {shown.shortcut && <kbd>{shown.shortcut}</kbd>}
    </div>
  );
}

/** Reports the tooltip to show, or null. Returns what ends the watch. */
function watchTooltipOwners(report: (shown: ShownTooltip | null) => void): () => void {
  let current: HTMLElement | null = null;
  let opening: ReturnType<typeof setTimeout> | undefined;
  let isOpen = false;
  let closedAt = -Infinity;
  let isFocusSent = false;

  const close = () => {
    clearTimeout(opening);
    if (isOpen) closedAt = performance.now();
    isOpen = false;
    report(null);
  };
  const open = (owner: HTMLElement) => {
    const { tooltip, tooltipShortcut } = owner.dataset;
    if (!tooltip || !owner.isConnected || owner.getAttribute('aria-expanded') === 'true') return;
    isOpen = true;
    report({ owner, text: tooltip, shortcut: tooltipShortcut });
  };
  const approach = (owner: HTMLElement | null, delayMs: number) => {
    if (owner === current) return;
    current = owner;
    close();
    if (owner) opening = setTimeout(open, delayMs, owner);
  };

  const ending = new AbortController();
  const listen = <Name extends keyof DocumentEventMap>(name: Name, listener: (event: DocumentEventMap[Name]) => void) =>
    document.addEventListener(name, listener, { capture: true, passive: true, signal: ending.signal });

  listen('pointerover', ({ target, pointerType }) => {
    if (pointerType === 'touch') return;
    const isWarm = isOpen || performance.now() - closedAt < STAYS_WARM_MS;
    approach(ownerOf(target), isWarm ? 0 : SHOW_AFTER_MS);
  });
  listen('focusin', ({ target }) => {
    // Focus that only comes back, from a menu or a dialog, asks for nothing.
    if (isFocusSent && target instanceof Element && target.matches(':focus-visible')) approach(ownerOf(target), 0);
  });
  listen('focusout', () => approach(null, 0));
  listen('pointerdown', close);
  listen('scroll', close);
  listen('keydown', ({ key }) => {
    close();
    isFocusSent = key === 'Tab' || key.startsWith('Arrow');
  });
  return () => {
    ending.abort();
    clearTimeout(opening);
  };
}
