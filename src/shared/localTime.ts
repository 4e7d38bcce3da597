/** Times in the words of the user's language, and by one clock wherever they stand: "22:04", as in the lists. */
export const localTimeFormat = (options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat =>
  new Intl.DateTimeFormat(undefined, { hourCycle: 'h23', ...options });
