/** Everything that the user changes and sends. Read this first: it joins the parts and answers each task. */
import { setTimeout as sleep } from 'node:timers/promises';
import {
  DRAFT_IS_BEING_SENT,
  DRAFT_IS_SCHEDULED,
  move,
  REFUSED_FOR_GOOD,
  SNOOZED_PREFIX,
  type MailTask,
  type MailTaskWire,
  type MessageTask,
} from '../../src/engine/tasks.ts';
import { AGENT_REFUSALS, letterCause, plainWords } from '../../src/engine/failures.ts';
import { folderKey } from '../../src/engine/mail.ts';
import { standaloneOf } from '../oauth/providers.ts';
import { setFocusedOverride } from '../providers/focusedInbox.ts';
import { within } from '../server/imapClient.ts';
import { createImportedMail, isLocalPath } from '../import/importedMail.ts';
import { LAST_OWN_UID } from '../store/types.ts';
import type { AccountSession, Engine } from '../types.ts';
import { refusalToAgent } from './agentRights.ts';
import { createAttempts } from './attempts.ts';
import { createChangeQueue } from './changeQueue.ts';
import { createDrafts } from './drafts.ts';
import { DRAFT_ID } from './draftsFolder.ts';
import { createElsewhere } from './elsewhere.ts';
import { createFiling } from './filing.ts';
import { createFolderChanges } from './folderChanges.ts';
import { createIntents } from './intents.ts';
import { createJournal } from './journal.ts';
import { createLane, type Lane } from './lane.ts';
import { forgetPlaces, moveAccount } from './queueDatabase.ts';
import { createResends } from './resends.ts';
import { createSchedules } from './schedules.ts';
import { createSending } from './sending.ts';
import { createSnoozes, wakeTimeOf } from './snoozes.ts';
import { isWellFormed } from './taskShape.ts';
import { createTrash } from './trash.ts';
import { createWaitingCopies } from './waitingCopies.ts';
import { DONE, refuse, textOf, type Verdict } from './verdict.ts';

const SOON_MS = 1000;
/** How long a change to a folder waits for those to its messages. */
const CHANGES_FIRST_MS = 10_000;
/** How long an agent waits until its draft is compared with what the server has. */
const LOOK_AT_DRAFTS_MS = 10_000;
/** The whole engine has a second and a half to end. */
const STOP_WITHIN_MS = 1000;

/** What takes a message out of its folder. */
const LEAVING = new Set<string>(['move', 'archive', 'remove_label']);

/** Changes that cannot wait for a connection: they depend on what the server holds at that moment. */
type FolderTask = Extract<MailTaskWire, { op: 'empty_trash' | 'create_folder' | 'rename_folder' | 'delete_folder' }>;

export type Outbound = ReturnType<typeof createOutbound>;

