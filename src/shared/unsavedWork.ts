/** Before a window goes, the main process asks what would be lost with it. Letters save themselves, and are named when they can't. */

export const UNSAVED_WORK_EVENT = 'tavren:unsaved-work';

/** Comes with the event, for the name of each thing, or for several once they are known. */
export type NameUnsaved = (name: string | Promise<readonly string[]>) => void;

/** Runs in the page, and answers the names. */
export const ASK_FOR_UNSAVED_WORK = `(async () => {
  const names = [];
  window.dispatchEvent(new CustomEvent('${UNSAVED_WORK_EVENT}', { detail: (name) => void names.push(name) }));
  return (await Promise.all(names)).flat();
})()`;
