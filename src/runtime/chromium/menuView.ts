/**
 * Draws the menu bar and the context menus over a page and steers them by mouse and keyboard. `createMenuView` is part
 * of the script that the host sends to each page, so it may use nothing from outside itself.
 */

export interface MenuEntry {
  /**
   * Handed back through `onChosen` together with the number of the menu.
   */
  id: number;
  kind: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio';
  label: string;
  /** As the user reads it, for example "Ctrl+N". */
  shortcut: string;
  isEnabled: boolean;
  isChecked: boolean;
  /**
   * Shown as a further panel when the kind is submenu.
   */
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

export interface MenuBar {
  /** Tells this menu from those before it. */
  menu: number;
  entries: MenuEntry[];
}

export interface MenuViewPorts {
  isMac: boolean;
  /** Null in windows without a menu bar. */
  firstBar: MenuBar | null;
  onChosen(menu: number, id: number): void;
  /** The page shows itself dark or light, and the menus with it. */
  onTheme(isDark: boolean): void;
}

/**
 * Builds one host element with a closed shadow root that holds the bar and the open panels.
 * `panels` is a stack: index 0 is the menu, each further one a submenu of the one before. Mouse
 * and keyboard both go through `highlight`, `openSubmenu` and `choose`, so they share one current
 * item per panel. Which title is open is kept in its class `open` and nowhere else.
 */
export function createMenuView({ isMac, firstBar, onChosen, onTheme }: MenuViewPorts) {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  // `all: initial` shields the menus from the page's styles, but it leaves out `direction`, which
  // is therefore set by itself, and custom properties, which is how the page's colours still get
  // in. The `light-dark` fallbacks follow `color-scheme`, so the class `dark` switches them.
  const STYLE = `
    :host { all: initial; position: fixed; inset: 0 0 auto 0; z-index: 2147483647; display: block; direction: ltr; }
    * { box-sizing: border-box; }
    /* In the page's own colours, where it names them: its menus and these look alike. */
    .root { --surface: var(--color-raised, light-dark(#fff, #1c1c1f)); --text: var(--color-text, light-dark(#18181b, #f4f4f5));
      --quiet: var(--color-text-tertiary, light-dark(#71717a, #a1a1aa)); --line: var(--color-hairline, light-dark(#e4e4e7, #2e2e33));
      --hover: var(--color-pressed, light-dark(#e9e9ec, #27272a)); color-scheme: light;
      --shadow: var(--shadow-float, 0 0 0 1px var(--line), 0 6px 20px rgb(0 0 0 / .25));
      font: 13px/1 var(--font-interface, system-ui), sans-serif; color: var(--text); user-select: none; cursor: default; }
    .root.dark { color-scheme: dark; }
    .bar { display: flex; align-items: center; height: 30px; padding: 0 6px; }
    .title { height: 24px; padding: 0 9px; line-height: 24px; border-radius: 5px; outline: none; }
    .title:hover, .title.open, .title:focus { background: var(--hover); }
    .panel { position: fixed; min-width: 200px; max-width: 420px; max-height: calc(100vh - 12px); overflow: auto; padding: 4px;
      background: var(--surface); border-radius: 10px; box-shadow: var(--shadow); outline: none; }
    .item { display: flex; align-items: center; height: 28px; padding: 0 10px 0 8px; border-radius: 6px; white-space: nowrap;
      outline: none; }
    .mark { width: 18px; flex: none; font-size: 12px; }
    .label { flex: 1; overflow: hidden; text-overflow: ellipsis; line-height: 20px; }
    .shortcut { margin-left: 28px; color: var(--quiet); font-size: 12px; }
    .item.current { background: var(--hover); }
    .item[aria-disabled=true] { color: var(--quiet); opacity: .65; }
    hr { height: 1px; margin: 5px 8px; border: 0; background: var(--line); }
    /* High contrast leaves no backgrounds and shadows but in the system's own colours. */
    @media (forced-colors: active) {
      .panel { border: 1px solid CanvasText; }
      hr { background: CanvasText; }
      .title.open, .title:focus, .item.current { --quiet: HighlightText; background: Highlight; color: HighlightText;
        forced-color-adjust: none; }
    }`;

  // Labels go in as `textContent`, so markup in them stays plain text.
  function element(className: string, role: string, text = '') {
    const made = document.createElement('div');
    made.className = className;
    if (role) made.setAttribute('role', role);
    made.textContent = text;
    return made;
  }

  const host = document.createElement('tavren-menus');
  // Closed, so `host.shadowRoot` is null for the page's scripts.
  const shadow = host.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  shadow.adoptedStyleSheets = [sheet];
  const root = element('root', '');
  shadow.append(root);

  // The page's `data-theme` wins; when it is missing or empty, the system's preference decides.
  const followTheme = () => {
    const theme = document.documentElement.dataset['theme'];
    const isDark = theme ? theme === 'dark' : dark.matches;
    root.classList.toggle('dark', isDark);
    onTheme(isDark);
  };

  /** Open panels, the menu first and its open submenus after it. */
  let panels: { panel: HTMLElement; entries: MenuEntry[]; items: HTMLElement[]; current: number; menu: number }[] = [];
  // The element to give the focus back to, null while no menu is open.
  let focusBefore: Element | null = null;

  // Keeps the first `depth` panels: 0 closes all, 1 leaves the menu without its submenus.
  function trimPanels(depth: number) {
    for (const { panel } of panels.splice(depth)) panel.remove();
  }

  // Forgets the element after focusing it, so that the next menu remembers a new one.
  function closeMenu() {
    trimPanels(0);
    for (const title of titles()) title.classList.remove('open');
    if (focusBefore instanceof HTMLElement) focusBefore.focus({ preventScroll: true });
    focusBefore = null;
  }

  // A disabled item or a submenu leaves the menu open and reports nothing.
  function choose(menu: number, entry: MenuEntry) {
    if (!entry.isEnabled || entry.kind === 'submenu') return;
    // The page gets its focus back first: commands like Paste work where the user was.
    closeMenu();
    onChosen(menu, entry.id);
  }

  // An index of -1 just takes the mark off the current item.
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

  // Puts a panel at `depth` and drops those from there on, so that the push below lands at exactly
  // that index. `leftOfX` is the right edge to use when a submenu has to open to the left of its
  // parent.
  function openPanel(menu: number, entries: MenuEntry[], x: number, y: number, depth: number, leftOfX = x) {
    trimPanels(depth);
    // Going from one title to the next opens a new panel without `closeMenu`. By then the focus is
    // in the menu, so the element remembered first must stay.
    if (depth === 0) focusBefore ??= document.activeElement;
    const panel = element('panel', 'menu');
    panel.tabIndex = -1;
    const items = entries.map((entry, index) => {
      // Separators keep their place among the items, so one index fits both `items` and `entries`.
      if (entry.kind === 'separator') return document.createElement('hr');
      const isMark = entry.kind === 'checkbox' || entry.kind === 'radio';
      const item = element('item', isMark ? `menuitem${entry.kind}` : 'menuitem');
      item.id = `item-${depth}-${index}`;
      item.setAttribute('aria-disabled', String(!entry.isEnabled));
      if (isMark) item.setAttribute('aria-checked', String(entry.isChecked));
      const mark = element('mark', '', entry.isChecked ? (entry.kind === 'radio' ? '●' : '✓') : '');
      const end = entry.kind === 'submenu' ? '›' : entry.shortcut;
      item.append(mark, element('label', '', entry.label), element('shortcut', '', end));
      // Further moves over the same item stop here; otherwise each would rebuild its open submenu.
      item.addEventListener('mousemove', () => {
        if (panels[depth]?.current === index) return;
        // Has to come before `openSubmenu`, which opens whatever item is current.
        highlight(depth, index);
        trimPanels(depth + 1);
        if (entry.kind === 'submenu') openSubmenu(depth);
      });
      // Acting on release lets the user press a title, drag to an item and let go. Events that a
      // script makes up are not trusted and choose nothing.
      item.addEventListener('mouseup', (event) => event.isTrusted && choose(menu, entry));
      return item;
    });
    panel.append(...items);
    root.append(panel);
    // The panel must be in the document by now, or its size would be 0.
    const { width, height } = panel.getBoundingClientRect();
    // In a window 800 wide, a menu of 200 at x 700 would reach 906 with its margin, so it moves to
    // 794 - 200 = 594. A submenu ends at `leftOfX` instead, beside its parent. The left margin of
    // 6 has the last word.
    const left = x + width + 6 > innerWidth ? Math.max(6, (depth > 0 ? leftOfX : innerWidth - 6) - width) : x;
    panel.style.left = `${left}px`;
    // At a height of 600, a panel of 300 asked for at y 500 moves up to 294.
    panel.style.top = `${Math.max(6, Math.min(y, innerHeight - height - 6))}px`;
    panels.push({ panel, entries, items, current: -1, menu });
    panel.focus({ preventScroll: true });
  }

  // Opens the current item of that level, or does nothing if it is no enabled submenu.
  function openSubmenu(depth: number) {
    const level = panels[depth];
    const entry = level?.entries[level.current];
    if (!level || !entry || entry.kind !== 'submenu' || !entry.isEnabled) return;
    const box = level.items[level.current]!.getBoundingClientRect();
    openPanel(level.menu, entry.entries, box.right + 2, box.top - 6, depth + 1, box.left - 2);
  }

  const titles = () => [...root.querySelectorAll<HTMLElement>('.title')];

  // Null without a first bar, and then it stays null. The methods read `this`, so they must be
  // called on the object, whose `menu` and `entries` are replaced later.
  const menuBar = firstBar && {
    ...firstBar,
    draw() {
      // An open panel belongs to the old titles and has to go before them.
      closeMenu();
      root.querySelector('.bar')?.remove();
      const isShown = this.entries.length > 0;
      // Tells the page how much room to leave at the top; an empty menu takes none.
      document.documentElement.style.setProperty('--runtime-menu-height', isShown ? '30px' : '0px');
      if (!isShown) return;
      const bar = element('bar', 'menubar');
      // The keyboard stays where it is, also after a click beside the titles.
      bar.addEventListener('mousedown', (event) => event.preventDefault());
      bar.append(
        ...this.entries.map((entry, index) => {
          const title = element('title', 'menuitem', entry.label);
          title.tabIndex = -1;
          title.setAttribute('aria-haspopup', 'menu');
          title.addEventListener('mousedown', (event) => {
            if (!event.isTrusted) return;
            if (title.classList.contains('open')) closeMenu();
            else this.open(index);
          });
          // Hovering changes menus only once one of the bar's is open. A context menu has panels
          // too, but no open title.
          title.addEventListener('mouseenter', () => panels.length > 0 && this.openIndex() >= 0 && this.open(index));
          return title;
        }),
      );
      root.prepend(bar);
    },
    openIndex: () => titles().findIndex((title) => title.classList.contains('open')),
    open(index: number) {
      const all = titles();
      // Wraps around both ends: with four titles, -1 becomes 3 and 4 becomes 0. Without titles it
      // is NaN, which finds nothing and returns below.
      const at = (index + all.length) % all.length;
      const [title, entry] = [all[at], this.entries[at]];
      if (!title || !entry || title.classList.contains('open')) return;
      // Clears the marks by hand, since `closeMenu` would send the focus back to the page in
      // between.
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
      // On a Mac, Alt with a letter is left to the page, as are combinations with Ctrl or Meta.
      if (isMac || !alt || ctrl || meta) return false;
      const index = this.entries.findIndex(({ label }) => label[0]?.toLowerCase() === key.toLowerCase());
      if (index < 0) return false;
      this.open(index);
      highlight(0, nextEnabled(0, 1));
      return true;
    },
  };

  // Skips separators but stops at disabled items too, which `choose` then ignores. Gives -1 when
  // there is nothing but separators.
  function nextEnabled(depth: number, step: 1 | -1): number {
    const { entries, current } = panels[depth]!;
    // Without a current item, going up starts past the end: with five entries, 5 - 1 gives 4, the
    // last. From -1 it would land on 3.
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
    // Undefined for a context menu, so the side arrows don't switch the bar's menus there.
    const openBar = menuBar && menuBar.openIndex() >= 0 ? menuBar : undefined;
    // Counts the panels when it is called, because the step before it may have opened one.
    const first = () => highlight(panels.length - 1, nextEnabled(panels.length - 1, 1));
    switch (event.key) {
      case 'Escape':
      case 'Alt':
      case 'F10':
      case 'Tab':
        // Escape goes back one level at a time; the other three keys close everything.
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
        // In a submenu the parent keeps its current item, so the highlight is back where the user
        // left it.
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
        // With matches at 1 and 4, the letter goes from 1 to 4, and from 4 back to 1.
        const next = fitting.find((index) => index > level.current) ?? fitting[0];
        if (next !== undefined) highlight(depth, next);
      }
    }
  }
  // Capturing on the window lets `steer` stop a key before handlers further down see it.
  window.addEventListener('keydown', steer, true);

