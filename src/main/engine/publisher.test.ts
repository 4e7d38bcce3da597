/*
 * Runs the publisher on a supervisor with fake engine processes and records what a window would be
 * sent. `pageOf` plays the window: it collects events in `told`, and its `reload` fires the load
 * listeners by hand. The tests count what arrives over reloads and detaching, and check which
 * events are held back.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { superviseFakes } from './fakeEngine.ts';
import { wireEnginePublisher, wireEnginePublisherWithReload } from './publisher.ts';

function pageOf({ supervisor }: ReturnType<typeof superviseFakes>) {
  const told: EngineEvent[] = [];
  const loads = new Set<() => void>();
  const detach = wireEnginePublisherWithReload(
    supervisor,
    {
      on(_name, listener) {
        loads.add(listener);
        // Unsubscribing does nothing here, so a reload after `detach` still reaches the listener,
        // and the publisher's own flag has to stop it.
        return () => {};
      },
    },
    (event) => told.push(event),
  );
  return { told, detach, reload: () => loads.forEach((listener) => listener()) };
}

const changed: EngineEvent = { event: 'contacts_changed', account_id: 'a' };

test('a reloaded page is told again why the engine has stopped', () => {
  const engine = superviseFakes();
  engine.supervisor.failSidecar('missing', 'tried: /opt');
  const page = pageOf(engine);
  page.reload();
  page.reload();
  // One notice for the first subscription and one for each of the two reloads.
  assert.equal(page.told.length, 3);
  engine.supervisor.reset();
  page.reload();
  // The reset and the reload after it add one event between them.
  assert.equal(page.told.length, 4);
});

test('a page gets each event once, however often it was reloaded, and none after its window closed', () => {
  const engine = superviseFakes();
  engine.supervisor.start();
  const page = pageOf(engine);
  page.reload();
  page.reload();
  engine.latest().say(changed);
  page.detach();
  page.reload();
  engine.latest().say(changed);
  assert.deepEqual(page.told, [changed]);
});

test('tokens and sign-in addresses never leave the main process', () => {
  const { supervisor, latest } = superviseFakes();
  const inside: string[] = [];
  const outside: string[] = [];
  // Listens without the publisher in between: this proves that all three events arrived and that
  // the publisher held two back.
  supervisor.onEvent(({ event }) => inside.push(event));
  wireEnginePublisher(supervisor, ({ event }) => outside.push(event));
  supervisor.start();
  const tokens = { access_token: 'secret', refresh_token: 'secret', expires_at: '2030-01-01T00:00:00Z' };
  latest().say({ event: 'persist_oauth_tokens', account_id: 'acc:a@example.org', tokens });
  latest().say({ event: 'oauth_authorize_url', request_id: 1, url: 'https://idp.example/authorize?state=secret' });
  latest().say(changed);
  assert.deepEqual(inside, ['persist_oauth_tokens', 'oauth_authorize_url', 'contacts_changed']);
  assert.deepEqual(outside, ['contacts_changed']);
});
