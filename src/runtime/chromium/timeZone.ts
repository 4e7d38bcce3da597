/**
 * Has this process take over the zone that the computer is in now, as windows do by themselves. Node.js asks the system when it
 * starts, and again only when this variable changes, be it from nothing to nothing.
 */
export function lookForTimeZone(): void {
  if (process.env['TZ'] === undefined) delete process.env['TZ'];
}
