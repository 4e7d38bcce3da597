// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import { IPC } from '../../bridge/channels.ts';
import { applyAppearance, useAppearance } from './appearance.ts';
import { installTestBridge, TEST_APPEARANCE } from './testBridge.ts';

afterEach(cleanup);

/**
 * Takes in every attribute, so the comparison below also fails on one too many.
 */
const attributesOf = (element: Element) => Object.fromEntries([...element.attributes].map((a) => [a.name, a.value]));

test('writes the whole appearance, and less motion if either the system or the user wants it', () => {
  const root = document.createElement('html');
  // The system's own flag is off here, so the 'true' expected below comes from the user's
  // 'reduced' alone.
  applyAppearance({ ...TEST_APPEARANCE, direction: 'rtl', motion: 'reduced' }, root);
  assert.deepEqual(attributesOf(root), {
    'data-theme': 'light',
    'data-density': 'comfortable',
    'data-platform': 'linux',
    'data-reduced-motion': 'true',
    'data-motion': 'reduced',
    dir: 'rtl',
  });
  // Now only the system asks for less motion. data-motion still reports the user's own choice,
  // 'system', and the same root goes back from rtl to ltr.
  applyAppearance({ ...TEST_APPEARANCE, reducedMotion: true }, root);
  assert.deepEqual([root.dataset['reducedMotion'], root.dataset['motion'], root.dir], ['true', 'system', 'ltr']);
  applyAppearance(TEST_APPEARANCE, root);
  assert.equal(root.dataset['reducedMotion'], 'false');
});

test('follows every change, and keeps the old look when a change is refused', async () => {
  const { push } = installTestBridge({
    // Answers with a whole appearance, because the hook stores the answer as it is and merges
    // nothing.
    [IPC.setDensity]: (density: 'compact') => ({ ...TEST_APPEARANCE, density }),
    [IPC.setThemePreference]() {
      throw new Error('the settings file is read-only');
    },
  });
  const { result } = renderHook(useAppearance);
  const { dataset } = document.documentElement;
  assert.deepEqual(result.current.appearance, TEST_APPEARANCE);

  await act(() => result.current.setDensity('compact'));
  assert.equal(dataset['density'], 'compact');
  // The setter awaits the bridge before it touches the state, so a refusal leaves the theme at
  // 'light'.
  await assert.rejects(result.current.setTheme('dark'), /read-only/);
  assert.equal(dataset['theme'], 'light');

  // A pushed appearance replaces the state as a whole: the 'compact' chosen above gives way to
  // 'comfortable'.
  act(() => push(IPC.appearanceChanged, { ...TEST_APPEARANCE, theme: 'dark' }));
  assert.deepEqual([dataset['theme'], dataset['density']], ['dark', 'comfortable']);
});
