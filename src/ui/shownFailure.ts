/** What a page tells of a failure, in words for people. Whoever has to know its kind reads the words as they came. */
import { plainWords } from '../engine/failures.ts';
import { failureText } from '../shared/failureText.ts';

export const shownFailure = (failure: unknown, fallback: string): string => plainWords(failureText(failure, fallback));
