import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ContextMenuFacts } from '../../runtime/desktop.ts';
import { createFakeWindow } from '../../runtime/fakeDesktop.ts';
import { createAbortableBox } from './abortableBox.ts';
import { contextMenuFor } from './contextMenu.ts';
import { attachRendererLiveness } from './rendererLiveness.ts';
import { validateWindowBounds } from './windowPlacement.ts';

const display = (x: number) => ({ workArea: { x, y: 0, width: 1920, height: 1080 } });
const placed = (x: unknown, width: unknown = 1200) => ({ x, y: 20, width, height: 800 });

const PLACEMENTS = [
  { name: 'on the first display', raw: placed(20), isKept: true },
  { name: 'on the second display', raw: placed(2000), isKept: true },
  { name: 'across both displays', raw: placed(1500), isKept: false },
  { name: 'past the right edge', raw: placed(3800), isKept: false },
  { name: 'a number in a text', raw: placed('20'), isKept: false },
  { name: 'half a pixel', raw: placed(20.5), isKept: false },
  { name: 'too narrow', raw: placed(20, 959), isKept: false },
  { name: 'nothing saved', raw: null, isKept: false },
];

for (const { name, raw, isKept } of PLACEMENTS) {
  test(`saved placement ${name}: ${isKept ? 'restored' : 'ignored'}`, () => {
    assert.deepEqual(validateWindowBounds(raw, [display(0), display(1920)]), isKept ? raw : null);
  });
}

const LIVENESS = [
  {
    event: 'process-gone',
    details: { reason: 'crashed', exitCode: 11 },
    line: 'render-process-gone reason=crashed exitCode=11',
  },
  { event: 'unresponsive', details: undefined, line: 'render-process unresponsive' },
  {
    event: 'load-failed',
    details: { code: -6, description: ' no \n file ', isMainFrame: true },
    line: 'did-fail-load code=-6 no file',
  },
  { event: 'load-failed', details: { code: -6, description: 'x', isMainFrame: false }, line: undefined },
];

for (const { event, details, line } of LIVENESS) {
  test(`page ${event}: ${line ?? 'a frame’s own trouble is ignored'}`, async () => {
    for (const answer of [true, 'yes', false]) {
      const happened: string[] = [];
      const { window, emitFromPage } = createFakeWindow();
      attachRendererLiveness(window.contents, {
        log: (text) => happened.push(text),
        confirmReload: () => answer,
        reload: () => happened.push('reload'),
      });
      await emitFromPage(event, details);
      await new Promise(setImmediate);
      const expected = answer === true ? [line, 'reload'] : [line];
      assert.deepEqual(happened, line ? expected : []);
    }
  });
}

test('a window that answers again takes the offer to reload it back', async () => {
  const { window, emitFromPage } = createFakeWindow();
  const offers: (AbortSignal | undefined)[] = [];
  attachRendererLiveness(window.contents, {
    log: () => {},
    confirmReload: (_prompt, signal) => void offers.push(signal),
    reload: () => {},
  });
  const areWithdrawn = () => offers.map((signal) => signal?.aborted);
  await emitFromPage('unresponsive');
  assert.deepEqual(areWithdrawn(), [false]);
  await emitFromPage('responsive');
  assert.deepEqual(areWithdrawn(), [true]);
});

const plain: ContextMenuFacts = {
  x: 0,
  y: 0,
  isEditable: false,
  selectionText: '',
  linkUrl: '',
  misspelledWord: '',
  spellingSuggestions: [],
  editFlags: { canCut: false, canCopy: true, canPaste: true },
};
const MENUS = [
  { name: 'plain text', facts: plain, items: [] },
  { name: 'an unsafe link', facts: { ...plain, linkUrl: 'javascript:alert(1)' }, items: [] },
  {
    name: 'a selected link',
    facts: { ...plain, selectionText: 'x', linkUrl: 'https://example.org' },
    items: ['copy', 'separator', 'Copy Link'],
  },
  {
    name: 'a misspelled word',
    facts: { ...plain, isEditable: true, spellingSuggestions: ['1', '2', '3', '4', '5', '6'] },
    items: ['1', '2', '3', '4', '5', 'separator', 'cut (off)', 'copy', 'paste'],
  },
];

for (const { name, facts, items } of MENUS) {
  test(`right click on ${name}`, () => {
    const menu = contextMenuFor(facts, { replaceMisspelling: () => {}, copyText: () => {} });
    const shown = menu.map(
      ({ label, role, type, enabled }) => `${label ?? role ?? type}${enabled === false ? ' (off)' : ''}`,
    );
    assert.deepEqual(shown, items);
  });
}

test('a box whose deadline has passed answers "cancel"; one due in a month stays open', async () => {
  const showAbortableBox = createAbortableBox(
    {
      showMessageBox: ({ signal, cancelId }) =>
        new Promise((answer) => {
          const close = (response: number) => answer({ response, checkboxChecked: false });
          signal?.addEventListener('abort', () => close(cancelId));
          setTimeout(close, 30, 1);
        }),
    },
    () => null,
  );
  const options = { type: 'question', message: 'Send?', buttons: ['Cancel', 'Send'], cancelId: 0 } as const;
  const box = { ...options, buttons: [...options.buttons] };
  assert.equal((await showAbortableBox(box, Date.now() - 1)).response, 0);
  assert.equal((await showAbortableBox(box, Date.now() + 30 * 86_400_000)).response, 1);
});
