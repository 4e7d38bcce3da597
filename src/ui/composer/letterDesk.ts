/**
 * The letters of this window. One of them can lie unfolded over the mail; the others stand folded below it, to be written on,
 * or on their way. Only one that is being sent keeps the next one waiting, until its outcome is known.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { DraftNews } from '../../../bridge/compose.ts';
import { isPlatformShapedAccountId } from '../../engine/accounts.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { STANDINGS } from '../../shared/sending/sendWords.ts';
import { createStore, until } from '../createStore.ts';
import { announce, forgetSaid } from '../design/Announcer.tsx';
import { claimFocus } from '../focus.ts';
import { settingsStore } from '../settingsStore.ts';
import { toasts } from '../toast/toasts.ts';
import { composerHost as hostOfPage, type ComposerHost } from './composerHost.ts';
import {
  createComposerSession,
  type ComposerFacts,
  type ComposerSession,
  type ComposerSessionPorts,
  KEPT_HERE,
  type Opening,
} from './composerSession.ts';
import type { ComingFiles, ComposeMode } from './draft.ts';
import type { LetterProgress } from './letterProgress.ts';
import { createLetterSending, type LetterSending, type LetterSendingPorts } from './letterSending.ts';
import { newDraftId } from './model/seedDraft.ts';
import { composeAccountProblemMessage, resolveComposeAccount } from './model/sendingMailbox.ts';
import { composeModeFromSnapshot, pickRestorableJournal } from './model/snapshots.ts';
import { isSendUnderWay } from './send/sendGate.ts';
import type { TypedAhead } from './typedAhead.ts';
import { noteUnreadable, unreadableText, untoldOf } from './unreadableDrafts.ts';
import { shownFailure } from '../shownFailure.ts';

export interface OpenLetter {
  /** Another one for each letter that this window opens. */
  key: number;
  opening: Opening;
  session: ComposerSession;
  sending: LetterSending;
}

export interface DeskState {
  /** As their bars stand: what is on its way below the rest, and the next to leave above the others. */
  letters: readonly OpenLetter[];
  unfolded: OpenLetter | null;
  /** The keyboard goes along with the unfolded letter, because somebody asked for it. */
  isAskedFor: boolean;
  /** Those that have a window of their own, and are only followed here. */
  elsewhere: ReadonlySet<OpenLetter>;
}

export interface LetterDeskPorts
  extends
    Omit<ComposerSessionPorts, 'onDirty' | 'onRenamed' | 'onClosed'>,
    Omit<LetterSendingPorts, 'session' | 'turnToAsk'> {
  host?: ComposerHost;
  /** False in a window that shows nothing but its letter. */
  canFold?: boolean;
  /** The mailbox that a new letter leaves from. */
  activeAccountId(): string | null;
  /** What is typed before the letter is there. */
  typedAhead?: Pick<TypedAhead, 'arrive' | 'await' | 'goElsewhere' | 'refuse' | 'typed'>;
  /** A letter counts down, and whoever goes on with the mail can take it back from there. Gives what ends the offer. */
  offerUndo?(takeBack: () => void): () => void;
  /** The unfolded letter is folded or closed, and the keyboard free for the mail. `isByItself` when no user did that. */
  onCleared?(isByItself: boolean): void;
}

export type LetterDesk = ReturnType<typeof createLetterDesk>;

const nameOf = ({ subject }: { subject: string }) => subject.trim() || '(no subject)';

/** What is written for a mailbox in the cloud lies nowhere else until it is sent. */
export const restText = (draft: ComposerDraftSnapshot): string =>
  isPlatformShapedAccountId(draft.accountId)
    ? `There is a message that you have not sent yet: “${nameOf(draft)}”.`
    : `There is an unsaved draft from a previous session: “${nameOf(draft)}”.`;

/** With its name: another letter may be under the user's hands. */
const ENDED_ELSEWHERE = {
  sent: (subject: string) => `“${subject}” has been sent.`,
  discarded: (subject: string) => `“${subject}” was discarded, or moved to another mailbox, in another window.`,
};
const UNSENT_OF_CLOUD =
  'A message was not sent: its writer signed out of Tavren before it left. It is kept for them on this device.';
