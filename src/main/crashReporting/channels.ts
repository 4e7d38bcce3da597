/** What the settings may ask about crash reports. */
import { IPC } from '../../../bridge/channels.ts';
import type { Channels } from '../channels/channels.ts';
import type { CrashReporting } from './crashReporting.ts';

export function registerCrashReportingChannels(channels: Channels, crashReporting: CrashReporting): void {
  channels.handle(IPC.crashReportingGetState, () => crashReporting.getState());
  channels.handle(IPC.crashReportingSetOptIn, (_event, optIn) => {
    // Types do not hold for what arrives over IPC. The text 'false', for one, would count as true
    // in a condition.
    if (typeof optIn !== 'boolean') throw new TypeError('setOptIn takes true or false');
    return crashReporting.setOptIn(optIn);
  });
  channels.handle(IPC.clearCrashReports, (_event, ...payload) => {
    // Arguments that are undefined pass; anything else, null included, is refused before the
    // user's reports are touched.
    if (payload.some((part) => part !== undefined)) throw new TypeError('clear crash reports takes no payload');
    return crashReporting.askToClear();
  });
}
