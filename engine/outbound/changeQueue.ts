/**
 * Changes to messages, in the order in which the user or a rule made them. Each shows at once, whatever the server says
 * meanwhile, and waits here, across restarts, until the server has done it. With a connection it is answered then.
 */
import { isDeepStrictEqual } from 'node:util';
import { firstToLeave } from '../../src/engine/leaving.ts';
import { folderKey, type FolderRole } from '../../src/engine/mail.ts';
import type { MailTaskOp, MessageTask } from '../../src/engine/tasks.ts';
import { within } from '../server/imapClient.ts';
import type { ServerCopy } from '../store/types.ts';
import { ServerFailure, type AccountSession, type Engine } from '../types.ts';
import { isAnswer, type Attempts } from './attempts.ts';
import { createCategoryChanges, type CategoryTask } from './categoryChanges.ts';
import { createMessageChanges, FILED_ELSEWHERE, MESSAGE_GONE, type Failures } from './messageChanges.ts';
import { DONE, refuse, textOf, type Verdict } from './verdict.ts';
import {
  createWaitingChanges,
  isOfCategory,
  isOfPlace,
  type Asker,
  type NewChange,
  type WaitingChange,
} from './waitingChanges.ts';

/** How long the user's program waits for the server before the change counts as waiting. */
const PATIENCE_MS = 20_000;
/** Nobody else is answered while so many changes are written and shown. */
const AT_ONCE = 100;
/** What is tried again after a pause. */
const REFUSED = 'refused changes';
const LOST = 'lost messages';
const CATEGORIES = 'categories';
const FIRST_PAUSE_MS = 10_000;
/** New mail comes in pieces. What rules want of it shows already, and must not hold up the next one at the server. */
const RULES_REST_MS = 300;
/** How often all folders are looked through for a message: another program may move it while we look. */
const MOST_LOOKS = { filed: 1, gone: 2, moving: 10 };
/** What a look counts that could not read every folder. It may be in one that is busy. */
const PARTIAL_LOOK = 1 / 4;

export interface ChangeQueuePorts {
  engine: Engine;
  attempts: Pick<Attempts, 'run' | 'rest'>;
  /** There is something to carry out. */
  wake(accountId: string): void;
}

export type ChangeQueue = ReturnType<typeof createChangeQueue>;

