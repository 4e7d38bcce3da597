/** The user's calendars on this computer, put together: their accounts, what is read of them, and the way on which they change. */
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import { CALENDAR_IPC, PLATFORM_READ_IPC } from '../../../bridge/channels.ts';
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import { createTurns } from '../../shared/turns.ts';
import type { CalendarReplayFailure } from '../accounts/replay.ts';
import type { Channels } from '../channels/channels.ts';
import type { EngineSupervisor } from '../engine/supervisor.ts';
import { invitesGuests } from './accountRows.ts';
import { finishRemovals, registerCalendarAddAccountIpc, replayStoredCalendarAccounts } from './calendarAccountIpc.ts';
import { CalendarCredentialStore } from './calendarCredentialStore.ts';
import { type CalendarWritePorts, registerCalendarWrite } from './calendarWrite.ts';
import { fetchEvent } from './eventChange.ts';
import type { PlatformCalendarSource } from './platformCalendar.ts';

export interface CalendarsPorts {
  desktop: Pick<Desktop, 'keychain' | 'paths'>;
  supervisor: Pick<EngineSupervisor, 'nextRequestId' | 'sendCommand' | 'status'>;
  /** Shows an event of our own to the window. */
  publish(event: EngineEvent): void;
}

export interface CalendarChannelPorts extends Pick<CalendarWritePorts, 'gate' | 'ledger'> {
  /** Those that are linked in the Tavren cloud. */
  cloudCalendars: Pick<PlatformCalendarSource, 'list'>;
}

export function createCalendars({ desktop, supervisor, publish }: CalendarsPorts) {
  const store = new CalendarCredentialStore(desktop.paths.userData, desktop.keychain);
  /** A new engine may be told of all accounts while a page changes one: an old word that comes last would win. */
  const inTurn = createTurns();
  const nextId = () => supervisor.nextRequestId();
  const portOf = () => (supervisor.status().phase === 'running' ? supervisor : null);

  /** The accounts that the present engine was told of. */
  const told = new Set<AccountId>();
  /** Also later: the keychain may have been locked when the engine started, and nobody could read them. */
  async function tellEngine(): Promise<CalendarReplayFailure[]> {
    const untold = store.list().filter(({ account }) => !told.has(account.account_id));
    for (const { account } of untold) told.add(account.account_id);
    const outcomes = await replayStoredCalendarAccounts(
      supervisor,
      nextId,
      { list: () => untold, get: (accountId) => store.get(accountId) },
      inTurn,
    );
    return outcomes.filter((outcome) => !outcome.ok);
  }

  /** As pages know them: whatever is written there begins in a page. */
  const listed = new Map<AccountId, CalendarWriteAccount>();

  const tellOfChange = () => publish({ event: 'calendar_accounts_changed' });

  return {
    signInFile: store,

    /** By which the user knows the calendar; null for one that is not kept here. */
    nameOf(accountId: AccountId): string | null {
      const account = store.get(accountId)?.account;
      return account ? account.display_name || account.email : null;
    },

    invitesGuests(accountId: AccountId, organizer: string | null): boolean | undefined {
      const account = listed.get(accountId);
      return account && invitesGuests(account, organizer);
    },

    /** None without an engine, which changes nothing then. */
    async countUnlistedGuests(accountId: AccountId, eventId: string): Promise<number> {
      const event = await fetchEvent(supervisor, nextId, accountId, eventId).catch(() => undefined);
      return event?.attendee_count ? event.attendee_count - event.attendees.length : 0;
    },

    /** Runs after each start of the engine. Answers which accounts it did not take. */
    async replay(): Promise<CalendarReplayFailure[]> {
      told.clear();
      await finishRemovals(supervisor, nextId, store, inTurn);
      const failures = await tellEngine();
      // Whoever has asked while there was no engine asks again.
      tellOfChange();
      return failures;
    },

    registerChannels(channels: Channels, { gate, ledger, cloudCalendars }: CalendarChannelPorts): void {
      registerCalendarWrite(channels, {
        port: portOf,
        nextId,
        gate,
        ledger,
        keepWriteEnabled: (accountId, isEnabled) => store.setWriteEnabled(accountId, isEnabled),
        inTurn,
        onListed(accounts) {
          for (const account of accounts) listed.set(account.accountId, account);
          void tellEngine();
        },
        onSwitched: tellOfChange,
      });
      registerCalendarAddAccountIpc(channels, { portOf, nextId, store, inTurn }, tellOfChange);
      channels.handle(CALENDAR_IPC.askServers, async () => {
        // Without an engine there is nobody to ask; the next one begins with all of them.
        await supervisor.sendCommand({ command: 'look_at_calendars' }).catch(() => {});
      });
      channels.handle(PLATFORM_READ_IPC.platformCalendar, (_event, period) => cloudCalendars.list(period));
    },
  };
}
