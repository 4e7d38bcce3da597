/**
 * Keeps a letter safe while it is written: every pause on this computer, every longer while also in its mailbox. It knows
 * which version lies where, and takes away the copies that nobody needs any more.
 */
import type { TavrenComposeBridge } from '../../../bridge/bridge.ts';
import type { ExecuteTaskCommand } from '../../../bridge/gates.ts';
import type { AccountId } from '../../engine/accounts.ts';
import { buildSaveDraftTask, move } from '../../engine/tasks.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { classifySaveDraftFailure } from '../../shared/saveDraftFailure.ts';
import type { TaskOutcome } from '../mailTasks.ts';
import type { ComposeMode, ComposerDraft } from './draft.ts';
import { isTooLargeToSave } from './model/readiness.ts';
import { DEFAULT_FROM_ADDRESS } from './model/sendingMailbox.ts';
import { snapshotFromDraft } from './model/snapshots.ts';
import { shownFailure } from '../shownFailure.ts';

/** A pause in typing after which the letter is kept here, and how long that may be put off. */
const AUTOSAVE_MS = 300;
const LONGEST_UNKEPT_MS = 1000;
/** From the first change of a burst until its mailbox gets it. */
const SERVER_SAVE_MS = 8000;
/** After a failed save comes the next one by itself. The pauses double. */
const FIRST_RETRY_MS = 5000;
const LONGEST_RETRY_MS = 60_000;
/** Letters with large files are saved less often. */
const SAVED_BYTES_PER_MS = 100;
const LONG_CHARS = 50_000;
const TOO_LARGE = 'its files and pictures are too large together';
const NO_REASON = 'the mail engine gave no reason';
const NOT_KEPT = 'this computer could not write it to its disk';
const NOT_KEPT_EITHER = 'It could not be kept on this computer either';

export type SaveState = 'idle' | 'saving' | 'journaled' | 'saved' | 'failed';

/** What the letter's view shows of its saves. Nobody else changes it. */
export interface SaveProgress {
  saveState: SaveState;
  saveFailure: string | null;
}

export interface LetterSavingPorts {
  desk: Pick<TavrenComposeBridge, 'forgetDraft' | 'keepDraft'>;
  /** Has the mail engine change mail. Never rejects. */
  runTask(accountId: AccountId, task: ExecuteTaskCommand['task']): Promise<TaskOutcome>;
  writerId: string;
  /** The text in it may be a moment old. */
  snapshot(): SaveProgress & { draft: ComposerDraft; accountId: AccountId };
  /** With the newest words, which is too much work for each key. */
  letter(): ComposerDraft;
  /** The newest words as a mail server gets them. */
  project(): string;
  isMailboxGone(accountId: AccountId): boolean;
  /** In the cloud no mailbox takes drafts: what is written for one lies on this computer until it is sent. */
  isPlatformSend(accountId: AccountId): boolean;
  /** Nothing more is written down of a letter that is over. */
  isOver(): boolean;
  report(progress: Partial<SaveProgress>): void;
}

/** What was there of the letter before it was opened. */
export interface EarlierVersion {
  mode: ComposeMode;
  accountId: AccountId;
  kept?: Pick<ComposerDraftSnapshot, 'savedAt' | 'serverSavedAt'>;
}

interface MailboxTask {
  accountId: AccountId;
  task: ExecuteTaskCommand['task'];
}

const discardOf = (accountId: AccountId, draftId: string): MailboxTask => ({
  accountId,
  task: { op: 'discard_draft', draft_id: draftId },
});

export type LetterSaving = ReturnType<typeof createLetterSaving>;

