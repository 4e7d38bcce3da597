/** The menu bar of the windows and their context menus: what they show, and what a choice or a key press does. */
import type { AppWindow, MenuItemTemplate, MenuRole, Menus } from '../desktop.ts';
import { formatAccelerator, matches, parseAccelerator } from './accelerators.ts';
import type { KeyPress, MenuBar, MenuEntry } from './menuView.ts';

interface RoleDefaults {
  label: string;
  accelerator?: string;
}

const ROLES: Record<MenuRole, RoleDefaults> = {
  undo: { label: 'Undo', accelerator: 'CmdOrCtrl+Z' },
  redo: { label: 'Redo', accelerator: 'Shift+CmdOrCtrl+Z' },
  cut: { label: 'Cut', accelerator: 'CmdOrCtrl+X' },
  copy: { label: 'Copy', accelerator: 'CmdOrCtrl+C' },
  paste: { label: 'Paste', accelerator: 'CmdOrCtrl+V' },
  selectAll: { label: 'Select All', accelerator: 'CmdOrCtrl+A' },
  reload: { label: 'Reload', accelerator: 'CmdOrCtrl+R' },
  forceReload: { label: 'Force Reload', accelerator: 'Shift+CmdOrCtrl+R' },
  toggleDevTools: { label: 'Developer Tools', accelerator: 'Shift+CmdOrCtrl+I' },
  minimize: { label: 'Minimize', accelerator: 'CmdOrCtrl+M' },
  close: { label: 'Close', accelerator: 'CmdOrCtrl+W' },
  quit: { label: 'Quit', accelerator: 'CmdOrCtrl+Q' },
};

export interface MenuPorts {
  platform: NodeJS.Platform;
  perform(role: MenuRole, window: AppWindow): void;
  /** The windows show another menu bar from now on: `bar()`. */
  barChanged(): void;
  drawPopup(window: AppWindow, menu: number, entries: MenuEntry[], at: { x: number; y: number }): void;
}

type Action = (window: AppWindow) => void;

export function createMenus({ platform, perform, barChanged, drawPopup }: MenuPorts) {
  // Bar and context menus draw their numbers from this one counter, so no two share a number. The
  // first menu gets 1, which leaves 0 for the empty bar below.
  let lastMenu = 0;
  let bar: MenuBar = { menu: 0, entries: [] };
  // The templates behind the drawn bar, kept because key presses are matched against them and not
  // against the drawn entries.
  let barItems: MenuItemTemplate[] = [];
  /** What each drawn item does; the page side only knows numbers. An old menu's numbers mean nothing any more. */
  const actions = new Map<number, Map<number, Action>>();

  const isUsable = (item: MenuItemTemplate) => item.enabled ?? true;

  function run(item: MenuItemTemplate, window: AppWindow) {
    // Checked again at the moment of the choice, since the item may have been disabled after it
    // was drawn, and a key press gets here without looking at that.
    if (!isUsable(item)) return;
    // An item's own handler goes before its role, which then only lends label and shortcut.
    if (item.click) item.click(window);
    else if (item.role) perform(item.role, window);
  }

  // Fills `ownActions` while it builds the entries. Submenus share the map, so an id is unique in
  // the whole menu.
  function draw(items: MenuItemTemplate[], ownActions: Map<number, Action>): MenuEntry[] {
    return items.map((item) => {
      const role = item.role && ROLES[item.role];
      const accelerator = item.accelerator ?? role?.accelerator;
      // The size is the next free number, and a parent takes its own before its children: File
      // with Open and Close, then Edit, become 0, 1, 2 and 3.
      const id = ownActions.size;
      ownActions.set(id, (window) => run(item, window));
      return {
        id,
        kind: item.submenu ? 'submenu' : (item.type ?? 'normal'),
        label: item.label ?? role?.label ?? '',
        shortcut: accelerator ? formatAccelerator(accelerator, platform) : '',
        isEnabled: isUsable(item),
        isChecked: item.checked ?? false,
        entries: item.submenu ? draw(item.submenu, ownActions) : [],
      };
    });
  }

  // Searches depth first and returns the first match, even a disabled one, so a later item with
  // the same keys isn't reached.
  function findByKey(items: MenuItemTemplate[], press: KeyPress): MenuItemTemplate | undefined {
    for (const item of items) {
      // An empty accelerator takes the role's default away, because `??` falls back only on null
      // or undefined.
      const text = item.accelerator ?? (item.role && ROLES[item.role].accelerator);
      const wanted = text ? parseAccelerator(text, platform) : undefined;
      if (wanted && matches(press, wanted)) return item;
      const inside = findByKey(item.submenu ?? [], press);
      if (inside) return inside;
    }
    return undefined;
  }

  const menus: Menus = {
    setApplicationMenu(template) {
      actions.delete(bar.menu);
      const ownActions = new Map<number, Action>();
      barItems = template;
      // Must be in place before `barChanged`, whose receiver reads `bar()`.
      bar = { menu: ++lastMenu, entries: draw(template, ownActions) };
      actions.set(bar.menu, ownActions);
      barChanged();
    },
    popup(items, window, at) {
      const ownActions = new Map<number, Action>();
      // With bar 1 and an open popup 2, the next popup is 3: the loop drops 2 and keeps 1.
      const menu = ++lastMenu;
      // One context menu is open at a time.
      for (const old of actions.keys()) if (old !== bar.menu) actions.delete(old);
      actions.set(menu, ownActions);
      drawPopup(window, menu, draw(items, ownActions), at);
    },
  };

  return {
    menus,
    bar: () => bar,
    // A choice from a menu that has been replaced finds no entry and does nothing.
    choose: (menu: number, id: number, window: AppWindow) => actions.get(menu)?.get(id)?.(window),
    press(press: KeyPress, window: AppWindow) {
      const item = findByKey(barItems, press);
      if (item) run(item, window);
    },
  };
}
