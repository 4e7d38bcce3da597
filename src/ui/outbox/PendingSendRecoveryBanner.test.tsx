// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import type { PendingSendRecord } from '../../../bridge/outbox.ts';
import { PendingSendRecoveryBanner } from './PendingSendRecoveryBanner.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('a notice is dismissed without letting go of a letter that counts down again since', async () => {
  const record = (id: string): PendingSendRecord => ({
    id,
    accountId: 'ann',
    to: [],
    subject: id,
    armedAt: 1,
    dueAt: 2,
    status: 'pending',
  });
  let left = [record('Boats'), record('Kites')];
  const forgotten: string[] = [];
  const compose = {
    pendingSends: async () => ({ ok: true, records: left }),
    forgetPendingSend: async (id: string) => forgotten.push(id),
  };
  vi.stubGlobal('tavren', { compose });
  render(<PendingSendRecoveryBanner />);
  const buttons = await screen.findAllByText('Dismiss');
  left = [record('Kites')];
  for (const button of buttons) fireEvent.click(button);
  await waitFor(() => assert.deepEqual(forgotten, ['Kites']));
});
