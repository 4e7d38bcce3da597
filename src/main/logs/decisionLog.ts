/** Keeps in the main log what was decided about letters, which takes only tags: "decision=cancel rail=native" is two of them. */
import { asCode } from '../../engine/failureLog.ts';

/** Recipients are counted for nobody, and ids say nothing without the mail. */
const LEFT_OUT = /^(?:draft|send|to|cc|bcc)=|^(?:by|gate)$/;

export function decisionTags(line: string): string {
  const facts = line.split(/[\s:]+/).filter((fact) => {
    const [name, value] = fact.split('=');
    // It may be a code of somebody else's.
    return !LEFT_OUT.test(fact) && (name !== 'reason' || asCode(value));
  });
  return facts.map((fact) => `[${fact.replaceAll(/[^a-z0-9]+/gi, '-').slice(0, 32)}]`).join('');
}

let last = '';

/** Without a connection the Outbox tries the same letter again and again, which is one decision. */
export function logDecision(line: string): void {
  const tags = decisionTags(line);
  const isRepeated = tags === last && tags.includes('[decision-replay]');
  last = tags;
  if (!isRepeated) console.warn(`[tavren-mail]${tags}`);
}
