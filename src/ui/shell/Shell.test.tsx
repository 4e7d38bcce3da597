// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { EngineEvent, SyncState } from '../../engine/events.ts';
import { engineStoppedMessage } from '../../engine/notices.ts';
import { installTestBridge } from '../testBridge.ts';
import { Shell } from './Shell.tsx';

afterEach(cleanup);

const row = (name: string) => ({
  account_id: name,
  email: `${name}@x.example`,
  display_name: name,
  source: 'local',
});

async function openShell(names: string[]) {
  let rows = names.map(row);
  const { push } = installTestBridge({
    [IPC.accountsList]: () => ({ accounts: rows }),
    [IPC.accountsGetDisplayNameOverrides]: () => ({}),
    [IPC.countThreads]: () => 7,
    [IPC.accountsRemove](name: string) {
      rows = rows.filter(({ account_id }) => account_id !== name);
      push(IPC.engineEvent, { event: 'account_state', account_id: name, state: { state: 'removed' } });
      return { ok: true };
    },
  });
  render(<Shell platform="linux" />);
  await screen.findByText('Mailboxes');
  const emit = (event: EngineEvent) => act(() => push(IPC.engineEvent, event));
  return {
    emit,
    report: (account_id: string, state: SyncState) => emit({ event: 'sync_status', account_id, state }),
  };
}

const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;
const healths = () =>
  [...document.querySelectorAll<HTMLElement>('.tavren-status')].map((line) => line.dataset['health']);

test('the notice of a fault leads to the mailbox that has it', async () => {
  const { report } = await openShell(['ada', 'bob']);
  report('ada', { state: 'idle' });
  report('bob', { state: 'error', message: 'provider rejected the request: mailbox not understood' });
  fireEvent.click(screen.getByText('Open account settings'));
  assert.equal(focused(), 'Edit bob');
});

test('no mailbox looks connected once the engine has stopped for good', async () => {
  const { emit, report } = await openShell(['ada', 'bob', 'cleo']);
  report('ada', { state: 'idle' });
  report('bob', { state: 'error', message: 'authentication failed' });
  emit({ event: 'error', message: engineStoppedMessage(9) });
  assert.deepEqual(healths(), ['unconfirmed', 'auth_expired']);
  report('ada', { state: 'idle' });
  assert.deepEqual(healths(), ['connected', 'auth_expired']);
});

test('the keyboard stays with the list when a mailbox is removed, and with what follows the last one', async () => {
  await openShell(['ada', 'bob']);
  const remove = async (name: string) => {
    fireEvent.keyDown(screen.getByLabelText(`More for ${name}`), { key: 'Enter' });
    fireEvent.click(await screen.findByText('Remove…'));
    fireEvent.click(await screen.findByText('Remove'));
    await act(() => new Promise((done) => setTimeout(done, 5)));
  };
  await remove('ada');
  assert.equal(focused(), 'Mailboxes');
  await remove('bob');
  assert.equal(focused(), 'Add a mailbox');
});
