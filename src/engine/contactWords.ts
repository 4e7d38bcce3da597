/** How the address book compares people, for the engine that keeps it and for whoever shows it. */

/**
 * Each word after a space, without case and accents, so that "jose" finds "José". Compared as texts they also are the order
 * of names.
 */
export function foldedWords(texts: readonly (string | null | undefined)[]): string {
  const folded = texts.join(' ').normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
  return ` ${folded.replace(/\s+/g, ' ').trim()}`;
}

const MACHINES =
  /^(no|do-?not)[-_.]?reply|^(mailer-daemon|postmaster|bounces?|notifications?|alerts?|newsletter|automated|unsubscribe)\b|[-_.+]no-?reply$/i;

/** Whether nobody reads what is written to this address. */
export const isMachine = (email: string): boolean => MACHINES.test(email.split('@')[0]!);
