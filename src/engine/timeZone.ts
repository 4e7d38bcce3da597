/** The zone that the computer is in, for programs without a window, which would keep the one that they began in. */

/**
 * Has this process, or this thread, take over the zone as it is now. Node.js asks the system when it starts, and again only
 * when this variable changes, be it from nothing to nothing.
 */
export function lookForTimeZone(): void {
  if (process.env['TZ'] === undefined) delete process.env['TZ'];
}

export const localTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;
