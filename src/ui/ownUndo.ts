/**
 * The browser keeps one list of changes for all fields of a page. Whoever asks for undo once too often would lose what they
 * wrote in another field, perhaps unseen.
 */
export function undoOnlyWhereWritten(page: Document): void {
  const guard = (event: InputEvent) => {
    const isStep = event.inputType === 'historyUndo' || event.inputType === 'historyRedo';
    if (!isStep || textAround(event.target) === textAround(page.activeElement)) return;
    event.preventDefault();
    // The editor of a letter would take its own step.
    event.stopPropagation();
  };
  page.addEventListener('beforeinput', guard, true);
}

/** A letter with the message that it answers is one text. */
const textAround = (place: EventTarget | null) =>
  place instanceof Element ? (place.closest('[contenteditable="true"]') ?? place) : null;
