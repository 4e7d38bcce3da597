/**
 * The runtime's own script beside every page: it watches keys, links, focus and right clicks and shows the menus.
 * It runs in a script world of its own that no page script can reach, and only believes events that come from the
 * user. The host sends the source text of `installShell`, so it may use nothing from outside itself.
 */
import type { commandKey, PressedKey } from '../../shared/commandKey.ts';
import type { createMenuView, KeyPress, MenuBar, MenuEntry } from './menuView.ts';

/** What the shell tells the host. */
export type ShellMessage =
  | { kind: 'focus'; isFocused: boolean }
  | { kind: 'visible'; isVisible: boolean }
  | { kind: 'moved' }
  | { kind: 'appearance'; isDark: boolean; isReducedMotion: boolean }
  /** What the page itself shows, which may differ from the system's setting. */
  | { kind: 'theme'; isDark: boolean }
  | { kind: 'refused'; url: string; isByUser: boolean }
  | { kind: 'key'; press: KeyPress }
  | { kind: 'chosen'; menu: number; id: number }
  | { kind: 'painted' }
  /** Somebody types or clicks; told a few times a second at most. */
  | { kind: 'used' }
  /** Somebody clicks or types into a page that is covered. `press` is not part of a shortcut. */
  | { kind: 'covered'; press?: PressedKey }
  /** The browser's scripts know less than the bridge needs. */
  | { kind: 'lacking'; what: string }
  /** The menu bar that the document started with. */
  | { kind: 'bar'; menu: number }
  | {
      kind: 'context-menu';
      x: number;
      y: number;
      isEditable: boolean;
      canChange: boolean;
      selectionText: string;
      linkUrl: string;
    };

export interface ScreenPlace {
  x: number;
  y: number;
}

/** What the host asks of the shell in the top frame. */
export interface Shell {
  setMenuBar(menu: number, entries: MenuEntry[]): void;
  /** For a key that was pressed in a frame inside the page. */
  openByKey(press: KeyPress): void;
  popup(menu: number, entries: MenuEntry[], x: number, y: number): void;
  reportPaint(): void;
  /**
   * A covered page stays visible and takes neither clicks nor keys. A click that has uncovered it, at a place on the screen,
   * may be the first of a double click, whose second was meant for what is gone.
   */
  cover(isCovered: boolean, clicked?: ScreenPlace): void;
  /**
   * A key that somebody pressed elsewhere who meant what they were at. The page may take it as the event `pressed-elsewhere`.
   * Otherwise it is written into the field that has the cursor, and does nothing without one.
   */
  write(press: PressedKey): void;
  selectWord(): void;
  copy(text: string): boolean;
}

export interface ShellSeed {
  platform: string;
  menuBar: MenuBar | null;
}

declare global {
  var __tavrenShellPost: ((text: string) => void) | undefined;
  var __tavrenShell: Shell | undefined;
}

