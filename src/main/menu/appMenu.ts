/**
 * Describes the menu bar. Packaged builds offer no reload, because it would lose a message that is being written.
 * An item without its action is shown disabled.
 */
import type { AppWindow, MenuItemTemplate, MenuRole } from '../../runtime/desktop.ts';

/**
 * Names the items and also the Message and Help menus themselves. Each id may occur once in a
 * finished menu bar, on macOS and elsewhere, so an item that moves between menus must not be
 * listed in both.
 */
export const APP_MENU_IDS = {
  about: 'app-menu-about',
  checkForUpdates: 'app-menu-check-for-updates',
  newMessage: 'app-menu-new-message',
  message: 'app-menu-message',
  reply: 'app-menu-reply',
  replyAll: 'app-menu-reply-all',
  forward: 'app-menu-forward',
  markAsRead: 'app-menu-mark-as-read',
  print: 'app-menu-print',
  preferences: 'app-menu-preferences',
  help: 'app-menu-help',
  support: 'app-menu-support',
  releaseNotes: 'app-menu-release-notes',
  keyboardShortcuts: 'app-menu-keyboard-shortcuts',
  website: 'app-menu-website',
  copyDiagnostics: 'app-menu-copy-diagnostics',
  revealLogs: 'app-menu-reveal-logs',
} as const;

/**
 * Null stands for an action that is not available. The window in which the item was chosen is
 * passed along, so an action can tell the main window from another one; a returned promise is
 * awaited, and its result is ignored.
 */
export type AppMenuAction = ((chosenIn?: Pick<AppWindow, 'contents'>) => unknown) | null;

export interface AppMenuDeps {
  isPackaged: boolean;
  isMac: boolean;
  appName: string;
  version: string;
  showAbout: () => void;
  /**
   * Required although it may be null, so the caller has to say whether updates can be checked.
   */
  checkForUpdates: AppMenuAction;
  /**
   * From here on, an action that is left out counts like null: its item keeps its place but is
   * disabled.
   */
  newMessage?: AppMenuAction;
  reply?: AppMenuAction;
  replyAll?: AppMenuAction;
  forward?: AppMenuAction;
  markAsRead?: AppMenuAction;
  print?: AppMenuAction;
  openPreferences?: AppMenuAction;
  keyboardShortcuts?: AppMenuAction;
  support?: AppMenuAction;
  releaseNotes?: AppMenuAction;
  website?: AppMenuAction;
  copyDiagnostics?: AppMenuAction;
  revealLogs?: AppMenuAction;
}

export const formatAboutMessage = (appName: string, version: string): string => `${appName} ${version}`;

/**
 * One object stands in several submenus, so it must not be changed for one of them.
 */
const separator: MenuItemTemplate = { type: 'separator' };
/**
 * Carries no click and no enabled flag; the role alone says what the item does.
 */
const role = (name: MenuRole): MenuItemTemplate => ({ role: name });

/**
 * Ties label, id and action together, so that being enabled always follows from having an action.
 */
function item(
  id: keyof typeof APP_MENU_IDS,
  label: string,
  action: AppMenuAction | undefined,
  accelerator?: string,
): MenuItemTemplate {
  return {
    id: APP_MENU_IDS[id],
    label,
    ...(accelerator && { accelerator }),
    enabled: !!action,
    // The promise can be dropped here because runQuietly catches what the action throws.
    click: (window) => void runQuietly(action, window),
  };
}

/** A menu click must never end the process; an action that has something to tell tells it itself. */
async function runQuietly(action: AppMenuAction | undefined, chosenIn?: AppWindow): Promise<void> {
  try {
    // The await belongs inside the try: without it a throw would be caught, but a later rejection
    // would not.
    await action?.(chosenIn);
  } catch {
    // Told by the action, or not worth a word.
  }
}

/**
 * Builds the whole bar anew from the given facts. Whether an item is enabled is settled at this
 * moment, so an action that becomes available later needs a new template.
 */
export function buildAppMenuTemplate(deps: AppMenuDeps): MenuItemTemplate[] {
  // These four are made first because their place depends on the platform: on macOS all of them go
  // into the application menu, elsewhere About and the update check move to Help.
  const about = item('about', `About ${deps.appName}`, deps.showAbout);
  const checkForUpdates = item('checkForUpdates', 'Check for Updates…', deps.checkForUpdates);
  const newMessage = item('newMessage', 'New Message', deps.newMessage, 'CmdOrCtrl+N');
  const preferences = item('preferences', 'Preferences', deps.openPreferences, 'CmdOrCtrl+,');

  const applicationMenu: MenuItemTemplate = {
    label: deps.appName,
    submenu: [about, checkForUpdates, separator, newMessage, preferences, separator, role('quit')],
  };
  const fileMenu: MenuItemTemplate = {
    label: 'File',
    submenu: [newMessage, separator, preferences, separator, role('quit')],
  };
  // Keys of their own, because Reply has the usual ones.
  const developerItems: MenuItemTemplate[] = [
    separator,
    { role: 'reload', accelerator: 'F5' },
    { role: 'forceReload', accelerator: 'Shift+F5' },
    role('toggleDevTools'),
  ];

  // The order here is the order in the bar; the first menu is the one that differs by platform.
  return [
    deps.isMac ? applicationMenu : fileMenu,
    {
      label: 'Edit',
      submenu: [
        role('undo'),
        role('redo'),
        separator,
        role('cut'),
        role('copy'),
        role('paste'),
        separator,
        role('selectAll'),
      ],
    },
    {
      label: 'View',
      submenu: [item('print', 'Print…', deps.print, 'CmdOrCtrl+P'), ...(deps.isPackaged ? [] : developerItems)],
    },
    {
      id: APP_MENU_IDS.message,
      label: 'Message',
      submenu: [
        item('reply', 'Reply', deps.reply, 'CmdOrCtrl+R'),
        item('replyAll', 'Reply All', deps.replyAll, 'Shift+CmdOrCtrl+R'),
        item('forward', 'Forward', deps.forward, 'Shift+CmdOrCtrl+F'),
        separator,
        item('markAsRead', 'Mark as Read / Unread', deps.markAsRead, 'Shift+CmdOrCtrl+U'),
      ],
    },
    { label: 'Window', submenu: [role('minimize'), role('close')] },
    {
      id: APP_MENU_IDS.help,
      label: 'Help',
      submenu: [
        ...(deps.isMac ? [] : [about, checkForUpdates, separator]),
        item('support', 'Support', deps.support),
        item('releaseNotes', 'Release Notes', deps.releaseNotes),
        item('keyboardShortcuts', 'Keyboard Shortcuts', deps.keyboardShortcuts),
        item('website', 'Website', deps.website),
        separator,
        item('copyDiagnostics', 'Copy Diagnostics', deps.copyDiagnostics),
        item('revealLogs', 'Reveal Logs', deps.revealLogs),
      ],
    },
  ];
}
