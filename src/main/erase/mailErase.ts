/**
 * Erases all mail on this computer at the user's word. Passwords, accounts and settings stay, and the mail comes again from
 * the servers. Read this first; `eraseLocalMailData.ts` has the order of the steps.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { IPC } from '../../../bridge/channels.ts';
import type { EraseAnswer } from '../../../bridge/settings.ts';
import type { EngineEvent, EventOf, LetterName } from '../../engine/events.ts';
import type { Desktop, PageContents } from '../../runtime/desktop.ts';
import type { ComposerDraftSnapshot } from '../../shared/compose/draftSnapshot.ts';
import { failureText } from '../../shared/failureText.ts';
import { draftLockKey } from '../../shared/sending/draftIds.ts';
import type { StoredSignIns } from '../accounts/mailAccounts.ts';
import type { Channels } from '../channels/channels.ts';
import type { Drafts } from '../drafts/drafts.ts';
import type { PendingSends } from '../drafts/pendingSends.ts';
import type { SemanticSearch } from '../embedding/semanticSearch.ts';
import type { MailEngine } from '../engine/mailEngine.ts';
import type { Letters } from '../letters/letters.ts';
import type { Outbox } from '../outbox/outbox.ts';
import { dbFileState } from '../secrets/storeKey.ts';
import { listScheduledSends } from '../sending/scheduledSends.ts';
import { guardEnginePortForErase } from './engineGuard.ts';
import { ENGINE_NOT_RESTARTED, eraseLocalMailData, eraseNeedsAppRelaunch } from './eraseLocalMailData.ts';
import { eraseQuestion, type Losses } from './eraseQuestion.ts';
import { localMailPaths } from './localMailPaths.ts';

export interface MailErasePorts {
  desktop: Pick<Desktop, 'dialogs' | 'quit' | 'relaunch' | 'windows'>;
  engine: Pick<MailEngine, 'storeKey' | 'storePath' | 'supervisor' | 'writeSurvivors'>;
  /** Reads the store in this process. */
  reader: { close(): void; reopen(): void };
  /** Has noted what mail means, in a file of its own. */
  semanticSearch: Pick<SemanticSearch, 'close' | 'reopen' | 'vectorPath'>;
  letters: Pick<Letters, 'hearSchedule' | 'isAnyLeaving'>;
  pendingSends: Pick<PendingSends, 'clear' | 'isAnyFiring'>;
  outbox: Pick<Outbox, 'clear' | 'list'>;
  drafts: Pick<Drafts, 'callRoll' | 'clear'> & { kept: Pick<Drafts['kept'], 'list'> };
  /** With the assistant, who quotes mail. */
  forgetConversation(): void;
  /** The senders' pictures. Answers whether all of them are gone. */
  clearPictures(): Promise<boolean>;
  /** Those that other programs got of mailed files. */
  clearCopies(): void;
  clearCrashReports(): unknown;
  /** When each mailbox was last in step with its server. */
  forgetSyncTimes(): void;
  storedSignIns(): StoredSignIns;
  publish(event: EngineEvent): void;
}

/**
 * Limits both the wait for the engine's end and the wait for its return.
 */
const LONGEST_STEP_MS = 10_000;
const LOOK_EVERY_MS = 50;
/** Nobody waits longer for the question. */
const LONGEST_COUNT_MS = 3000;

const SEND_IN_PROGRESS = 'A send is in progress. Local mail was not erased. Wait until it finishes, then try again.';

const reasonOf = (error: unknown) => failureText(error, 'no reason was given');
/**
 * Puts letters from the windows, the disk and the outbox into the engine's form of a name, so that
 * they can be compared with its own.
 */
const toName = ({ accountId, draftId }: Pick<ComposerDraftSnapshot, 'accountId' | 'draftId'>) => ({
  account_id: accountId,
  draft_id: draftId,
});

