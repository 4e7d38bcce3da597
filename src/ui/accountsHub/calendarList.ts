/** The calendar accounts as the settings list them. The list follows what is changed elsewhere. */
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import type { CalendarAccountsBridge } from '../accounts/calendarAccount.ts';
import { createStore } from '../createStore.ts';
import { shownFailure } from '../shownFailure.ts';

export type CalendarList =
  | { kind: 'loading' }
  | { kind: 'unreadable'; reason: string }
  | { kind: 'ready'; accounts: readonly CalendarWriteAccount[] };

export type CalendarListStore = ReturnType<typeof createCalendarList>;

export function createCalendarList({ listAccounts, onEngineEvent }: CalendarAccountsBridge) {
  const { snapshot, subscribe, set } = createStore<CalendarList>({ kind: 'loading' });
  let reads = 0;

  async function read(): Promise<void> {
    const own = ++reads;
    const answer = await (listAccounts?.() ?? Promise.reject(new Error('this version has no calendars'))).catch(
      (error: unknown) => ({ ok: false as const, reason: error }),
    );
    if (own !== reads) return;
    set(
      answer.ok
        ? { kind: 'ready', accounts: answer.accounts }
        : { kind: 'unreadable', reason: shownFailure(answer.reason, 'no answer') },
    );
  }

  return {
    snapshot,
    subscribe,
    read,
    /** For as long as it is shown. */
    follow(): () => void {
      void read();
      return (
        onEngineEvent?.(({ event }) => {
          // Without an engine there was no answer, and now there is one.
          const isEngineBack = event === 'calendar_sync_status' && snapshot().kind === 'unreadable';
          if (event === 'calendar_accounts_changed' || isEngineBack) void read();
        }) ?? (() => {})
      );
    },
    /** After its changes were switched on or off. */
    put(account: CalendarWriteAccount): void {
      const list = snapshot();
      if (list.kind !== 'ready') return;
      const accounts = list.accounts.map((other) => (other.accountId === account.accountId ? account : other));
      set({ kind: 'ready', accounts });
    },
  };
}
