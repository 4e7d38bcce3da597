/**
 * The runtime's own script beside every page: it watches keys, links, focus and right clicks and draws the menus.
 * It runs in a script world of its own that no page script can reach, and only believes events that come from the
 * user. The host sends the source text of `installShell`, so it may use nothing from outside itself.
 */

export interface MenuEntry {
  id: number;
  kind: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio';
  label: string;
  /** As the user reads it, for example "Ctrl+N". */
  shortcut: string;
  isEnabled: boolean;
  isChecked: boolean;
  entries: MenuEntry[];
}

export interface KeyPress {
  key: string;
  code: string;
  ctrl: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
}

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

/** What the host asks of the shell in the top frame. */
export interface Shell {
  setMenuBar(menu: number, entries: MenuEntry[]): void;
  /** For a key that was pressed in a frame inside the page. */
  openByKey(press: KeyPress): void;
  popup(menu: number, entries: MenuEntry[], x: number, y: number): void;
  reportPaint(): void;
  selectWord(): void;
  copy(text: string): boolean;
}

export interface ShellSeed {
  platform: string;
  menuBar: { menu: number; entries: MenuEntry[] } | null;
}

declare global {
  var __tavrenShellPost: ((text: string) => void) | undefined;
  var __tavrenShell: Shell | undefined;
}

