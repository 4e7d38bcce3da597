/**
 * What a dialog window shows. These functions run inside that window, where nothing else does: the host sends their
 * source text, so each may use nothing from outside itself. Texts are set as text, never as markup.
 */
import type { commandKey, PressedKey } from '../../shared/commandKey.ts';
import type { ScreenPlace } from './shellWorld.ts';

export interface MessageBoxView {
  type: 'none' | 'info' | 'question' | 'warning' | 'error';
  title: string;
  message: string;
  detail: string;
  /** In the order in which they are shown; each answers with its own number. */
  buttons: { id: number; label: string }[];
  /**
   * Its button is drawn as the main one and gets the focus; Enter answers with this number when no
   * button has the focus.
   */
  defaultId: number;
  /**
   * Escape answers with this number, and its button stays enabled while the others wait for the
   * detail to be read.
   */
  cancelId: number;
  checkboxLabel: string;
  isChecked: boolean;
  /** Somebody may be typing who has not seen it. */
  isUnexpected: boolean;
}

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  sizeText: string;
  changedText: string;
  changedMs: number;
}

export interface FolderView {
  path: string;
  /**
   * From the outermost folder to the shown one. Backspace goes to the last but one, so the final
   * crumb has to be the folder itself.
   */
  crumbs: { name: string; path: string }[];
  entries: FolderEntry[];
  /**
   * Stands in the list in place of the usual words when no entry is shown.
   */
  failure: string;
}

export interface FileBoxView {
  isSave: boolean;
  canChooseFiles: boolean;
  canChooseFolders: boolean;
  isMultiple: boolean;
  actionLabel: string;
  fileName: string;
  places: { name: string; path: string }[];
  /**
   * Extensions come without their dot, and `*` lets every file through. The choice of filter is
   * hidden when there are fewer than two.
   */
  filters: { name: string; extensions: string[] }[];
}

/** What the dialog window tells the host. */
export type DialogMessage = { clicked?: ScreenPlace } & DialogWords;
type DialogWords =
  | { kind: 'answer'; response: number; isChecked: boolean }
  /** Meant for the field that had the keyboard before. */
  | { kind: 'typed'; press: PressedKey }
  | { kind: 'list'; path: string }
  | { kind: 'chosen'; folder: string; names: string[] }
  | { kind: 'print'; printer: string; copies: number; pages: string }
  /** A key that was pressed before there was anything to type into. */
  | { kind: 'early'; press: PressedKey }
  | { kind: 'cancelled' };

/** What both kinds of dialog draw with; `prepareDialog` leaves it in the dialog's window. */
export interface DialogTools {
  /**
   * Adds the place of the last click, unless a key was pressed since.
   */
  tell(message: DialogWords): void;
  make<Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    className?: string,
    text?: string,
  ): HTMLElementTagNameMap[Tag];
  icon(outline: string, look: Record<string, string>): SVGSVGElement;
  /** Of the window, for that much content. */
  heightFor(contentHeight: number): number;
  /** After a moment, the height that the window needs if it has not become as high as its content. */
  misfit(): Promise<number | undefined>;
  /** A click or a key so soon after the dialog appeared was meant for what was there before. */
  isDeaf(): boolean;
  /** Ends the listeners of what was drawn before, and takes nothing that was meant for it. */
  beginDrawing(): AbortSignal;
  commandKey: typeof commandKey;
  /** To be called as it comes in front of somebody who may be typing. Whoever is in it goes on. */
  turnDeaf(): void;
}

/**
 * The functions below arrive as separate source texts and share no scope, so they and the host
 * meet through these globals.
 */
declare global {
  var __tavrenDialogPost: (text: string) => void;
  var __tavrenDialogTools: DialogTools;
  var __tavrenShowFolder: (view: FolderView, fileName?: string) => void;
  var __tavrenAskReplace: (name: string) => void;
  var __tavrenTypeAhead: (key: string) => void;
}

/**
 * The colours `--info`, `--question`, `--warning` and `--error` are named after the types of a
 * message box, which builds the name from its type. A new type needs a colour in both the light
 * and the dark set.
 */
