/** Keeps the events of the calendars that a user has at his provider, for as long as he allows it. */
import { createTurns } from '../../src/shared/turns.ts';
import { forgetProviderEvents, hasProviderEvents, saveProviderEvents } from '../store/providerEvents.ts';
import { type AccountSession, type Engine, ServerFailure } from '../types.ts';
import { readCalendars, type ReadCalendar, type ReadingPorts } from './calendars.ts';
import { type CapabilityState, readCapability } from './capability.ts';
import type { IsCurrent, ProviderNews } from './providerNews.ts';
import { isNotGranted, openRoad } from './road.ts';

const MINUTE_MS = 60_000;
const RETRY_MS = 5 * MINUTE_MS;
/** Those are better in a moment, without the user. */
const PASSING = new Set(['network', 'busy', 'strange']);

export function calendarNews({ accounts, database, emit, now }: Engine, isCurrent: IsCurrent): ProviderNews {
  // Held by session, not by account: a new session of the same account starts with an empty map
  // and so counts as a first reading.
  const readSoFar = new WeakMap<AccountSession, Map<string, ReadCalendar>>();

  /** By account: what is still being saved of one would outlive its removal. */
  const inTurn = createTurns();
  const forget = async (accountId: string) => {
    await inTurn(accountId, () => forgetProviderEvents(database, accountId));
  };

  // Decides which news the calendar status hears of; the capability status in `read` gets it
  // unfiltered.
  function tellCalendar(accountId: string, news: CapabilityState, isFirstReading: boolean, hasChanged: boolean): void {
    if (news.state === 'not_connected') return;
    // Later ones are over in a moment.
    if (news.state === 'syncing' && !isFirstReading) return;
    // Before an answer came, only what was saved earlier shows that there is a calendar at all.
    if (news.state === 'error' && !hasProviderEvents(database, accountId)) return;
    const isPassing = news.state === 'error' && PASSING.has(news.error_class);
    // Spread after the news, so it replaces the state: a 'network' error goes out as 'backoff'
    // with a retry 300000 ms from now, and keeps its error class.
    const trouble = isPassing ? { state: 'backoff', next_retry_ms: now() + RETRY_MS } : {};
    const nothingNew = news.state === 'ok' && !hasChanged ? { is_unchanged: true as const } : {};
    emit({ event: 'calendar_sync_status', calendar_account_id: accountId, ...news, ...trouble, ...nothingNew });
  }

  return {
    pauseMs: 10 * MINUTE_MS,
    retryMs: RETRY_MS,
    isWantedOnReturn: true,
    isOfCalendars: true,

    async read(session) {
      const { account_id, mailbox_address: sharedMailbox } = session.config;
      const road = openRoad(session, 10 * MINUTE_MS);
      if (!road || sharedMailbox) return;
      const known = readSoFar.get(session) ?? new Map<string, ReadCalendar>();
      readSoFar.set(session, known);
      const assertCurrent = () => {
        if (!isCurrent(session)) throw new ServerFailure('offline', 'offline: the account was stopped');
      };
      // True from the start on a first reading, so that its success is not reported as unchanged
      // even if nothing new was saved.
      let hasChanged = known.size === 0;
      const save: ReadingPorts['save'] = (events, stays) =>
        inTurn(account_id, async () => {
          // The account may have been stopped while this waited for its turn. It is asked again
          // after each step of the saving, so a stopped session writes no further.
          assertCurrent();
          for await (const isNews of saveProviderEvents(database, account_id, events, stays)) {
            hasChanged ||= isNews;
            assertCurrent();
          }
        });
      const takeOver = async (onGranted: () => void) => {
        try {
          await readCalendars(road, known, now(), { save, onGranted });
        } catch (error) {
          // Permission is gone, so the saved events go too, and the emptied map makes the next
          // reading a first one. A session that is no longer current must not delete what a later
          // one has saved.
          if (isNotGranted(error) && isCurrent(session)) {
            known.clear();
            await forget(account_id);
          }
          // Thrown on only after the forgetting, so `hasProviderEvents` finds nothing by then and
          // the calendar status stays silent about this error.
          throw error;
        }
      };
      await readCapability(takeOver, now, (news) => {
        if (!isCurrent(session)) return;
        // Both values are looked up anew for each piece of news, as they change while the reading
        // goes on.
        tellCalendar(account_id, news, known.size === 0, hasChanged);
        emit({ event: 'provider_capability_status', account_id, capability: 'calendar', ...news });
      });
    },

    stop: accounts.onMoved(forget),
  };
}
