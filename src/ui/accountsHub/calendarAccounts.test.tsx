// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import type { EngineEvent } from '../../engine/events.ts';
import type { CalendarAccountsBridge } from '../accounts/calendarAccount.ts';
import { CalendarAccounts } from './CalendarAccounts.tsx';
import { calendarSyncs, syncBadgeText } from './calendarSyncs.ts';

afterEach(cleanup);

const settle = () => act(async () => {});
const click = (element: HTMLElement) => act(async () => fireEvent.click(element));
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });

const CREW: CalendarWriteAccount = {
  accountId: 'cal:1',
  provider: 'caldav',
  writeEnabled: false,
  email: 'ann@one.example',
  displayName: 'Crew',
  readOnlyProvider: false,
};

test('a calendar’s writes are on only once that is confirmed, and its switch keeps the focus meanwhile', async () => {
  // One answer for each click: first a refusal, then the account with its writes on.
  const answers = [
    { ok: false as const, reason: 'provider_read_only' },
    { ok: true as const, account: { ...CREW, writeEnabled: true } },
  ];
  render(
    <CalendarAccounts
      bridge={{
        listAccounts: async () => ({ ok: true, accounts: [CREW] }),
        setWriteEnabled: async () => answers.shift()!,
      }}
    />,
  );
  await settle();
  // The bridge here has no add, and the view says so. It has no onEngineEvent either, so the list
  // is read just once.
  assert.match(screen.getByRole('alert').textContent, /Calendar account add is unavailable/);
  const writes = screen.getByRole<HTMLInputElement>('switch', { name: 'Enable calendar writes' });
  // fireEvent.click doesn't move the focus as a real click would, so it is set by hand. Were the
  // switch disabled or replaced while the answer is awaited, the focus could be lost.
  writes.focus();
  await click(writes);
  assert.ok(screen.getByText('Calendar writes weren’t turned on: provider_read_only'));
  assert.deepEqual([writes.checked, document.activeElement], [false, writes]);
  await click(writes);
  assert.equal(writes.checked, true);
});

test('the list follows what is changed elsewhere, and comes back with the engine', async () => {
  let tell: (event: EngineEvent) => void = () => {};
  // Null stands for an engine that doesn't answer. listAccounts looks at it anew on each call, so
  // an assignment changes only what the next read finds.
  let accounts: CalendarWriteAccount[] | null = null;
  const bridge: CalendarAccountsBridge = {
    listAccounts: async () => (accounts ? { ok: true, accounts } : { ok: false, reason: 'engine_unavailable' }),
    onEngineEvent(listener) {
      tell = listener;
      return () => {};
    },
  };
  render(<CalendarAccounts bridge={bridge} />);
  await settle();
  // The first of several alerts, since this bridge has no add and that is reported as well.
  assert.match(screen.getAllByRole('alert')[0]!.textContent, /Couldn’t load your calendars: engine unavailable/);
  accounts = [CREW, { ...CREW, accountId: 'cal:2', provider: 'proton', displayName: null, readOnlyProvider: true }];
  // A sync report makes the list read again only while it is unreadable, because it proves that
  // the engine is back. Once the list is ready, it takes calendar_accounts_changed.
  await act(async () => tell({ event: 'calendar_sync_status', calendar_account_id: 'cal:1', state: 'syncing' }));
  // The second calendar has no display name, so its region goes by the address.
  const feed = screen.getByRole('region', { name: 'ann@one.example' });
  assert.equal(within(feed).getByRole<HTMLInputElement>('switch').disabled, true);
  accounts = [CREW];
  await act(async () => tell({ event: 'calendar_accounts_changed' }));
  assert.deepEqual(screen.queryByRole('region', { name: 'ann@one.example' }), null);
});

test('a calendar is removed after a question, and one that stays says why', async () => {
  let accounts = [CREW];
  let isLocked = true;
  const asked: string[] = [];
  const bridge: CalendarAccountsBridge = {
    listAccounts: async () => ({ ok: true, accounts }),
    // With an add there is no alert about adding, so the one looked up below can only be about the
    // removal. It also provides the button that gets the focus at the end.
    add: async () => ({ ok: false, reason: '' }),
    async remove({ accountId }) {
      asked.push(accountId);
      if (isLocked) return { ok: false, reason: 'engine_unavailable' };
      accounts = [];
      return { ok: true, accountId };
    },
  };
  render(<CalendarAccounts bridge={bridge} />);
  await settle();
  await click(button('Remove Crew'));
  assert.deepEqual([asked, document.activeElement], [[], button('Cancel')]);
  assert.match(screen.getByRole('group').textContent, /The calendar on its server stays as it is/);
  await click(button('Remove'));
  assert.match(screen.getByRole('alert').textContent, /The calendar was not removed: engine unavailable/);
  isLocked = false;
  // The focused button disappears with its calendar. The focus has to move on to the button for
  // adding, or the keyboard would lose its place.
  button('Remove').focus();
  await click(button('Remove'));
  // The refused removal and the repeated one both reached the bridge, while opening the question
  // had asked for nothing.
  assert.deepEqual([asked, document.activeElement], [['cal:1', 'cal:1'], button(/^Add a calendar/)]);
});

const NOW = Date.UTC(2030, 0, 7, 12);
const ago = (minutes: number) => NOW - minutes * 60_000;

// The patterns with ^ and $ allow no words left over from an earlier state. The retry time is
// matched by its digits alone, so the hour that is shown doesn't matter.
test.for<[event: object, words: RegExp]>([
  [{ state: 'ok', last_ok_ms: ago(5) }, /^Synced 5 min ago$/],
  [{ state: 'ok', last_ok_ms: ago(0) }, /^Synced just now$/],
  [{ state: 'syncing' }, /^Syncing…$/],
  [{ state: 'error', error_class: 'auth' }, /^Sync failed — sign-in failed$/],
  [{ state: 'backoff', error_class: 'network', next_retry_ms: NOW }, /server not reached.* retrying at \d\d:\d\d$/],
])('says how a calendar is doing: %o', ([event, words]) => {
  // The store outlives each case and the id stays the same, so every report has to take the place
  // of the one before. With ago(5), the last success lies 300,000 ms before NOW, which reads as 5
  // min.
  calendarSyncs.push({ event: 'calendar_sync_status', calendar_account_id: 'a', state: '', ...event });
  assert.match(syncBadgeText(calendarSyncs.snapshot().get('a')!, NOW), words);
});
