// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { SemanticSearchState } from '../../../bridge/settings.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { installTestBridge } from '../testBridge.ts';
import { MeaningSearch } from './MeaningSearch.tsx';

afterEach(cleanup);

/**
 * The quiet state, with the model ready and nothing left to read; the other states are this one
 * with a few fields changed.
 */
const ON: SemanticSearchState = {
  enabled: true,
  modelStatus: 'ready',
  indexing: { active: false, indexed: 0, attempted: 0 },
};
const OFF: SemanticSearchState = { ...ON, enabled: false, modelStatus: 'unloaded' };

/**
 * Renders the section over the given answers. `said` collects the paragraphs that follow the
 * switch as its siblings, read anew at each call, so it can be used again after a click.
 */
async function show(answers: Parameters<typeof installTestBridge>[0]) {
  installTestBridge({ [IPC.settingsGetAll]: () => SETTINGS_DEFAULTS, ...answers });
  const { container } = render(<MeaningSearch />);
  await act(async () => {});
  const control = screen.getByRole<HTMLInputElement>('switch', { name: 'Search by meaning' });
  /** What stands below the explanation. */
  const said = () => [...container.querySelectorAll('div > .tavren-choice ~ p')].map(({ textContent }) => textContent);
  return { control, said, click: () => act(async () => void fireEvent.click(control)) };
}

const NO_MODEL = 'This copy of Tavren Mail has no model for it, so the assistant searches by words.';

/**
 * `says` is the complete list in order, so a sentence too many fails as well. An error left over
 * while the search is off is not told. Without a model the progress is left out, and
 * `modelSizeBytes` alone separates a model that is broken from one that is not there. For 1204
 * indexed of 1216 attempted, the figure told is 1,204.
 */
const cases: { name: string; state: SemanticSearchState; says: string[] }[] = [
  { name: 'off', state: { ...OFF, lastError: 'no such file' }, says: [] },
  {
    name: 'mail that is being read',
    state: { ...ON, indexing: { active: true, indexed: 1204, attempted: 1216 } },
    says: ['Reading your mail: 1,204 messages done.'],
  },
  {
    name: 'no model, whatever else goes on',
    state: {
      ...ON,
      modelStatus: 'model_unavailable',
      lastError: 'no such file',
      indexing: { active: true, indexed: 7, attempted: 7 },
    },
    says: [NO_MODEL, 'no such file'],
  },
  {
    name: 'a model that is broken',
    state: { ...ON, modelStatus: 'model_unavailable', modelSizeBytes: 7, lastError: 'no such token' },
    says: ['The model for it could not be loaded, so the assistant searches by words.', 'no such token'],
  },
  {
    name: 'a full disk',
    state: { ...ON, lastError: 'database or disk is full' },
    says: ['Some mail can’t be added now, so the assistant finds it by its words only.', 'database or disk is full'],
  },
];

for (const { name, state, says } of cases) {
  test(`the settings say how far the search by meaning is: ${name}`, async () => {
    const { control, said } = await show({ [IPC.semanticSearchStatus]: () => state });
    assert.deepEqual([control.checked, said()], [state.enabled, says]);
  });
}

test('it is off only once the main process has erased what it knew', async () => {
  // The status answer reads this variable at each call, so it goes on saying `ON` until the
  // disabling has really succeeded.
  let state = ON;
  let failure: Error | undefined = new Error('the file is in use');
  const { control, said, click } = await show({
    [IPC.semanticSearchStatus]: () => state,
    [IPC.semanticSearchDisable]() {
      if (failure) throw failure;
      // Changes what later status calls report and returns the same state, so the answer to the
      // click and any later reading agree.
      return (state = OFF);
    },
  });
  await click();
  // The failed attempt leaves the switch on, because what was indexed is still there.
  assert.equal(control.checked, true);
  assert.match(said().at(-1)!, /^It could not be turned off: the file is in use$/);
  failure = undefined;
  await click();
  // The second, successful try also clears the sentence about the first.
  assert.deepEqual([control.checked, said()], [false, []]);
});

test('who listens is told that all mail was read, and no figure before', async () => {
  let state: SemanticSearchState = { ...ON, indexing: { active: true, indexed: 7, attempted: 7 } };
  await show({ [IPC.semanticSearchStatus]: () => state });
  const status = screen.getByRole('status');
  // The region is silent while the count moves; otherwise a screen reader would read out each new
  // figure.
  assert.equal(status.getAttribute('aria-live'), 'off');
  // Nothing announces this change to the section, which has to ask for the status again by itself.
  // The wait is therefore longer than the usual second of `waitFor`.
  state = ON;
  await waitFor(() => assert.match(status.textContent, /^Ready/), { timeout: 3000 });
  assert.equal(status.getAttribute('aria-live'), 'polite');
});
