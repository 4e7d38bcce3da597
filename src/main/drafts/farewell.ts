/**
 * Asks before windows go in which confirmed letters can still be taken back, and waits for those that are leaving: closing a
 * window neither sends a letter nor stops it in silence. There is one question for all of them, and one answer. What nobody
 * has saved yet, as an event, is asked about before.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { MessageBoxOptions, MessageBoxResult, PageContents } from '../../runtime/desktop.ts';
import { clipped } from '../../shared/sending/dialogText.ts';
import { ASK_FOR_UNSAVED_WORK } from '../../shared/unsavedWork.ts';
import type { SavesUnderWay } from '../export/savesUnderWay.ts';
import type { HeldSend, PendingSends } from './pendingSends.ts';

/** Most letters are gone by then, and nobody has to be asked. */
const SHORT_WAIT_MS = 2000;

/** A page that takes longer hangs. */
const LONGEST_PAGE_MS = 3000;

interface Question {
  one(subject: string): string;
  /** Stays true while some of them go on by themselves. */
  several(count: number): string;
  detail(isOne: boolean, whatCloses: string): string;
  buttons: string[];
}

const UNSAVED: Question = {
  one: (name) => `${name} has not been saved.`,
  several: (count) => `${count} things have not been saved.`,
  detail: (_, whatCloses) => `What has not been saved is lost when ${whatCloses}.`,
  buttons: ['Cancel', 'Close anyway'],
};
const SAVING: Question = {
  one: (name) => `${name} is still being saved.`,
  several: (count) => `${count} files are still being saved.`,
  detail: (isOne, whatCloses) => `${isOne ? 'It is' : 'They are'} not saved when ${whatCloses} now.`,
  buttons: ['Cancel', 'Close anyway'],
};
const HELD: Question = {
  one: (subject) => `${subject} has not been sent yet.`,
  several: (count) => `${count} messages were about to be sent.`,
  detail: (isOne, whatCloses) =>
    `Without an answer ${isOne ? 'it' : 'each'} is sent when its time to undo is over, and then ${whatCloses}.`,
  buttons: ['Cancel', 'Don’t send', 'Send now'],
};
const LEAVING: Question = {
  one: (subject) => `${subject} is being sent.`,
  several: (count) => `${count} messages are on their way.`,
  detail: (isOne) => `If you close now, Tavren Mail may not learn whether ${isOne ? 'it' : 'each of them'} arrived.`,
  buttons: ['Wait', 'Close anyway'],
};

export interface FarewellPorts {
  pendingSends: Pick<PendingSends, 'changeOf' | 'decide' | 'hasLeft' | 'heldBy'>;
  /** Files on their way to the disk, which end with the program. */
  saves: Pick<SavesUnderWay, 'names' | 'ended'>;
  /** Whether the program quits with its last window. */
  quitsWithWindow(): boolean;
  /** Above the page's window. */
  showBox(options: MessageBoxOptions, page: PageContents): Promise<MessageBoxResult>;
  shortWaitMs?: number;
}

type Named = Pick<HeldSend, 'subject' | 'page'>;

/** A page that can't be asked keeps no window open. */
async function unsavedIn(page: PageContents): Promise<Named[]> {
  const asked = page.runScript(ASK_FOR_UNSAVED_WORK).catch(() => undefined);
  const names = await Promise.race([asked, delay(LONGEST_PAGE_MS, undefined, { ref: false })]);
  return Array.isArray(names) ? names.map((name) => ({ subject: String(name), page })) : [];
}

const nameOf = ({ subject }: Named) => `“${clipped(subject).trim() || '(no subject)'}”`;

const whatClosesWith = (pages: readonly PageContents[]) =>
  pages.length === 1 ? 'this window closes' : 'Tavren Mail quits';

