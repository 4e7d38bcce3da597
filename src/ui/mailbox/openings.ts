/** What opens in the mail window without a click in its list: the first conversation at the start, and what was found elsewhere. */
import { useEffect } from 'react';
import { isNamedByCloud } from '../../shared/cloudIds.ts';
import { toasts } from '../toast/toasts.ts';
import { isPlatformAccountId } from './accountLoad.ts';
import { focusList } from './listFocus.ts';
import type { Mailbox, Wanted } from './mailbox.ts';
import { goToReading } from './readingFocus.ts';

export interface HandOff {
  initialSelectedThreadId?: string | null;
  initialSearch?: string | null;
  /** The words by which the conversation was found. */
  initialWords?: string | undefined;
  /** Another number applies the two above again. */
  navNonce?: number;
}

/** What the command bar found is opened here. */
export function useHandOff(mailbox: Mailbox, handOff: HandOff): void {
  const { initialSelectedThreadId, initialSearch, initialWords, navNonce } = handOff;
  const apply = () => {
    if (initialSelectedThreadId) void openFound(mailbox, initialSelectedThreadId, { words: initialWords });
    if (initialSearch) {
      mailbox.state.search(initialSearch);
      // Whoever was in the open conversation now means what is found.
      focusList();
    }
  };
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the same conversation may be asked for again
  useEffect(apply, [mailbox, initialSelectedThreadId, initialSearch, initialWords, navNonce]);
}

/** At what is wanted of it, or else where reading goes on. The keyboard goes along. */
export async function openFound(mailbox: Mailbox, threadId: string, wanted?: Wanted): Promise<void> {
  const arrive = goToReading();
  const isFound = await mailbox.visit(threadId, true, wanted);
  const response = arrive();
  const isOpen = mailbox.state.snapshot().open?.threadId === threadId;
  if (isOpen && response) mailbox.answer(threadId, response);
  if (isFound) return;
  const isInCloud = isNamedByCloud(threadId);
  toasts.info(`This conversation couldn’t be ${isInCloud ? 'read from the Tavren cloud' : 'found any more'}.`);
}

/** The first conversation is open from the start, and nobody has read it for that. */
export function useFirstConversation({ listed, state, openRow }: Mailbox): void {
  useEffect(() => {
    let frame = 0;
    const open = () => {
      const [first] = listed.snapshot().shown;
      if (first && !state.snapshot().open) openRow(first, false);
    };
    const begin = () => {
      const [first] = listed.snapshot().shown;
      if (!first) return;
      stop();
      // The cloud takes its time over the letter, and the list need not wait for an empty pane.
      if (isPlatformAccountId(first.accountId)) frame = requestAnimationFrame(() => setTimeout(open));
      else open();
    };
    const stop = listed.subscribe(begin);
    begin();
    return () => {
      stop();
      cancelAnimationFrame(frame);
    };
  }, [listed, state, openRow]);
}
