// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { StrictMode, useState } from 'react';
import { afterEach, test } from 'vitest';
import { IPC, MENU_ACTION_CHANNEL } from '../../bridge/channels.ts';
import { App } from './App.tsx';
import { Dialog } from './design/Dialog.tsx';
import { MENU_INTENT_EVENT } from './menuIntents.ts';
import { SurfacePeek } from './shell/SurfacePeek.tsx';
import { installTestBridge } from './testBridge.ts';

afterEach(cleanup);

test('carries out menu clicks, also those made before it listened', async () => {
  const intents: unknown[] = [];
  document.addEventListener(MENU_INTENT_EVENT, (event) => intents.push((event as CustomEvent).detail));
  const { push } = installTestBridge({ [IPC.accountsList]: () => ({ accounts: [] }) });
  push(MENU_ACTION_CHANNEL, { action: 'print' });
  render(
    <StrictMode>
      <App />
    </StrictMode>,
  );
  assert.ok(await screen.findByText('No mailbox connected yet'));
  act(() => {
    push(MENU_ACTION_CHANNEL, { action: 'markAsRead' });
    push(MENU_ACTION_CHANNEL, { action: 'preferences' });
  });
  assert.deepEqual(intents, ['print', 'markAsRead']);
  assert.ok(screen.getByRole('dialog', { name: 'Settings' }));
});

test('Escape closes what is on top and leaves the layer under it open', () => {
  const closed: string[] = [];
  function Calendar() {
    const [isEditing, setEditing] = useState(true);
    const closeEvent = () => {
      closed.push('event');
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
  assert.deepEqual(closed, ['event', 'calendar']);
});
