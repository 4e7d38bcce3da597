/**
 * Where an input method puts a word together, its keys are its own: Enter accepts the word and Escape takes it back.
 * Nothing in a window or a dialog hears of them. The host sends the source text of this, ahead of all that acts on keys.
 */
export function leaveKeysToInputMethod() {
  window.addEventListener(
    'keydown',
    (event) => {
      // The first key of a word comes before its composition has begun, and is only known by this code.
      if (!event.isComposing && event.keyCode !== 229) return;
      event.stopImmediatePropagation();
      // The browser would empty a search field.
      if (event.key === 'Escape') event.preventDefault();
    },
    true,
  );
}
