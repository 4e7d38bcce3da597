/** Automatic updates from the start to the quit. Before they start, and where there are none, all of it does nothing. */
import { type AutoUpdater, type AutoUpdaterPorts, initAutoUpdater } from './autoUpdater.ts';

export function createUpdates(ports: AutoUpdaterPorts) {
  let updater: AutoUpdater | null = null;
  return {
    /** Answers whether the program can look for updates from now on. */
    start(): boolean {
      updater = initAutoUpdater(ports);
      return updater !== null;
    },
    /** Null while it can't. */
    check: () => updater && updater.checkNow,
    stop: () => updater?.stop(),
    install: () => updater?.install(),
  };
}
