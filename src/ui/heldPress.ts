/**
 * A click does what was pressed, also where that moves away before the button is up again: a bar comes, a list shifts, the
 * window changes its size. Whoever takes the pointer off it has changed their mind. Enter is for what had the focus when it
 * was pressed, and not for the button that gets it by that.
 */

const PRESSABLE =
  'button, summary, [type="checkbox"], [type="radio"], [role="button"], [role="option"], [role^="menuitem"]';

export function holdPresses(page: Document): void {
  const press = ({ target, button, pointerId }: PointerEvent) => {
    const pressed = button === 0 && target instanceof Element && target.closest(PRESSABLE);
    if (!pressed) return;
    const { left, right, top, bottom } = pressed.getBoundingClientRect();
    const follow = (event: Event) => {
      const { clientX: x, clientY: y } = event as PointerEvent;
      if (x < left || x > right || y < top || y > bottom) pressed.releasePointerCapture(pointerId);
    };
    const letGo = () => pressed.removeEventListener('pointermove', follow);
    pressed.setPointerCapture(pointerId);
    pressed.addEventListener('pointermove', follow);
    pressed.addEventListener('lostpointercapture', letGo, { once: true });
  };
  page.addEventListener('pointerdown', press, true);
  let enteredAt: EventTarget | null = null;
  const noteEnter = ({ key, repeat, target }: KeyboardEvent) => {
    if (key === 'Enter' && !repeat) enteredAt = target;
  };
  const enter = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && event.target !== enteredAt) event.preventDefault();
  };
  page.addEventListener('keydown', noteEnter, true);
  page.addEventListener('keypress', enter, true);
}
