// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { installTestBridge } from '../testBridge.ts';
import { forgetRemovedMailboxes } from './removedMailboxes.ts';

// Plays events into a test bridge and watches which keys stay in localStorage. The listener has to
// be running before the first push, and the steps build on each other: each begins with what the
// last one left.
test('whom a mailbox points out is forgotten once it is gone, and not while it is only not listed', () => {
  const { push } = installTestBridge({ [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS });
  const stop = forgetRemovedMailboxes();
  const keyOf = (accountId: string) => `tavren.classic.vipSenders.${accountId}`;
  const ids = ['acc:ada', 'platform:1', 'platform:2', 'platform:12'];
  for (const id of ids) localStorage.setItem(keyOf(id), '["bo@x.example"]');
  const left = () => ids.filter((id) => localStorage.getItem(keyOf(id)) !== null);
  const remove = (account_id: string, more = {}) =>
    push(IPC.engineEvent, { event: 'account_state', account_id, state: { state: 'removed', ...more } });

  // Without is_unlinked a platform mailbox keeps its key.
  remove('platform:1');
  assert.deepEqual(left(), ids);
  // platform:12 has to outlast platform:1, although its id begins with the same characters.
  remove('platform:1', { is_unlinked: true });
  assert.deepEqual(left(), ['acc:ada', 'platform:2', 'platform:12']);
  push(IPC.composeDraftNews, { kind: 'cloud_left' });
  assert.deepEqual(left(), ['acc:ada']);
  // An acc: mailbox is forgotten without is_unlinked.
  remove('acc:ada');
  assert.deepEqual(left(), []);
  stop();
});