export const DIALOG_STYLE = `
  :root { --surface: #fff; --text: #1a1c21; --quiet: #545962; --line: #e7e8ea; --edge: #d3d4d7; --field: #fff; --button: #fff;
    --button-hover: #f5f5f6; --accent: #2f5bd3; --accent-hover: #2852c7; --on-accent: #fff; --foot: #f5f5f6; --row: #eeeef0;
    --info: #2b54c4; --question: #2b54c4; --warning: #845308; --error: #b02c27; color-scheme: light; }
  :root.dark { --surface: #18181b; --text: #ecedf0; --quiet: #adb1ba; --line: #2c2d31; --edge: #404247; --field: #121316;
    --button: #24262b; --button-hover: #2e3036; --accent: #476fdc; --accent-hover: #4f78e6; --foot: #131316; --row: #26272c;
    --info: #9db6fa; --question: #9db6fa; --warning: #e5b567; --error: #f2958f; color-scheme: dark; }
  * { box-sizing: border-box; }
  html, body { height: 100%; margin: 0; }
  body, [role=alertdialog] { display: flex; flex-direction: column; }
  [role=alertdialog] { flex: 1; min-height: 0; }
  body { background: var(--surface); color: var(--text); cursor: default;
    font: 13px/1.45 -apple-system, 'Segoe UI Variable Text', 'Segoe UI', Inter, 'Adwaita Sans', system-ui, sans-serif; user-select: none; -webkit-font-smoothing: antialiased; }
  main { flex: 1; min-height: 0; display: flex; gap: 16px; padding: 22px 24px 20px; }
  .icon { flex: none; width: 36px; height: 36px; border-radius: 50%; display: grid; place-items: center;
    background: color-mix(in srgb, var(--tone) 14%, transparent); color: var(--tone); }
  .icon svg { width: 20px; height: 20px; }
  .text { flex: 1; min-width: 0; display: flex; flex-direction: column; }
  h1 { margin: 6px 0 0; font-size: 15px; line-height: 1.4; font-weight: 600; overflow-wrap: anywhere; white-space: pre-wrap; }
  .detail { min-height: 0; margin-top: 8px; color: var(--quiet); white-space: pre-wrap; overflow: auto; overflow-wrap: anywhere;
    user-select: text; cursor: text; }
  .value { padding-left: 16px; text-indent: -16px; }
  label { display: flex; gap: 8px; align-items: center; margin-top: 14px; }
  input[type=checkbox] { width: 16px; height: 16px; margin: 0; accent-color: var(--accent); }
  footer { flex: none; display: flex; justify-content: flex-end; align-items: center; gap: 8px; flex-wrap: wrap;
    padding: 12px 24px; background: var(--foot); border-top: 1px solid var(--line); }
  button { min-height: 32px; min-width: 80px; max-width: 100%; padding: 4px 14px; overflow-wrap: anywhere; border: 1px solid var(--edge); border-radius: 6px;
    background: var(--button); color: inherit; font: inherit; font-weight: 500; }
  button:hover { background: var(--button-hover); }
  button.main { background: var(--accent); border-color: transparent; color: var(--on-accent); }
  button.main:hover { background: var(--accent-hover); }
  button:disabled { opacity: .45; }
  footer small { margin-right: auto; color: var(--quiet); font-size: 12px; }
  :focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
  @media (forced-colors: active) {
    button.main, nav button.here, .row.chosen { background: Highlight; color: HighlightText; forced-color-adjust: none; }
  }
`;

/** Runs in the document of the dialog before anything is drawn there. */
export function tellEarlyKeys() {
  window.addEventListener(
    'keydown',
    ({ key, code, shiftKey, ctrlKey, metaKey, altKey }) => {
      // The listener is never removed; it falls silent by itself once the body has a first
      // element. Shortcuts are left out, since they write nothing.
      if (document.body?.firstElementChild || ctrlKey || metaKey || altKey) return;
      __tavrenDialogPost(JSON.stringify({ kind: 'early', press: { key, code, shiftKey } }));
    },
    true,
  );
}

/** Whether the window is still in the empty document that it begins with, as soon as that can be drawn into. */
export function isEmptyThere(): Promise<boolean> {
  return new Promise((done) => {
    // The body may not exist yet, so this looks again in a new task until it does. A document with
    // another address answers false.
    const look = () => {
      if (document.body) done(document.URL === 'about:blank');
      else setTimeout(look);
    };
    look();
  });
}

/** Nothing is painted in the document that a window begins with until somebody writes it. That ends its listeners. */
export function openDocument() {
  document.open();
  // Parsing this tag gives the new document its body at once, which `prepareDialog` and the
  // drawing functions rely on.
  document.write('<body>');
  document.close();
}

/** Until then the page measures itself by a window of another size. */
export function untilSized(): Promise<void> {
  // The wait gives up after 300 ms and resolves all the same, so a window whose sizes never agree
  // still gets its dialog.
  const endAt = performance.now() + 300;
  return new Promise((done) => {
    const look = () => {
      const isSized = innerWidth <= outerWidth && innerHeight <= outerHeight;
      if (isSized || performance.now() > endAt) done();
      else setTimeout(look, 4);
    };
    look();
  });
}

