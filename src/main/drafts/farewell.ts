/**
 * Asks before a window goes in which a confirmed letter can still be taken back, and waits for one that is leaving: closing
 * a window neither sends a letter nor stops it in silence.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { MessageBoxOptions, MessageBoxResult, PageContents } from '../../runtime/desktop.ts';
import type { HeldSend, PendingSends } from './pendingSends.ts';

/** Most letters are gone by then, and nobody has to be asked. */
const SHORT_WAIT_MS = 2000;

/** A page that takes longer hangs. */
const LONGEST_PAGE_MS = 3000;

const HELD = {
  state: 'has not been sent yet.',
  detail: 'Without an answer it is sent when its time to undo is over, and then this window closes.',
  buttons: ['Cancel', 'Don’t send', 'Send now'],
};
const LEAVING = {
  state: 'is being sent.',
  detail: 'If you close now, Tavren Mail may not learn whether it arrived.',
  buttons: ['Wait', 'Close anyway'],
};

export interface FarewellPorts {
  pendingSends: Pick<PendingSends, 'changeOf' | 'decide' | 'hasLeft' | 'heldBy'>;
  /** Above the page's window. */
  showBox(options: MessageBoxOptions, page: PageContents): Promise<MessageBoxResult>;
  shortWaitMs?: number;
}

export function createFarewell({ pendingSends, showBox, shortWaitMs = SHORT_WAIT_MS }: FarewellPorts) {
  const asking = new Map<PageContents, Promise<boolean>>();

  /** Undefined when the letter went on by itself meanwhile. */
  async function ask(letter: HeldSend, { state, detail, buttons }: typeof HELD): Promise<number | undefined> {
    const gone = new AbortController();
    void pendingSends.changeOf(letter).then(() => gone.abort());
    const question: MessageBoxOptions = {
      type: 'question',
      message: `“${letter.subject.trim() || '(no subject)'}” ${state}`,
      detail,
      buttons,
      defaultId: 0,
      cancelId: 0,
      signal: gone.signal,
    };
    const { response } = await showBox(question, letter.page);
    return gone.signal.aborted ? undefined : response;
  }

  /** False for a letter that stays: why it did not leave is on the screen. */
  async function waitFor(letter: HeldSend): Promise<boolean> {
    const change = pendingSends.changeOf(letter).then(() => true);
    if (await Promise.race([change, delay(shortWaitMs, false)])) return pendingSends.hasLeft(letter);
    const answer = await ask(letter, LEAVING);
    return answer === undefined ? pendingSends.hasLeft(letter) : answer === 1;
  }

  async function mayLeave(page: PageContents): Promise<boolean> {
    const letter = pendingSends.heldBy(page);
    if (!letter) return true;
    if (letter.isFiring) return waitFor(letter);
    const answer = await ask(letter, HELD);
    if (answer === 0) return false;
    if (answer === undefined) return mayLeave(page);
    const change = pendingSends.changeOf(letter).then(() => true);
    const isToLeave = answer === 2;
    pendingSends.decide(letter, isToLeave ? 'send' : 'undo');
    const isDecided = await Promise.race([change, delay(LONGEST_PAGE_MS, false)]);
    if (isToLeave) return isDecided && mayLeave(page);
    // It had begun to leave a moment before: whoever meant to stop it is shown what became of it.
    const isTooLate = isDecided && (pendingSends.heldBy(page) !== undefined || pendingSends.hasLeft(letter));
    // A page that does not answer sends nothing either, and the next start says so.
    return !isTooLate;
  }

  return {
    /** Whether the page's window may close. There is one question at a time, however often somebody clicks. */
    mayClose(page: PageContents): Promise<boolean> {
      const answer = asking.get(page) ?? mayLeave(page).finally(() => asking.delete(page));
      asking.set(page, answer);
      return answer;
    },
  };
}
