/** The letters that are written over the mail, with their desk. */
import { useEffect, useMemo, useState } from 'react';
import { useAccounts } from '../accountsHub/accountsHub.ts';
import { getBridge } from '../bridge/bridge.ts';
import { useComposeRequests, type ComposeListener } from '../composer/composeBus.ts';
import { useComposerHostHotkeys } from '../composer/composerHost.ts';
import { goToOpenText } from '../composer/letterBars.ts';
import type { LetterDesk, OpenLetter } from '../composer/letterDesk.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { leaveFocus } from '../focus.ts';
import { later } from '../later.tsx';
import { keepEqual } from '../mailbox/folders/keepEqual.ts';
import { focusList, listOfPage } from '../mailbox/listFocus.ts';
import { mailboxOfPage, type Mailbox } from '../mailbox/mailbox.ts';
import { isWithinMail } from '../mailbox/triage/mailActions.ts';
import { NO_WRITTEN_LETTERS, type WrittenLetters, type WrittenLettersStore } from '../mailbox/writtenLetters.ts';
import { returnFocusTo } from '../useFocusTrap.ts';

const LetterDeskOfWindow = later(async () => (await import('../composer/LetterDeskOfWindow.tsx')).LetterDeskOfWindow);
const LetterStack = later(async () => (await import('../composer/LetterStack.tsx')).LetterStack);

export type LettersOverMail = ReturnType<typeof useLettersOverMail>;

/** Whoever asks for a letter is led to the mail, which it lies over. */
export function useLettersOverMail(toMail: () => void) {
  const { desk, setDesk, open } = useDesk();
  const written = useMemo(() => (desk ? overMail(desk) : NO_WRITTEN_LETTERS), [desk]);
  useEffect(() => (desk ? foldForReading(mailboxOfPage(), desk) : undefined), [desk]);
  useEffect(() => (desk ? foldForMail(desk) : undefined), [desk]);
  useComposeRequests((mode, coming, claim, words) => {
    if (claim.holds()) toMail();
    open(mode, coming, claim, words);
  });
  useComposerHostHotkeys();
  return { desk, setDesk, written };
}

/** The desk once it is there. What was asked for before is opened then. */
function useDesk() {
  const [desk, setDesk] = useState<LetterDesk | null>(null);
  const [asked] = useState<Parameters<ComposeListener>[]>([]);
  useEffect(() => {
    for (const request of asked.splice(0)) request[2].fulfil(() => desk?.open(...request));
    void desk?.offerRest();
  }, [desk, asked]);
  const open: ComposeListener = (...request) => {
    if (desk) return desk.open(...request);
    asked.push(request);
  };
  return { desk, setDesk, open };
}

/** What a letter answers or forwards. */
const answeredBy = (letter: Pick<OpenLetter, 'opening'> | null): string[] =>
  letter && 'source' in letter.opening.mode ? [letter.opening.mode.source.messageId] : [];

/** The same value for as long as it says the same: a letter changes with each key. */
function overMail({ subscribe, snapshot }: Pick<LetterDesk, 'snapshot' | 'subscribe'>): WrittenLettersStore {
  let last = NO_WRITTEN_LETTERS.snapshot();
  const read = (): WrittenLetters => {
    const { letters, unfolded } = snapshot();
    const [answeredId] = answeredBy(unfolded);
    return { isCovering: unfolded !== null, answeredId, answeredIds: letters.flatMap(answeredBy) };
  };
  return { subscribe, snapshot: () => (last = keepEqual(last, read())) };
}

/** Whoever opens another conversation wants to read it. A letter stays open under the hands of its writer. */
function foldForReading({ state }: Pick<Mailbox, 'state'>, desk: LetterDesk): () => void {
  let { open } = state.snapshot();
  return state.subscribe(() => {
    const before = open;
    ({ open } = state.snapshot());
    const isAnother = open !== null && open.threadId !== before?.threadId;
    if (isAnother && open?.isByUser && !document.activeElement?.closest('.letter-sheet')) desk.fold();
  });
}

/** A small window shows the letter alone. Whoever goes to the mail then has to see it. */
function foldForMail(desk: LetterDesk): () => void {
  const look = ({ target }: FocusEvent) => {
    const pane = target instanceof Element ? target.closest('.mail > :is(nav, section)') : null;
    const letters = pane?.parentElement?.querySelector(':scope > .letters[data-unfolded]');
    // From the first column on, nothing is left beside it.
    if (letters && getComputedStyle(letters).gridColumnStart === '1') desk.fold();
  };
  document.addEventListener('focusin', look);
  return () => document.removeEventListener('focusin', look);
}

function mailboxInView(): string | null {
  const { accountFilter, selection } = mailboxOfPage().state.snapshot();
  return accountFilter ?? selection?.accountId ?? null;
}

const mailboxOfOpenMail = () => mailboxOfPage().state.snapshot().open?.accountId;

const offerUndo = (takeBack: () => void) => mailboxOfPage().triage.offerUndoByKey(takeBack);

/** The keyboard goes on in the list, unless it is somewhere else by now. */
function returnToMail(isByItself: boolean): void {
  const { activeElement } = document;
  const letter = activeElement?.closest('.letters, [aria-label="Review and send"]') ?? null;
  if (!letter && activeElement !== document.body) return;
  if (isByItself) typedAhead.noteClosed();
  const list = listOfPage();
  // To take it out of the review before that has closed would move it three times.
  if (!returnFocusTo(list)) leaveFocus(letter, list);
}

/** Draws nothing, and is there whatever becomes of the mail: nobody's words go with that. */
export function DeskOverMail({ setDesk }: Pick<LettersOverMail, 'setDesk'>) {
  return (
    <LetterDeskOfWindow
      tasks={mailboxOfPage().tasks}
      mailboxInView={mailboxInView}
      mailboxOfOpenMail={mailboxOfOpenMail}
      offerUndo={offerUndo}
      onCleared={returnToMail}
      onReady={setDesk}
    />
  );
}

/** Escape that means nothing in the mail leads back into the letter over it, where it closes that. */
export function followEscape(): () => void {
  const lead = ({ key, defaultPrevented, target }: KeyboardEvent) => {
    if (key === 'Escape' && !defaultPrevented && isWithinMail(target)) goToOpenText();
  };
  // After all that act on keys.
  window.addEventListener('keydown', lead);
  return () => window.removeEventListener('keydown', lead);
}

export function StackOverMail({ desk }: { desk: LetterDesk }) {
  useEffect(followEscape, []);
  const { accounts, accountStatuses } = useAccounts();
  return (
    <LetterStack
      desk={desk}
      accounts={accounts}
      statuses={accountStatuses}
      openPopout={getBridge().compose.openPopout}
      onLeave={focusList}
    />
  );
}