/**
 * Has to run once in the dialog's document before anything is drawn, since both drawing functions
 * take their tools from the global that it sets. `keyOf` is handed in because the source text
 * cannot import it.
 */
export function prepareDialog(
  title: string,
  style: string,
  isDark: boolean,
  deafMs: number,
  zoom: number,
  keyOf: typeof commandKey,
) {
  let readyAt = performance.now() + deafMs;
  let drawn = new AbortController();
  document.title = title;
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(style);
  document.adoptedStyleSheets = [sheet];
  document.documentElement.lang = 'en';
  document.documentElement.classList.toggle('dark', isDark);
  document.documentElement.style.zoom = String(zoom);
  document.body.removeAttribute('bgcolor');
  window.addEventListener('contextmenu', (event) => event.preventDefault());
  // Kept in unzoomed pixels, so that `misfit` can compare and ask again later, when the frame of
  // the window may have another size.
  let wantedHeight = 0;
  const heightFor = (contentHeight: number) => {
    wantedHeight = contentHeight;
    // The zoomed content plus whatever the frame takes. With content of 200, a zoom of 1.25 and a
    // window 40 higher outside than inside, this gives 250 + 40 = 290.
    return Math.ceil(contentHeight * zoom + outerHeight - innerHeight);
  };
  let clicked: { x: number; y: number } | undefined;
  // Both listeners capture, so they run before a button's own handler calls `tell`. After a key
  // the place is undefined, and JSON.stringify then leaves it out of the message.
  window.addEventListener('pointerdown', ({ screenX: x, screenY: y }) => (clicked = { x, y }), true);
  window.addEventListener('keydown', () => (clicked = undefined), true);
  globalThis.__tavrenDialogTools = {
    tell: (message) => __tavrenDialogPost(JSON.stringify({ ...message, clicked })),
    make(tag, className = '', text = '') {
      const made = document.createElement(tag);
      made.className = className;
      made.textContent = text;
      return made;
    },
    icon(outline, look) {
      const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
      svg.setAttribute('viewBox', '0 0 24 24');
      // A path has to be made in the SVG namespace; `createElement` would give an unknown HTML
      // element that draws nothing.
      const shape = document.createElementNS('http://www.w3.org/2000/svg', 'path');
      const line = { stroke: 'currentColor', 'stroke-linecap': 'round', 'stroke-linejoin': 'round' };
      // `look` comes last, so it can replace the outline's stroke settings, while a caller need
      // name only what differs.
      for (const [name, value] of Object.entries({ d: outline, ...line, ...look })) shape.setAttribute(name, value);
      svg.append(shape);
      return svg;
    },
    heightFor,
    async misfit() {
      await new Promise((done) => setTimeout(done, 300));
      // Rounding may cost a pixel, so less than two pixels of difference counts as fitting.
      // Wanting 200 at a zoom of 1.5 means 300, and an inner height of 299 passes. Otherwise the
      // height is worked out anew with the frame as it is now.
      return Math.abs(innerHeight - wantedHeight * zoom) < 2 ? undefined : heightFor(wantedHeight);
    },
    isDeaf: () => performance.now() < readyAt,
    beginDrawing() {
      // Listeners on the window outlive the elements that are replaced. Without this, a second
      // message box in the same window would answer each key twice, once with the numbers of the
      // first.
      drawn.abort();
      drawn = new AbortController();
      readyAt = performance.now() + deafMs;
      return drawn.signal;
    },
    commandKey: keyOf,
    turnDeaf() {
      // Nothing changes if the dialog already has the focus: the user is then at work in it, and
      // their keys are meant for it.
      if (!document.hasFocus()) readyAt = performance.now() + deafMs;
    },
  };
}

