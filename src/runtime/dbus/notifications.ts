/** Notifications of a Linux desktop, and the count beside the program's icon, under the program's own name. */
import { pathToFileURL } from 'node:url';
import { escapeHtml } from '../../shared/escapeHtml.ts';
import type { NotificationOptions, Notifications } from '../desktop.ts';
import type { SessionBus } from './sessionBus.ts';
import type { BusMessage } from './wire.ts';

export interface BusNotificationPorts {
  bus: SessionBus;
  appName: string;
  /** The name of the program's desktop file, without its ending. */
  desktopEntry: string;
  iconPath: string | undefined;
}

const NAME = 'org.freedesktop.Notifications';
const SERVICE = { destination: NAME, path: '/org/freedesktop/Notifications', interfaceName: NAME };
const BY_THE_DESKTOP = -1;
/** What a click on the banner itself is called. */
const CLICK = 'default';

const text = (value: string) => ({ signature: 's', value });
const flag = (value: boolean) => ({ signature: 'b', value });

export function createBusNotifications({ bus, appName, desktopEntry, iconPath }: BusNotificationPorts): Notifications {
  const icon = iconPath === undefined ? '' : pathToFileURL(iconPath).href;
  /** By the number that the service gave them, until they go. */
  const shown = new Map<number, (() => void) | undefined>();
  /** The service by the bus's own name: others could send the same signals. */
  let service: string | undefined;
  let readsMarkup: Promise<boolean> | undefined;
  let toldCount = 0;
  let hasFailed = false;

  const hear = ({ sender, member, body }: BusMessage) => {
    const [id, what] = body as [number, unknown];
    if (sender !== service) return;
    const onClick = shown.get(id);
    if (member === 'ActionInvoked' && what === CLICK) onClick?.();
    if (member === 'ActionInvoked' || member === 'NotificationClosed') shown.delete(id);
  };
  // The answer that numbers a banner may have come at the same moment, and is taken first.
  bus.listen(`type='signal',sender='${NAME}',interface='${NAME}'`, (signal) => void setImmediate(hear, signal));

  const askForMarkup = () =>
    bus
      .call({ ...SERVICE, member: 'GetCapabilities' })
      .then(({ body: [capabilities] }) => (capabilities as string[]).includes('body-markup'));

  async function show({ title, body, silent = false, onClick }: NotificationOptions): Promise<void> {
    readsMarkup ??= askForMarkup().catch((error: unknown) => {
      readsMarkup = undefined;
      throw error;
    });
    const hints = [
      ['desktop-entry', text(desktopEntry)],
      silent ? ['suppress-sound', flag(true)] : ['sound-name', text('message-new-email')],
    ];
    const { sender, body: answer } = await bus.call({
      ...SERVICE,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      // Only the body is read as markup, and by some services not even that.
      body: [
        appName,
        0,
        icon,
        title,
        (await readsMarkup) ? escapeHtml(body) : body,
        onClick ? [CLICK, 'Open'] : [],
        hints,
        BY_THE_DESKTOP,
      ],
    });
    // Another one counts anew, and its numbers may stand for banners of other programs.
    if (sender !== service) shown.clear();
    service = sender;
    shown.set(answer[0] as number, onClick);
  }

  return {
    isSupported: () => true,
    show(options) {
      show(options).then(
        () => (hasFailed = false),
        (error: unknown) => {
          // A desktop without notifications refuses each of them.
          if (!hasFailed) console.warn('[tavren-mail][notifications][not-shown] the desktop refuses them:', error);
          hasFailed = true;
        },
      );
    },
    setBadgeCount(count) {
      if (count === toldCount) return;
      toldCount = count;
      const details = [
        ['count', { signature: 'x', value: count }],
        ['count-visible', flag(count > 0)],
      ];
      bus
        .emit({
          path: '/com/canonical/unity/launcherentry/1',
          interfaceName: 'com.canonical.Unity.LauncherEntry',
          member: 'Update',
          signature: 'sa{sv}',
          body: [`application://${desktopEntry}.desktop`, details],
        })
        .catch(() => {
          // Where there is no bus, there is no dock that would count.
        });
    },
  };
}
