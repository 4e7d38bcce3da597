// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { EmptyStateVisual } from './EmptyStateVisual.tsx';
import {
  classicNoReaderVisual,
  emptyVisual,
  inventoryOf,
  isResolvedState,
  resolveEmptyVisual,
  stateForReadFailure,
  type EmptyVisualInput,
} from './visualState.ts';

// The loop below cleans up after each input, but an assertion that throws skips that; this still
// clears the page before the next test.
afterEach(cleanup);

/**
 * The picture is written as kind and id with a space between, or `text` alone, which has no id.
 * Inputs without an inventory check that it counts as unknown. Those built by
 * `stateForReadFailure` and `classicNoReaderVisual` test these mappings along with the choice of
 * picture.
 */
const cases: [name: string, picture: string, inputs: EmptyVisualInput[]][] = [
  [
    'a failure gets a status icon, whatever is known of the accounts',
    'icon status-danger',
    [
      { state: 'session_unreachable' },
      { state: 'read_failed', inventory: 'connected', folder: 'inbox' },
      { state: stateForReadFailure('signed_out'), inventory: 'zero' },
      { state: stateForReadFailure('network') },
    ],
  ],
  [
    'a cloud out of reach has its own icon',
    'icon cloud-unreachable',
    [{ state: 'cloud_unreachable' }, classicNoReaderVisual('session_unreachable', false)],
  ],
  [
    'what nobody knows for certain gets words only',
    'text',
    [
      { state: 'no_accounts' },
      { state: 'no_accounts', inventory: 'connected' },
      { state: 'folder_empty', folder: 'inbox' },
      { state: 'folder_empty', folder: 'inbox', inventory: 'zero' },
      { state: 'loaded_clear', view: 'digest' },
      { state: 'loaded_clear', inventory: 'connected' },
      { state: 'syncing', inventory: 'connected' },
      { state: 'syncing', inventory: 'zero' },
      { state: 'ai_signed_out', view: 'inline' },
      classicNoReaderVisual('session_unreachable', 'unknown'),
      classicNoReaderVisual('session_unreachable', true),
    ],
  ],
  ['no mailbox', 'scene empty-no-mailbox', [{ state: 'no_accounts', inventory: 'zero' }]],
  ['an inbox that was read', 'scene empty-inbox-zero', [classicNoReaderVisual('folder_empty', true)]],
  ['another folder', 'ornament folder', [{ state: 'folder_empty', inventory: 'connected', folder: 'archive' }]],
  ['a clear day', 'scene digest-clear', [{ state: 'loaded_clear', inventory: 'connected', view: 'digest' }]],
  ['no assistant', 'scene ai-gated', [{ state: 'ai_signed_out' }, { state: 'ai_signed_out', view: 'digest' }]],
  ['nothing found', 'ornament search', [{ state: 'search_empty' }]],
  ['a filter that leaves nothing', 'ornament account', [{ state: 'account_filtered_empty' }]],
  ['a free day', 'ornament calendar', [{ state: 'calendar_empty' }]],
  ['no files', 'ornament attachments', [{ state: 'files_empty' }]],
  ['nothing to send', 'ornament outbox', [{ state: 'outbox_empty' }]],
  ['a brief to come', 'ornament digest', [{ state: 'digest_pending' }]],
  ['no message chosen', 'icon mail', [{ state: 'reader_empty' }]],
  ['the first step', 'scene onboarding-welcome', [{ state: 'onboarding_welcome', inventory: 'zero' }]],
  ['the last step', 'scene onboarding-done', [{ state: 'onboarding_done' }]],
];

// Each row becomes a test of its own, so a wrong picture is reported under the row's name and the
// other rows still run.
for (const [name, picture, inputs] of cases) {
  test(`picture: ${name}`, () => {
    for (const input of inputs) {
      const visual = emptyVisual(input);
      // Only the `text` variant lacks an id, and the `in` check lets the compiler narrow the union
      // to the variants that have one.
      assert.equal('id' in visual ? `${visual.kind} ${visual.id}` : visual.kind, picture);
      // The component gets the input and not the visual computed above, so its own way to a
      // picture is checked against the same expectation.
      const { container } = render(<EmptyStateVisual visual={input} />);
      const drawn = container.querySelector<HTMLElement>('[data-visual-id]');
      // For `text` both sides are undefined: nothing is drawn, and splitting the word yields no
      // second part.
      assert.equal(drawn?.dataset['visualId'], picture.split(' ')[1]);
      // Words only means that the component leaves no element at all, not even an empty wrapper.
      assert.equal(container.childElementCount, picture === 'text' ? 0 : 1);
      // `afterEach` runs once per test, not per input, so without this the earlier pictures of a
      // row would stay mounted.
      cleanup();
    }
  });
}

test('trusts no state or count that it does not know', () => {
  // `toString` would slip through a check that looked the state up as a key of a plain object; the
  // search through the list of values refuses it.
  for (const state of ['inbox_zero', 'toString', undefined, 3]) {
    assert.ok(!isResolvedState(state));
    // Known accounts do not help: with `zero`, the state `no_accounts` would earn a scene, but an
    // unknown state stays with words.
    assert.deepEqual(resolveEmptyVisual({ state, inventory: 'zero' }), { kind: 'text' });
  }
  // Each row holds the visible accounts and then the count of the inventory. Visible accounts
  // settle it even when the count is unknown, and a count of 3 means connected although none is
  // visible. `NaN` is neither above 0 nor `unknown`, so it falls through to `zero`.
  const counts: Parameters<typeof inventoryOf>[] = [
    [2, 'unknown'],
    [0, 'unknown'],
    [0, 3],
    [0, 0],
    [Number.NaN, Number.NaN],
  ];
  // The arrow spreads the row alone; `map` would otherwise hand the whole row over as the first
  // argument and its index as the second.
  assert.deepEqual(
    counts.map((count) => inventoryOf(...count)),
    ['connected', 'unknown', 'connected', 'zero', 'zero'],
  );
});

test('a scene follows the theme of the page', async () => {
  const { container } = render(<EmptyStateVisual visual={{ state: 'onboarding_done' }} />);
  // A function, so that each assertion reads the attribute afresh from the page.
  const variant = () => container.querySelector<SVGElement>('svg')?.dataset['themeVariant'];
  // Dark is what the scene gets while nothing in this file has yet set `data-theme` on the
  // document.
  assert.equal(variant(), 'dark');
  // The attribute changes outside React, with no new render asked for here. The awaited `act` lets
  // the updates that follow from it, also those a microtask later, finish before the next
  // assertion.
  await act(async () => document.documentElement.setAttribute('data-theme', 'light'));
  assert.equal(variant(), 'light');
});