export function drawMessageBox(view: MessageBoxView) {
  const { tell, make, icon, heightFor, isDeaf, beginDrawing, commandKey } = __tavrenDialogTools;
  const signal = beginDrawing();
  // An empty title leaves the one that `prepareDialog` set.
  if (view.title) document.title = view.title;
  const main = make('main');
  if (view.type !== 'none') {
    const SHAPES = {
      info: 'M12 11v6M12 7.5v.01',
      question: 'M9 9a3 3 0 1 1 4.2 2.8c-.8.4-1.2 1-1.2 1.9M12 17v.01',
      warning: 'M12 6.5v6.5M12 17v.01',
      error: 'M8 8l8 8M16 8l-8 8',
    };
    const badge = make('div', 'icon');
    badge.style.setProperty('--tone', `var(--${view.type})`);
    badge.append(icon(SHAPES[view.type], { fill: 'none', 'stroke-width': '2.2' }));
    main.append(badge);
  }
  const text = make('div', 'text');
  const heading = make('h1', '', view.message);
  heading.id = 'message';
  text.append(heading);
  const detail = make('div', 'detail');
  detail.id = 'detail';
  if (view.detail) {
    for (const line of view.detail.split('\n')) {
      // Where a long value goes on, it must not look like a line of its own.
      const row = make('div', /^[^:]{1,60}: /.test(line) ? 'value' : '', line);
      // An empty row would have no height, and blank lines between paragraphs would vanish.
      if (!line) row.append(make('br'));
      detail.append(row);
    }
    text.append(detail);
  }
  // Made even without a label, because `answer` reads it in any case; unattached, it gives back
  // `view.isChecked` unchanged.
  const box = make('input');
  box.type = 'checkbox';
  box.checked = view.isChecked;
  if (view.checkboxLabel) {
    const label = make('label', '', view.checkboxLabel);
    label.prepend(box);
    text.append(label);
  }
  main.append(text);

  // A key that writes is meant for something else, and so are the keys around it: a blank may begin the next word.
  const MEANT_ELSEWHERE_MS = 1000;
  // Serves twice: an answer by key waits this long for a letter to follow, and keys further apart
  // than this are not taken as one run of typing.
  const NEXT_LETTER_MS = 400;
  // Event time stamps and `performance.now()` count from the same origin, so the two can be
  // compared. At 0 no key has been found to be meant elsewhere.
  let meantElsewhereUntil = 0;
  /** Whether they answer, or write, shows with the next key. */
  let undecided: PressedKey[] = [];
  let lastKeyAt = 0;
  // An answer by key in an unexpected box is held back. If Enter comes at 1000 and a letter at
  // 1200, the letter moves the limit to 2200; the timer looks at 1400, finds itself before the
  // limit, and drops the answer. Clicks and expected boxes decide at once.
  const answer = (response: number, isByKey: boolean) => {
    if (isDeaf()) return;
    const decide = () => tell({ kind: 'answer', response, isChecked: box.checked });
    if (view.isUnexpected && isByKey) {
      setTimeout(() => performance.now() >= meantElsewhereUntil && decide(), NEXT_LETTER_MS);
    } else decide();
  };
  const footer = make('footer');
  for (const { id, label } of view.buttons) {
    const button = make('button', id === view.defaultId ? 'main' : '', label);
    // Enter or Space on a focused button also raises a click, but with a count of 0, whereas a
    // mouse click counts from 1. This tells `answer` whether a key was behind it.
    button.addEventListener('click', ({ detail }) => answer(id, detail === 0));
    footer.append(button);
  }
  // All of it is one: what a screen reader says when the focus comes to a button in it.
  const question = make('div');
  question.setAttribute('role', 'alertdialog');
  question.setAttribute('aria-labelledby', 'message');
  if (view.detail) question.setAttribute('aria-describedby', 'detail');
  question.append(main, footer);
  document.body.replaceChildren(question);
  if (view.isUnexpected && view.detail) {
    // What is agreed to has been in sight. The window finds its height only after this.
    const note = make('small', '', 'Scroll to the end to agree.');
    footer.prepend(note);
    // Once true it stays true, so scrolling back up does not disable the buttons again.
    let isRead = false;
    const look = () => {
      // Eight pixels of slack forgive a scroll position that stops just short. With 100 of 300
      // pixels in sight, reading is done once scrollTop passes 192. A text that fits entirely
      // counts as read without scrolling.
      isRead ||= detail.scrollTop + detail.clientHeight > detail.scrollHeight - 8;
      note.hidden = isRead;
      view.buttons.forEach(({ id }, index) => {
        // The index holds because the buttons were appended in the order of `view.buttons`, and
        // the note in front of them is no button.
        footer.querySelectorAll('button')[index]!.disabled = !isRead && id !== view.cancelId;
      });
    };
    detail.addEventListener('scroll', look);
    // An observer also reports once when it begins, which sets the first state of the buttons. It
    // reports again when the window grows and more of the text comes into sight.
    new ResizeObserver(look).observe(detail);
  }
  const focusDefault = () => (footer.querySelector<HTMLElement>('.main') ?? footer.querySelector('button'))?.focus();
  focusDefault();
  // Clicking beside the buttons can leave the focus on the body. When the window comes back to the
  // front, the default gets it again, but a button that still has it is left alone.
  window.addEventListener('focus', () => document.activeElement === document.body && focusDefault(), { signal });

  // Decides whether a key belongs to the field below, and if so hands it over; true means that the
  // caller must swallow it. Example: a blank at 1000 is kept as undecided and returns false. A "t"
  // at 1150 sets the limit to 2150, and both are sent in order, so the field receives the blank as
  // well. An answer that the blank had set off is dropped by its timer.
  function isMeantElsewhere(event: KeyboardEvent): boolean {
    const { key, code, timeStamp, shiftKey, ctrlKey, metaKey, altKey } = event;
    if (!view.isUnexpected || ctrlKey || metaKey || altKey) return false;
    // Any key during the deaf time counts as typing, even Enter or a blank. Afterwards only keys
    // that write a character other than a blank extend the limit, so Enter can answer again a
    // second after the last letter.
    if (isDeaf() || (key.length === 1 && key !== ' ')) {
      meantElsewhereUntil = timeStamp + MEANT_ELSEWHERE_MS;
      focusDefault();
    }
    // Keys before a pause have had their chance to answer and must not be sent on with later ones.
    if (timeStamp - lastKeyAt > NEXT_LETTER_MS) undecided = [];
    lastKeyAt = timeStamp;
    undecided.push({ key, code, shiftKey });
    if (timeStamp >= meantElsewhereUntil) return false;
    // `splice(0)` empties the list while handing over its keys, so none is sent twice.
    for (const press of undecided.splice(0)) tell({ kind: 'typed', press });
    return true;
  }
  window.addEventListener(
    'keydown',
    (event) => {
      // A key that is still held from the page below must not answer for the user.
      if ((event.repeat && event.key !== 'Tab') || isMeantElsewhere(event)) return event.preventDefault();
      // A focused button turns Enter into a click by itself. Answering here too would send a
      // second answer, perhaps with another number than that button's.
      const isOnButton = document.activeElement instanceof HTMLButtonElement;
      if (event.key === 'Escape') answer(view.cancelId, true);
      else if (event.key === 'Enter' && !isOnButton) answer(view.defaultId, true);
      else if (event.ctrlKey || event.metaKey || event.altKey || /^(F\d|Browser)/.test(event.key)) {
        // Copying and F4 keep their usual effect, so text can be taken from the detail and Alt+F4
        // can close the window. Other shortcuts and function keys would reach the browser behind
        // the dialog, such as F5 for loading anew.
        if (!(commandKey(event).toLowerCase() === 'c' || event.key === 'F4')) event.preventDefault();
      }
      return undefined;
    },
    { capture: true, signal },
  );
  // What the content wants to be high, whatever the window is now.
  const wanted = [...main.querySelectorAll<HTMLElement>('.text > *')].reduce((sum, part) => {
    // Cut by a part of a pixel, a text can be scrolled, and Tab stops at it.
    return sum + part.scrollHeight + 1 + Number.parseFloat(getComputedStyle(part).marginTop);
  }, 42);
  // The sum began with 42, the upper and lower padding of `main` (22 + 20). The least height of 78
  // adds the 36 of the icon, which would otherwise be cut beside a single short line.
  return heightFor(Math.max(wanted, 78) + footer.offsetHeight);
}

