/** What pages may ask of the appearance and the settings, and how they hear of changes. */
import { type ResolvedAppearance, VIEW_KINDS } from '../../../bridge/appearance.ts';
import { type ContractPushes, IPC } from '../../../bridge/channels.ts';
import type { AppInfo } from '../../../bridge/settings.ts';
import { isNonEmptyText, isOneOf } from '../../../bridge/values.ts';
import type { AppWindow } from '../../runtime/desktop.ts';
import type { Channels } from '../channels/channels.ts';
import { type AppearanceStore, WINDOW_BACKGROUND } from './appearanceStore.ts';
import { createSettingsChange, type SettingsFollowers } from './settingsChange.ts';
import type { SettingsStore } from './settingsStore.ts';

/** Tells every open window, and every page that loads later, how things look now. */
export function createAppearanceBroadcast(
  channels: Pick<Channels, 'refreshSnapshot'>,
  appearance: AppearanceStore,
  windows: () => AppWindow[],
): () => ResolvedAppearance {
  // Call this after the new value is stored, since it reads the store again. One resolved object
  // serves all windows of a round, so they cannot differ from each other.
  return () => {
    const resolved = appearance.resolve();
    // The pushes below reach only windows that are open now; a page that loads later depends on
    // this snapshot.
    channels.refreshSnapshot(IPC.getAppearanceSync);
    // The list is fetched anew for each broadcast, so windows opened since the last one are
    // included.
    for (const window of windows()) {
      const page: ContractPushes = window.contents;
      page.send(IPC.appearanceChanged, resolved);
      window.setBackgroundColor(WINDOW_BACKGROUND[resolved.theme]);
    }
    return resolved;
  };
}

/**
 * The setters here store first and broadcast second. A refused value throws in the store, so no
 * window is told and the error goes back through the handler; on success the caller gets the same
 * resolved appearance that the windows were sent.
 */
export function registerAppearanceChannels(
  channels: Channels,
  appearance: AppearanceStore,
  broadcast: () => ResolvedAppearance,
): void {
  channels.provideSnapshot(IPC.getAppearanceSync, () => appearance.resolve());
  channels.handle(IPC.setThemePreference, (_event, theme) => {
    appearance.setThemePreference(theme);
    return broadcast();
  });
  channels.handle(IPC.setDensity, (_event, density) => {
    appearance.setDensity(density);
    return broadcast();
  });
  channels.handle(IPC.setMotionPreference, (_event, motion) => {
    appearance.setMotionPreference(motion);
    return broadcast();
  });
  channels.handle(IPC.setDirection, (_event, direction) => {
    appearance.setDirection(direction);
    return broadcast();
  });
  channels.handle(IPC.getActiveView, (_event, accountId, fallback) => {
    // Both are checked here because the store builds a key from the account and hands the fallback
    // back unchecked.
    if (!isNonEmptyText(accountId) || !isOneOf(VIEW_KINDS, fallback)) throw new Error('invalid_request');
    return appearance.getActiveView(accountId, fallback);
  });
  // The view itself is left to the store, which refuses unknown kinds. Nothing is broadcast,
  // because the active view is no part of the resolved appearance.
  channels.handle(IPC.setActiveView, (_event, accountId, view) => {
    if (!isNonEmptyText(accountId)) throw new Error('invalid_request');
    appearance.setActiveView(accountId, view);
  });
}

/** Tells every open window that its mailboxes may be read over another way now. */
export const createRoutesBroadcast = (windows: () => AppWindow[]) => (): void => {
  // The message carries no data, so a page that needs the new state has to ask for it.
  for (const { contents } of windows()) (contents as ContractPushes).send(IPC.accountRoutesChanged);
};

/** Tells every open window that somebody else than a page has changed the settings. */
export const createSettingsBroadcast = (windows: () => AppWindow[]) => (): void => {
  // Sent without the settings themselves; a page gets them through `settingsGetAll`.
  for (const { contents } of windows()) (contents as ContractPushes).send(IPC.settingsChanged);
};

/**
 * Reads go straight to the store, while patches go through `change`, which also has the followers
 * to tell. Writing a page's patch to the store directly would leave them out.
 */
export function registerSettingsChannels(
  channels: Channels,
  settings: SettingsStore,
  appInfo: () => AppInfo,
  followers: SettingsFollowers,
): void {
  // Built once per registration, so that all patches from pages pass through the same function.
  const change = createSettingsChange(settings, followers);
  channels.handle(IPC.settingsGetAll, () => settings.getAll());
  channels.handle(IPC.settingsSet, (_event, patch) => change(patch));
  channels.handle(IPC.settingsPruneIdentities, (_event, accountIds, addresses) =>
    settings.pruneForAccounts(accountIds, addresses),
  );
  channels.handle(IPC.settingsGetAppInfo, appInfo);
}
