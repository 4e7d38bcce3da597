/** Letters save themselves before their window goes. Of all else the main process asks what would be lost. */

export const UNSAVED_WORK_EVENT = 'tavren:unsaved-work';

/** Comes with the event, for the name of each thing. */
export type NameUnsaved = (name: string) => void;

/** Runs in the page, and answers the names. */
export const ASK_FOR_UNSAVED_WORK = `(() => {
  const names = [];
  window.dispatchEvent(new CustomEvent('${UNSAVED_WORK_EVENT}', { detail: (name) => void names.push(name) }));
  return names;
})()`;
