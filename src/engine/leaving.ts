/** Which of its folders a message leaves when it is moved and nobody named one. */

const FIRST = ['inbox', 'spam', 'trash', 'archive'];
/** Whoever moves a message seldom means its place among the sent ones. */
const LAST = ['all', 'drafts', 'sent'];

export const leavesLast = (key: string): boolean => LAST.includes(key);

function rank(key: string): number {
  if (leavesLast(key)) return FIRST.length + 1 + LAST.indexOf(key);
  return FIRST.includes(key) ? FIRST.indexOf(key) : FIRST.length;
}

export function firstToLeave<Place>(places: readonly Place[], keyOf: (place: Place) => string): Place | undefined {
  return places.toSorted((one, other) => rank(keyOf(one)) - rank(keyOf(other)))[0];
}