export function createFarewell({
  pendingSends,
  saves,
  quitsWithWindow,
  showBox,
  shortWaitMs = SHORT_WAIT_MS,
}: FarewellPorts) {
  const { changeOf, decide, hasLeft, heldBy } = pendingSends;
  const asking = new Map<PageContents, Promise<boolean>>();
  let quitting: Promise<boolean> | undefined;

  /** The same letter at this moment; undefined when its page is done with it. */
  const nowOf = ({ id, page }: HeldSend) => heldBy([page]).find((letter) => letter.id === id);

  /** False for a letter that was to leave and stays: why it did not is on the screen. */
  async function fateOf(letter: HeldSend): Promise<boolean> {
    await changeOf(letter);
    const now = nowOf(letter);
    return now ? fateOf(now) : !letter.isFiring || hasLeft(letter);
  }

  /** Undefined when nothing was left to decide before anybody did. */
  async function ask(
    letters: readonly Named[],
    { one, several, detail, buttons }: Question,
    whatCloses: string,
    isSettled?: Promise<unknown>,
  ): Promise<number | undefined> {
    const gone = new AbortController();
    void isSettled?.then(() => gone.abort());
    const [first] = letters as [Named];
    const isOne = letters.length === 1;
    const question: MessageBoxOptions = {
      type: 'question',
      message: isOne ? one(nameOf(first)) : several(letters.length),
      detail: [detail(isOne, whatCloses), ...(isOne ? [] : ['', ...letters.map(nameOf)])].join('\n'),
      buttons,
      defaultId: 0,
      cancelId: 0,
      signal: gone.signal,
    };
    const { response } = await showBox(question, first.page);
    return gone.signal.aborted ? undefined : response;
  }

  async function mayLose(pages: readonly PageContents[], isEnd: boolean): Promise<boolean> {
    const unsaved = (await Promise.all(pages.map(unsavedIn))).flat();
    if (unsaved.length > 0 && (await ask(unsaved, UNSAVED, whatClosesWith(pages))) !== 1) return false;
    const files = isEnd ? saves.names().map((subject) => ({ subject, page: pages[0]! })) : [];
    if (files.length === 0) return true;
    const areSaved = saves.ended();
    const answer = await ask(files, SAVING, whatClosesWith(pages), areSaved);
    // Without an answer they have ended by themselves. Of one that failed, the window tells.
    return answer === undefined ? areSaved : answer === 1;
  }

  async function mayLeave(pages: readonly PageContents[]): Promise<boolean> {
    const letters = heldBy(pages);
    if (letters.length === 0) return true;
    const whatCloses = whatClosesWith(pages);
    const fates = new Map(letters.map((letter) => [letter, fateOf(letter)]));

    /** Whether all have left; as soon as one stays, so does the window. */
    async function waitFor(leaving: readonly HeldSend[]): Promise<boolean> {
      const all = leaving.map((letter) => fates.get(letter)!);
      const { promise: verdict, resolve } = Promise.withResolvers<boolean>();
      for (const fate of all) void fate.then((isWell) => isWell || resolve(false));
      void Promise.all(all).then(() => resolve(true));
      const early = await Promise.race([verdict, delay(shortWaitMs, undefined)]);
      if (early !== undefined) return early;
      const left = leaving.filter(nowOf);
      const answer = await ask(left, LEAVING, whatCloses, verdict);
      return answer === undefined ? verdict : answer === 1;
    }

    async function settle(): Promise<boolean> {
      const undecided = letters.filter(({ isFiring }) => !isFiring);
      if (undecided.length === 0) return waitFor(letters);
      const answer = await ask(undecided, HELD, whatCloses, Promise.all(undecided.map(changeOf)));
      if (answer === 0) return false;
      if (answer === undefined) return waitFor(letters);

      const isWaiting = (letter: HeldSend) => nowOf(letter)?.isFiring === false;
      const isToLeave = answer === 2;
      const waiting = undecided.filter(isWaiting);
      const changes = Promise.all(waiting.map(changeOf)).then(() => true);
      for (const letter of waiting) decide(letter, isToLeave ? 'send' : 'undo');
      const isDecided = await Promise.race([changes, delay(LONGEST_PAGE_MS, false)]);
      if (isToLeave) return isDecided && waitFor(letters);
      // Some had begun to leave before: whoever meant to stop them is shown what became of them.
      if (undecided.some((letter) => nowOf(letter)?.isFiring || hasLeft(letter))) return false;
      // A page that does not answer sends nothing either, and the next start says so.
      return waitFor(letters.filter((letter) => !isWaiting(letter)));
    }

    if (!(await settle())) return false;
    // Also one that was taken back and confirmed again meanwhile.
    const isOther = (now: HeldSend) =>
      now.isFiring ? !letters.some(({ id }) => id === now.id) : !letters.includes(now);
    return heldBy(pages).some(isOther) ? mayLeave(pages) : true;
  }

  function askFor(pages: readonly PageContents[], isEnd: boolean): Promise<boolean> {
    const isAllowed = mayLose(pages, isEnd).then((isLost) => isLost && mayLeave(pages));
    const answer = isAllowed.finally(() => {
      for (const page of pages) if (asking.get(page) === answer) asking.delete(page);
    });
    for (const page of pages) asking.set(page, answer);
    return answer;
  }

  return {
    /** Whether the page's window may close. There is one question at a time, however often somebody clicks. */
    mayClose: (page: PageContents): Promise<boolean> => asking.get(page) ?? askFor([page], quitsWithWindow()),

    /** Whether all of these may go at once. */
    mayQuit(pages: readonly PageContents[]): Promise<boolean> {
      if (quitting) return quitting;
      // A window that is just being closed has its own question.
      const open = pages.flatMap((page) => asking.get(page) ?? []);
      const answer =
        open.length === 0
          ? askFor(pages, true)
          : Promise.all(open).then((answers) => !answers.includes(false) && askFor(pages, true));
      quitting = answer.finally(() => (quitting = undefined));
      return quitting;
    },
  };
}
