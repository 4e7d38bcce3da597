/**
 * The only place that moves the keyboard's focus. It goes where the user's last click or key leads, and only until they go
 * elsewhere: what comes by itself takes the focus from nobody.
 */
import { flushSync } from 'react-dom';

/** Each click and each key is a step. Keys for a letter that is on its way (`typedAhead.ts`) never get here. */
let steps = 0;
/** The event that tells of one. What is drawn because of it is there before the browser is done with it. */
let happening: Event | undefined;
/** One whose consequences are drawn later. */
let current: number | undefined;
let isFollowing = false;
/** Where the keyboard goes on after a click in passing, or one that has opened a menu. */
let workplace: HTMLElement | null = null;

/** Of the keys that an input method takes, only the word tells that it makes of them. */
const STEPS = ['keydown', 'compositionupdate', 'pointerdown'];
/** What else of the user's doing may lead somewhere, and belongs to the step before it. */
const PARTS_OF_STEPS = [
  'keypress',
  'keyup',
  'beforeinput',
  'input',
  'compositionend',
  'change',
  'submit',
  'pointermove',
  'pointerup',
  'mousedown',
  'mouseup',
  'click',
  'auxclick',
  'dblclick',
  'contextmenu',
  'cut',
  'paste',
  'dragstart',
  'drop',
  'dragend',
  'focusin',
  'focusout',
];
const MODIFIERS: ReadonlySet<string> = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta']);
/** A blank presses the button that has the focus. */
export const isSign = ({ key, ctrlKey, metaKey, target }: KeyboardEvent) =>
  key.length === 1 && !ctrlKey && !metaKey && !(key === ' ' && target instanceof HTMLButtonElement);
/** The last step was a letter. In a field, the next one may be meant for the same word. */
let isInWord = false;
let isByKey = false;
let lastStepMs = -Infinity;
type TornWordListener = (isWriting: boolean) => void;
const tornWords = new Set<TornWordListener>();

/**
 * Hears when a field or a dialog goes by itself, as after an answer, while somebody types there. A dialog without a field
 * gets no words, but perhaps a key that was meant for what lies below.
 */
export const onTornWord = (listener: TornWordListener): void => void tornWords.add(listener);

/** From now on this module knows what the user does. Without that, as in a test of a single view, all counts as theirs. */
export function followSteps(page: Document): () => void {
  isFollowing = true;
  const take = (event: Event) => {
    const isStep = STEPS.includes(event.type) && !MODIFIERS.has((event as KeyboardEvent).key);
    if (isStep) {
      steps++;
      lastStepMs = event.timeStamp;
      isByKey = event.type !== 'pointerdown';
      isInWord = event.type === 'compositionupdate' || (event.type === 'keydown' && isSign(event as KeyboardEvent));
      notePlace(page, event);
    }
    // Of what a script presses, the consequences are drawn after it.
    if (!event.isTrusted) goOnWith(steps);
    // A click may move the focus, which is another event within it.
    else if (!isHappening()) happening = event;
  };
  const types = [...STEPS, ...PARTS_OF_STEPS];
  for (const type of types) page.addEventListener(type, take, true);
  page.addEventListener('mousedown', keepWorking);
  page.addEventListener('click', goOnWorking);
  return () => {
    for (const type of types) page.removeEventListener(type, take, true);
    page.removeEventListener('mousedown', keepWorking);
    page.removeEventListener('click', goOnWorking);
    isFollowing = false;
  };
}

function notePlace({ activeElement: at }: Document, { type, target }: Event): void {
  if (at?.closest('[role="menu"]')) return;
  const isKept = at?.matches(FIELD) || (type === 'pointerdown' && isBeside(target) && !isNowhere());
  workplace = isKept ? (at as HTMLElement) : null;
}

/** Where somebody was at work when the menu that is open now, or closes, was opened in passing. */
export const placeBeforeMenu = (): HTMLElement | null => (workplace?.isConnected ? workplace : null);

const FIELD = 'input, textarea, [contenteditable]:not([contenteditable="false"])';
/** Also a choice takes letters: they lead to what begins with them. No letter that is typed there is a key of the view. */
export const TAKES_LETTERS = `${FIELD}, select`;
export const isInField = (target: Element): boolean => target.closest(TAKES_LETTERS) !== null;
export const isWriting = (): boolean => document.activeElement?.matches(FIELD) === true;

const placeInPassing = (target: EventTarget | null) =>
  target instanceof Element ? target.closest('[data-in-passing]') : null;
/** Whoever clicks there goes on with what they were at, whatever that was. */
const isBeside = (target: EventTarget | null) => placeInPassing(target)?.matches('[data-in-passing="always"]') === true;

/**
 * Buttons in a place with `data-in-passing` leave the keyboard to whoever is writing, and those beside all work, such as the
 * title bar's, to everybody. Within one dialog a click leaves the field, which may take over what was typed only then.
 */
