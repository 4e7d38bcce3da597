/*
 * Checks the menu bar and the actions behind it without a real window. Templates are built from
 * one set of facts and flattened, so that ids, roles and accelerators can be compared as plain
 * lists. The renderer actions run against small page objects that record what they are sent, which
 * shows both the messages and their order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MenuItemTemplate } from '../../runtime/desktop.ts';
import { APP_MENU_IDS, buildAppMenuTemplate } from './appMenu.ts';
import { buildAppMenuRendererActions } from './rendererActions.ts';

/**
 * With no update check and no page actions, About is the one item left to be enabled.
 */
const facts = { appName: 'Tavren Mail', version: '0.6.3', showAbout: () => {}, checkForUpdates: null };
const itemsIn = (menu: MenuItemTemplate[]): MenuItemTemplate[] =>
  menu.flatMap((item) => [item, ...itemsIn(item.submenu ?? [])]);
const rolesOf = (menu: MenuItemTemplate[]) => itemsIn(menu).map(({ role }) => role);

for (const isMac of [true, false]) {
  test(`menu bar ${isMac ? 'of macOS' : 'elsewhere'}: right menus, every item once, none dead`, () => {
    const menu = buildAppMenuTemplate({ ...facts, isMac, isPackaged: true });
    assert.deepEqual(
      menu.map(({ label }) => label),
      [isMac ? 'Tavren Mail' : 'File', 'Edit', 'View', 'Message', 'Window', 'Help'],
    );
    const ids = itemsIn(menu).flatMap(({ id }) => id ?? []);
    // Comparing sorted lists catches a missing id as well as a doubled one, such as About in both
    // the first menu and Help.
    assert.deepEqual(ids.sort(), Object.values(APP_MENU_IDS).sort());
    const enabled = itemsIn(menu).filter((item) => item.click && item.enabled);
    assert.deepEqual(
      enabled.map(({ label }) => label),
      ['About Tavren Mail'],
    );
    // Disabled items are clicked too, since a missing action must do no harm.
    for (const { click } of itemsIn(menu)) click?.();
    const accelerators = itemsIn(menu).flatMap(({ accelerator }) => accelerator ?? []);
    assert.equal(new Set(accelerators).size, accelerators.length);
  });
}

test('only an unpackaged build can reload the page', () => {
  const developer = ['reload', 'forceReload', 'toggleDevTools'] as const;
  const count = (isPackaged: boolean) => {
    const roles = rolesOf(buildAppMenuTemplate({ ...facts, isMac: false, isPackaged }));
    return developer.filter((role) => roles.includes(role)).length;
  };
  assert.deepEqual([count(true), count(false)], [0, 3]);
});

test('a click whose action fails ends there', async () => {
  // One action rejects and the other throws before it returns a promise; neither failure may get
  // out of the click.
  const failing = [
    () => Promise.reject(new Error('feed unreachable')),
    () => {
      throw new Error('at once');
    },
  ];
  for (const checkForUpdates of failing) {
    const menu = buildAppMenuTemplate({ ...facts, isMac: false, isPackaged: true, checkForUpdates });
    itemsIn(menu)
      .find(({ id }) => id === APP_MENU_IDS.checkForUpdates)
      ?.click?.();
  }
  // Gives a rejection that escaped the time to surface while the test still runs.
  await new Promise(setImmediate);
});

test('a click becomes one message to the page, which waits for the end of loading', () => {
  const sent: unknown[] = [];
  let isLoading = true;
  let loaded = () => {};
  const page = {
    send: (...message: unknown[]) => void sent.push(message),
    isDestroyed: () => false,
    isLoading: () => isLoading,
    // Keeps the listener instead of calling it, so the test decides when loading ends.
    once: (_event: string, listener: () => void) => (loaded = listener),
  };
  const actions = buildAppMenuRendererActions({
    getPage: () => page,
    focusWindow() {
      throw new Error('no window manager');
    },
  });
  // Needs no await: with a page at hand, the message is queued or sent before the action first
  // yields.
  void actions.newMessage();
  assert.deepEqual(sent, []);
  isLoading = false;
  loaded();
  void actions.openPreferences();
  assert.deepEqual(sent, [
    ['tavren:compose:open', { to: [], cc: [], bcc: [], subject: '', body: '' }],
    ['tavren:menu:action', { action: 'preferences' }],
  ]);
});

test('while the window is closed, a new letter and the settings open it first, and no mail is answered in it', async () => {
  const sent: unknown[] = [];
  const opened = { send: (_channel: string, payload: unknown) => void sent.push(payload), isDestroyed: () => false };
  const clickWhileClosed = async (name: 'newMessage' | 'openPreferences' | 'reply') => {
    let page: typeof opened | null = null;
    // The page appears a turn later, so an action that did not wait for this promise would find
    // none.
    const focusWindow = async () => {
      await new Promise(setImmediate);
      page = opened;
    };
    await buildAppMenuRendererActions({ getPage: () => page, focusWindow })[name]();
  };
  await clickWhileClosed('newMessage');
  await clickWhileClosed('openPreferences');
  await clickWhileClosed('reply');
  // With no page and no way to open one, the click ends without a message.
  await buildAppMenuRendererActions({ getPage: () => null }).newMessage();
  assert.deepEqual(sent, [{ to: [], cc: [], bcc: [], subject: '', body: '' }, { action: 'preferences' }]);
});

test('pressed in a letter’s own window, the keys for the open mail do nothing to that of the main window', async () => {
  const sent: unknown[] = [];
  const page = { send: (_channel: string, payload: unknown) => void sent.push(payload), isDestroyed: () => false };
  const actions = buildAppMenuRendererActions({ getPage: () => page });
  // The empty object plays the contents of another window: in that round only the preferences get
  // through, in the second all three do.
  for (const contents of [{}, page]) {
    for (const name of ['print', 'markAsRead', 'openPreferences'] as const) await actions[name]({ contents });
  }
  const named = (...names: string[]) => names.map((action) => ({ action }));
  assert.deepEqual(sent, named('preferences', 'print', 'markAsRead', 'preferences'));
});
