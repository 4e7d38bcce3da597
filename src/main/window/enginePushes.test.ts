/*
 * Follows the events of a fake engine to fake pages. The supervisor starts the engine,
 * `latest().say` speaks for it, and `createEnginePushes` brings the events to the main window and
 * to windows given to `publishTo`. Each page collects what it is sent in `told`, and `load` plays
 * the moment at which it can listen. The tests thereby show which events are kept for a later
 * page, which are repeated and which are lost.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { engineNotice, offlineQueueDamagedMessage, storeUnavailableMessage } from '../../engine/notices.ts';
import type { AppWindow } from '../../runtime/desktop.ts';
import { superviseFakes } from '../engine/fakeEngine.ts';
import { createEnginePushes } from './enginePushes.ts';

/**
 * `on` ignores the event's name, so `load` calls every listener still registered, whatever it was
 * meant for. `told` belongs to the caller, and two windows may share it.
 */
function windowOf(told: EngineEvent[]) {
  const loads = new Set<() => void>();
  const contents = {
    isDestroyed: () => false,
    send: (_channel: string, event: EngineEvent) => told.push(event),
    on(_name: string, listener: () => void) {
      loads.add(listener);
      return () => loads.delete(listener);
    },
  };
  return { window: { contents } as unknown as AppWindow, load: () => loads.forEach((listener) => listener()) };
}

test('what was said once while no page was there is told to the next one', () => {
  const { supervisor, latest } = superviseFakes();
  const { publishTo } = createEnginePushes({ engine: supervisor, mainWindow: () => null });
  supervisor.start();
  const lost = engineNotice(offlineQueueDamagedMessage(false));
  latest().say(lost);
  // This one is not kept: the page that loads later hears only of the damaged queue.
  latest().say(engineNotice(storeUnavailableMessage('locked')));

  const told: EngineEvent[] = [];
  const first = windowOf(told);
  const close = publishTo(first.window);
  first.load();
  // The same page loads again and must not be told a second time.
  first.load();
  assert.deepEqual(told, [lost]);

  // From here on there is no page again, so the repeated notice has to wait for the second window.
  close();
  latest().say(lost);
  const second = windowOf(told);
  publishTo(second.window);
  second.load();
  assert.deepEqual(told, [lost, lost]);
});

test('a new page is told how full the mailboxes are that are still there, and what their providers let us read', () => {
  const { supervisor, latest } = superviseFakes();
  const { publishTo } = createEnginePushes({ engine: supervisor, mainWindow: () => null });
  supervisor.start();
  const quotaOf = (account_id: string, used_bytes: number): EngineEvent => ({
    event: 'mailbox_quota',
    account_id,
    quota: { status: 'reported', used_bytes, resource: 'STORAGE' },
  });
  const contactsOf = (account_id: string, state: string): EngineEvent => ({
    event: 'provider_capability_status',
    account_id,
    capability: 'contacts',
    state,
  });
  // Only the latest of each kind counts for a mailbox: 3 replaces 1, and `ok` replaces `syncing`.
  // What was said of `b` goes when that mailbox is removed.
  const said = [quotaOf('a', 1), quotaOf('b', 2), quotaOf('a', 3), contactsOf('a', 'syncing'), contactsOf('a', 'ok')];
  for (const event of said) latest().say(event);
  latest().say({ event: 'account_state', account_id: 'b', state: { state: 'removed' } });
  const told: EngineEvent[] = [];
  const page = windowOf(told);
  publishTo(page.window);
  page.load();
  assert.deepEqual(told, [quotaOf('a', 3), contactsOf('a', 'ok')]);
});

test('whoever asks for the calendars hears again how they are', () => {
  const { supervisor, latest } = superviseFakes();
  const told: EngineEvent[] = [];
  const { window, load } = windowOf(told);
  const { publishTo } = createEnginePushes({ engine: supervisor, mainWindow: () => window });
  publishTo(window);
  supervisor.start();
  load();
  const syncOf = (id: string): EngineEvent => ({ event: 'calendar_sync_status', calendar_account_id: id, state: 'ok' });
  // The last one belongs to a mailbox.
  for (const id of ['cal:caldav:gone', 'cal:caldav:here', 'acc:here']) latest().say(syncOf(id));
  // Emptied in place, because the fake page holds this very array.
  told.length = 0;
  const here = { account_id: 'cal:caldav:here', provider: 'caldav', write_enabled: true } as const;
  const accounts = [{ ...here, email: null, display_name: null }];
  // The list of calendar accounts sets off the repetition. `cal:caldav:gone` is not on it and
  // stays silent, while the mailbox's calendar is repeated although the list doesn't name it.
  latest().say({ event: 'calendar_accounts', request_id: 1, accounts });
  assert.deepEqual(
    told.filter(({ event }) => event === 'calendar_sync_status'),
    [syncOf('cal:caldav:here'), syncOf('acc:here')],
  );
});

test('a page that still loads hears nothing twice, and not that the engine gets its mailboxes', () => {
  const { supervisor, latest } = superviseFakes();
  const told: EngineEvent[] = [];
  const { window, load } = windowOf(told);
  const { publishTo, pushEngineEventToRenderer } = createEnginePushes({ engine: supervisor, mainWindow: () => window });
  // The window is both the main one and a published one, two ways by which an event could reach it
  // twice.
  publishTo(window);
  supervisor.start();
  const lost = engineNotice(offlineQueueDamagedMessage(false));
  const restoring = engineNotice('Restoring your mailboxes after the engine restarted.');
  latest().say(lost);
  // Pushed before the page has loaded, this notice is dropped and not kept. The same call after
  // `load` gets through at once.
  pushEngineEventToRenderer(restoring);
  load();
  assert.deepEqual(told, [lost]);
  pushEngineEventToRenderer(restoring);
  assert.deepEqual(told, [lost, restoring]);
});