  window.addEventListener(
    'mousedown',
    (event) => {
      // Outside a closed shadow root the path begins at the host, so presses inside the menus are
      // left to their own handlers.
      if (panels.length > 0 && event.composedPath()[0] !== host && !event.composedPath().includes(host)) closeMenu();
    },
    true,
  );
  // Panels are placed once, on opening, and a resize would leave them in the wrong spot. Blur
  // doesn't bubble, so here it means the window's own loss of focus.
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
    // The script may run before the document has its root element. Disconnecting first makes sure
    // that `attach` runs once.
    const observer = new MutationObserver(() => {
      if (!document.documentElement) return;
      observer.disconnect();
      attach();
    });
    observer.observe(document, { childList: true });
  }

  return {
    /** True when the key belongs to the menu bar. */
    openByKey: (press: KeyPress) => menuBar?.openByKey(press) ?? false,
    setMenuBar(menu: number, entries: MenuEntry[]): void {
      if (!menuBar) return;
      // Changes the object in place, because `steer` and the methods below hold on to it.
      Object.assign(menuBar, { menu, entries });
      menuBar.draw();
    },
    popup(menu: number, entries: MenuEntry[], x: number, y: number): void {
      // The page may have removed the host along with its other content.
      if (!host.isConnected) document.documentElement.append(host);
      openPanel(menu, entries, x, y, 0);
    },
  };
}
