/** What pages may ask of accounts. No answer holds a password, a proxy's password or a token. */
import { IPC } from '../../../bridge/channels.ts';
import type { SignInObstacle } from '../../../bridge/accounts.ts';
import type { AccountRoutes } from '../../../bridge/reader.ts';
import type { Channels } from '../channels/channels.ts';
import type { SignInFiles } from '../secrets/signInFiles.ts';
import type { AccountPrefsStore } from './accountPrefs.ts';
import type { Accounts } from './accounts.ts';
import { type ConnectPorts, registerMailboxAwareConnectHandlers } from './connect.ts';
import type { AccountInventory } from './inventory.ts';
import { type createMailboxSettingsHandler, WINDOW_IS_OPEN } from './mailboxSettings.ts';
import { type MailImportPorts, registerMailImportChannels } from './mailImport.ts';
import { type BrokeredMigrationIpcPort, registerMigrationChannels } from './migration.ts';
import type { createAccountRemoval } from './removal.ts';

/**
 * Extends ConnectPorts so that the whole object can be handed on to the connect handlers, which
 * pick out their own optional ports.
 */
export interface AccountsIpcDeps extends ConnectPorts {
  accounts: Accounts;
  removeAccount: ReturnType<typeof createAccountRemoval>['remove'];
  inventory: Pick<AccountInventory, 'list'>;
  /**
   * Null when nothing stands in the way of signing in.
   */
  signInObstacle(): SignInObstacle | null;
  /** Whether code that is not the program's own may press what a user could. */
  isWindowOpenToCode(): boolean;
  setSignInsAside: SignInFiles['setAsideLost'];
  prefs: AccountPrefsStore;
  routes(): AccountRoutes;
  mailImport: MailImportPorts;
  changeMailboxSettings: ReturnType<typeof createMailboxSettingsHandler>;
  /**
   * May be absent; the migration channels are registered all the same and then answer that
   * migration is not wired.
   */
  migration?: BrokeredMigrationIpcPort;
}

/**
 * Ties each channel to its port. Arguments from a page arrive unchecked and are passed on as they
 * came, so judging them is left to the called method.
 */
export function registerAccountsIpc(channels: Channels, deps: AccountsIpcDeps): void {
  const { accounts, removeAccount, inventory, prefs, routes, changeMailboxSettings, migration, isWindowOpenToCode } =
    deps;
  channels.handle(IPC.accountsList, () => inventory.list());
  // Takes the change as a function, so that nothing of it has begun when the window is open to
  // code. The question is asked anew at each call, not once at registration. While the window is
  // open, a removal answers ok false with WINDOW_IS_OPEN and removeAccount is not called.
  const unlessOpen = <Answer>(change: () => Answer) =>
    isWindowOpenToCode() ? { ok: false as const, error: WINDOW_IS_OPEN } : change();
  channels.handle(IPC.accountsAdd, (_event, config) => unlessOpen(() => accounts.add(config)));
  channels.handle(IPC.accountsUpdate, (_event, config) => unlessOpen(() => accounts.update(config)));
  // Runs without unlessOpen, unlike adding, updating and removing, which change what is stored.
  channels.handle(IPC.accountsTest, (_event, config) => accounts.test(config));
  channels.handle(IPC.accountsRemove, (_event, accountId, options) =>
    unlessOpen(() => removeAccount(accountId, options)),
  );
  channels.handle(IPC.accountsSignInObstacle, () => deps.signInObstacle());
  // Handed over without a wrapper, so it receives the event as its first argument and must not
  // rely on deps as its this. The same holds for routes below.
  channels.handle(IPC.accountsSetSignInsAside, deps.setSignInsAside);
  channels.handle(IPC.accountsSyncNow, (_event, accountId) => accounts.syncNow(accountId));
  channels.handle(IPC.accountsGetDisplayNameOverrides, () => prefs.getOverrides());
  channels.handle(IPC.accountsSetDisplayName, (_event, accountId, name) => prefs.setDisplayName(accountId, name));
  channels.handle(IPC.accountRoutes, routes);
  channels.handle(IPC.mailboxSettings, (_event, command) => changeMailboxSettings(command));
  registerMailboxAwareConnectHandlers(channels, deps);
  registerMailImportChannels(channels, deps.mailImport);
  registerMigrationChannels(channels, migration);
}