function keepWorking(event: MouseEvent): void {
  const button = event.target instanceof Element && event.target.closest('button');
  const place = button && placeInPassing(button);
  if (!place || !(isWriting() || (isBeside(button) && !isNowhere()))) return;
  const dialog = place.closest('[role="dialog"], [role="alertdialog"]');
  if (!dialog?.contains(document.activeElement)) event.preventDefault();
}

/**
 * A click on nothing would leave the keyboard nowhere, or within a dialog with what is around the field in which somebody
 * writes. Marked words can be copied.
 */
function goOnWorking({ target }: MouseEvent): void {
  const at = document.activeElement;
  const dialog = workplace?.closest('[role="dialog"], [role="alertdialog"]');
  const isOnNothing =
    at === document.body
      ? placeInPassing(target) !== null
      : at !== workplace && dialog?.contains(at) && at?.contains(workplace);
  if (isOnNothing && document.getSelection()?.isCollapsed) workplace?.focus({ preventScroll: true });
}

/** Until this task ends. */
function goOnWith(step: number | undefined): void {
  happening = undefined;
  current = step;
  const end = () => void (current = undefined);
  if ('scheduler' in globalThis) void scheduler.postTask(end, { priority: 'user-blocking' });
  else setTimeout(end);
}

const isHappening = () => happening !== undefined && happening.eventPhase !== happening.NONE;

/** Before their first step, the page itself is what they asked for. Without one, what happens now happens by itself. */
const isByUser = () => !isFollowing || steps === 0 || isHappening() || current === steps;

/** Whether the last thing that the user did was to type a word, so shortly ago. */
export const hasJustWritten = (withinMs: number): boolean => isInWord && performance.now() - lastStepMs < withinMs;

/** Whether the user's last step was a key. */
export const isStepByKey = (): boolean => isByKey;

/** Something comes by itself while somebody is in the middle of a word. Its blank would press the button that it finds. */
export const isTypingOn = (): boolean => isInWord && !isByUser();

const isNowhere = () => {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.closest('[inert]') !== null;
};

interface Focusable {
  focus(options?: FocusOptions): void;
}

/**
 * Moves the focus for the step that is under way. What comes by itself only gets it when nobody has it, as when the control
 * that had it is gone. Also a `ref`, for what has the focus from the start.
 */
export function moveFocus(target: Focusable | null | undefined, options?: FocusOptions): void {
  if (isByUser() || isNowhere()) target?.focus(options);
}

/** Marks the words of a field, so that the next ones take their place. To the browser that moves the focus too. */
export function selectWords(field: HTMLInputElement | null | undefined): void {
  moveFocus(field);
  if (field && field === document.activeElement) field.select();
}

/** An editor that has just got the focus shows its cursor where it stood. */
export function restoreCursor(editor: Focusable & { hasFocus(): boolean }): void {
  if (editor.hasFocus()) editor.focus();
}

/** What goes away, by whomever, leaves the focus to `heir` if it has it. */
export function leaveFocus(leaving: Element | null, heir: Focusable | null | undefined, options?: FocusOptions): void {
  const isLeft = leaving?.contains(document.activeElement) === true;
  // No letter that is typed in a dialog is meant for the mail below.
  const dialog = leaving?.ariaModal === 'true' ? leaving : null;
  const isForWords = isWriting() || dialog?.querySelector(FIELD) != null;
  if (isLeft && (isForWords || dialog) && isTypingOn()) tornWords.forEach((tell) => tell(isForWords));
  if (isLeft || isNowhere()) heir?.focus(options);
}

/**
 * A modal dialog has the keyboard however it came. If nobody asked for it at this moment, its frame gets the keys that were
 * meant for something else, and none of its buttons.
 */
export function focusModal(frame: HTMLElement, landing: HTMLElement): void {
  (isByUser() ? landing : frame).focus();
}

export interface FocusClaim {
  /** Whether the user has done nothing since. */
  holds(): boolean;
  /** What is drawn until this task ends may take the focus as if it had been there at once. */
  resume(): void;
  /** Draws what was waited for, in the same way. */
  fulfil(draw: () => void): void;
}

function claimOf(step: number | undefined): FocusClaim {
  const holds = () => !isFollowing || step === steps;
  // One that does not hold draws as by itself, also in the middle of another step.
  const resume = () => goOnWith(holds() ? step : undefined);
  const fulfil = (draw: () => void) => {
    resume();
    if (holds()) flushSync(draw);
    else draw();
  };
  return { holds, resume, fulfil };
}

/** To be called at the click or key, by whatever takes its time until there is something to focus. */
export const claimFocus = (): FocusClaim => claimOf(isByUser() ? steps : undefined);

/** For what comes by itself, though it may come in the middle of a step. */
export const NO_CLAIM = claimOf(undefined);

/** For what the user does outside of this page and means here, as in the application's menu or in a notification. */
export function asStep(draw: () => void): void {
  goOnWith(++steps);
  flushSync(draw);
}
