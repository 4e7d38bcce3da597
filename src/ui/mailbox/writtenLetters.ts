/** What the letters over the mail mean for the conversation below them. */
import type { Store } from '../createStore.ts';

export interface WrittenLetters {
  /** One of them covers the conversation, which nobody reads meanwhile. */
  isCovering: boolean;
  /** What that one answers or forwards. */
  answeredId?: string | undefined;
  /** Messages whose answer stands in this window, written or on its way. */
  answeredIds: readonly string[];
}

export type WrittenLettersStore = Pick<Store<WrittenLetters>, 'snapshot' | 'subscribe'>;

const NONE: WrittenLetters = { isCovering: false, answeredIds: [] };
export const NO_WRITTEN_LETTERS: WrittenLettersStore = { snapshot: () => NONE, subscribe: () => () => {} };
