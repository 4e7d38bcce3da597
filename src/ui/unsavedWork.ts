/** What would be lost with this window, and can't be saved without its user. */
import { UNSAVED_WORK_EVENT, type NameUnsaved } from '../shared/unsavedWork.ts';

type Names = () => readonly string[];

const all = new Set<Names>();
/** What a question before the window goes would name. */
export const namesOfAll = () => [...all].flatMap((names) => names());

/** To be called when something is begun, and as often as it is. From then on `names` says what of it is unsaved. */
export const watchUnsaved = (names: Names): void => void all.add(names);

/** From now on the window asks before it goes. */
export function askBeforeLeaving(page: Window): void {
  page.addEventListener('beforeunload', (event) => {
    if (namesOfAll().length > 0) event.preventDefault();
  });
  page.addEventListener(UNSAVED_WORK_EVENT, (event) => {
    for (const name of namesOfAll()) (event as CustomEvent<NameUnsaved>).detail(name);
  });
}
