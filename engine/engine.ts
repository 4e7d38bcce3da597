/** Puts the engine's parts together and answers its commands. */
import { awaitedRequestId, type ClientCommand, type Command } from '../src/engine/commands.ts';
import type { EngineEvent } from '../src/engine/events.ts';
import { createFailureLog } from '../src/engine/failureLog.ts';
import { UNFINISHED } from '../src/engine/failures.ts';
import { isLongTask } from '../src/engine/tasks.ts';
import { createAccountFamily } from './commands/accounts.ts';
import type { EventFiles } from './calendars/eventFiles.ts';
import { createCalendarFamily } from './commands/calendars.ts';
import { createContactsFamily } from './commands/contacts.ts';
import { createEvidenceFamily } from './commands/evidence.ts';
import { createFilesFamily } from './commands/files.ts';
import { createLocalRulesFamily } from './commands/localRules.ts';
import { createProviderSettingsFamily } from './commands/providerSettings.ts';
import { createReadingFamily } from './commands/reading.ts';
import { createSettingsFamily } from './commands/settings.ts';
import { createOutboundFamily } from './commands/tasks.ts';
import { answerUnsupported } from './commands/unsupported.ts';
import { createExportFamily } from './export/export.ts';
import { createImportFamily } from './import/import.ts';
import type { Parsers } from './mime/parsers.ts';
import { createPushFamily } from './push/push.ts';
import { createLocalRules } from './rules/localRules.ts';
import type { Checkpoints } from './store/checkpoints.ts';
import { restoreLostDrafts } from './outbound/lostDrafts.ts';
import { createMailStore } from './store/mailStore.ts';
import type { KeyedDatabase } from './store/open.ts';
import { isDamage } from './store/storeFile.ts';
import type { Delta } from './store/types.ts';
import type { Clock } from './system/clock.ts';
import { createPaced } from './system/paced.ts';
import { taskResult } from './taskResult.ts';
import type { CommandFamily, CommandHandlers, Engine } from './types.ts';

export interface EnginePorts {
  database: KeyedDatabase;
  queue: KeyedDatabase;
  parsers: Parsers;
  eventFiles: EventFiles;
  send(event: EngineEvent): void;
  log(line: string): void;
  clock: Clock;
  checkpoints: Checkpoints;
  /** The queue was damaged, and drafts may be missing from it. */
  hasLostDrafts: boolean;
  /** The store cannot be relied on any more. */
  onDamage(): void;
}

export interface RunningEngine {
  execute(command: ClientCommand): Promise<void>;
  stop(): Promise<void>;
}

/** The main process waits 30 seconds. Work that takes longer goes on, and shows in the store when it is done. */
const ANSWER_MS = 29_000;
/** An import tells its progress, a user takes time to sign in, and only its end tells what became of a long task. */
const isUnhurried = (command: ClientCommand): boolean =>
  ['begin_standalone_oauth', 'start_import', 'resolve_send_submission'].includes(command.command) ||
  ('task' in command && isLongTask(command.task));

/** Mail teaches the address book all the time; readers need not hear of every message. */
const CONTACTS_PAUSE_MS = 2000;
/** Whoever goes to and fro between two programs comes back several times a minute. */
const CALENDARS_PAUSE_MS = 20_000;

export function createEngine(ports: EnginePorts): RunningEngine {
  const { database, queue, parsers, eventFiles, send, log, clock, onDamage, checkpoints } = ports;
  const learned = new Map<string, () => void>();
  const store = createMailStore({
    db: database,
    parse: parsers.parse,
    now: clock.now,
    onDamage,
    onContactsLearned(accountId) {
      if (learned.has(accountId)) return;
      const announce = () => {
        learned.delete(accountId);
        send({ event: 'contacts_changed', account_id: accountId });
      };
      learned.set(accountId, clock.after(CONTACTS_PAUSE_MS, announce));
    },
  });
  const localRules = createLocalRules({ queue, store, emit: send });
  const parts: Omit<Engine, 'accounts'> = {
    store,
    localRules,
    database,
    queue,
    emit: send,
    publish({ accountId, added, updated, removed, arrived = [] }: Delta) {
      if (added.length + updated.length + removed.length === 0) return;
      send({ event: 'delta', account_id: accountId, added, updated, removed, arrived });
    },
    checkpoints,
    ...clock,
    log,
    failures: createFailureLog(log, clock.now),
  };
  if (ports.hasLostDrafts) restoreLostDrafts(parts);
  // Accounts need the engine and the engine its accounts: they meet here, before the first command.
  const engine = parts as Engine;
  const { accounts, family: accountFamily } = createAccountFamily(engine);
  engine.accounts = accounts;
  const families: CommandFamily[] = [
    accountFamily,
    createOutboundFamily(engine),
    createReadingFamily(engine),
    createEvidenceFamily(engine),
    createFilesFamily(engine),
    createSettingsFamily(engine),
    createContactsFamily(engine),
    createImportFamily(engine),
    createExportFamily(engine),
    createLocalRulesFamily(localRules),
    createProviderSettingsFamily(engine),
    createCalendarFamily(engine, eventFiles),
    createPushFamily(engine),
  ];
  const calendars = createPaced(clock, CALENDARS_PAUSE_MS, () => {
    for (const family of families) family.lookAtCalendars?.();
  });
  const handlers: CommandHandlers = Object.assign({}, ...families.map((family) => family.handlers), {
    network_changed() {
      for (const family of families) family.networkChanged?.();
    },
    look_at_calendars: calendars.want,
    set_app_activity(command: Command<'set_app_activity'>) {
      if (command.active) calendars.want();
      return accountFamily.handlers.set_app_activity?.(command);
    },
  });

  function inTime<Reply>(work: Promise<Reply>): Promise<Reply> {
    const late = Promise.withResolvers<never>();
    const cancel = clock.after(ANSWER_MS, () => late.reject(new Error(UNFINISHED)));
    return Promise.race([work, late.promise]).finally(cancel);
  }

  return {
    async execute(command) {
      try {
        const handler = handlers[command.command] as
          | ((command: ClientCommand) => Promise<EngineEvent | undefined> | EngineEvent | undefined)
          | undefined;
        const work = Promise.resolve(handler ? handler(command) : answerUnsupported(command));
        const reply = await (isUnhurried(command) ? work : inTime(work));
        if (reply) send(reply);
      } catch (error) {
        if (isDamage(error)) onDamage();
        const requestId = awaitedRequestId(command);
        if (requestId === undefined) return;
        const reason = error instanceof Error && error.message ? error.message : 'the engine could not do this';
        send(taskResult(requestId, reason));
      }
    },

    async stop() {
      for (const cancel of learned.values()) cancel();
      calendars.stop();
      // In reverse order: what sends and queues ends before the connections that it uses.
      for (const family of families.toReversed()) await family.stop?.();
      await Promise.all([parsers.stop(), checkpoints.stop()]);
      queue.close();
      store.close();
      await Promise.all(families.map(async (family) => family.settled?.()));
    },
  };
}