export function createLetterSaving(ports: LetterSavingPorts, { mode, accountId: firstId, kept }: EarlierVersion) {
  const { desk, runTask, writerId, snapshot, letter, isOver, report } = ports;
  const isReopened = mode.kind === 'draft';
  /** When the letter last changed. It grows with each change. */
  let changedAt = kept?.savedAt ?? Date.now();
  /** Names the version in every window that shows it, and in the outbox: who only looks at a letter changes nothing. */
  let revision = (isReopened && mode.revision) || changedAt;
  /** The version that the main process has, and the one that last began to leave. */
  let keptAt = changedAt;
  let leftAt = changedAt;
  /** The version that its mailbox has. */
  let serverSavedAt = kept ? kept.serverSavedAt : isReopened && !mode.replaces ? changedAt : 0;
  /** Before that there is nothing in it to save. */
  let isTouched = kept !== undefined && serverSavedAt < changedAt;
  /** What was written since it was last kept here, and is kept with the next pause. */
  let unkept: { sinceMs: number; timer: ReturnType<typeof setTimeout> } | undefined;
  let mailboxTimer: ReturnType<typeof setTimeout> | undefined;
  /** Why the last save failed. */
  let failure: string | undefined;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let retryMs = FIRST_RETRY_MS;
  /** Since it was opened, so that what the main process has under its id is this letter. */
  let hasBeenKept = false;
  /** One save after another. */
  let saving = Promise.resolve(true);
  /** Takes away what lies in mailboxes of the letter's earlier lives, once it is safe in its own. */
  const cleanUp: MailboxTask[] =
    isReopened && mode.replaces ? [{ accountId: firstId, task: move(mode.replaces, 'trash') }] : [];

  const isOnlyHere = () => ports.isPlatformSend(snapshot().accountId);
  const hasUnsaved = () => isTouched && !isOver() && (isOnlyHere() ? keptAt : serverSavedAt) < changedAt;
  /** A mailbox that was removed took its drafts along. */
  const isPossible = ({ accountId }: MailboxTask) => !ports.isMailboxGone(accountId);
  const forget = (draftId: string) => desk.forgetDraft(draftId).catch(() => {});

  // ---------------------------------------------------------------------------------------- when

  /** Sees to it that what is unsaved gets saved. */
  function resume(): void {
    if (!hasUnsaved()) return;
    const now = Date.now();
    const sinceMs = unkept?.sinceMs ?? now;
    const waitMs = Math.max(0, Math.min(AUTOSAVE_MS, sinceMs + LONGEST_UNKEPT_MS - now));
    clearTimeout(unkept?.timer);
    unkept = { sinceMs, timer: setTimeout(() => void keep(), waitMs) };
    if (isOnlyHere()) return;
    mailboxTimer ??= setTimeout(() => saveInPause(), SERVER_SAVE_MS + largeFilesMs());
  }

  function pause(): void {
    clearTimeout(unkept?.timer);
    clearTimeout(mailboxTimer);
    clearTimeout(retryTimer);
    unkept = mailboxTimer = retryTimer = undefined;
  }

  /** What is in the way may go without another key: a disk gets room, an engine starts again. */
  function fail(reason: string, isLasting = false): void {
    failure = reason;
    tellFailure();
    clearTimeout(retryTimer);
    if (isLasting || !hasUnsaved()) return;
    retryTimer = setTimeout(() => void tryAgain(), retryMs);
    retryMs = Math.min(retryMs * 2, LONGEST_RETRY_MS);
  }

  async function tryAgain(): Promise<void> {
    if (!isOnlyHere() && keptAt < changedAt) await keep();
    await save();
  }

  function tellFailure(): void {
    const isOnlyInWindow = !isOnlyHere() && keptAt < changedAt;
    const saveFailure = isOnlyInWindow ? `${failure}. ${NOT_KEPT_EITHER}` : `${failure}`;
    report({ saveState: 'failed', saveFailure });
  }

  function succeed(progress: Partial<SaveProgress>): void {
    clearTimeout(retryTimer);
    retryMs = FIRST_RETRY_MS;
    failure = undefined;
    report({ ...progress, saveFailure: null });
  }

  /** All files go along with each version. */
  function largeFilesMs(): number {
    const { attachments, inlineParts = [] } = snapshot().draft;
    return [...attachments, ...inlineParts].reduce((sum, { sizeBytes }) => sum + sizeBytes, 0) / SAVED_BYTES_PER_MS;
  }

  /** A long letter holds up the next key. But someone who never pauses wants it saved too. */
  function saveInPause(waitedMs = 0): void {
    const pauseMs = changedAt + AUTOSAVE_MS - Date.now();
    const isLong = snapshot().draft.bodyHtml.length > LONG_CHARS;
    if (!isLong || pauseMs <= 0 || waitedMs >= SERVER_SAVE_MS) return void save();
    mailboxTimer = setTimeout(() => saveInPause(waitedMs + pauseMs), pauseMs);
  }

  // ------------------------------------------------------------------------------- on this computer

  const copy = () =>
    snapshotFromDraft(letter(), snapshot().accountId, {
      revision,
      writerId,
      savedAt: changedAt,
      serverSavedAt,
    });

  /** Keeps the letter on this computer and shows it to other windows that have it open. False when that failed. */
  async function keep(): Promise<boolean> {
    clearTimeout(unkept?.timer);
    unkept = undefined;
    if (isOver()) return false;
    const keeping = changedAt;
    hasBeenKept = true;
    const { ok } = await desk.keepDraft(copy()).catch(() => ({ ok: false }));
    if (ok) keptAt = Math.max(keptAt, keeping);
    const { saveState } = snapshot();
    if (!ok) {
      // Otherwise its mailbox gets it soon, or says why not.
      if (isOnlyHere() && !isOver()) fail(NOT_KEPT);
    } else if (keeping === changedAt) {
      if (isOnlyHere()) succeed({ saveState: 'journaled' });
      else if (saveState === 'saving') report({ saveState: 'journaled', saveFailure: null });
      else if (saveState === 'failed') tellFailure();
    }
    return ok;
  }

  // --------------------------------------------------------------------------------- in its mailbox

  /** True when the mailbox has all that was written until this was called. */
  function save(): Promise<boolean> {
    clearTimeout(mailboxTimer);
    mailboxTimer = undefined;
    saving = saving.catch(() => false).then(saveNow);
    return saving;
  }

  async function saveNow(): Promise<boolean> {
    if (isOver()) return false;
    if (isOnlyHere()) {
      const isKept = await keep();
      if (!isKept) return false;
      isTouched = true;
      // The draft of another mailbox from which it came.
      carryOutCleanUp();
      return true;
    }
    if (serverSavedAt === changedAt) {
      carryOutCleanUp();
      return true;
    }
    const { accountId } = snapshot();
    const draft = letter();
    const { draftId, fromAddress } = draft;
    if (isTooLargeToSave(draft)) {
      fail(TOO_LARGE, true);
      return false;
    }
    const writing = changedAt;
    const from = fromAddress === DEFAULT_FROM_ADDRESS ? undefined : fromAddress;
    const outcome = await runTask(accountId, buildSaveDraftTask(draftId, ports.project(), from));
    if (isOver() || draftId !== snapshot().draft.draftId) return false;
    if (!outcome.ok) {
      const isGone = ports.isMailboxGone(accountId);
      const reason = isGone ? 'this mailbox is not connected any more' : outcome.error;
      fail(shownFailure(reason, NO_REASON), isGone || classifySaveDraftFailure(outcome.error) === 'provider_refused');
      return false;
    }
    serverSavedAt = writing;
    // A review saves also what nobody has written in: whoever discards that means the copy too.
    isTouched = true;
    if (changedAt === writing) succeed({ saveState: 'saved' });
    // The copy here need not be offered after a crash any more.
    void keep();
    carryOutCleanUp();
    return true;
  }

  function carryOutCleanUp(): void {
    const tasks = cleanUp.splice(0).filter(isPossible);
    // What could not be done is tried again with the next save.
    for (const one of tasks) void runTask(one.accountId, one.task).then(({ ok }) => !ok && cleanUp.push(one));
  }

  return {
    copy,
    keep,
    save,
    resume,
    pause,
    isTouched: () => isTouched,
    hasUnsaved,
    hasBeenKept: () => hasBeenKept,

    /** The letter is another one now, by its writer's hand or, with files that arrive, by itself. */
    noteChange(by: 'writer' | 'itself'): void {
      changedAt = revision = Math.max(Date.now(), changedAt + 1);
      if (by === 'itself') return;
      isTouched = true;
      report({ saveState: 'saving' });
    },

    /** Another window has written on, or saved. False when the words here are newer. */
    takeVersion(other: Pick<ComposerDraftSnapshot, 'revision' | 'savedAt' | 'serverSavedAt'>): boolean {
      if (isTouched && other.savedAt < changedAt) return false;
      hasBeenKept = true;
      // What was written there is not this window's to keep apart from what it sends.
      changedAt = keptAt = leftAt = other.savedAt;
      revision = other.revision;
      serverSavedAt = other.serverSavedAt;
      pause();
      const isSaved = serverSavedAt >= changedAt;
      // Whoever wrote last puts it into the mailbox, unless that window has gone.
      if (!isSaved && !isOnlyHere()) mailboxTimer = setTimeout(() => void save(), 2 * SERVER_SAVE_MS);
      report({ saveState: isSaved ? 'saved' : 'journaled' });
      return true;
    },

    /**
     * The letter goes on under another id. When it moved, its draft in the former mailbox goes once the new one has it; else
     * that draft stays, since it may have been sent.
     */
    noteRenamed(formerId: string, movedFrom?: AccountId): void {
      if (movedFrom !== undefined && (isTouched || isReopened)) cleanUp.push(discardOf(movedFrom, formerId));
      serverSavedAt = 0;
      if (!isTouched) return;
      void keep().then((isKept) => {
        if (isKept) void forget(formerId);
      });
    },

    /** The letter begins to leave: from here as it is written, from elsewhere as the main process has it. */
    noteLeaving: (from: 'here' | 'elsewhere') => void (leftAt = from === 'here' ? changedAt : keptAt),
    hasChangedSinceLeaving: () => changedAt > leftAt,

    /** Of what was kept before, here or in the mail engine, nothing may be left. */
    async keepAgain(): Promise<void> {
      if (isTouched || isReopened) await keep();
      resume();
    },

    /** The window goes: nothing can wait for a pause any more. */
    keepLastWords(): void {
      if (unkept) void keep();
    },

    /** Brings the letter into its mailbox, which then has the only copy. Null when it is there, or else why it is not. */
    async putAway(): Promise<string | null> {
      if (isOnlyHere()) {
        if (!(await save())) return NOT_KEPT;
        await desk.forgetDraft(snapshot().draft.draftId, true).catch(() => {});
        return null;
      }
      // A file that was on its way may join the letter meanwhile.
      while (hasUnsaved()) {
        if (!(await save())) return `${snapshot().saveFailure}`;
      }
      await forget(snapshot().draft.draftId);
      return null;
    },

    /** Takes every copy away. Null when that worked, or else why one had to stay. */
    async discard(): Promise<string | null> {
      const { accountId, draft } = snapshot();
      pause();
      await saving;
      const own = isTouched || isReopened ? [discardOf(accountId, draft.draftId)] : [];
      for (const one of [...cleanUp, ...own].filter(isPossible)) {
        const outcome = await runTask(one.accountId, one.task);
        if (!outcome.ok) return shownFailure(outcome.error, NO_REASON);
      }
      await forget(draft.draftId);
      return null;
    },

    /** As good as never written: a copy that can't be taken away holds nobody up. */
    async dropBlank(): Promise<void> {
      const { accountId, draft } = snapshot();
      pause();
      await saving;
      const own = serverSavedAt > 0 ? [discardOf(accountId, draft.draftId)] : [];
      for (const one of [...cleanUp, ...own].filter(isPossible)) await runTask(one.accountId, one.task);
      await forget(draft.draftId);
    },
  };
}