const DOUBTFUL_OF_CLOUD =
  'Nobody knows whether a message was sent: its writer signed out of Tavren while it was leaving. The Outbox keeps it for them.';
const notSentText = (subject: string) => `“${subject}” wasn’t sent. It is kept as a draft.`;
const tooLateText = (subject: string) => `“${subject}” is on its way and can’t be taken back.`;
/** Whoever presses the key at the last moment means the letter still. */
const TOO_LATE_MS = 2000;
/** So long a bar says that its letter has left. */
const FAREWELL_MS = 4000;
const REMINDER_MS = 20_000;

const draftIdOf = ({ session }: OpenLetter) => session.snapshot().draft.draftId;
const progressOf = ({ sending }: OpenLetter) => sending.progress.snapshot().kind;
/** Written on, or about to be. */
const isWritten = (letter: OpenLetter) => progressOf(letter) === 'written' || progressOf(letter) === 'failed';

/** Its writer has said yes, or is just being asked, and nobody knows yet what comes of it. */
const isOnItsWay = (letter: OpenLetter) =>
  ['held', 'leaving'].includes(progressOf(letter)) || isSendUnderWay(letter.sending.snapshot());

/** Also its files belong to it. */
const isUnsaved = ({ session }: OpenLetter) => session.hasUnsaved() || session.isWaitingForFiles();

/** Only its bar still says what became of it. */
const hasGone = (letter: OpenLetter) => progressOf(letter) === 'left' || progressOf(letter) === 'in_outbox';

/** Of one that was on its way; null where nobody has to hear of it, for it has left or its writer has said no. */
function fateOf({ sending }: OpenLetter): 'unsent' | 'doubtful' | null {
  const progress = sending.progress.snapshot();
  const gate = sending.snapshot();
  if (progress.kind === 'posted' || ['previewing', 'scheduled', 'sent'].includes(gate.phase)) return null;
  const reason = progress.kind === 'failed' ? progress.reason : gate.phase === 'rejected' && gate.reason;
  if (!reason) return 'unsent';
  if (reason.fate === 'sent_before') return null;
  return reason.fate === 'uncertain' || reason.fate === 'leaving' ? 'doubtful' : 'unsent';
}

const EMPTY: DeskState = { letters: [], unfolded: null, isAskedFor: false, elsewhere: new Set() };

