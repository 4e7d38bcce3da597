/** Calendars over an engine that does what a test says, in a profile of their own. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CalendarAccountRow } from '../../engine/calendar.ts';
import type { ClientCommand, Command } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import type { EnginePhase } from '../engine/lifecycle.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import { ConfirmedSendLedger } from '../sending/confirmedSendLedger.ts';
import { IntentNonceStore } from '../sending/intentNonceStore.ts';
import { createCalendars } from './calendars.ts';

/** Undefined leaves a command to the engine's own account rows; an error stands for an engine that says nothing. */
type Answer = (command: ClientCommand) => object | undefined;

export function setUpCalendars() {
  const userData = mkdtempSync(join(tmpdir(), 'calendars-'));
  const { desktop, call } = createFakeDesktop({ userData });
  const keychain = { ...createFakeCipher(), backend: () => 'key_file' as const };
  const rows = new Map<string, CalendarAccountRow>();
  const engine = {
    phase: 'running' as EnginePhase,
    rows,
    heard: [] as ClientCommand[],
    answer: (() => undefined) as Answer,
  };
  const done = { event: 'task_result', ok: true, error: null };

  function keepRows(command: ClientCommand): object {
    switch (command.command) {
      case 'list_calendar_accounts':
        return { event: 'calendar_accounts', accounts: [...rows.values()] };
      case 'upsert_calendar_account':
        rows.set(command.account.account_id, command.account);
        return done;
      case 'remove_calendar_account':
        return rows.delete(command.account_id) ? done : { ...done, ok: false, error: 'unknown calendar account' };
      default:
        return { event: 'calendar_event_result', item: (command as Command<'create_calendar_event'>).event };
    }
  }

  let lastId = 0;
  const published: string[] = [];
  const supervisor = {
    nextRequestId: () => ++lastId,
    status: () => ({ phase: engine.phase }) as ReturnType<EngineSupervisor['status']>,
    async sendCommand(command: ClientCommand) {
      engine.heard.push(command);
      const answer = engine.answer(command) ?? keepRows(command);
      if (answer instanceof Error) throw answer;
      return answer as EngineEvent;
    },
  };
  const gate = new IntentNonceStore();
  const ledger = new ConfirmedSendLedger();
  const open = () => {
    const calendars = createCalendars({
      desktop: { ...desktop, keychain },
      supervisor,
      publish: (event) => published.push(event.event),
    });
    calendars.registerChannels(desktop.channels, {
      gate,
      ledger,
      cloudCalendars: { list: async () => ({ ok: false, reason: 'no_jwt' }) },
    });
    return calendars;
  };
  return {
    userData,
    keychain,
    engine,
    gate,
    ledger,
    published,
    call,
    /** Takes the place of the former ones, as after a restart of the program. */
    open,
    calendars: open(),
    /** What the engine was asked since the last look, but for its list of accounts. */
    heard: () => engine.heard.splice(0).filter(({ command }) => command !== 'list_calendar_accounts'),
  };
}
