/** The three answers to an invitation, and how a calendar says them. Without a parser, which whoever only answers can do without. */

export type RsvpResponse = 'accept' | 'tentative' | 'decline';
export type ParticipationStatus = 'ACCEPTED' | 'TENTATIVE' | 'DECLINED';

export const RSVP_PARTSTAT: Record<RsvpResponse, ParticipationStatus> = {
  accept: 'ACCEPTED',
  tentative: 'TENTATIVE',
  decline: 'DECLINED',
};

const WORDS: Record<RsvpResponse, string[]> = {
  accept: ['accept', 'accepted', 'yes'],
  decline: ['decline', 'declined', 'no'],
  tentative: ['tentative', 'maybe'],
};

export function parseRsvpResponse(value: unknown): RsvpResponse | null {
  if (typeof value !== 'string') return null;
  const word = value.trim().toLowerCase();
  const found = Object.entries(WORDS).find(([, words]) => words.includes(word));
  return found ? (found[0] as RsvpResponse) : null;
}