export function installShell(makeMenuView: typeof createMenuView, keyOf: typeof commandKey, seed: ShellSeed) {
  const post = globalThis.__tavrenShellPost;
  delete globalThis.__tavrenShellPost;
  if (!post) return;
  const tell = (message: ShellMessage) => post(JSON.stringify(message));
  const isMac = seed.platform === 'darwin';
  const isTop = window.top === window;
  if (!('fromBase64' in Uint8Array)) tell({ kind: 'lacking', what: 'Uint8Array.fromBase64' });

  const listening: (() => void)[] = [];
  function listen<Name extends keyof WindowEventMap>(
    name: Name,
    act: (event: WindowEventMap[Name]) => void,
    isFirst = false,
  ) {
    const begin = () => window.addEventListener(name, act, isFirst);
    listening.push(begin);
    begin();
  }
  // Whoever writes a document anew, as a letter into its frame, takes the listeners of its window away.
  new MutationObserver(() => listening.forEach((begin) => begin())).observe(document, { childList: true });

  // ------------------------------------------------------------------------------------ navigation

  type NavigateEvent = Event & { destination: { url: string }; userInitiated: boolean };
  const { navigation } = window as unknown as { navigation?: EventTarget };
  navigation?.addEventListener('navigate', (event) => {
    const { destination, userInitiated } = event as NavigateEvent;
    const { protocol, origin } = new URL(destination.url, location.href);
    // The application's own addresses and those without a network are judged by the host, request by request.
    if (['file:', 'about:', 'data:', 'blob:'].includes(protocol)) return;
    if (origin === location.origin) return;
    event.preventDefault();
    tell({ kind: 'refused', url: destination.url, isByUser: userInitiated });
  });

  /** Runs after every listener of the page has seen the event, so that it only does what the page left undone. */
  function afterPage<Name extends keyof WindowEventMap>(name: Name, act: (event: WindowEventMap[Name]) => void) {
    listen(
      name,
      (event) => {
        if (!event.isTrusted) return;
        const last = (same: Event) => {
          if (same === event && !event.defaultPrevented) act(event);
        };
        window.addEventListener(name, last, { once: true });
        setTimeout(() => window.removeEventListener(name, last));
      },
      true,
    );
  }

  const linkAt = (event: Event) =>
    event.composedPath().find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement && !!node.href);

  function stopNewWindow(event: MouseEvent) {
    const link = linkAt(event);
    if (!link) return;
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    const target = link.target || document.querySelector('base')?.target || '';
    if (!wantsWindow && ['', '_self', '_top', '_parent'].includes(target)) return;
    event.preventDefault();
    tell({ kind: 'refused', url: link.href, isByUser: true });
  }
  afterPage('click', stopNewWindow);
  afterPage('auxclick', (event) => event.button === 1 && stopNewWindow(event));

  // ------------------------------------------------------------------------------------------ keys

  const EDITING = new Set(
    'a c v x y z arrowleft arrowright arrowup arrowdown home end backspace delete enter'.split(' '),
  );
  const ZOOM = new Set(['+', '-', '=', '0']);
  const SYSTEM_MAC = new Set(['h', 'm', '`', 'tab', ' ']);
  /** In what somebody writes: its formatting, and the browser's own search. */
  const WRITING = new Set(['b', 'i', 'u', 'f']);

  /** Keys that work on the text or belong to the operating system; the browser's other shortcuts have no place here. */
  function isLeftToBrowser(event: KeyboardEvent): boolean {
    const key = event.key.toLowerCase();
    if (/^f\d+$/.test(key)) return key === 'f10' && event.shiftKey;
    if (key.startsWith('browser') || key.startsWith('launch')) return false;
    const command = isMac ? event.metaKey : event.ctrlKey;
    // AltGr writes characters and reports itself as Ctrl+Alt.
    if (event.getModifierState('AltGraph')) return true;
    if (command) {
      const target = event.composedPath()[0];
      const isText =
        target instanceof HTMLTextAreaElement || (target instanceof HTMLElement && target.isContentEditable);
      return EDITING.has(key) || ZOOM.has(key) || (isText && WRITING.has(key)) || (isMac && SYSTEM_MAC.has(key));
    }
    if (event.altKey && !isMac) return key.length > 1 && !['arrowleft', 'arrowright', 'home'].includes(key);
    return true;
  }

  afterPage('keydown', (event) => {
    if (isLeftToBrowser(event)) return;
    event.preventDefault();
    passOn(event);
  });

  /** To the menu bar, which only the top frame has, or to the host. */
  function passOn(event: KeyboardEvent) {
    const { key, code, ctrlKey: ctrl, metaKey: meta, altKey: alt, shiftKey: shift } = event;
    const press = { key, code, ctrl, meta, alt, shift };
    if (!isTop || !menuView.openByKey({ ...press, key: keyOf(event) })) tell({ kind: 'key', press });
  }

  let toldUseAt = -Infinity;
  const tellUse = ({ isTrusted, timeStamp }: Event) => {
    if (!isTrusted || timeStamp - toldUseAt < 250) return;
    toldUseAt = timeStamp;
    tell({ kind: 'used' });
  };
  for (const name of ['keydown', 'input', 'pointerdown'] as const) listen(name, tellUse, true);

  // Alt pressed and released alone opens the menu bar. With Shift it changes the keyboard's language.
  let isAltAlone = false;
  const isAlone = ({ key, repeat, shiftKey, ctrlKey, metaKey }: KeyboardEvent) =>
    key === 'Alt' && !repeat && !shiftKey && !ctrlKey && !metaKey;
  listen('keydown', (event) => (isAltAlone = isAlone(event)), true);
  // Alt may also be on its way to another window, with a key that only the system sees.
  for (const name of ['mousedown', 'blur'] as const) listen(name, () => (isAltAlone = false), true);
  afterPage('keyup', (event) => {
    if (event.key !== 'Alt' || !isAltAlone || isMac) return;
    event.preventDefault();
    passOn(event);
  });

  // ---------------------------------------------------------------------------------- context menu

  afterPage('contextmenu', (event) => {
    event.preventDefault();
    const target = event.composedPath()[0];
    const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : undefined;
    const isText = field instanceof HTMLTextAreaElement || (field !== undefined && field.selectionStart !== null);
    const isEditable = isText || (target instanceof HTMLElement && target.isContentEditable);
    const selectionText =
      field && isText
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(window.getSelection() ?? '');
    tell({
      kind: 'context-menu',
      x: event.clientX,
      y: event.clientY,
      isEditable,
      canChange: isEditable && !(field?.readOnly || field?.disabled),
      selectionText,
      linkUrl: linkAt(event)?.href ?? '',
    });
  });

  if (!isTop) return;

  // ------------------------------------------------------------------------------- window's signals

  const KEY_EVENTS = ['keydown', 'keypress', 'keyup'];
  // On its way back to the window the focus may be nowhere for a moment, and nothing tells when it has arrived.
  const tellFocusSoon = () => setTimeout(tellFocus, 50);
  function tellFocus() {
    listenInFrame();
    tell({ kind: 'focus', isFocused: document.hasFocus() });
  }
  /** While a frame of the page has the focus, that frame alone gets the keys, and hears when the window comes or goes. */
  function listenInFrame() {
    const frame = document.activeElement;
    const inner = frame instanceof HTMLIFrameElement ? frame.contentDocument?.defaultView : undefined;
    inner?.addEventListener('focus', tellFocus);
    inner?.addEventListener('blur', tellFocusSoon);
    for (const name of KEY_EVENTS) inner?.addEventListener(name, refuse, true);
  }
  window.addEventListener('focus', tellFocus);
  window.addEventListener('blur', tellFocusSoon);
  document.addEventListener('visibilitychange', () => {
    tell({ kind: 'visible', isVisible: document.visibilityState === 'visible' });
  });
  tellFocus();

  // The browser reports no moves. A window that was dragged gets the pointer or the focus back afterwards.
  let place = [screenX, screenY, outerWidth, outerHeight].join();
  let restTimer: ReturnType<typeof setTimeout> | undefined;
  const lookWhetherMoved = () => {
    const now = [screenX, screenY, outerWidth, outerHeight].join();
    if (now === place) return;
    place = now;
    clearTimeout(restTimer);
    restTimer = setTimeout(() => tell({ kind: 'moved' }), 300);
  };
  for (const name of ['resize', 'focus', 'blur']) window.addEventListener(name, lookWhetherMoved);
  document.addEventListener('mouseenter', lookWhetherMoved);

  const dark = matchMedia('(prefers-color-scheme: dark)');
  const reduced = matchMedia('(prefers-reduced-motion: reduce)');
  const tellAppearance = () => tell({ kind: 'appearance', isDark: dark.matches, isReducedMotion: reduced.matches });
  dark.addEventListener('change', tellAppearance);
  reduced.addEventListener('change', tellAppearance);
  tellAppearance();

  // ----------------------------------------------------------------------------------------- cover

  // Once it is told to ignore input, the browser does not even say that the user turned to the window.
  const shield = document.createElement('tavren-shield');
  shield.style.cssText = 'all: initial; position: fixed; inset: 0; z-index: 2147483647';
  const SECOND_CLICK_MS = 500;
  /** A hand that clicks twice does not keep quite still. */
  const STILL_PX = 10;
  let lifting: ReturnType<typeof setTimeout> | undefined;
  let clickedAt: ScreenPlace | undefined;
  function refuse(event: Event) {
    // A key presses a button without a pointer.
    const isByKey = KEY_EVENTS.includes(event.type) || (event.type === 'click' && (event as MouseEvent).detail === 0);
    if (!shield.isConnected || !event.isTrusted || (lifting && isByKey)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (lifting) return;
    if (event.type === 'pointerdown') tell({ kind: 'covered' });
    if (event.type !== 'keydown') return;
    const { key, code, shiftKey, ctrlKey, metaKey, altKey } = event as KeyboardEvent;
    tell({ kind: 'covered', ...(!ctrlKey && !metaKey && !altKey && { press: { key, code, shiftKey } }) });
  }
  const POINTER = 'pointerdown pointerup mousedown mouseup click auxclick dblclick contextmenu dragover drop';
  for (const name of [...POINTER.split(' '), ...KEY_EVENTS]) window.addEventListener(name, refuse, true);

  shield.addEventListener('pointermove', ({ screenX, screenY }) => {
    if (lifting && clickedAt && Math.hypot(screenX - clickedAt.x, screenY - clickedAt.y) > STILL_PX) shield.remove();
  });

  // ----------------------------------------------------------------------------------------- menus

  if (seed.menuBar) tell({ kind: 'bar', menu: seed.menuBar.menu });
  const menuView = makeMenuView({
    isMac,
    firstBar: seed.menuBar,
    onChosen: (menu, id) => tell({ kind: 'chosen', menu, id }),
    onTheme: (isDark) => tell({ kind: 'theme', isDark }),
  });

  globalThis.__tavrenShell = {
    setMenuBar: menuView.setMenuBar,
    popup: menuView.popup,
    openByKey: (press) => void menuView.openByKey(press),
    reportPaint() {
      requestAnimationFrame(() => setTimeout(() => tell({ kind: 'painted' })));
    },
    cover(isCovered, clicked) {
      listenInFrame();
      clearTimeout(lifting);
      lifting = undefined;
      clickedAt = clicked;
      if (isCovered) document.documentElement.append(shield);
      else if (clicked) lifting = setTimeout(() => shield.remove(), SECOND_CLICK_MS);
      else shield.remove();
    },
    write(press) {
      const { key } = press;
      const pressed = new KeyboardEvent('pressed-elsewhere', { ...press, bubbles: true, cancelable: true });
      if (!(document.activeElement ?? document).dispatchEvent(pressed)) return;
      if (key === 'Backspace') document.execCommand('delete');
      else if (key.length === 1) document.execCommand('insertText', false, key);
      // Where Tab would have led, nobody here knows.
      else if (key === 'Tab') document.execCommand('insertText', false, ' ');
      else if (key === 'Enter' && !(document.activeElement instanceof HTMLInputElement))
        document.execCommand('insertParagraph');
    },
    selectWord() {
      const selection = window.getSelection();
      if (!selection?.isCollapsed) return;
      selection.modify('move', 'backward', 'word');
      selection.modify('extend', 'forward', 'word');
    },
    copy(text) {
      let isDone = false;
      const write = (event: ClipboardEvent) => {
        event.preventDefault();
        event.stopImmediatePropagation();
        event.clipboardData?.setData('text/plain', text);
        isDone = true;
      };
      window.addEventListener('copy', write, { capture: true, once: true });
      document.execCommand('copy');
      window.removeEventListener('copy', write, true);
      return isDone;
    },
  };
}
