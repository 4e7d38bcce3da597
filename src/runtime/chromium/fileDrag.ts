/**
 * Files dragged out of a window. The browser starts the system's own drag when the user moves something draggable, so
 * something draggable lies over the page for a moment, unseen and with the files in it.
 */
import type { FileDrag } from '../desktop.ts';
import type { Session } from './devtools.ts';
import { callSource } from './source.ts';

export interface DraggedPage {
  session: Session;
  /** The runtime's own script world in the top frame. */
  contextId: number;
  /**
   * A session for one command. What the browser gets from a session that lasts it takes for a test, and moves such a
   * drag inside the page alone.
   */
  sendOnce(method: string, params: object): Promise<void>;
}

/** The field that holds the files, as the page's end keeps it. */
interface FileOffer extends HTMLInputElement {
  /** Whether the user still holds the mouse button: known when the mouse next moves over the page. */
  isHeld: Promise<boolean>;
  hasBegun: Promise<boolean>;
  withdraw(): void;
}

/** Runs beside the page. */
async function offerFiles(image: string): Promise<FileOffer> {
  const PATIENCE_MS = 10_000;
  const REFUSED_WITHIN_MS = 50;
  const icon = new Image();
  icon.src = image;
  await icon.decode();
  const focused = document.activeElement;
  const cover = document.createElement('div');
  cover.draggable = true;
  cover.style.cssText = 'position: fixed; inset: 0; z-index: 2147483647';
  const input = Object.assign(document.createElement('input'), { type: 'file', multiple: true, hidden: true });
  // No script of the page sees into it.
  cover.attachShadow({ mode: 'closed' }).append(input);

  const held = Promise.withResolvers<boolean>();
  const begun = Promise.withResolvers<boolean>();
  const giveUp = () => {
    held.resolve(false);
    begun.resolve(false);
  };
  const follow = (event: MouseEvent) => {
    if (event.type === 'mouseup' || !(event.buttons & 1)) return giveUp();
    // The browser begins no drag while the pointer is elsewhere.
    const { clientX: x, clientY: y } = event;
    if (x >= 0 && y >= 0 && x < innerWidth && y < innerHeight) held.resolve(true);
  };
  const stopFollowing = () => {
    clearTimeout(patience);
    for (const type of ['mousemove', 'mouseup'] as const) window.removeEventListener(type, follow, true);
    // The press on the cover took the focus along.
    if (document.activeElement === document.body && focused instanceof HTMLElement) {
      focused.focus({ preventScroll: true });
    }
  };
  const withdraw = () => {
    stopFollowing();
    cover.remove();
  };
  for (const type of ['mousemove', 'mouseup'] as const) window.addEventListener(type, follow, true);
  const patience = setTimeout(giveUp, PATIENCE_MS);

  cover.addEventListener('dragstart', (event) => {
    event.stopPropagation();
    const { dataTransfer } = event;
    for (const file of input.files ?? []) dataTransfer!.items.add(file);
    dataTransfer!.effectAllowed = 'copy';
    dataTransfer!.setDragImage(icon, 0, 0);
    // One that the browser refuses ends at once.
    setTimeout(() => begun.resolve(true), REFUSED_WITHIN_MS);
    // The cover stays: the browser gives no page what a page has let go, so nothing below may seem to take it.
    setTimeout(stopFollowing);
  });
  cover.addEventListener('dragend', (event) => {
    begun.resolve(event.dataTransfer?.dropEffect !== 'none');
    setTimeout(withdraw);
  });
  document.documentElement.append(cover);
  return Object.assign(input, { isHeld: held.promise, hasBegun: begun.promise, withdraw });
}

/** False when the user has let go of the mouse button before. */
export async function startFileDrag(page: DraggedPage, { files, image }: FileDrag): Promise<boolean> {
  const { session, contextId, sendOnce } = page;
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    contextId,
    expression: callSource(offerFiles, image),
    awaitPromise: true,
  });
  if (exceptionDetails) throw new Error('The page took no files to drag');
  const { objectId } = result;
  const ask = async (name: 'isHeld' | 'hasBegun') => {
    const answer = await session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: `function () { return this.${name}; }`,
      awaitPromise: true,
      returnByValue: true,
    });
    return answer.result.value === true;
  };
  let hasBegun = false;
  try {
    await session.send('DOM.setFileInputFiles', { files, objectId });
    if (await ask('isHeld')) {
      // The user presses the button already. Now the cover knows it too, and their next movement drags it.
      const at = { x: 1, y: 1, button: 'left', buttons: 1, clickCount: 1 };
      await sendOnce('Input.dispatchMouseEvent', { type: 'mousePressed', ...at });
      hasBegun = await ask('hasBegun');
    }
    return hasBegun;
  } finally {
    if (!hasBegun) {
      session.tell('Runtime.callFunctionOn', { objectId, functionDeclaration: 'function () { this.withdraw(); }' });
    }
    session.tell('Runtime.releaseObject', { objectId });
  }
}
