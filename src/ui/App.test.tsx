// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { StrictMode, useState } from 'react';
import { afterEach, beforeAll, test } from 'vitest';
import { IPC, MENU_ACTION_CHANNEL } from '../../bridge/channels.ts';
import { firstRowsOf } from '../data/readerPort.ts';
import { App } from './App.tsx';
import { SETTINGS_DEFAULTS } from '../shared/settings/settingsFields.ts';
import { Dialog } from './design/Dialog.tsx';
import { readLaterParts } from './later.tsx';
import { MENU_INTENT_EVENT } from './menuIntents.ts';
import { SurfacePeek } from './shell/SurfacePeek.tsx';
import { installTestBridge } from './testBridge.ts';

beforeAll(readLaterParts);

afterEach(cleanup);

// StrictMode mounts effects, takes them down and mounts them again, so this also proves that a
// second subscription neither loses the early click nor carries it out twice.
test('carries out menu clicks, also those made before it listened', async () => {
  const intents: unknown[] = [];
  document.addEventListener(MENU_INTENT_EVENT, (event) => intents.push((event as CustomEvent).detail));
  const { push } = installTestBridge({ [IPC.accountsList]: () => ({ accounts: [] }) });
  // Pushed before the render, when no component has subscribed yet. It still has to come first in
  // the intents below.
  push(MENU_ACTION_CHANNEL, { action: 'print' });
  render(
    <StrictMode>
      <App />
    </StrictMode>,
  );
  assert.ok(await screen.findByText('No mailbox connected yet'));
  await act(async () => {
    push(MENU_ACTION_CHANNEL, { action: 'markAsRead' });
    push(MENU_ACTION_CHANNEL, { action: 'preferences' });
  });
  // 'preferences' is missing here because it opens the dialog instead of going out as an intent.
  assert.deepEqual(intents, ['print', 'markAsRead']);
  assert.ok(screen.getByRole('dialog', { name: 'Settings' }));
});

test('what is typed right after a key of the menu that begins a letter is kept from the mail', async () => {
  installTestBridge({ [IPC.accountsList]: () => ({ accounts: [] }) });
  render(<App />);
  await screen.findByText('No mailbox connected yet');
  // `fireEvent` answers false when a handler called `preventDefault`, so the negation reads as
  // "somebody took this key".
  const isTaken = (key: string, more = {}) => !fireEvent.keyDown(document.body, { key, ...more });
  assert.equal(isTaken('e'), false);
  // Ctrl+N begins a letter. From here a plain key must not reach the shortcuts of the mail until
  // Escape gives the keys back.
  isTaken('n', { ctrlKey: true });
  assert.equal(isTaken('e'), true);
  isTaken('Escape');
  assert.equal(isTaken('e'), false);
});

test('the first rows that the window asks for are those that the main process has ready, and it asks once', async () => {
  const ids = ['acc:ada@mail.example', 'acc:bo@mail.example'];
  const asked: unknown[] = [];
  installTestBridge({
    [IPC.accountsList]: () => ({
      accounts: ids.map((id) => ({ account_id: id, email: id.slice(4), display_name: null })),
    }),
    [IPC.listThreads]: (request: unknown) => (asked.push(request), []),
    // Both channels for an initial page leave the same mark, so one check at the end shows that
    // neither was called.
    [IPC.getInitialPage]: () => asked.push('again'),
    [IPC.getInitialPageForAccount]: () => asked.push('again'),
  });
  render(<App />);
  await waitFor(() => assert.notEqual(asked.length, 0));
  // Lets one turn of the timers pass, so that a request sent shortly after the first would be on
  // record before its absence is checked.
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  assert.deepEqual(asked[0], firstRowsOf(ids));
  assert.ok(!asked.includes('again'));
});

test('what the window remembers of a mailbox goes with it', async () => {
  const [ada, bo] = ['acc:ada@mail.example', 'acc:bo@mail.example'];
  // The pinned key goes on after the id with '::inbox', so a cleaner that looked only at how keys
  // end would leave it behind.
  const remembered = (id: string) => ({
    [`tavren.classic.vipSenders.${id}`]: '["pat@x.example"]',
    [`tavren.classic.mutedThreads.${id}`]: '["imap/1"]',
    [`tavren.classic.pinnedThreads.${id}::inbox`]: '["imap/2"]',
  });
  // The last three keys are shared by both mailboxes. They have to be rewritten without ada, since
  // deleting them would lose what belongs to bo.
  for (const [key, text] of Object.entries({
    ...remembered(ada),
    ...remembered(bo),
    'tavren.classic.sidebar.accountsOpen': JSON.stringify([ada, bo]),
    'tavren.classic.sidebar.foldersTurned': JSON.stringify([`${ada}::Ferries`, `${bo}::Ferries`]),
    'tavren.compose.preferences': JSON.stringify({ undoSendDelayMs: 0, formats: { [ada]: 'plain', [bo]: 'plain' } }),
  })) {
    localStorage.setItem(key, text);
  }
  let reads = 0;
  const { push } = installTestBridge({
    [IPC.accountsList]: () => ({ accounts: [] }),
    [IPC.settingsGetAll]: () => (reads++, SETTINGS_DEFAULTS),
  });
  render(<App />);
  await screen.findByText('No mailbox connected yet');
  // Counted only after the first screen has settled, so that the difference below is what the
  // removal alone brought about.
  const readsBefore = reads;
  act(() => push(IPC.engineEvent, { event: 'account_state', account_id: ada, state: { state: 'removed' } }));
  const left = JSON.stringify(Object.entries(localStorage));
  // Six traces of bo stay: three keys of its own and one entry in each of the three shared values.
  // Nothing of ada is left, and the settings were read exactly once more.
  assert.deepEqual([left.match(/ada@/g), left.match(/bo@/g)?.length, reads], [null, 6, readsBefore + 1]);
});

test('Escape closes what is on top and leaves the layer under it open', () => {
  const closed: string[] = [];
  function Calendar() {
    const [isEditing, setEditing] = useState(true);
    const closeEvent = () => {
      closed.push('event');
      // Takes the dialog away, so the next Escape finds the peek on top.
      setEditing(false);
    };
    return (
      <SurfacePeek label="Calendar" peek="calendar" onClose={() => closed.push('calendar')}>
        <button type="button">Tuesday</button>
        {isEditing && (
          <Dialog title="New event" onClose={closeEvent}>
            <input aria-label="Title" />
          </Dialog>
        )}
      </SurfacePeek>
    );
  }
  render(<Calendar />);
  fireEvent.keyDown(screen.getByLabelText('Title'), { key: 'Escape' });
  assert.deepEqual(closed, ['event']);
  fireEvent.keyDown(document.body, { key: 'Escape' });
  fireEvent.keyDown(screen.getByText('Tuesday'), { key: 'Escape' });
  // Two presses came after the dialog closed, yet 'calendar' stands here once. Calendar goes on
  // rendering the peek after `onClose`, so a second call would show in this list.
  assert.deepEqual(closed, ['event', 'calendar']);
});
