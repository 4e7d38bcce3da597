/** Subjects of answers: one prefix, however often a conversation went back and forth. */

export const replySubject = (subject: string): string => `Re: ${subject.replace(/^\s*(?:re\s*:\s*)+/i, '')}`;

const FORWARDED = /^\s*(?:fwd?\s*:\s*)+/i;
export const isForwarded = (subject: string): boolean => FORWARDED.test(subject);
export const forwardSubject = (subject: string): string => `Fwd: ${subject.replace(FORWARDED, '')}`;
