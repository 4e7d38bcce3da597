/** What the operating system tells the program or asks of it, and who answers. */
import { decideRendererPermission } from '../channels/permissions.ts';
import { installIpcSenderGuard, isTrustedIpcSender } from '../channels/senderGuard.ts';
import { mailtoUrlsIn } from '../mailto/mailtoHandOff.ts';
import type { App } from './windows.ts';

/** Second starts, mail links, and when the program ends. */
export function listenToSystem({ argv, desktop, mailto, mainWindow, mayQuit }: App): void {
  const takeLinks = (from: readonly string[]) => mailtoUrlsIn(from).forEach(mailto.handleMailtoUrl);
  takeLinks(argv);
  desktop.on('open-url', mailto.handleMailtoUrl);
  desktop.on('second-instance', (otherArgv) => {
    void mainWindow.show();
    takeLinks(otherArgv);
  });
  desktop.setQuitPolicy(mayQuit);
  desktop.on('window-all-closed', () => {
    if (desktop.platform !== 'darwin') void desktop.quit();
  });
}

/** Whatever needs the keychain has begun without it. */
export function followKeychain({ cloud, desktop, engine, syncAgentAccess }: App): void {
  desktop.on('unlocked', () => {
    engine.startUnlocked();
    cloud.runtime.wake();
    syncAgentAccess();
  });
}

/** Who may call the program, and what a page may have of the computer. */
export function guardPages({ desktop, isAppDocument, toldFailures }: App): void {
  installIpcSenderGuard(
    desktop.channels,
    (event) => isTrustedIpcSender(event, isAppDocument),
    (channel) => console.warn(`[tavren-mail][security] a foreign frame called ${channel}`),
  );
  toldFailures.watch(desktop.channels);
  desktop.session.setPermissionPolicy((request) => decideRendererPermission(request, isAppDocument));
}
