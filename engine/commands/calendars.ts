/** The calendars' commands. */
import { type CalendarEventWire, CALENDAR_REFUSALS } from '../../src/engine/calendar.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { createCalendars } from '../calendars/calendars.ts';
import type { CalendarSession } from '../calendars/calendarSession.ts';
import type { EventFiles } from '../calendars/eventFiles.ts';
import { createEventKeeper } from '../calendars/eventKeeper.ts';
import { createUserChanges } from '../calendars/userChanges.ts';
import { createIntents } from '../outbound/intents.ts';
import { createCalendarStore } from '../store/calendars.ts';
import { accountsWithProviderEvents } from '../store/providerEvents.ts';
import { taskResult } from '../taskResult.ts';
import type { CommandFamily, Engine } from '../types.ts';

/**
 * Builds one store, one keeper and one set of calendars for all the handlers, so that they work on
 * the same state. Reading handlers answer from `store`, after `keeper` has covered the period
 * where a whole list is asked for. Handlers that change an event get their session from
 * `openForChange` first and hand it to `changes`.
 */
export function createCalendarFamily(engine: Engine, files: EventFiles): CommandFamily {
  const { database, now } = engine;
  const store = createCalendarStore(database);
  const keeper = createEventKeeper({ ...engine, store, files });
  const calendars = createCalendars({ engine, store, keeper });
  const changes = createUserChanges({ store, keeper, files, now });
  const intents = createIntents(engine);

  /** What a change needs beside the version: that the user said yes to it, and lets this calendar be changed at all. */
  function openForChange(accountId: string, intent: string): CalendarSession {
    const known = store.accounts.get(accountId);
    if (!known) throw new Error('unknown calendar account');
    if (!known.account.write_enabled) throw new Error(CALENDAR_REFUSALS.writes_off);
    const session = calendars.session(accountId);
    if (!session) throw new Error('offline: this calendar is not connected yet');
    // The confirmation is spent last: a change refused above for an unknown account, switched-off
    // writes or a missing connection doesn't use it up. An empty intent is refused without asking
    // `intents`.
    if (!intent || !intents.spend({ token: intent })) throw new Error('refused: this change was not confirmed');
    return session;
  }

  // Without an item the key is left out altogether, rather than sent as undefined.
  const result = (request_id: number, item: CalendarEventWire | undefined): EventOf<'calendar_event_result'> => ({
    event: 'calendar_event_result',
    request_id,
    ...(item && { item }),
  });

  return {
    handlers: {
      list_calendar_accounts: ({ request_id }) => ({
        event: 'calendar_accounts',
        request_id,
        accounts: calendars.list(),
        mailboxes: accountsWithProviderEvents(database),
      }),

      async upsert_calendar_account(command) {
        // The thread that reads events begins while the server is asked for them.
        if (command.is_new) void files.read([], []);
        // The answer waits for this, so a failure here rejects the command instead of being
        // reported as done.
        await calendars.upsert(command);
        return taskResult(command.request_id);
      },

      remove_calendar_account: async ({ request_id, account_id }) =>
        taskResult(request_id, (await calendars.remove(account_id)) ? null : 'unknown calendar account'),

      async list_calendar_events({ request_id, account_id, since, until, limit }) {
        const answer = { event: 'calendar_events' as const, request_id };
        // A null `since` passes the check below, because `Number.isNaN(null)` is false, and
        // reaches the store as null. Text that is no date becomes NaN and is refused before
        // anything is read.
        const sinceMs = since === null ? null : Date.parse(since);
        const untilMs = Date.parse(until);
        if (Number.isNaN(sinceMs) || Number.isNaN(untilMs)) return { ...answer, events: [], error: 'not a period' };
        try {
          // This has to end before the store is asked, or the list could lack events of the
          // period. Without a `since` it covers from now on, as there is no other beginning to
          // count from.
          await keeper.cover({ fromMs: sinceMs ?? now(), untilMs });
          return { ...answer, events: store.list(account_id, sinceMs, untilMs, limit) };
        } catch (error) {
          // On a full disk, for example, where nobody can look further ahead than before.
          return { ...answer, events: [], error: (error as Error).message };
        }
      },

      fetch_calendar_event({ request_id, account_id, event_id }) {
        const kept = store.find(account_id, event_id);
        // An unknown event gives an answer without an item, not an error. The row is made for the
        // present moment.
        return result(request_id, kept && store.rowOf(kept, now()));
      },

      async create_calendar_event({ request_id, account_id, event, intent }) {
        // `openForChange` runs while the arguments are evaluated, so when it throws, nothing has
        // been created. Where no item comes back, a plain task result answers instead.
        const item = await changes.create(openForChange(account_id, intent), event);
        return item ? result(request_id, item) : taskResult(request_id);
      },

      async update_calendar_event({ request_id, account_id, event_id, event, intent }) {
        const item = await changes.update(openForChange(account_id, intent), event_id, event);
        return item ? result(request_id, item) : taskResult(request_id);
      },

      async delete_calendar_event({ request_id, account_id, event_id, etag, intent }) {
        // The caller's `etag` goes along with the removal, and since no event is left to show, the
        // answer is a task result.
        await changes.remove(openForChange(account_id, intent), event_id, etag);
        return taskResult(request_id);
      },
    },

    networkChanged: calendars.networkChanged,
    lookAtCalendars: calendars.look,

    // The calendars and the keeper, which both build on `files`, stop before it does, and only the
    // last stop is waited for.
    async stop() {
      calendars.stop();
      keeper.stop();
      await files.stop();
    },
  };
}
