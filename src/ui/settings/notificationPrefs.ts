/** What the user wants to be told of new mail, as this page shows it: always what the main process has stored. */
import { useEffect, useSyncExternalStore } from 'react';
import type { NotificationLevel, NotificationPrefs } from '../../../bridge/notifications.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { NOTIFICATION_PREFS_DEFAULTS } from '../../shared/settings/notificationPrefs.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';
import { settingsWriteFailureMessage } from '../settingsStore.ts';

export interface NotificationsBridge {
  getAll(): Promise<NotificationPrefs>;
  set(patch: Partial<NotificationPrefs>): Promise<NotificationPrefs>;
  setAccountLevel(accountId: AccountId, level: NotificationLevel): Promise<NotificationPrefs>;
}

export interface NotificationsView {
  prefs: NotificationPrefs;
  loading: boolean;
  /** A sentence while the last change was not kept. */
  failure: string | null;
}

const FIRST: NotificationsView = {
  prefs: NOTIFICATION_PREFS_DEFAULTS,
  loading: true,
  failure: null,
};

export function createNotificationPrefs(bridge: () => NotificationsBridge) {
  const { snapshot, subscribe, set: publish } = createStore(FIRST);
  let latest = 0;

  /** Of several answers under way only the one asked for last tells how things are now. */
  async function take(ask: () => Promise<NotificationPrefs>, failureOf: (error: unknown) => string | null) {
    const turn = ++latest;
    try {
      const prefs = await ask();
      if (turn === latest) publish({ prefs, loading: false, failure: null });
    } catch (error) {
      publish({ ...snapshot(), loading: false, failure: failureOf(error) });
    }
  }

  return {
    snapshot,
    subscribe,
    load: () =>
      take(
        () => bridge().getAll(),
        () => null,
      ),
    set: (patch: Partial<NotificationPrefs>) => take(() => bridge().set(patch), settingsWriteFailureMessage),
    setAccountLevel: (accountId: AccountId, level: NotificationLevel) =>
      take(() => bridge().setAccountLevel(accountId, level), settingsWriteFailureMessage),
  };
}

export type NotificationPrefsStore = ReturnType<typeof createNotificationPrefs>;

const pagePrefs = createNotificationPrefs(() => getBridge().notifications);

export function useNotificationPrefs(store: NotificationPrefsStore = pagePrefs) {
  const view = useSyncExternalStore(store.subscribe, store.snapshot);
  useEffect(() => void store.load(), [store]);
  return { ...view, set: store.set, setAccountLevel: store.setAccountLevel };
}
