// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import type { DraftNews } from '../../../bridge/compose.ts';
import type { PendingSendRecord } from '../../../bridge/outbox.ts';
import { PendingSendRecoveryBanner } from './PendingSendRecoveryBanner.tsx';

// The banner is unmounted before the stubbed global goes, so no mounted component is left to look
// for the bridge.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The id is also the subject, so a test can find a letter on the screen by the id it expects to be
 * forgotten.
 */
const record = (id: string): PendingSendRecord => ({
  id,
  accountId: 'ann',
  to: [],
  subject: id,
  armedAt: 1,
  dueAt: 2,
  status: 'pending',
});

test('a notice is dismissed without letting go of a letter that counts down again since', async () => {
  let left = [record('Boats'), record('Kites')];
  const forgotten: string[] = [];
  const compose = {
    pendingSends: async () => ({ ok: true, records: left }),
    forgetPendingSend: async (id: string) => forgotten.push(id),
    onDraftNews: () => () => {},
  };
  vi.stubGlobal('tavren', { compose });
  render(<PendingSendRecoveryBanner />);
  const buttons = await screen.findAllByText('Dismiss');
  // Boats leaves the answer after both notices are drawn. Both are then dismissed, but the second
  // read finds Kites alone, so one id is forgotten.
  left = [record('Kites')];
  for (const button of buttons) fireEvent.click(button);
  await waitFor(() => assert.deepEqual(forgotten, ['Kites']));
});

test('a notice goes with the user of the cloud, whose letter it names', async () => {
  let left = [record('Boats')];
  // Filled when the banner subscribes, so the test can send the news itself.
  let tell: (news: DraftNews) => void = () => {};
  const compose = {
    pendingSends: async () => ({ ok: true, records: left }),
    onDraftNews(listener: typeof tell) {
      tell = listener;
      return () => {};
    },
  };
  vi.stubGlobal('tavren', { compose });
  render(<PendingSendRecoveryBanner />);
  await screen.findByText('Boats');
  left = [];
  // The news has to cause a read at once; waitFor gives up long before the 15-second poll.
  tell({ kind: 'cloud_left' });
  await waitFor(() => assert.ok(!screen.queryByText('Boats')));
});
