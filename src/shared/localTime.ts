/**
 * Times in the words of the user's language, and by one clock and one calendar wherever they stand: "22:04", as in the lists,
 * and the year in which mail and invitations count.
 */

/** Takes what a clock shows, wherever it stands, as if that were in UTC. */
export const clockFormat = (options: Intl.DateTimeFormatOptions, language?: string): Intl.DateTimeFormat =>
  new Intl.DateTimeFormat(language, { hourCycle: 'h23', calendar: 'gregory', ...options, timeZone: 'UTC' });

export interface LocalTimeFormat {
  format(moment: Date | number): string;
  formatRange(start: Date | number, end: Date | number): string;
}

/**
 * By this computer's clock as it stands at each call: a format of the system would stay in the zone that it was made in, while
 * the computer travels. It can't name the zone.
 */
export function localTimeFormat(options: Intl.DateTimeFormatOptions, language?: string): LocalTimeFormat {
  const clock = clockFormat(options, language);
  const shown = (moment: Date | number) => Number(moment) - new Date(moment).getTimezoneOffset() * 60_000;
  return {
    format: (moment) => clock.format(shown(moment)),
    formatRange: (start, end) => clock.formatRange(shown(start), shown(end)),
  };
}