export function installShell(seed: ShellSeed) {
  const post = globalThis.__tavrenShellPost;
  delete globalThis.__tavrenShellPost;
  if (!post) return;
  const tell = (message: ShellMessage) => post(JSON.stringify(message));
  const isMac = seed.platform === 'darwin';
  const isTop = window.top === window;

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
    window.addEventListener(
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
  const FORMATTING = new Set(['b', 'i', 'u']);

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
      const isFormatting = FORMATTING.has(key) && target instanceof HTMLElement && target.isContentEditable;
      return EDITING.has(key) || ZOOM.has(key) || isFormatting || (isMac && SYSTEM_MAC.has(key));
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
  function passOn({ key, code, ctrlKey: ctrl, metaKey: meta, altKey: alt, shiftKey: shift }: KeyboardEvent) {
    const press = { key, code, ctrl, meta, alt, shift };
    if (!isTop || !menuBar?.openByKey(press)) tell({ kind: 'key', press });
  }

  // Alt pressed and released alone opens the menu bar.
  let isAltAlone = false;
  window.addEventListener('keydown', (event) => (isAltAlone = event.key === 'Alt' && !event.repeat), true);
  // Alt may also be on its way to another window, with a key that only the system sees.
  for (const name of ['mousedown', 'blur']) window.addEventListener(name, () => (isAltAlone = false), true);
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

  const tellFocus = () => tell({ kind: 'focus', isFocused: document.hasFocus() });
  // Focus that moves into a frame of the page blurs the window object, yet the window keeps it.
  window.addEventListener('focus', tellFocus);
  window.addEventListener('blur', () => setTimeout(tellFocus));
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

  // ----------------------------------------------------------------------------------------- menus

  const STYLE = `
    :host { all: initial; position: fixed; inset: 0 0 auto 0; z-index: 2147483647; display: block; }
    * { box-sizing: border-box; }
    .root { --surface: #fff; --text: #18181b; --quiet: #71717a; --line: #e4e4e7; --hover: #e9e9ec;
      --accent: #2563eb; --on-accent: #fff; --shadow: 0 12px 32px rgb(0 0 0 / .16), 0 2px 6px rgb(0 0 0 / .08);
      font: 13px/1 var(--font-interface, system-ui), sans-serif; color: var(--text); user-select: none; cursor: default; }
    .root.dark { --surface: #1c1c1f; --text: #f4f4f5; --quiet: #a1a1aa; --line: #2e2e33; --hover: #27272a;
      --accent: #3b82f6; --shadow: 0 16px 40px rgb(0 0 0 / .5), 0 2px 8px rgb(0 0 0 / .4); }
    .bar { display: flex; align-items: center; height: 30px; padding: 0 6px; }
    .title { height: 24px; padding: 0 9px; line-height: 24px; border-radius: 5px; outline: none; }
    .title:hover, .title.open, .title:focus { background: var(--hover); }
    .panel { position: fixed; min-width: 200px; max-width: 420px; max-height: calc(100vh - 12px); overflow: auto; padding: 5px;
      background: var(--surface); border: 1px solid var(--line); border-radius: 9px; box-shadow: var(--shadow); outline: none; }
    .item { display: flex; align-items: center; height: 28px; padding: 0 10px 0 8px; border-radius: 5px; white-space: nowrap;
      outline: none; }
    .mark { width: 18px; flex: none; font-size: 12px; }
    .label { flex: 1; overflow: hidden; text-overflow: ellipsis; line-height: 20px; }
    .shortcut { margin-left: 28px; color: var(--quiet); font-size: 12px; }
    .item.current { background: var(--accent); color: var(--on-accent); }
    .item.current .shortcut { color: inherit; opacity: .85; }
    .item[aria-disabled=true] { color: var(--quiet); opacity: .65; }
    .item.current[aria-disabled=true] { background: var(--hover); }
    hr { height: 1px; margin: 5px 8px; border: 0; background: var(--line); }`;

  function element(className: string, role: string, text = '') {
    const made = document.createElement('div');
    made.className = className;
    if (role) made.setAttribute('role', role);
    made.textContent = text;
    return made;
  }

  const host = document.createElement('tavren-menus');
  const shadow = host.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  shadow.adoptedStyleSheets = [sheet];
  const root = element('root', '');
  shadow.append(root);

  const followTheme = () => {
    const theme = document.documentElement.dataset['theme'];
    const isDark = theme ? theme === 'dark' : dark.matches;
    root.classList.toggle('dark', isDark);
    tell({ kind: 'theme', isDark });
  };

  /** Open panels, the menu first and its open submenus after it. */
  let panels: { panel: HTMLElement; entries: MenuEntry[]; items: HTMLElement[]; current: number; menu: number }[] = [];
  let focusBefore: Element | null = null;

  function trimPanels(depth: number) {
    for (const { panel } of panels.splice(depth)) panel.remove();
  }

  function closeMenu() {
    trimPanels(0);
    for (const title of titles()) title.classList.remove('open');
    if (focusBefore instanceof HTMLElement) focusBefore.focus({ preventScroll: true });
    focusBefore = null;
  }

  function choose(menu: number, entry: MenuEntry) {
    if (!entry.isEnabled || entry.kind === 'submenu') return;
    // The page gets its focus back first: commands like Paste work where the user was.
    closeMenu();
    tell({ kind: 'chosen', menu, id: entry.id });
  }

  function highlight(depth: number, index: number) {
    const level = panels[depth];
    if (!level) return;
    level.items[level.current]?.classList.remove('current');
    level.current = index;
    const item = level.items[index];
    if (!item) return;
    item.classList.add('current');
    item.scrollIntoView({ block: 'nearest' });
    // The focus stays on the panel; this tells a screen reader which item is meant.
    level.panel.setAttribute('aria-activedescendant', item.id);
  }

  function openPanel(menu: number, entries: MenuEntry[], x: number, y: number, depth: number, leftOfX = x) {
    trimPanels(depth);
    if (depth === 0) focusBefore ??= document.activeElement;
    const panel = element('panel', 'menu');
    panel.tabIndex = -1;
    const items = entries.map((entry, index) => {
      if (entry.kind === 'separator') return document.createElement('hr');
      const isMark = entry.kind === 'checkbox' || entry.kind === 'radio';
      const item = element('item', isMark ? `menuitem${entry.kind}` : 'menuitem');
      item.id = `item-${depth}-${index}`;
      item.setAttribute('aria-disabled', String(!entry.isEnabled));
      if (isMark) item.setAttribute('aria-checked', String(entry.isChecked));
      const mark = element('mark', '', entry.isChecked ? (entry.kind === 'radio' ? '●' : '✓') : '');
      const end = entry.kind === 'submenu' ? '›' : entry.shortcut;
      item.append(mark, element('label', '', entry.label), element('shortcut', '', end));
      item.addEventListener('mousemove', () => {
        if (panels[depth]?.current === index) return;
        highlight(depth, index);
        trimPanels(depth + 1);
        if (entry.kind === 'submenu') openSubmenu(depth);
      });
      item.addEventListener('mouseup', (event) => event.isTrusted && choose(menu, entry));
      return item;
    });
    panel.append(...items);
    root.append(panel);
    const { width, height } = panel.getBoundingClientRect();
    const left = x + width + 6 > innerWidth ? Math.max(6, (depth > 0 ? leftOfX : innerWidth - 6) - width) : x;
    panel.style.left = `${left}px`;
    panel.style.top = `${Math.max(6, Math.min(y, innerHeight - height - 6))}px`;
    panels.push({ panel, entries, items, current: -1, menu });
    panel.focus({ preventScroll: true });
  }

  function openSubmenu(depth: number) {
    const level = panels[depth];
    const entry = level?.entries[level.current];
    if (!level || !entry || entry.kind !== 'submenu' || !entry.isEnabled) return;
    const box = level.items[level.current]!.getBoundingClientRect();
    openPanel(level.menu, entry.entries, box.right + 2, box.top - 6, depth + 1, box.left - 2);
  }

  const titles = () => [...root.querySelectorAll<HTMLElement>('.title')];

  const menuBar = seed.menuBar && {
    ...seed.menuBar,
    draw() {
      closeMenu();
      root.querySelector('.bar')?.remove();
      const isShown = this.entries.length > 0;
      document.documentElement.style.setProperty('--runtime-menu-height', isShown ? '30px' : '0px');
      if (!isShown) return;
      const bar = element('bar', 'menubar');
      bar.append(
        ...this.entries.map((entry, index) => {
          const title = element('title', 'menuitem', entry.label);
          title.tabIndex = -1;
          title.setAttribute('aria-haspopup', 'menu');
          title.addEventListener('mousedown', (event) => {
            if (!event.isTrusted) return;
            event.preventDefault();
            if (title.classList.contains('open')) closeMenu();
            else this.open(index);
          });
          title.addEventListener('mouseenter', () => panels.length > 0 && this.openIndex() >= 0 && this.open(index));
          return title;
        }),
      );
      root.prepend(bar);
    },
    openIndex: () => titles().findIndex((title) => title.classList.contains('open')),
    open(index: number) {
      const all = titles();
      const at = (index + all.length) % all.length;
      const [title, entry] = [all[at], this.entries[at]];
      if (!title || !entry || title.classList.contains('open')) return;
      for (const other of all) other.classList.remove('open');
      title.classList.add('open');
      const box = title.getBoundingClientRect();
      openPanel(this.menu, entry.entries, box.left, box.bottom + 3, 0);
    },
    /** F10, Alt alone, and Alt with the first letter of a menu. */
    openByKey({ key, ctrl, meta, alt }: KeyPress): boolean {
      if (key === 'F10' || key === 'Alt') {
        this.open(0);
        highlight(0, nextEnabled(0, 1));
        return true;
      }
      if (isMac || !alt || ctrl || meta) return false;
      const index = this.entries.findIndex(({ label }) => label[0]?.toLowerCase() === key.toLowerCase());
      if (index >= 0) this.open(index);
      return index >= 0;
    },
  };
  if (menuBar) tell({ kind: 'bar', menu: menuBar.menu });

  function nextEnabled(depth: number, step: 1 | -1): number {
    const { entries, current } = panels[depth]!;
    let index = current < 0 && step < 0 ? entries.length : current;
    for (let tried = 0; tried < entries.length; tried++) {
      index = (index + step + entries.length) % entries.length;
      if (entries[index]!.kind !== 'separator') return index;
    }
    return -1;
  }

  // While a menu is open, every key is for it.
  function steer(event: KeyboardEvent) {
    if (!event.isTrusted || panels.length === 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const depth = panels.length - 1;
    const level = panels[depth]!;
    const entry = level.entries[level.current];
    const openBar = menuBar && menuBar.openIndex() >= 0 ? menuBar : undefined;
    const first = () => highlight(panels.length - 1, nextEnabled(panels.length - 1, 1));
    switch (event.key) {
      case 'Escape':
      case 'Alt':
      case 'F10':
      case 'Tab':
        if (event.key === 'Escape' && depth > 0) trimPanels(depth);
        else closeMenu();
        break;
      case 'ArrowDown':
        highlight(depth, nextEnabled(depth, 1));
        break;
      case 'ArrowUp':
        highlight(depth, nextEnabled(depth, -1));
        break;
      case 'ArrowRight':
        if (entry?.kind === 'submenu' && entry.isEnabled) openSubmenu(depth);
        else openBar?.open(openBar.openIndex() + 1);
        first();
        break;
      case 'ArrowLeft':
        if (depth > 0) trimPanels(depth);
        else {
          openBar?.open(openBar.openIndex() - 1);
          first();
        }
        break;
      case 'Enter':
      case ' ':
        if (entry?.kind === 'submenu') {
          openSubmenu(depth);
          first();
        } else if (entry) choose(level.menu, entry);
        break;
      default: {
        // Pressed again, a letter goes on to the next item that begins with it.
        const letter = event.key.toLowerCase();
        const fitting = level.entries.flatMap(({ label }, index) =>
          label[0]?.toLowerCase() === letter ? [index] : [],
        );
        const next = fitting.find((index) => index > level.current) ?? fitting[0];
        if (next !== undefined) highlight(depth, next);
      }
    }
  }
  window.addEventListener('keydown', steer, true);

  window.addEventListener(
    'mousedown',
    (event) => {
      if (panels.length > 0 && event.composedPath()[0] !== host && !event.composedPath().includes(host)) closeMenu();
    },
    true,
  );
  for (const name of ['blur', 'resize']) window.addEventListener(name, () => panels.length > 0 && closeMenu());

  /** Before the first paint, so that the page is laid out below the bar at once. */
  function attach() {
    document.documentElement.append(host);
    followTheme();
    new MutationObserver(followTheme).observe(document.documentElement, { attributeFilter: ['data-theme'] });
    menuBar?.draw();
  }
  if (document.documentElement) attach();
  else {
    const observer = new MutationObserver(() => {
      if (!document.documentElement) return;
      observer.disconnect();
      attach();
    });
    observer.observe(document, { childList: true });
  }

  globalThis.__tavrenShell = {
    setMenuBar(menu, entries) {
      if (!menuBar) return;
      Object.assign(menuBar, { menu, entries });
      menuBar.draw();
    },
    popup(menu, entries, x, y) {
      if (!host.isConnected) document.documentElement.append(host);
      openPanel(menu, entries, x, y, 0);
    },
    openByKey: (press) => void menuBar?.openByKey(press),
    reportPaint() {
      requestAnimationFrame(() => setTimeout(() => tell({ kind: 'painted' })));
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
