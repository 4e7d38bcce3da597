/**
 * Times in the words of the user's language, and by one clock and one calendar wherever they stand: "22:04", as in the lists,
 * and the year in which mail and invitations count.
 */
export const localTimeFormat = (options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat =>
  new Intl.DateTimeFormat(undefined, { hourCycle: 'h23', calendar: 'gregory', ...options });