/**
 * Builds on `DIALOG_STYLE`: it uses the colours defined there and has to come after it, because
 * its rules for the footer replace equally specific ones.
 */
export const FILE_STYLE = `
  header { display: flex; align-items: center; gap: 4px; padding: 10px 14px; border-bottom: 1px solid var(--line); overflow: hidden; }
  header button, nav button { min-width: 0; min-height: 0; height: 28px; padding: 0 9px; border: 0; background: none; font-weight: 400; }
  header button:last-child { font-weight: 600; }
  header span { color: var(--quiet); }
  .columns { flex: 1; min-height: 0; display: flex; }
  nav { width: 170px; flex: none; padding: 10px 8px; background: var(--foot); border-right: 1px solid var(--line); overflow: auto; }
  nav button { display: block; width: 100%; text-align: left; height: 32px; }
  nav button.here { background: var(--row); font-weight: 500; }
  .list { flex: 1; overflow: auto; padding: 6px; outline: none; }
  .row { display: flex; align-items: center; gap: 10px; height: 32px; padding: 0 10px; border-radius: 6px; scroll-margin: 6px; }
  .row:hover { background: var(--row); }
  .row.chosen { background: var(--accent); color: var(--on-accent); }
  .row.dim { opacity: .45; }
  .row svg { width: 17px; height: 17px; flex: none; opacity: .75; }
  .row .name { flex: 1; overflow: hidden; white-space: nowrap; text-overflow: ellipsis; }
  .row small { width: 76px; text-align: right; color: var(--quiet); font-size: 12px; font-variant-numeric: tabular-nums; }
  .row small.changed { width: 96px; }
  .row.chosen small { color: inherit; opacity: .85; }
  .empty { padding: 40px 20px; text-align: center; color: var(--quiet); white-space: pre-wrap; }
  footer { justify-content: flex-start; padding: 12px 14px; flex-wrap: nowrap; }
  footer input, footer select { height: 32px; padding: 0 10px; border: 1px solid var(--edge); border-radius: 6px;
    background: var(--field); color: inherit; font: inherit; }
  footer input { flex: 1; min-width: 0; user-select: text; }
  footer .note { flex: 1; min-width: 0; color: var(--quiet); overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
`;