export function createLetterDesk(ports: LetterDeskPorts, firstFacts: ComposerFacts) {
  const { host = hostOfPage, canFold = true } = ports;
  const { snapshot, subscribe, set } = createStore<DeskState>(EMPTY);
  let facts = firstFacts;
  let lastNumber = 0;
  /** The one that keeps the next one waiting. */
  let current: OpenLetter | null = null;
  /** What an earlier run left behind and the user does not want now. */
  const declined = new Set<string>();
  const declinedOfCloud = new Set<string>();
  let restToastId = '';
  let unreadableToastId = '';
  let isRestOfCloud = false;
  /** Of those whose yes has expired. */
  let lastTurn = Promise.resolve();
  /** Whose bars have said enough. They stay while somebody points at them, and the last one while somebody writes above it. */
  const overdue = new Set<OpenLetter>();
  let isPointedAt = false;
  /** Is taken back by somebody who stays with the mail. */
  let stopped: OpenLetter | null = null;

  const change = (patch: Partial<DeskState>) => set({ ...snapshot(), ...patch });
  const without = (letter: OpenLetter) => new Set([...snapshot().elsewhere].filter((one) => one !== letter));
  const unfoldedLetter = () => snapshot().unfolded;
  /** The Outbox has it, and a window of its own still says so. */
  const isWaitingAlone = (letter: OpenLetter | undefined) =>
    !canFold && letter !== undefined && progressOf(letter) === 'in_outbox';
  /** One at a time: each change calls it again. */
  function dropOverdue(): void {
    const { letters, unfolded } = snapshot();
    // Under a letter that is being written there is room for one bar, and without that all in the letter would move.
    const isLastBar = unfolded !== null && letters.length === 2;
    const [letter] = overdue;
    if (letter && !isPointedAt && !isLastBar) remove(letter);
  }
  subscribe(dropOverdue);
  const letterOf = (session: ComposerSession) => snapshot().letters.find((one) => one.session === session);
  const withDraft = (draftId: string) => snapshot().letters.find((one) => draftIdOf(one) === draftId);

  function begin(opening: Opening): OpenLetter {
    const isCurrent = () => current?.session === session;
    const session = createComposerSession(
      {
        ...ports,
        onDirty(draftId) {
          if (isCurrent()) host.markDirty(draftId);
        },
        onRenamed(draftId) {
          if (isCurrent()) host.rename(draftId);
        },
        onClosed(elsewhere) {
          const letter = letterOf(session);
          if (!letter) return;
          if (elsewhere) toasts.info(ENDED_ELSEWHERE[elsewhere](nameOf(session.snapshot().draft)));
          remove(letter, elsewhere !== undefined);
        },
      },
      opening,
      facts,
    );
    const sending = createLetterSending({ ...ports, session, turnToAsk: () => turnToAsk(session) });
    return { key: ++lastNumber, opening, session, sending };
  }

  // ------------------------------------------------------------------------------ which one is open

  /** From now on it is the one that the next one waits for, and that Ctrl+Enter reviews. */
  function makeCurrent(letter: OpenLetter): void {
    const { session, sending } = letter;
    current = letter;
    host.attach(draftIdOf(letter));
    if (!session.isPristine()) host.markDirty();
    host.setReviewHandler(
      () => void sending.review(),
      () => unfoldedLetter() === letter && session.blocker() === null,
    );
    host.setResumeHandler(() => {
      ports.typedAhead?.await();
      void sending.closeLetter().then(() => {
        if (!snapshot().letters.includes(letter)) return;
        ports.typedAhead?.refuse();
        host.resurfaceQueued(ports.typedAhead?.typed());
      });
    });
  }

  /** It keeps nobody waiting any more: what waited for it opens now. */
  function release(letter: OpenLetter): void {
    if (current !== letter) return;
    current = null;
    host.detach(draftIdOf(letter));
  }

  function unfold(letter: OpenLetter, isAskedFor: boolean): void {
    const before = unfoldedLetter();
    // An untouched one makes way, as it does for a new one.
    const isPassed = before && (progressOf(before) === 'posted' || (before.session.isPristine() && isWritten(before)));
    if (isPassed && before !== letter) drop(before);
    letter.session.stay();
    if (isWritten(letter) && current !== letter) makeCurrent(letter);
    if (isAskedFor) ports.typedAhead?.arrive();
    change({ unfolded: letter, isAskedFor, elsewhere: without(letter) });
  }

  function fold({ isByItself }: { isByItself: boolean }): void {
    const letter = unfoldedLetter();
    if (!canFold || !letter) return;
    change({ unfolded: null, isAskedFor: false });
    ports.onCleared?.(isByItself);
    // It came back by itself, into the middle of other work: its red bar is enough.
    if (progressOf(letter) === 'failed') release(letter);
    // What came of it has been read.
    if (progressOf(letter) === 'posted') drop(letter);
  }

  /** Without a word to anybody, and without a trace on the screen. */
  function drop(letter: OpenLetter): void {
    letter.session.leave();
    overdue.delete(letter);
    const { letters, unfolded } = snapshot();
    change({
      letters: letters.filter((one) => one !== letter),
      unfolded: unfolded === letter ? null : unfolded,
      elsewhere: without(letter),
    });
  }

  function remove(letter: OpenLetter, isByItself = false): void {
    const wasUnfolded = unfoldedLetter() === letter;
    drop(letter);
    if (wasUnfolded) ports.onCleared?.(isByItself);
    release(letter);
  }

  /** In the place of one that nobody has written in, or that is put away. */
  function show(letter: OpenLetter, formerly = current): void {
    if (formerly) drop(formerly);
    lay(letter);
    makeCurrent(letter);
    unfold(letter, true);
  }

  /** Beside the others, in a bar until it is unfolded. */
  function lay(letter: OpenLetter): void {
    // It offers the rest of an earlier run for itself.
    toasts.dismiss(restToastId);
    toasts.dismiss(unreadableToastId);
    change({ letters: [letter, ...snapshot().letters] });
    follow(letter);
    // What lies nowhere else has no other way back, so each letter offers it anew.
    declinedOfCloud.clear();
    offerRestIn(letter);
  }

  function offerRestIn(letter: OpenLetter): void {
    // What stands in a bar is no rest of an earlier run.
    const isOpenBeside = (draftId: string) => ![undefined, letter].includes(withDraft(draftId));
    void letter.session.lookForRest((id) => !declined.has(id) && !declinedOfCloud.has(id) && !isOpenBeside(id));
  }

  // ------------------------------------------------------------------------------ those on their way

  function follow(letter: OpenLetter): void {
    const { progress } = letter.sending;
    let { kind } = progress.snapshot();
    let endOffer: (() => void) | undefined;
    progress.subscribe(() => {
      const before = kind;
      ({ kind } = progress.snapshot());
      if (kind === before) return;
      if (kind === 'held') endOffer = ports.offerUndo?.(() => stop(letter));
      else if (kind === 'written') endOffer?.();
      else if (before === 'held' && endOffer) setTimeout(endOffer, TOO_LATE_MS);
      if (!snapshot().letters.includes(letter)) return;
      advance(letter, before, kind);
      tell(letter);
    });
  }

  /** It stays in its bar, and the keyboard where it is. */
  function stop(letter: OpenLetter): void {
    const name = nameOf(letter.session.snapshot().draft);
    if (progressOf(letter) !== 'held') return void toasts.info(tooLateText(name));
    stopped = letter;
    void letter.sending.undo();
    stopped = null;
    toasts.info(notSentText(name));
  }

  function sayFarewell(letter: OpenLetter): void {
    // It goes on with what joined it while it left.
    if (isWritten(letter)) return;
    // Whoever reads what came of it closes it. A window that holds nothing else goes with a letter that has left.
    const isAlone = !canFold && progressOf(letter) === 'left';
    if (unfoldedLetter() === letter && !isAlone) return;
    overdue.add(letter);
    dropOverdue();
  }

  /** To whoever can't see its bar. The keyboard is in the mail by then, or in another letter. */
  function tell(letter: OpenLetter): void {
    const name = `“${nameOf(letter.session.snapshot().draft)}”`;
    const { kind } = letter.sending.progress.snapshot();
    if (kind === 'held') {
      const seconds = Math.ceil(letter.sending.pending.remainingMs() / 1000);
      const way = canFold && settingsStore.snapshot().settings.gmailShortcuts ? 'W, then Tab,' : 'Tab';
      announce(`Sending ${name} in ${seconds} seconds. ${way} leads to “Undo send”.`);
    } else if (kind === 'left') announce(`${STANDINGS.sent.composer} ${name}`);
    else if (kind === 'in_outbox') announce(`${STANDINGS.waiting.composer}: ${name}`);
    // An open one gives its reason.
    else if (kind === 'failed' && unfoldedLetter() !== letter) announce(`${STANDINGS.notSent.composer} ${name}`);
  }

  const putLast = (letter: OpenLetter) =>
    change({ letters: [...snapshot().letters.filter((one) => one !== letter), letter] });

  function advance(letter: OpenLetter, before: LetterProgress['kind'], now: LetterProgress['kind']): void {
    if (now === 'held' && before === 'written') {
      // Below those that leave before it.
      putLast(letter);
      if (unfoldedLetter() === letter) fold({ isByItself: false });
      release(letter);
    } else if (now === 'left' || now === 'in_outbox') {
      letter.session.leave();
      if (unfoldedLetter() === letter) fold({ isByItself: true });
      setTimeout(() => sayFarewell(letter), FAREWELL_MS);
    } else if (now === 'posted') {
      release(letter);
      setTimeout(() => sayFarewell(letter), FAREWELL_MS);
    } else if (now === 'failed' || now === 'written') {
      const isAnotherWritten = current !== null && current !== letter;
      const open = unfoldedLetter();
      // Below an open letter only the last bar is seen.
      if (now === 'failed' && open && open !== letter) putLast(letter);
      if (letter === stopped && open !== letter) return;
      if (!isAnotherWritten && open !== letter) unfold(letter, false);
      else if (!isAnotherWritten) makeCurrent(letter);
    }
  }

  /** Whoever has to be asked again is asked after those before, and never in the middle of another letter. */
  function turnToAsk(session: ComposerSession): Promise<void> {
    const letter = letterOf(session)!;
    const { pending } = letter.sending;
    const isQuiet = () => {
      const open = unfoldedLetter();
      return !open || open === letter || !isWritten(open);
    };
    const isAnswered = () =>
      pending.snapshot().phase === 'idle' ||
      ['confirming', 'sent', 'rejected'].includes(letter.sending.snapshot().phase);
    const turn = lastTurn.then(() => until(isQuiet, [subscribe]));
    lastTurn = turn.then(() => until(isAnswered, [letter.sending.subscribe, pending.subscribe]));
    return turn;
  }

  // ------------------------------------------------------------------------------ what was kept

  const beginKept = (draft: ComposerDraftSnapshot) => {
    const mode = composeModeFromSnapshot(draft);
    return begin({ mode, draftId: draft.draftId, accountId: draft.accountId, kept: draft });
  };

  /** What somebody has written until now stays in its bar, or goes to Drafts where there is none. */
  async function restore(draft: ComposerDraftSnapshot): Promise<void> {
    const present = current;
    const { session, sending } = present ?? {};
    const { holds, fulfil } = claimFocus();
    if (session?.snapshot().isHeld) return sending?.closeLetter();
    // Two versions of one draft were written on: both stay.
    if (session?.snapshot().draft.draftId === draft.draftId && !session.isPristine()) session.startAnew();
    const isFolded = canFold && session?.isPristine() === false;
    if (session && !isFolded && !(await session.putAway())) return;
    const leaving = isFolded ? null : present;
    const letter = beginKept(draft);
    if (holds()) fulfil(() => show(letter, leaving));
    else {
      if (leaving) remove(leaving, true);
      lay(letter);
    }
    if (present && isFolded) offerRestIn(present);
    void letter.session.keep();
    void letter.session.save();
  }

  // ------------------------------------------------------------------------------ whose letters they are

  /** The next one to sign in is not to read them, whatever they are doing. They are kept, and offered to their writer. */
  function leaveCloud(): void {
    if (isRestOfCloud) toasts.dismiss(restToastId);
    toasts.dismissAbout(KEPT_HERE);
    forgetSaid();
    const isOfCloud = ({ session }: OpenLetter) => isPlatformShapedAccountId(session.snapshot().accountId);
    for (const letter of snapshot().letters.filter(isOfCloud)) {
      const { session } = letter;
      const wasOnItsWay = isOnItsWay(letter);
      if (session.hasUnsaved()) void session.keep();
      // A window of its own stays for what there is to say.
      if (wasOnItsWay && !canFold) drop(letter);
      else remove(letter, true);
      if (wasOnItsWay) void tellUnsent(letter);
    }
    snapshot().letters.forEach(offerRestIn);
  }

  /** Without its name, which somebody else may read by now. */
  async function tellUnsent(letter: OpenLetter): Promise<void> {
    const { sending } = letter;
    do {
      void sending.undo();
      await until(() => !isOnItsWay(letter), [sending.progress.subscribe, sending.subscribe]);
      // Between a yes and what follows from it nothing is under way for a moment.
      await new Promise((done) => setTimeout(done));
    } while (isOnItsWay(letter));
    const fate = fateOf(letter);
    if (fate === 'unsent') toasts.danger(UNSENT_OF_CLOUD, { durationMs: Infinity });
    else if (fate === 'doubtful') toasts.danger(DOUBTFUL_OF_CLOUD, { durationMs: Infinity });
    else if (!canFold) ports.onCleared?.(true);
  }

  return {
    snapshot,
    subscribe,
    canFold,
    fold: () => fold({ isByItself: false }),
    unfold: (letter: OpenLetter) => unfold(letter, true),

    /** Whoever closes a letter goes on with the mail at once, or with the next one. It is saved in its bar, and stays if that fails. */
    async close(letter: OpenLetter): Promise<void> {
      const { session, sending } = letter;
      const isPutAside = canFold && sending.pending.snapshot().phase === 'idle';
      const wasUnfolded = unfoldedLetter() === letter;
      if (isPutAside && wasUnfolded) fold({ isByItself: false });
      const closing = sending.closeLetter(!isPutAside);
      if (isPutAside) release(letter);
      await closing;
      const isBack = isPutAside && wasUnfolded && session.snapshot().ending.kind === 'close_failed';
      if (isBack && !current && !unfoldedLetter()) unfold(letter, false);
    },

    /** For whoever wants to write on. */
    takeBack(letter: OpenLetter): void {
      void letter.sending.undo();
      if (unfoldedLetter() === letter) change({ isAskedFor: true });
    },

    /** One whose user has turned to something else meanwhile comes in a bar. */
    open(mode: ComposeMode, coming?: ComingFiles, claim = claimFocus(), words = ''): void {
      const isAwaited = !canFold || claim.holds();
      const account = resolveComposeAccount(mode, ports.activeAccountId());
      if (!account.ok) {
        ports.typedAhead?.refuse();
        return void toasts.danger(composeAccountProblemMessage(account.reason));
      }
      const draftId = mode.kind === 'draft' ? mode.draftId : newDraftId();
      const present = withDraft(draftId);
      if (present && hasGone(present)) remove(present);
      else if (present) {
        // The letter is open already.
        if (!isAwaited) return;
        unfold(present, true);
        // The keyboard is beside what takes it back.
        if (progressOf(present) === 'held') ports.typedAhead?.goElsewhere();
        else if (!isWritten(present)) ports.typedAhead?.refuse();
        return;
      }
      let letter: OpenLetter;
      try {
        const kept = mode.kind === 'draft' ? mode.unsaved : undefined;
        letter = begin({ mode, draftId, accountId: account.accountId, coming, ...(kept && { kept }) });
      } catch (error) {
        ports.typedAhead?.refuse();
        const why = shownFailure(error, 'no reason was given');
        return void toasts.danger(`The message was not opened: ${why}`);
      }
      if (words) letter.session.writeAhead(words);
      if (!isAwaited) return lay(letter);
      // Its outcome has to be seen, whether or not a word was written.
      if (current && isSendUnderWay(current.sending.snapshot())) host.markDirty();
      // Whoever asks for a letter has it under their hands. What they have written until now stays in its bar.
      else if (current && canFold && host.isWritten()) release(current);
      if (host.considerIncoming(draftId, mode, coming, ports.typedAhead?.typed()) === 'adopt') show(letter);
      else ports.typedAhead?.refuse();
    },

    /** A mailbox goes on as another account, and what is being written there leaves from that one. */
    followMailbox(from: AccountId, to: AccountId): void {
      for (const { session } of snapshot().letters) {
        const { accountId, isHeld, draft } = session.snapshot();
        if (accountId === from && !isHeld) session.chooseSender(to, draft.fromAddress);
      }
    },

    /** For a letter that was begun in another window. */
    takeOver: (draft: ComposerDraftSnapshot) => show(beginKept(draft)),

    /** It has a window of its own now. Here it stays current, and keeps none waiting. */
    moveOut(letter: OpenLetter): void {
      if (unfoldedLetter() === letter) fold({ isByItself: true });
      release(letter);
      change({ elsewhere: new Set([...snapshot().elsewhere, letter]) });
    },

    /** What is told there must not go while somebody points at it: the next thing would come under the pointer. */
    pointAt(isOn: boolean): void {
      isPointedAt = isOn;
      dropOverdue();
    },

    /** Tells of a letter that an earlier run could not put away. */
    async offerRest(): Promise<void> {
      const answer = await ports.desk.keptDrafts().catch(() => ({ ok: false }) as const);
      // An open letter offers it for itself.
      if (!answer.ok || snapshot().letters.length > 0) return;
      const unreadable = untoldOf(answer.unreadable);
      if (unreadable > 0) {
        const action = { label: 'OK', run: () => noteUnreadable(unreadable) };
        unreadableToastId = toasts.info(unreadableText(unreadable), { durationMs: Infinity, action });
      }
      const draft = pickRestorableJournal('', answer.drafts);
      if (!draft) return;
      const action = { label: 'Restore it', run: () => void restore(draft) };
      // Its writer has left a letter for the cloud there, and each new one offers it. The others were lost by a crash.
      isRestOfCloud = isPlatformShapedAccountId(draft.accountId);
      const durationMs = isRestOfCloud ? REMINDER_MS : Infinity;
      restToastId = toasts.info(restText(draft), { durationMs, action });
    },

    async restoreRest(): Promise<void> {
      const draft = current?.session.snapshot().restorable;
      if (draft) await restore(draft);
    },

    noteUnreadable(count: number): void {
      noteUnreadable(count);
      snapshot().letters.forEach(offerRestIn);
    },

    /** The next one is offered in its place. */
    declineRest(): void {
      const draft = current?.session.snapshot().restorable;
      if (!current || !draft) return;
      (isPlatformShapedAccountId(draft.accountId) ? declinedOfCloud : declined).add(draft.draftId);
      offerRestIn(current);
    },

    hear(news: DraftNews): void {
      if (news.kind === 'cloud_left') leaveCloud();
      else if (news.kind === 'decided') withDraft(news.draftId)?.sending.decide(news.how);
      else if (news.kind === 'put_away') {
        const letter = withDraft(news.draftId);
        if (letter && snapshot().elsewhere.has(letter)) drop(letter);
      } else if (news.kind === 'moved_back') {
        const letter = withDraft(news.draftId);
        if (letter) change({ elsewhere: without(letter) });
      } else if (news.kind === 'ended' && isWaitingAlone(withDraft(news.draftId))) {
        remove(withDraft(news.draftId)!, true);
      } else for (const { session } of snapshot().letters) session.hear(news);
    },

    /** It is no longer in its mailbox. */
    noteGone(accountId: AccountId, draftId: string): void {
      const letter = withDraft(draftId);
      if (letter?.session.snapshot().accountId === accountId) letter.session.noteGone();
    },

    /** Whether a confirmed letter would be lost sight of with this window. */
    isHolding: (): boolean =>
      snapshot().letters.some(
        (letter) =>
          letter.sending.pending.snapshot().phase !== 'idle' ||
          isSendUnderWay(letter.sending.snapshot()) ||
          progressOf(letter) === 'leaving',
      ),

    hasUnsaved: (): boolean => host.hasWaitingWords() || snapshot().letters.some(isUnsaved),
    /** The window is about to go: what is written belongs in Drafts, where somebody will look for it. */
    async saveRest(): Promise<void> {
      host.deliverWaitingWords();
      const unsaved = snapshot().letters.filter(isUnsaved);
      await Promise.all(unsaved.map(({ session }) => session.saveWithFiles()));
    },
    /**
     * The subjects of letters that can be kept neither on this computer nor in their mailbox, as with a full disk, and the
     * names of files that nobody can read in time.
     */
    async unsavable(): Promise<string[]> {
      const letters = snapshot().letters.filter((letter) => !snapshot().elsewhere.has(letter));
      const hanging = Promise.all(letters.map(({ session }) => session.hangingFiles()));
      const unsaved = letters.filter(({ session }) => session.hasUnsaved());
      const areSaved = await Promise.all(unsaved.map(async ({ session }) => (await session.keep()) || session.save()));
      const lost = unsaved
        .filter((_, index) => !areSaved[index])
        .map(({ session }) => session.snapshot().draft.subject);
      return [...lost, ...(await hanging).flat()];
    },
    /** Settles when the main process has answered for each letter. */
    keepAgain: (): Promise<unknown> => Promise.all(snapshot().letters.map(({ session }) => session.keepAgain())),

    /** The window goes: nothing can wait for a pause any more. */
    keepLastWords: (): void => snapshot().letters.forEach(({ session }) => session.keepLastWords()),

    know(next: ComposerFacts): void {
      facts = next;
      for (const { session } of snapshot().letters) session.know(next);
    },
  };
}
