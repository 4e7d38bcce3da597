// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { subscribeComposeRequests } from '../composer/composeBus.ts';
import { IntentPreview, NO_COMPOSER_HOST_REASON, type StagedDraftLoader } from './IntentPreview.tsx';

// Unmounts the sheet after each test, so the next one finds a single dialog.
afterEach(cleanup);

/**
 * The tags in bodyText show whether it is drawn as text or as markup. The empty cc means that no
 * Cc row may appear.
 */
const DRAFT = { to: ['a@x.example', 'b@x.example'], cc: [], subject: 'Boats', bodyText: '<b>Yes</b>' };

/**
 * Renders the sheet and records in told what it reports to the outside, in order. The async act
 * lets a settled loader reach the screen before anything is read.
 */
async function open(load: StagedDraftLoader, draftId: string | null = 'd1') {
  const told: (object | string)[] = [];
  const sheet = {
    operationId: 'o',
    humanSummary: 'Say yes',
    loadStagedDraft: load,
    onClose: () => told.push('closed'),
  };
  await act(async () => render(<IntentPreview {...sheet} draftId={draftId} />));
  const button = screen.getByRole<HTMLButtonElement>('button', { name: 'Open in composer' });
  return { told, button, text: () => screen.getByRole('dialog').textContent };
}

test('a draft that can’t be shown goes nowhere, and its reason stands there', async () => {
  const fail = (reason: string) => async () => ({ ok: false, reason }) as const;
  // Each case is loader, draftId and expected reason. In the first a call of the loader would
  // bring up “asked” instead of the expected text. The last loader never settles, so there just
  // the disabled button counts.
  const cases: [StagedDraftLoader, string | null, string][] = [
    [async () => assert.fail('asked'), null, 'Tavren has not staged a draft for this item.'],
    [fail('draft store unreachable'), 'd1', 'draft store unreachable'],
    [() => Promise.reject(new Error('bridge exploded')), 'd1', 'bridge exploded'],
    [() => new Promise(() => {}), 'd1', ''],
  ];
  for (const [load, draftId, reason] of cases) {
    const { button, text } = await open(load, draftId);
    assert.ok(text().includes(reason), text());
    assert.equal(button.disabled, true);
    // Needed inside the loop too, since getByRole throws when it finds two dialogs.
    cleanup();
  }
});

test('it is shown as it is, and opens in the composer where there is one', async () => {
  const { told, button, text } = await open(async () => ({ ok: true, draft: DRAFT }));
  assert.match(text(), /Toa@x\.example, b@x\.exampleSubjectBoatsMessage<b>Yes<\/b>/);
  // Nobody listens for compose requests yet, so the click must leave the sheet open with its
  // explanation.
  fireEvent.click(button);
  assert.ok(screen.getByText(NO_COMPOSER_HOST_REASON));
  assert.equal(told.length, 0);

  const end = subscribeComposeRequests((mode) => told.push(mode));
  act(() => button.click());
  end();
  // The composer's seed calls the text body and wants a bcc, so the expected value is rebuilt from
  // DRAFT. The mode must come before “closed”.
  const { bodyText: body, ...seed } = DRAFT;
  assert.deepEqual(told, [{ kind: 'mailto', seed: { ...seed, bcc: [], body } }, 'closed']);
});