export function createChangeQueue({ engine, attempts, wake }: ChangeQueuePorts) {
  const { store } = engine;
  const waiting = createWaitingChanges(engine.queue);
  const changeCategories = createCategoryChanges(engine, waiting);
  const arriving: (NewChange & { fail(error: unknown): void })[] = [];
  /** Messages whose next change a server has refused for the moment, with what it said, by account. */
  const refused = new Map<string, Map<string, ServerFailure>>();
  const lost = new Set<WaitingChange>();
  const seeking = new Set<string>();
  /** Messages whose rules have had their turn, though the store could not note it. */
  const ruled = new Set<string>();
  /** With changes by rules that nobody has begun with. */
  const ruledAccounts = new Set<string>();
  let cancelWake = () => {};
  let isStopped = false;

  const refusedOf = (accountId: string) => {
    const known = refused.get(accountId) ?? new Map<string, ServerFailure>();
    refused.set(accountId, known);
    return known;
  };

  /** Lets messages show as the changes that wait for them will leave them. */
  function show(accountId: string, messageIds: Iterable<string>): void {
    try {
      engine.publish(store.showWishes(accountId, new Set(messageIds)));
    } catch (error) {
      // On a full disk, for example. The changes themselves are safe, and the server will get them.
      engine.log(`a waiting change could not be shown: ${error instanceof Error ? error.name : 'error'}`);
    }
  }

  /** After a start messages show as they did, but a crash may have come between a change and its show. */
  const showRestored = () => showInTurn([...store.wished(), ...waiting.messages()]);

  function showInTurn(messages: { accountId: string; messageId: string }[]): void {
    const showNext = () => {
      if (isStopped || messages.length === 0) return;
      showAll(messages.splice(0, AT_ONCE));
      setImmediate(showNext);
    };
    showNext();
  }

  function showAll(messages: { accountId: string; messageId: string }[]): void {
    for (const accountId of new Set(messages.map((one) => one.accountId))) {
      const ofAccount = messages.filter((one) => one.accountId === accountId);
      show(
        accountId,
        ofAccount.map(({ messageId }) => messageId),
      );
    }
  }

  function takeArrived(): void {
    const changes = arriving.splice(0, AT_ONCE);
    // An earlier change may have moved the message since this one was asked for.
    for (const one of changes) {
      const places = store.copies(one.messageId);
      if (places.length > 0) one.places = places;
    }
    if (arriving.length > 0) setImmediate(takeArrived);
    try {
      waiting.add(changes);
    } catch (error) {
      for (const { fail } of changes) fail(error);
      return;
    }
    showAll(changes);
    for (const { accountId, messageId, asker } of changes) {
      const isOnline = engine.accounts.get(accountId)?.isOnline();
      if (isOnline) wake(accountId);
      if (!isOnline || refusedOf(accountId).has(messageId)) asker?.tell(DONE);
    }
  }

  function showArrived(): void {
    while (arriving.length > 0) takeArrived();
  }

  function wakeRuled(): void {
    for (const accountId of ruledAccounts) if (engine.accounts.get(accountId)?.isOnline()) wake(accountId);
    ruledAccounts.clear();
  }

  /** Takes over what rules want of new mail. It shows already. */
  function takeRuled(): void {
    if (isStopped) return;
    try {
      const tasks = store.ruledTasks();
      if (tasks.length === 0) return;
      // A crash may have come before the last step here.
      const isHere = (messageId: string) =>
        ruled.has(messageId) || waiting.forMessage(messageId).some(({ ruleId }) => ruleId !== undefined);
      const fresh = tasks.filter(({ messageId }) => !isHere(messageId));
      waiting.add(fresh.map((one) => ({ ...one, places: store.copies(one.messageId) })));
      for (const { messageId } of fresh) ruled.add(messageId);
      store.endRuledTasks();
      ruled.clear();
      for (const { accountId } of tasks) ruledAccounts.add(accountId);
      cancelWake();
      cancelWake = engine.after(RULES_REST_MS, wakeRuled);
    } catch (error) {
      // On a full disk, for example.
      engine.log(`what rules want has to wait: ${error instanceof Error ? error.name : 'error'}`);
      engine.after(FIRST_PAUSE_MS, takeRuled);
    }
  }

  /** Whoever asked for these is told that they are safe here. */
  function postpone(changes: WaitingChange[]): void {
    for (const { asker } of changes) asker?.tell(DONE);
  }

  /** Does with each change what its failure asks for; one without is done. Those that have to wait set their message aside. */
  function settle(accountId: string, batch: WaitingChange[], unfinished: Failures, aside: Set<string>): void {
    // While the server worked, the account may have been removed.
    const changes = batch.filter(waiting.has);
    const failures: { change: WaitingChange; error: string; failure: ServerFailure }[] = [];
    const done: WaitingChange[] = [];
    for (const change of changes) {
      const failure = unfinished.get(change.opId);
      if (!failure) done.push(change);
      else if (failure.kind === 'busy' || failure.kind === 'full') {
        change.wasTried = true;
        refusedOf(accountId).set(change.messageId, failure);
        aside.add(change.messageId);
        postpone(waiting.forMessage(change.messageId));
      } else if (mayBeElsewhere(change, failure)) {
        lost.add(change);
        aside.add(change.messageId);
      } else {
        // With a message that is gone, all that was to happen to it is.
        const isVain = (other: WaitingChange) =>
          failure === MESSAGE_GONE ||
          other === change ||
          (other.ruleId !== undefined && other.ruleId === change.ruleId) ||
          (failure === FILED_ELSEWHERE && isOfSameView(change, other));
        const vain = waiting.forMessage(change.messageId).filter(isVain);
        failures.push(...vain.map((one) => ({ change: one, error: failure.message, failure })));
      }
    }
    // Whoever still waits for the answer is told; of all others the user finds a list. A rule fails once for all its mail.
    const isNobodysFault = (failure: ServerFailure) => failure === MESSAGE_GONE || failure === FILED_ELSEWHERE;
    const untold = failures.filter(
      ({ change, failure }) => !change.asker?.isWaiting && change.ruleId === undefined && failure !== FILED_ELSEWHERE,
    );
    waiting.complete(done, store.copies);
    waiting.remove(failures.filter((one) => !untold.includes(one)).map(({ change }) => change));
    waiting.fail(untold);
    const settled = [...done, ...failures.map(({ change }) => change)];
    for (const change of settled) lost.delete(change);
    show(
      accountId,
      settled.map(({ messageId }) => messageId),
    );
    for (const { asker } of done) asker?.tell(DONE);
    for (const { change, error } of failures) change.asker?.tell(refuse(error));
    for (const { change, error } of untold) announce(change, error);
    for (const { change, error, failure } of failures) {
      const { ruleId } = change;
      if (ruleId !== undefined && !isNobodysFault(failure)) engine.localRules.tellFailure({ ...change, ruleId }, error);
    }
    // What the server has, it says best itself.
    if (failures.length > 0)
      void engine.accounts
        .get(accountId)
        ?.synchronise()
        .catch(() => {});
  }

  const mayBeElsewhere = (change: WaitingChange, failure: ServerFailure) => change.looks < mostLooks(change, failure);

  function mostLooks({ messageId, ruleId }: WaitingChange, failure: ServerFailure): number {
    // Where a rule's folder is gone, the message is where it was.
    if (ruleId !== undefined && failure !== MESSAGE_GONE) return 0;
    // Its folder may only have another name, under which it was not read yet.
    if (failure === FILED_ELSEWHERE) return MOST_LOOKS.filed;
    if (failure.kind !== 'not_found') return 0;
    return failure === MESSAGE_GONE && store.copies(messageId).length > 0 ? MOST_LOOKS.moving : MOST_LOOKS.gone;
  }

  function announce({ opId, accountId, messageId, task }: WaitingChange, error: string): void {
    engine.emit({
      event: 'offline_op_failed',
      op_id: opId,
      account_id: accountId,
      kind: task.op,
      message_id: messageId,
      status: 'failed',
      error,
    });
  }

  /** Carries out all that waits, except for the messages that are set aside. Rejects when the server cannot be asked. */
  async function sweep(session: AccountSession, aside: Set<string>): Promise<void> {
    const accountId = session.config.account_id;
    const changes = createMessageChanges({ store, session, publish: engine.publish });
    const attempt = async (batch: WaitingChange[]): Promise<void> => {
      try {
        waiting.noteTry(batch);
        settle(accountId, batch, await changes.carryOut(batch[0]!.task, batch), aside);
      } catch (error) {
        if (mayPass(error)) {
          for (const change of batch) change.wasTried = true;
          throw error;
        }
        // A mistake of ours at one message must not keep the others from the server for ever.
        if (batch.length > 1) for (const change of batch) await attempt([change]);
        else {
          const failure = new ServerFailure('refused', textOf(error));
          settle(accountId, batch, new Map([[batch[0]!.opId, failure]]), aside);
        }
      }
    };
    try {
      for (let batch = waiting.nextBatch(accountId, aside); batch.length > 0;) {
        await attempt(batch);
        batch = waiting.nextBatch(accountId, aside);
      }
    } catch (error) {
      postpone(waiting.of(accountId).filter((change) => !isOfCategory(change)));
      throw error;
    }
  }

  /** Gives and takes all categories that wait. Rejects with what some of them have to wait for. */
  async function sweepCategories(session: AccountSession): Promise<void> {
    const accountId = session.config.account_id;
    const aside = new Set<string>();
    let reason: ServerFailure | undefined;
    for (let batch = waiting.nextBatch(accountId, aside, true); batch.length > 0;) {
      const failures = await changeCategories(session, batch[0]!.task as CategoryTask, batch).catch(
        (error: unknown) => {
          const failure = error instanceof ServerFailure ? error : new ServerFailure('refused', textOf(error));
          if (!isFinal(failure) || isFaultOfDisk(error)) throw error;
          return new Map(batch.map(({ opId }) => [opId, failure]));
        },
      );
      const isSettled = ({ opId }: WaitingChange) => isFinal(failures.get(opId));
      for (const { opId, messageId } of batch.filter((change) => !isSettled(change))) {
        reason = failures.get(opId);
        aside.add(messageId);
      }
      settle(accountId, batch.filter(isSettled), failures, aside);
      batch = waiting.nextBatch(accountId, aside, true);
    }
    if (reason) throw reason;
  }

  /** Looks through all folders for messages that are not where they were, and tries their changes again. */
  async function seek(session: AccountSession): Promise<void> {
    const accountId = session.config.account_id;
    const sought = [...lost].filter((change) => change.accountId === accountId);
    if (sought.length === 0 || seeking.has(accountId)) return;
    seeking.add(accountId);
    let isWhole = false;
    await attempts.run(session, LOST, async () => {
      isWhole = await session.synchronise();
      for (const change of sought) {
        change.looks += isWhole ? 1 : PARTIAL_LOOK;
        lost.delete(change);
      }
      if (!isWhole) throw new ServerFailure('busy', 'temporarily unavailable: some folders could not be read');
    });
    seeking.delete(accountId);
    if (isWhole) wake(accountId);
  }

  store.followWishes((messageId) =>
    waiting
      .forMessage(messageId)
      .filter((change) => !isOfCategory(change))
      .map(({ task }) => task),
  );
  store.followRules({ judge: engine.localRules.judge, onJudged: takeRuled });
  takeRuled();
  showRestored();

  return {
    /** Settles when the server has done it, has refused it, or cannot be asked now. */
    async add(accountId: string, task: MessageTask): Promise<Verdict> {
      const messageId = task.message_id;
      const isHere = () => store.accountOf(messageId) === accountId;
      const session = engine.accounts.get(accountId);
      // Another program may just be moving it: it has left one folder, and the other one was not read yet.
      if (!isHere() && session?.isOnline()) await within(PATIENCE_MS, session.synchronise(), '').catch(() => {});
      if (!isHere()) return refuse('not_found: this message is not on this device');
      return new Promise((settle, fail) => {
        const asker: Asker = {
          isWaiting: true,
          tell(verdict) {
            asker.isWaiting = false;
            clearTimeout(timer);
            settle(verdict);
          },
        };
        const timer = setTimeout(() => asker.tell(DONE), PATIENCE_MS);
        const places = store.copies(messageId);
        if (arriving.push({ accountId, messageId, task, places, asker, fail }) === 1) setImmediate(takeArrived);
      });
    },

    /** Whatever was asked for until now shows when this returns. */
    showArrived,

    /** What the user wanted when the messages lay in these places, and for which nobody waits. It is safe when this returns. */
    addEarlier(changes: NewChange[]): void {
      waiting.add(changes);
      showInTurn([...changes]);
      for (const accountId of new Set(changes.map((change) => change.accountId))) wake(accountId);
    },

    /** What was wanted before the account ran may have another meaning there. */
    revise: (accountId: string, taskOf: (task: MessageTask) => MessageTask): void =>
      showInTurn(waiting.revise(accountId, taskOf)),

    /** Settles when all categories that wait for this account's provider were tried. */
    async carryOutCategories(session: AccountSession): Promise<void> {
      const left = () => waiting.of(session.config.account_id).filter(isOfCategory);
      if (left().length === 0) return;
      await attempts.run(session, CATEGORIES, () => sweepCategories(session));
      postpone(left().filter((change) => !lost.has(change)));
      void seek(session);
    },

    /** Does what waits for this account. Rejects with `ServerFailure` when the server cannot be asked. */
    async carryOut(session: AccountSession): Promise<void> {
      const accountId = session.config.account_id;
      const those = refusedOf(accountId);
      if (those.size > 0) {
        await attempts.run(session, REFUSED, async () => {
          those.clear();
          await sweep(session, new Set());
          const reasons = [...those.values()];
          const worst = reasons.find(({ kind }) => kind === 'full') ?? reasons[0];
          if (worst) throw worst;
        });
      }
      await sweep(session, new Set(those.keys()));
      if (those.size > 0) attempts.rest(accountId, REFUSED, FIRST_PAUSE_MS);
      void seek(session);
    },

    /** What brings the mail of a folder back that is being deleted, should it stay. It is safe when this returns. */
    hold: waiting.hold,
    heldFolders: waiting.heldFolders,

    /** The folder stays. */
    release(accountId: string, path: string): void {
      const released = waiting.release(accountId, path);
      const own = new Set(released);
      // Where the user has moved one meanwhile, it belongs there.
      const isVain = ({ messageId }: WaitingChange) =>
        waiting.forMessage(messageId).some((other) => !own.has(other) && isMove(other));
      waiting.remove(released.filter(isVain));
      showInTurn(released);
      wake(accountId);
    },

    /** The folder is gone, and with it what was still to come back into it from `refuge` after an earlier try. */
    drop(accountId: string, path: string, refuge: FolderRole): void {
      waiting.drop(accountId, path);
      const isVain = ({ task }: WaitingChange) =>
        task.op === 'move' && folderKey(task.to) === path && task.from === refuge;
      const vain = waiting.of(accountId).filter(isVain);
      waiting.remove(vain);
      showInTurn(vain);
      for (const { asker } of vain) asker?.tell(DONE);
    },

    /** Whether a change that waits takes this very copy out of its folder. Its number may not have been known then. */
    wasMoved(accountId: string, messageId: string, copy: ServerCopy): boolean {
      const keys = new Map(store.folders(accountId).map(({ path, key }) => [path, key]));
      const keyOf = ({ path }: ServerCopy) => keys.get(path) ?? path;
      return waiting.forMessage(messageId).some((change) => {
        if (!isMove(change)) return false;
        const { task, places } = change;
        const from = task.op === 'move' && task.from !== undefined ? folderKey(task.from) : undefined;
        const left = places.find((place) => keyOf(place) === from) ?? firstToLeave(places, keyOf);
        const isIt = ({ path, uid }: ServerCopy) => path === copy.path && (uid === copy.uid || uid < 0);
        return left?.path === copy.path && places.some(isIt);
      });
    },

    /**
     * The user has deleted these messages for good, and nothing more is to happen to them. One that he had sent to himself
     * is still among sent mail, and must not follow the other.
     */
    abandon(accountId: string, messageIds: string[]): void {
      const vain = messageIds.flatMap((messageId) => {
        const changes = waiting.forMessage(messageId);
        return store.copies(messageId).length === 0 ? changes : changes.filter(isMove);
      });
      if (vain.length === 0) return;
      // Whoever wanted it out of the Trash at the last moment has to hear that it is gone.
      const rescues = new Set(messageIds.map((messageId) => waiting.forMessage(messageId).findLast(isMove)));
      waiting.remove(vain);
      for (const messageId of messageIds) refusedOf(accountId).delete(messageId);
      for (const change of vain) lost.delete(change);
      show(accountId, messageIds);
      for (const change of vain) {
        const isRescue = rescues.has(change) && !isToTrash(change);
        change.asker?.tell(isRescue ? refuse(MESSAGE_GONE.message) : DONE);
      }
    },

    /** Lists a failure of something that has no message of its own, such as a draft that the server does not take. */
    announce(accountId: string, op: MailTaskOp, error: string): void {
      engine.emit({ event: 'offline_op_failed', ...waiting.addFailure(accountId, op, error) });
    },

    moveAccount(from: string, to: string | undefined): void {
      for (const { asker } of waiting.moveAccount(from, to)) asker?.tell(refuse('not_found: this account was removed'));
    },
    forgetPlaces: waiting.forgetPlaces,
    stop(): void {
      showArrived();
      isStopped = true;
      cancelWake();
    },
    hasWork: (accountId: string): boolean => waiting.of(accountId).length > 0,
    failures: waiting.failures,
    dismiss: waiting.dismiss,
  };
}

/** Whether the user moved a message on, or back, before he could know that it lies elsewhere by now. */
const isOfSameView = (earlier: WaitingChange, later: WaitingChange): boolean =>
  earlier.ruleId === undefined &&
  later.ruleId === undefined &&
  !later.asker?.isWaiting &&
  isOfPlace(later) &&
  isDeepStrictEqual(earlier.places, later.places);

const isMove = ({ task }: WaitingChange): boolean => task.op === 'move' || task.op === 'archive';
const isToTrash = ({ task }: WaitingChange): boolean => task.op === 'move' && task.to === 'trash';

/** Done, or never to be done. */
const isFinal = (failure: ServerFailure | undefined): boolean =>
  !failure || failure.kind === 'refused' || failure.kind === 'not_found';

/** No connection, a password to renew, a full or broken disk: the change is not to blame. */
function mayPass(error: unknown): boolean {
  return error instanceof ServerFailure ? !isAnswer(error) : isFaultOfDisk(error);
}

const isFaultOfDisk = (error: unknown): boolean =>
  String((error as { code?: unknown } | undefined)?.code).startsWith('SQLITE');
