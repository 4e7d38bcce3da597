/** Keeps a dropped file from navigating the window away, which would lose whatever is being written in it. */

const dropZones = new Set<Element>();

/** Lets `element` and everything inside it take dropped files. Returns what ends that. */
export function registerDropZone(element: Element | null | undefined): () => void {
  if (!element) return () => {};
  dropZones.add(element);
  return () => void dropZones.delete(element);
}

function isInDropZone(target: EventTarget | null): boolean {
  if (!(target instanceof Node)) return false;
  for (const zone of dropZones) if (zone.contains(target)) return true;
  return false;
}

function refuseFileDrop(event: Event): void {
  const { dataTransfer } = event as DragEvent;
  if (!dataTransfer?.types.includes('Files') || isInDropZone(event.target)) return;
  event.preventDefault();
  try {
    dataTransfer.dropEffect = 'none';
  } catch {
    // The cancelled event alone already keeps the window where it is.
  }
}

// Some engines decide at the drag, others at the drop, so both are refused.
const FILE_DRAG_EVENTS = ['dragover', 'drop'];

export function installDropNavigationGuard(target: EventTarget): () => void {
  for (const name of FILE_DRAG_EVENTS) target.addEventListener(name, refuseFileDrop);
  return () => {
    for (const name of FILE_DRAG_EVENTS) target.removeEventListener(name, refuseFileDrop);
  };
}
