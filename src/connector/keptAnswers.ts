/** Each answer of Claude's is paid, so whoever asks the same again soon gets the one that is there. */
import type { Result } from './connector.ts';

/** Later, "today" may mean another day. */
const KEPT_MS = 60 * 60_000;
const MOST_KEPT = 50;

export function createKeptAnswers() {
  const kept = new Map<string, { endMs: number; answer: Promise<Result<unknown>> }>();
  return function answerOnce<Value>(
    question: string,
    ask: () => Promise<Result<Value>>,
    isAnew = false,
  ): Promise<Result<Value>> {
    const before = kept.get(question);
    if (before && !isAnew && Date.now() < before.endMs) return before.answer as Promise<Result<Value>>;
    const now = { endMs: Date.now() + KEPT_MS, answer: ask() };
    kept.delete(question);
    kept.set(question, now);
    if (kept.size > MOST_KEPT) kept.delete(kept.keys().next().value!);
    const forget = () => {
      if (kept.get(question) === now) kept.delete(question);
    };
    now.answer.then(({ ok }) => {
      if (!ok) forget();
    }, forget);
    return now.answer;
  };
}