export function createOutbound(engine: Engine) {
  const imported = createImportedMail(engine);
  const lanes = new Map<string, { changes: Lane; categories: Lane; copies: Lane }>();
  const wake = (accountId: string) => {
    void lanes.get(accountId)?.changes.start();
    void lanes.get(accountId)?.categories.start();
  };
  const workOn = async (accountId: string) => lanes.get(accountId)?.copies.start();
  const attempts = createAttempts(engine, (accountId) => {
    wake(accountId);
    void workOn(accountId);
  });
  const changes = createChangeQueue({ engine, attempts, wake });
  const waitingCopies = createWaitingCopies(engine);
  const drafts = createDrafts({ engine, waitingCopies, attempts, announce: changes.announce });
  const journal = createJournal(engine);
  journal.reconcile();
  const filing = createFiling({ engine, drafts, journal, waitingCopies, attempts });
  const intents = createIntents(engine);
  const sending = createSending({ engine, drafts, journal, intents, filing, workOn });
  const elsewhere = createElsewhere(engine, drafts);
  const schedules = createSchedules({ engine, drafts, elsewhere, journal, intents, sending });
  const resends = createResends({ engine, journal, intents, sending });
  const changesTried = (accountId: string) =>
    Promise.race([lanes.get(accountId)?.changes.start(), sleep(CHANGES_FIRST_MS, undefined, { ref: false })]);
  const folders = createFolderChanges({ engine, returns: changes, changesTried });
  const trash = createTrash({ engine, wasMoved: changes.wasMoved, abandonChanges: changes.abandon });
  const snoozes = createSnoozes(engine, (accountId, awake) => {
    const tasks = awake.map(({ messageId, places }) => {
      const task = move(messageId, 'inbox', { custom: SNOOZED_PREFIX });
      return { accountId, messageId, task, places };
    });
    changes.addEarlier(tasks.filter(({ task }) => imported.change(accountId, task) === undefined));
  });
  snoozes.start();
  schedules.start();

  const isLetterNeeded = (accountId: string, draftId: string) =>
    schedules.lists(accountId, draftId) || sending.isUnsettled(accountId, draftId);

  /** Several lanes, so that a large draft on its way, or a provider's slow interface, does not hold up a click. */
  function attend(session: AccountSession): void {
    const accountId = session.config.account_id;
    changes.revise(accountId, (task) => withKind(session, task));
    const isCurrent = () => engine.accounts.get(accountId) === session;
    const former = lanes.get(accountId);
    // The same change must not be under way twice.
    const formerEnded = Promise.all(Object.values(former ?? {}).map((lane) => lane.stop()));
    const changesLane = createLane(
      engine,
      async () => {
        await formerEnded;
        await changes.carryOut(session);
      },
      () => isCurrent() && session.isOnline() && changes.hasWork(accountId),
    );
    const categoriesLane = createLane(
      engine,
      async () => {
        await formerEnded;
        await changes.carryOutCategories(session);
      },
      () => false,
    );
    const copiesLane = createLane(
      engine,
      async () => {
        await formerEnded;
        await filing.finish(session);
        await drafts.synchronise(session, sending);
      },
      () => isCurrent() && session.isOnline(),
    );
    lanes.set(accountId, { changes: changesLane, categories: categoriesLane, copies: copiesLane });
    // After a crash, or in a new store, what waits for the server has to be shown again.
    void copiesLane.start();
    const finishDeletions = () => folders.finishDeletions(session).catch(() => {});
    session.onLooked(() => {
      void finishDeletions();
      // After a bad stretch the pause until the next try has grown long.
      if (changes.hasWork(accountId)) void changesLane.start();
      const isAnyLost = drafts.forgetDeleted(accountId, isLetterNeeded);
      if (drafts.seesLost(accountId) || isAnyLost) void copiesLane.start();
    });
    session.onOnline(async () => {
      void categoriesLane.start();
      schedules.retry(accountId);
      await finishDeletions();
      await changesLane.start();
      void copiesLane.start();
    });
  }
  const stopAttending = engine.accounts.onStarted(attend);
  const stopFollowing = engine.accounts.onMoved((from, to) => {
    schedules.leaveAccount(from);
    moveAccount(engine.queue, from, to);
    changes.moveAccount(from, to);
    attempts.forgetAccount(from);
  });
  const stopHearing = engine.accounts.onServerChanged((accountId) => {
    forgetPlaces(engine.queue, accountId, engine.steadyNow());
    changes.forgetPlaces(accountId);
    // Drafts may have to go there once more, also where the account is online already.
    attempts.rest(accountId, 'forgotten places', SOON_MS);
  });

  async function change(accountId: string, task: MessageTask): Promise<Verdict> {
    const local = imported.change(accountId, task);
    if (local === 'done') return DONE;
    if (typeof local === 'object') return refuse(local.refusal);
    // A draft that the server has not got yet is brought there first, or an older version of it would be changed.
    if (engine.store.copies(task.message_id).some(({ uid }) => uid <= LAST_OWN_UID)) {
      attempts.endRests(accountId);
      void workOn(accountId);
    }
    if ((task.op === 'move' && task.to === 'trash') || (task.op === 'add_label' && task.label === 'trash')) {
      trash.noteBinned(task.message_id);
    }
    return changes.add(accountId, task);
  }

  async function changeFolder(accountId: string, task: FolderTask, isByAgent: boolean): Promise<Verdict> {
    const session = engine.accounts.get(accountId);
    if (!session) return refuse('offline: this account is not running');
    const path = 'key' in task ? task.key : 'parent' in task ? task.parent : undefined;
    if (path !== undefined && isLocalPath(path)) return refuse('refused: the folder of imported mail stays as it is');
    changes.showArrived();
    // What the user sees in a folder should be what the server has there.
    const tried = changesTried(accountId);
    if (task.op === 'empty_trash') {
      imported.emptyTrash(accountId);
      return trash.empty(session, tried);
    }
    await tried;
    switch (task.op) {
      case 'create_folder':
        return folders.create(session, task.name, task.parent);
      case 'rename_folder':
        return folders.rename(session, task.key, task.new_name);
      case 'delete_folder':
        return folders.delete(session, task.key, isByAgent);
    }
  }

  /** An agent only saves again what nobody has touched since, on the phone neither. */
  async function agentDraftRefusal(accountId: string, draftId: string): Promise<string | undefined> {
    const session = engine.accounts.get(accountId);
    if (!session) return 'offline: this account is not running';
    const look = async () => {
      // What was done to the draft here, and its latest version, are on the server first.
      await changesTried(accountId);
      await workOn(accountId);
      return drafts.isUntouched(session, draftId);
    };
    try {
      const isUntouched = await within(LOOK_AT_DRAFTS_MS, look(), session.config.imap.host);
      return isUntouched ? undefined : AGENT_REFUSALS.draft_touched;
    } catch (error) {
      return textOf(error);
    }
  }

  async function saveDraft(accountId: string, task: MailTask<'save_draft'>, isByAgent: boolean): Promise<Verdict> {
    const { draft_id: draftId, rfc822, from_identity } = task;
    if (!DRAFT_ID.test(draftId)) return refuse('refused: this cannot be the id of a draft');
    const refusal = isByAgent ? await agentDraftRefusal(accountId, draftId) : undefined;
    if (refusal !== undefined) return refuse(refusal);
    if (sending.isUnderWay(accountId, draftId)) return refuse(`refused: ${DRAFT_IS_BEING_SENT}`);
    if (schedules.holds(accountId, draftId)) return refuse(DRAFT_IS_SCHEDULED);
    const source = Buffer.from(String(rfc822), 'utf8');
    // A late save of a message that went out must not bring it back as a draft.
    if (sending.wasSent(accountId, draftId, source)) return DONE;
    const session = task.unless_touched ? engine.accounts.get(accountId) : undefined;
    // To save it now would forget what was done to it.
    if (task.unless_touched && !session) return refuse('pre_transport: offline: this account is not running');
    const touch = session && (await elsewhere.refusalOf(session, { draftId, source, fromIdentity: from_identity }));
    if (touch !== undefined) return refuse(letterCause(touch) ? touch : `pre_transport: offline: ${plainWords(touch)}`);
    await drafts.save(accountId, draftId, source, from_identity);
    return DONE;
  }

  async function discardDraft(accountId: string, draftId: string): Promise<Verdict> {
    if (!DRAFT_ID.test(draftId)) return refuse('refused: this cannot be the id of a draft');
    if (sending.isUnsettled(accountId, draftId)) {
      return refuse('refused: a send of this draft is not confirmed or not filed yet, so its copy stays');
    }
    if (schedules.holds(accountId, draftId)) return refuse(DRAFT_IS_SCHEDULED);
    schedules.forget(accountId, draftId);
    await drafts.discard(accountId, draftId);
    void workOn(accountId);
    return DONE;
  }

  return {
    async execute(accountId: string, given: MailTaskWire, requestId: number, isByAgent = false): Promise<Verdict> {
      if (!isWellFormed(given)) return refuse(`refused: this is no complete ${given.op}`);
      const session = engine.accounts.get(accountId);
      // An agent's rights depend on what a label is, and only the running account tells.
      if (!session && isByAgent && 'message_id' in given && isUntoldLabel(given)) {
        return refuse('offline: this account is not running');
      }
      const task = session && 'message_id' in given ? withKind(session, given) : given;
      const refusal = isByAgent ? refusalToAgent(engine.store, accountId, task) : undefined;
      if (refusal !== undefined) return refuse(refusal);
      if (LEAVING.has(task.op) && schedules.holdsMessage(accountId, (task as MailTask<'move'>).message_id)) {
        return refuse(DRAFT_IS_SCHEDULED);
      }
      switch (task.op) {
        case 'save_draft':
          return saveDraft(accountId, task, isByAgent);
        case 'discard_draft':
          return discardDraft(accountId, task.draft_id);
        case 'send_draft':
          if (schedules.holds(accountId, task.draft_id)) return refuse(REFUSED_FOR_GOOD + DRAFT_IS_SCHEDULED);
          // What comes after the hand-over it words itself.
          return sending
            .send({ accountId, draftId: task.draft_id, intent: task.intent, requestId })
            .catch((error: unknown) => refuse(`pre_transport: ${textOf(error)}`));
        case 'move': {
          const wakeMs = wakeTimeOf(folderKey(task.to));
          if (wakeMs === undefined) break;
          if (Number.isNaN(wakeMs)) return refuse('refused: this is not a time');
          if (engine.store.accountOf(task.message_id) !== accountId) {
            return refuse('not_found: this message is not on this device');
          }
          await snoozes.snooze(accountId, task.message_id, wakeMs);
          return DONE;
        }
        case 'empty_trash':
        case 'create_folder':
        case 'rename_folder':
        case 'delete_folder':
          return changeFolder(accountId, task, isByAgent);
        case 'set_focused_override':
          if (!session) return refuse('offline: this account is not running');
          return setFocusedOverride(session, task).then(
            () => DONE,
            (error: unknown) => refuse(textOf(error)),
          );
        case 'set_unread':
        case 'set_starred':
        case 'add_label':
        case 'remove_label':
        case 'archive':
          break;
        default:
          return refuse(`unsupported: ${(task as { op: string }).op}`);
      }
      if (task.op === 'move' || task.op === 'archive') snoozes.release(task.message_id);
      return change(accountId, task);
    },

    schedules,
    resends,
    failures: changes.failures,
    dismissFailure: changes.dismiss,

    async stop(): Promise<void> {
      stopAttending();
      stopFollowing();
      stopHearing();
      snoozes.stop();
      schedules.stop();
      attempts.stop();
      changes.stop();
      const stopLanes = () =>
        [...lanes.values()].flatMap((ofAccount) => Object.values(ofAccount)).map((lane) => lane.stop());
      const ended = sending.idle().then(() => Promise.all(stopLanes()));
      await Promise.race([ended, new Promise((done) => setTimeout(done, STOP_WITHIN_MS).unref())]);
    },
  };
}

/** A label of which only the provider says whether it is a folder or a category. Spam is a place everywhere. */
const isUntoldLabel = (task: MessageTask): task is MailTask<'add_label' | 'remove_label'> =>
  (task.op === 'add_label' || task.op === 'remove_label') && !task.as && typeof task.label !== 'string';

const withKind = ({ config }: AccountSession, task: MessageTask): MessageTask =>
  isUntoldLabel(task) && standaloneOf(config)?.provider === 'm365' ? { ...task, as: 'category' } : task;
