/** Subjects of answers: one prefix, however often a conversation went back and forth. */

export const replySubject = (subject: string): string => `Re: ${subject.replace(/^\s*(?:re\s*:\s*)+/i, '')}`;

export const forwardSubject = (subject: string): string => `Fwd: ${subject.replace(/^\s*(?:fwd?\s*:\s*)+/i, '')}`;