/**
 * Draws the frame of the dialog once; the entries come later, whenever the host calls
 * `__tavrenShowFolder`. Going to another folder sends a `list` message and changes nothing here
 * until that call. The listener for keys is bound to no signal, so one document takes one call.
 */
export function drawFileBox(view: FileBoxView) {
  const { tell, make, icon, isDeaf, commandKey } = __tavrenDialogTools;
  const FOLDER =
    'M3 6.5A1.5 1.5 0 0 1 4.5 5H9l2 2.5h8.5A1.5 1.5 0 0 1 21 9v8.5a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 17.5Z';
  const FILE = 'M6 3h8l4 4v14H6ZM14 3v4h4';

  let folder: FolderView = { path: '', crumbs: [], entries: [], failure: '' };
  // `chosen` and `last` hold positions in this array, which are also those of the rows in the
  // list. They lose their meaning when it changes, so `drawEntries` resets all of them together.
  let shown: FolderEntry[] = [];
  const chosen = new Set<number>();
  // The row that arrow keys step from, and the fixed end of a range chosen with Shift.
  let last = 0;

  const crumbs = make('header');
  const places = make('nav');
  places.setAttribute('aria-label', 'Places');
  const list = make('div', 'list');
  list.tabIndex = 0;
  list.setAttribute('role', 'listbox');
  list.setAttribute('aria-label', 'Files');
  list.setAttribute('aria-multiselectable', String(view.isMultiple));
  const footer = make('footer');
  const name = make('input');
  name.value = view.fileName;
  name.setAttribute('aria-label', 'File name');
  const note = make('div', 'note');
  const filter = make('select');
  filter.setAttribute('aria-label', 'Kind of file');
  for (const [index, { name: text }] of view.filters.entries()) filter.append(new Option(text, String(index)));
  filter.hidden = view.filters.length < 2;
  const cancel = make('button', '', 'Cancel');
  const act = make('button', 'main', view.actionLabel);
  // When saving, the note is not in the footer at first; it is put there to ask about replacing a
  // file.
  footer.append(view.isSave ? name : note, filter, cancel, act);

  for (const { name: text, path } of view.places) {
    const place = make('button', '', text);
    place.addEventListener('click', () => tell({ kind: 'list', path }));
    place.dataset['path'] = path;
    places.append(place);
  }

  // Case is ignored and the dot is added here: "Photo.PNG" fits the extension "png", but "mypng"
  // does not. Without filters everything fits.
  const fits = (entry: FolderEntry) => {
    const extensions = view.filters[Number(filter.value)]?.extensions ?? ['*'];
    if (extensions.includes('*')) return true;
    return extensions.some((extension) => entry.name.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
  };
  const isChoice = (entry: FolderEntry) => (entry.isFolder ? view.canChooseFolders : view.canChooseFiles);

  function refreshChoice() {
    [...list.children].forEach((row, index) => {
      row.classList.toggle('chosen', chosen.has(index));
      row.setAttribute('aria-selected', String(chosen.has(index)));
    });
    list.setAttribute('aria-activedescendant', list.children[last]?.id ?? '');
    // Safe to look up, since every chosen position was taken from the rows now shown.
    const names = [...chosen].map((index) => shown[index]!.name);
    note.textContent = names.length > 1 ? `${names.length} selected` : (names[0] ?? '');
    // With nothing chosen, a dialog for folders takes the one that it shows.
    act.disabled = view.isSave
      ? name.value.trim() === ''
      : !([...chosen].some((index) => isChoice(shown[index]!)) || (view.canChooseFolders && chosen.size === 0));
  }

  function finish() {
    // Enter and double clicks come here without touching the button, so its disabled state has to
    // be checked as well.
    if (isDeaf() || act.disabled) return;
    const only = chosen.size === 1 ? shown[[...chosen][0]!] : undefined;
    if (!view.isSave && only?.isFolder && !view.canChooseFolders) return tell({ kind: 'list', path: only.path });
    const names = view.isSave
      ? [name.value.trim()]
      : [...chosen]
          .map((index) => shown[index]!)
          .filter(isChoice)
          .map((entry) => entry.name);
    // Names are relative to the folder. If it is itself what was chosen, with no row marked, the
    // list of names is empty. In a mixed choice, entries of a kind that may not be chosen have
    // been dropped.
    tell({ kind: 'chosen', folder: folder.path, names });
  }

  // Works out the choice from the modifier keys. With `last` at 2, Shift on row 5 chooses 2 to 5,
  // and Shift on row 0 then chooses 0 to 2, because a range leaves `last` in place. Ctrl or the
  // command key keeps what was chosen and turns a single row on or off. In a dialog for one file
  // the modifiers do nothing.
  function pick(index: number, event: MouseEvent | KeyboardEvent) {
    const isMore = view.isMultiple && (event.ctrlKey || event.metaKey);
    const isRange = view.isMultiple && event.shiftKey;
    if (!isMore) chosen.clear();
    if (isRange) for (let at = Math.min(last, index); at <= Math.max(last, index); at++) chosen.add(at);
    else if (isMore && chosen.has(index)) chosen.delete(index);
    else chosen.add(index);
    if (!isRange) last = index;
    const entry = shown[index];
    // Choosing an existing file when saving takes over its name; a folder leaves what the user has
    // typed.
    if (view.isSave && entry && !entry.isFolder) name.value = entry.name;
    refreshChoice();
  }

  const enter = (index: number) => {
    const entry = shown[index];
    if (entry?.isFolder) tell({ kind: 'list', path: entry.path });
    else finish();
  };

  function drawEntries() {
    chosen.clear();
    last = 0;
    // Folders stay whatever the filter says, since they are the way to other files. Files vanish
    // altogether where just folders may be chosen.
    shown = folder.entries.filter((entry) => entry.isFolder || (view.canChooseFiles && fits(entry)));
    list.replaceChildren(
      ...shown.map((entry, index) => {
        const row = make('div', view.isSave && !entry.isFolder ? 'row dim' : 'row');
        row.setAttribute('role', 'option');
        // `refreshChoice` names the current row to screen readers by this id, as the focus itself
        // stays on the list.
        row.id = `entry-${index}`;
        const look = { fill: entry.isFolder ? 'currentColor' : 'none', 'stroke-width': '1.7' };
        row.append(icon(entry.isFolder ? FOLDER : FILE, look));
        row.append(make('span', 'name', entry.name), make('small', '', entry.sizeText));
        row.append(make('small', 'changed', entry.changedText));
        row.addEventListener('click', (event) => pick(index, event));
        // The clicks that make up a double click come first, so the row has been picked by the
        // time a file is finished with.
        row.addEventListener('dblclick', () => enter(index));
        return row;
      }),
    );
    if (shown.length === 0) list.append(make('div', 'empty', folder.failure || 'Nothing to choose in this folder'));
    refreshChoice();
  }

  globalThis.__tavrenShowFolder = (next, fileName) => {
    folder = next;
    // Has to happen before `drawEntries`, which ends by enabling or disabling the button according
    // to this name.
    if (fileName !== undefined) name.value = fileName;
    crumbs.replaceChildren(
      ...next.crumbs.flatMap(({ name: text, path }, index) => {
        const crumb = make('button', '', text);
        crumb.addEventListener('click', () => tell({ kind: 'list', path }));
        return index > 0 ? [make('span', '', '›'), crumb] : [crumb];
      }),
    );
    for (const place of places.children) {
      place.classList.toggle('here', (place as HTMLElement).dataset['path'] === next.path);
    }
    drawEntries();
    list.scrollTop = 0;
    // When saving, the focus stays where it is, so that typing a name is not broken off by a
    // folder arriving.
    if (!view.isSave) list.focus();
  };
  // Asks within the same dialog. The button keeps its handler, so pressing it again sends the same
  // choice once more, and the host has to know that it has already asked. Changing the name takes
  // the question back.
  globalThis.__tavrenAskReplace = (taken) => {
    note.setAttribute('role', 'alert');
    note.textContent = `Replace “${taken}”?`;
    act.textContent = 'Replace';
    if (view.isSave && !note.isConnected) name.after(note);
  };

  /** Where the next early key belongs: it takes the place of what is marked, and stands before what was typed since. */
  let early = 0;
  // Puts in a key that was pressed before the field existed. With "Report" marked in "Report.pdf",
  // an early "a" gives "a.pdf" and an early "b" then "ab.pdf". If the user has already typed "x"
  // there, the name is "x.pdf" with the caret behind the x; the early "a" goes in front, giving
  // "ax.pdf", and the caret stays behind the x.
  globalThis.__tavrenTypeAhead = (key) => {
    const isNext = name.selectionStart === early;
    if (key.length === 1)
      name.setRangeText(key, early, isNext ? name.selectionEnd! : early, isNext ? 'end' : 'preserve');
    else if (key === 'Backspace' && early > 0) name.setRangeText('', early - 1, early);
    else return;
    early += key.length === 1 ? 1 : -1;
    // Changing the text from a script raises no `input` event, so the listener below would not
    // notice.
    withdrawReplace();
  };

  // Also refreshes the button, which may have to change between enabled and disabled with every
  // letter of the name.
  const withdrawReplace = () => {
    act.textContent = view.actionLabel;
    if (view.isSave) note.remove();
    refreshChoice();
  };
  name.addEventListener('input', withdrawReplace);
  filter.addEventListener('change', drawEntries);
  cancel.addEventListener('click', () => tell({ kind: 'cancelled' }));
  act.addEventListener('click', finish);
  let typed = '';
  let typedAt = 0;
  window.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') return tell({ kind: 'cancelled' });
    // A held Enter would otherwise go on through folder after folder, or confirm what has only
    // just appeared.
    if (event.repeat && event.key === 'Enter') return event.preventDefault();
    const isInList = document.activeElement === list;
    // The next folder's names begin anew.
    if (event.key === 'Enter' || event.key === 'Backspace') typed = '';
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: 10, PageUp: -10 }[event.key];
    if (event.key === 'Enter' && document.activeElement === name) finish();
    else if (event.key === 'Enter' && isInList) {
      if (chosen.size > 1) finish();
      else enter(last);
    } else if (event.key === 'Backspace' && isInList) {
      // The last crumb is the shown folder, so the one before it is its parent. In the outermost
      // folder there is none, and the key does nothing.
      const parent = folder.crumbs.at(-2);
      if (parent) tell({ kind: 'list', path: parent.path });
    } else if (isInList && step && shown.length > 0) {
      event.preventDefault();
      // The first step chooses the first row, whatever the direction. After that the position is
      // kept within the list: of 25 rows, PageDown from 20 leads to 24 and not to 30.
      const next = chosen.size === 0 ? 0 : Math.max(0, Math.min(shown.length - 1, last + step));
      pick(next, event);
      list.children[next]?.scrollIntoView({ block: 'nearest' });
    } else if (event.ctrlKey || event.metaKey || event.altKey || /^(F\d|Browser)/.test(event.key)) {
      // The editing shortcuts have to keep working in the name field, and F4 for closing the
      // window; the others are kept from the browser.
      if (!['a', 'c', 'v', 'x', 'z', 'f4'].includes(commandKey(event).toLowerCase())) event.preventDefault();
    } else if (isInList && event.key.length === 1) {
      // Typing goes to the first name that begins so.
      typed = performance.now() - typedAt < 900 ? typed + event.key.toLowerCase() : event.key.toLowerCase();
      // Taken anew with each letter, so the 900 ms run from the last one. An "e" 300 ms after an
      // "r" looks for "re"; after a longer pause it looks for "e".
      typedAt = performance.now();
      const found = shown.findIndex((entry) => entry.name.toLowerCase().startsWith(typed));
      if (found >= 0) {
        pick(found, event);
        list.children[found]?.scrollIntoView({ block: 'nearest' });
      }
    }
    return undefined;
  });

  const columns = make('div', 'columns');
  columns.append(places, list);
  document.body.replaceChildren(crumbs, columns, footer);
  if (view.isSave) {
    name.focus();
    const dot = name.value.lastIndexOf('.');
    // Marks the name without its ending, so typing keeps the ending: in "Report.pdf" that is 0 to
    // 6. A name without a dot, or with its one dot in front as in ".profile", is marked whole.
    name.setSelectionRange(0, dot > 0 ? dot : name.value.length);
  }
}
