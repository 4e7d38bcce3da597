/** The application's settings as this page shows them: what the main process has stored, read once and shared by all. */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { AppInfo, SettingsPatch, SettingsSetResult, SettingsState } from '../../bridge/settings.ts';
import { SETTINGS_DEFAULTS } from '../shared/settings/settingsFields.ts';
import { getBridge } from './bridge/bridge.ts';
import { createStore } from './createStore.ts';
import { shownFailure } from './shownFailure.ts';

export interface SettingsBridge {
  getAll(): Promise<SettingsState>;
  set(patch: SettingsPatch): Promise<SettingsSetResult>;
  onChanged?(listener: () => void): () => void;
}

export interface SettingsView {
  settings: Readonly<SettingsState>;
  loading: boolean;
  /** False while these are only the defaults, because nothing could be read. */
  isStored: boolean;
  /** A sentence while the last change was not kept. */
  writeFailure: string | undefined;
}

const FIRST: SettingsView = { settings: SETTINGS_DEFAULTS, loading: true, isStored: false, writeFailure: undefined };

export function settingsWriteFailureMessage(error: unknown): string {
  const reason = shownFailure(error, '');
  return `Couldn’t save that change${reason ? ` (${reason})` : ''}. The setting shows its last saved value — try again.`;
}

export type SettingsStore = ReturnType<typeof createSettingsStore>;

export function createSettingsStore(bridge: () => SettingsBridge) {
  const { snapshot, subscribe, set: publish } = createStore(FIRST);
  let reading: Promise<void> | undefined;

  async function read(): Promise<void> {
    try {
      const settings = await bridge().getAll();
      publish({ ...snapshot(), settings, loading: false, isStored: true });
    } catch {
      publish({ ...snapshot(), loading: false });
    }
  }

  /** The next change is made to what this page knows, and would write back what an agent has replaced. */
  function follow(): void {
    if (snapshot().isStored) bridge().onChanged?.(() => void read());
  }

  return {
    snapshot,
    subscribe,
    /** Runs once; whoever comes later gets what it found. */
    load: () => (reading ??= read().then(follow)),
    /** For a view that cannot do with the defaults. */
    readAgain: read,
    async set(patch: SettingsPatch): Promise<SettingsSetResult | undefined> {
      try {
        const stored = await bridge().set(patch);
        const { agentAccessRuntime: _, ...settings } = stored;
        publish({ settings, loading: false, isStored: true, writeFailure: undefined });
        return stored;
      } catch (error) {
        publish({ ...snapshot(), writeFailure: settingsWriteFailureMessage(error) });
        return undefined;
      }
    },
    /** For a view that has just opened: what went wrong elsewhere and earlier would only puzzle there. */
    forgetWriteFailure: () => publish({ ...snapshot(), writeFailure: undefined }),
    /**
     * Adds to what is stored. While that is unknown it is read again: a change made of defaults would take away what the
     * user had.
     */
    async update(patchOf: (settings: Readonly<SettingsState>) => SettingsPatch): Promise<boolean> {
      await this.load();
      if (!snapshot().isStored) await read();
      if (!snapshot().isStored) return false;
      return (await this.set(patchOf(snapshot().settings))) !== undefined;
    },
  };
}

export const settingsStore = createSettingsStore(() => getBridge().settings);

export function useSettings(store: SettingsStore = settingsStore) {
  const { settings, loading, isStored } = useSyncExternalStore(store.subscribe, store.snapshot);
  useEffect(() => void store.load(), [store]);
  return { settings, loading, isStored, set: store.set };
}

export const useWriteFailure = (store: SettingsStore = settingsStore): string | undefined =>
  useSyncExternalStore(store.subscribe, store.snapshot).writeFailure;

/** Undefined until it is known. */
export function useAppInfo(): AppInfo | undefined {
  const [info, setInfo] = useState<AppInfo>();
  useEffect(() => {
    getBridge()
      .settings.getAppInfo()
      .then(setInfo, () => {
        // The place that shows it stays empty.
      });
  }, []);
  return info;
}