export function createMailErase(ports: MailErasePorts) {
  const { desktop, engine, reader, semanticSearch, letters, pendingSends, outbox, drafts, publish } = ports;
  const { supervisor, storeKey, storePath } = engine;
  // Asked anew at each use, because the phase can change while the user thinks about the question.
  const runningEngine = () => (supervisor.status().phase === 'running' ? supervisor : null);
  // True from the request until its answer, the time of the question included. `erasing` covers
  // only the erase itself, and starts out settled so that a program that never erased can end at
  // once.
  let isBegun = false;
  let erasing: Promise<unknown> = Promise.resolve();

  /** Undefined when the engine cannot say. */
  async function askEngine(): Promise<EventOf<'only_here'> | undefined> {
    const answer = supervisor.sendCommand({ command: 'list_only_here', request_id: supervisor.nextRequestId() });
    // A rejection counts as no answer, and since it is caught on the promise itself, one that
    // comes after the wait does no harm either. The timer does not keep the process alive.
    const found = await Promise.race([
      answer.catch(() => undefined),
      delay(LONGEST_COUNT_MS, undefined, { ref: false }),
    ]);
    return found?.event === 'only_here' ? found : undefined;
  }

  // Counts for the question and decides nothing. An outbox or a window that cannot be read counts
  // as empty here, because the erase meets the same failure again and refuses by itself.
  async function weigh(): Promise<{ losses: Losses; isLocked: boolean }> {
    let waiting: LetterName[] = [];
    try {
      // This also settles what a crash left as "being sent", which would refuse the erase.
      const items = outbox.list();
      // What may have left from a domain stays on record.
      waiting = items.filter(({ rail }) => rail !== 'resend').map(toName);
    } catch {
      // Then the erase itself refuses, and says why.
    }
    const found = await askEngine();
    // An engine that just gave no answer is not asked a second time, so the question does not wait
    // for it twice.
    const scheduled = found ? await listScheduledSends(runningEngine()) : undefined;
    const sends = scheduled?.ok ? scheduled.sends.filter(({ state }) => state === 'scheduled') : [];
    const open = await drafts.callRoll().catch(() => []);
    const kept = await drafts.kept.list();
    // A crash has left these, and no window shows them.
    const unsaved = kept.ok ? kept.drafts.filter(({ savedAt, serverSavedAt }) => serverSavedAt < savedAt) : [];
    // Strings, because a set compares objects by identity and would take the same letter from two
    // sources for two.
    const toKeys = (names: readonly LetterName[]) => names.map((one) => draftLockKey(one.account_id, one.draft_id));
    // These have a line of their own in the question or are open in a window. A draft that is both
    // in the outbox and among the engine's drafts thus counts once, as a message in the Outbox.
    const others = new Set(toKeys([...open.map(toName), ...sends, ...waiting]));
    // A draft that lies on the disk and is also reported by the engine gives one key, and so
    // counts once.
    const onlyHere = new Set(toKeys([...unsaved.map(toName), ...(found?.drafts ?? [])]));
    const losses = {
      outbox: waiting.length,
      scheduled: sends.length,
      imported: found?.imported_messages ?? 0,
      changes: found?.waiting_changes ?? 0,
      drafts: [...onlyHere].filter((key) => !others.has(key)).length,
    };
    // No answer in time means locked. That changes the question, and later lets the erase go on
    // without saving what the user entered.
    return { losses, isLocked: !found };
  }

  // The first step of the erase, run with the send barrier already up. A letter can be on its way
  // in four places: the outbox, the engine's schedule, the letters being handed over and those
  // whose time to undo is ending.
  async function assertNoSendInFlight(): Promise<void> {
    let isSending: boolean;
    try {
      isSending = outbox.list().some(({ status }) => status === 'sending');
    } catch (error) {
      // The sentence reaches the user as the answer's error, so it says first that nothing was
      // erased.
      throw new Error(`The send outbox could not be read, so local mail was not erased. ${reasonOf(error)}`, {
        cause: error,
      });
    }
    const scheduled = await listScheduledSends(runningEngine());
    const isLeaving = scheduled.ok && scheduled.sends.some(({ state }) => state === 'sending');
    // The last two are asked after the wait for the schedule, so they tell the state at that
    // moment and not an earlier one.
    if (isSending || isLeaving || letters.isAnyLeaving() || pendingSends.isAnyFiring())
      throw new Error(SEND_IN_PROGRESS);
  }

  // Stricter than the count: these names decide which letters are saved from the store, so a
  // window that does not answer ends the erase before anything is stopped.
  async function openLetters(): Promise<ComposerDraftSnapshot[]> {
    try {
      return await drafts.callRoll();
    } catch (error) {
      throw new Error('Composer drafts could not be read, so local mail was not erased.', { cause: error });
    }
  }

  async function stopEngine(): Promise<void> {
    supervisor.stop();
    await Promise.race([supervisor.ended(), delay(LONGEST_STEP_MS, undefined, { ref: false })]);
    // The process id decides, not which promise came first. Files must not be deleted while the
    // engine may have them open. The throw skips the deletion, and the engine is started again all
    // the same.
    if (supervisor.status().pid !== undefined) throw new Error('Sync engine did not exit; no mail files were deleted.');
  }

  // Runs only after every file was deleted. One failed clearing does not keep the others from
  // running: each leaves a note such as "send outbox: disk full", and the notes are thrown
  // together at the end. The engine is started afterwards either way.
  async function eraseResiduals(): Promise<void> {
    ports.forgetSyncTimes();
    const notes: string[] = [];
    const attempt = async (what: string, clear: () => unknown) => {
      try {
        await clear();
      } catch (error) {
        notes.push(`${what}: ${reasonOf(error)}`);
      }
    };
    await attempt('send outbox', outbox.clear);
    await attempt('crash reports', ports.clearCrashReports);
    await attempt('composer drafts', async () => {
      // Without its key nothing that lies there can be read again, and it would keep a new key from being made.
      await drafts.clear(storeKey.load().ok ? await drafts.callRoll() : []);
      pendingSends.clear();
    });
    await attempt('opened attachments', ports.clearCopies);
    await attempt('chat with the assistant', ports.forgetConversation);
    await attempt('pictures of senders', async () => {
      // This one answers false instead of throwing, so it is turned into an error to get its note.
      if (!(await ports.clearPictures())) throw new Error('some of them could not be deleted');
    });
    if (notes.length > 0) throw new Error(notes.join('; '));
  }

  async function restartEngine(): Promise<void> {
    supervisor.reset();
    supervisor.start();
    // Measured on a clock that only moves forward, so setting the computer's time neither shortens
    // nor stretches the wait.
    const deadline = performance.now() + LONGEST_STEP_MS;
    // After a whole erase the old store is gone, so a running engine is not enough: its new file
    // must be there as well.
    const isUp = () => supervisor.status().phase === 'running' && dbFileState(storePath) !== 'absent';
    while (!isUp()) {
      // A failed engine ends the wait early. The error must begin with exactly this text, for that
      // is how a needed relaunch is recognized.
      if (performance.now() > deadline || supervisor.status().phase === 'failed') throw new Error(ENGINE_NOT_RESTARTED);
      await delay(LOOK_EVERY_MS);
    }
  }

  /** Windows go on with an empty store, whatever came of the erase. */
  async function refreshWindows(): Promise<void> {
    reader.reopen();
    // Not waited for, so the windows hear of the empty store without delay.
    void semanticSearch.reopen();
    // The old store held the schedule, so no letter is waiting there any more.
    letters.hearSchedule([]);
    publish({ event: 'mail_erased' });
    // There may be another key now.
    await drafts.callRoll().catch(() => {});
  }

  // The steps share `open` and `wasStopped`: the check fills in the open letters, and the stop
  // uses them. This relies on the order in which `eraseLocalMailData` runs its steps.
  async function erase(isLocked: boolean): Promise<EraseAnswer> {
    let open: ComposerDraftSnapshot[] = [];
    let wasStopped = false;
    // Passed as a function, so the folder is listed only when the engine has ended and the readers
    // are closed. A recovery file that appeared up to then is found too.
    const work = eraseLocalMailData(() => localMailPaths(storePath, semanticSearch.vectorPath), {
      async assertNoSendInFlight() {
        // Calls the outer function: a method's own name is not in scope inside it.
        await assertNoSendInFlight();
        open = await openLetters();
      },
      async stopAndWait() {
        // Set before anything can fail, so that the windows are refreshed even when the engine
        // does not end. A refusal in the first step leaves it false, and the windows as they are.
        wasStopped = true;
        publish({ event: 'mail_erasing' });
        await stopEngine();
        // Comes after the engine's end and before the first deletion, the last moment at which the
        // store can still be read. A failure keeps all files, unless the store is locked: then the
        // question has already said that these things cannot be kept.
        if (!(await engine.writeSurvivors(open.map(toName))) && !isLocked) {
          throw new Error('What you entered yourself could not be saved first, so no mail files were deleted.');
        }
      },
      async closeReaders() {
        reader.close();
        await semanticSearch.close();
      },
      eraseResiduals,
      restart: restartEngine,
    });
    erasing = work;
    const result = await work;
    if (wasStopped) await refreshWindows();
    const removedCount = result.removed.length;
    if (result.ok) return { ok: true, canceled: false, removedCount };
    // Other failures leave an application that can go on and be asked again. Without an engine
    // only a new start helps.
    if (!eraseNeedsAppRelaunch(result)) return { ok: false, canceled: false, error: result.error, removedCount };
    try {
      await desktop.relaunch();
      await desktop.quit();
      // Never settles, so the page gets no answer while the application quits, and no other erase
      // can begin. `settled` does not wait for it, since it watches only the erase.
      return await new Promise<never>(() => {});
    } catch (error) {
      const advice = 'Local mail was erased, but Tavren Mail could not relaunch. Quit and reopen Tavren Mail.';
      return { ok: false, canceled: false, error: `${advice} ${reasonOf(error)}`, removedCount };
    }
  }

  async function askAndErase(page: PageContents): Promise<EraseAnswer> {
    if (isBegun) {
      return { ok: false, canceled: false, error: 'Local mail is being erased already.', removedCount: 0 };
    }
    // Set before the first wait, so that a second click in the same moment finds it. It is cleared
    // after a no and after an error as well.
    isBegun = true;
    try {
      const { losses, isLocked } = await weigh();
      // Ties the dialog to the window that asked; it is undefined when that window has gone in the
      // meantime.
      const window = desktop.windows().find(({ contents }) => contents === page);
      const { response } = await desktop.dialogs.showMessageBox(
        eraseQuestion(losses, isLocked, ports.storedSignIns()),
        window,
      );
      // 1 is the place of "Erase" among the buttons, and every other answer counts as a no. The
      // erase gets the `isLocked` that the user was told about, not a fresh look.
      return response === 1 ? await erase(isLocked) : { ok: false, canceled: true, removedCount: 0 };
    } finally {
      isBegun = false;
    }
  }

  return {
    /** Before the program ends: half of an erase helps nobody. */
    settled: (): Promise<unknown> => erasing,
    registerChannels(channels: Channels): void {
      // Done before the channel exists, so no erase can begin with an unguarded engine.
      guardEnginePortForErase(supervisor);
      channels.handle(IPC.eraseLocalMailData, ({ sender }) => askAndErase(sender));
    },
  };
}
