/** Before a window goes, the main process has its page save the letters that are written there. */

export const LAST_SAVE_EVENT = 'tavren:last-save';

/** Comes with the event. The window stays until the work has ended, though not for ever. */
export type LastSave = (work: Promise<void>) => void;

/** Runs in the page. */
export const ASK_FOR_LAST_SAVE = `(async () => {
  const work = [];
  window.dispatchEvent(new CustomEvent('${LAST_SAVE_EVENT}', { detail: (one) => void work.push(one) }));
  await Promise.all(work);
})()`;
