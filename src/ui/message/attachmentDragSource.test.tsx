// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { StartAttachmentDragRequest, StartAttachmentDragResult } from '../../../bridge/export.ts';
import { toasts } from '../toast/toasts.ts';
import { extensionLabel, renderAttachmentDragIcon } from './attachmentDragIcon.ts';
import {
  attachmentDragStart,
  describeDragRefusal,
  resolveAttachmentDragStart,
  type AttachmentDragOptions,
  type DraggableAttachmentRef,
} from './attachmentDragSource.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const STARTED: StartAttachmentDragResult = { ok: true, token: 't', fileCount: 1, skipped: [] };
const file = (name: string): DraggableAttachmentRef => ({
  accountId: 'a',
  messageId: 'm',
  attachmentId: name,
  filename: `${name}.pdf`,
});

/** A list of three files; the first and the third are selected. */
function show(answer: () => Promise<StartAttachmentDragResult>, options: AttachmentDragOptions = {}) {
  const requests: StartAttachmentDragRequest[] = [];
  const refusals: string[] = [];
  const ended: string[] = [];
  const start = resolveAttachmentDragStart(
    {
      startAttachmentDrag(request) {
        requests.push(request);
        return answer();
      },
      endAttachmentDrag: async (token) => void ended.push(token),
    },
    { onDragRefused: (reason) => void refusals.push(reason), endTimeoutMs: 500, ...options },
  )!;
  render(
    <div role="listbox">
      {['one', 'two', 'three'].map((name) => (
        <div
          key={name}
          role="option"
          aria-selected={name !== 'two'}
          data-account-id="a"
          data-message-id="m"
          data-attachment-id={name}
          tabIndex={-1}
          draggable
          onDragStart={(event) => start(file(name), event)}
        >
          <span className="att2-row-filename" title={`${name}.pdf`}>
            {name}
          </span>
        </div>
      ))}
    </div>,
  );
  const row = (name: string) => screen.getByText(name).closest('[role=option]')!;
  const drag = async (name: string) => {
    const isLeftToPage = fireEvent.dragStart(row(name));
    assert.equal(isLeftToPage, false);
    await vi.advanceTimersByTimeAsync(0);
    return requests.at(-1)?.items.map(({ attachmentId, filename }) => `${attachmentId} ${filename}`);
  };
  return { drag, row, refusals, ended };
}

test('a selected row takes the selection along, another one goes alone, and no file goes twice', async () => {
  const { drag } = show(async () => STARTED);
  assert.deepEqual(await drag('three'), ['one one.pdf', 'three three.pdf']);
  assert.deepEqual(await drag('two'), ['two two.pdf']);
  cleanup();
  const doubled = show(async () => STARTED, { resolveDragSet: () => [file('x'), file('y'), file('x')] });
  assert.deepEqual(await doubled.drag('two'), ['x x.pdf', 'y y.pdf']);
  assert.equal(resolveAttachmentDragStart({}), undefined);
});

test('the first sign that the drag is over is passed on, once', async () => {
  const { drag, row, ended } = show(async () => STARTED);
  const signs = [
    () => fireEvent.dragEnd(row('two')),
    () => fireEvent(window, new Event('focus')),
    () => vi.advanceTimersByTime(500),
  ];
  for (const [index, sign] of signs.entries()) {
    await drag('two');
    assert.equal(ended.length, index);
    sign();
    for (const later of signs) later();
    assert.equal(ended.length, index + 1);
  }
});

test('a refusal is told, unless the drag was only a click', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const answers: [answer: () => Promise<StartAttachmentDragResult>, told: string[]][] = [
    [async () => ({ ok: false, reason: 'not_owned' }), ['not_owned']],
    [async () => ({ ...STARTED, skipped: [{ filename: 'x', reason: 'too_large' }] }), ['partial:too_large']],
    [() => Promise.reject(new Error('/home/me/secret')), ['drag_failed']],
  ];
  for (const [answer, told] of answers) {
    const { drag, refusals } = show(answer);
    await drag('two');
    assert.deepEqual(refusals, told);
    cleanup();
  }
  const { promise, resolve } = Promise.withResolvers<StartAttachmentDragResult>();
  const { drag, row, refusals } = show(() => promise);
  await drag('two');
  fireEvent.mouseUp(row('two'));
  resolve({ ok: false, reason: 'drag_failed' });
  await vi.advanceTimersByTimeAsync(0);
  assert.deepEqual(refusals, []);

  assert.deepEqual(['partial:too_large', 'partial: ', 'drag_failed', 'not_owned'].map(describeDragRefusal), [
    'Some files couldn’t be dragged out (too_large) — the others were.',
    'Some files couldn’t be dragged out — the others were.',
    'Couldn’t drag the attachment out — the drag could not be started. Try again.',
    'Couldn’t drag the attachment out (not_owned) — nothing was dragged.',
  ]);
});

test('both lists tell a refusal in words, without a code or an address', async () => {
  const skipped = (reason: string) => ({ ...STARTED, skipped: [{ filename: 'x', reason }] });
  const answers: [StartAttachmentDragResult, toast: string][] = [
    [
      skipped('too_large_together'),
      'Some files couldn’t be dragged out (together they are too large) — the others were.',
    ],
    [skipped('unsafe_path'), 'Some files couldn’t be dragged out (no copy could be made) — the others were.'],
    [
      { ok: false, reason: 'offline: 127.0.0.1: connection refused' },
      'Couldn’t drag the attachment out (the mail server can’t be reached, and only it has this) — nothing was dragged.',
    ],
  ];
  for (const [answer, toast] of answers) {
    toasts.clear();
    const start = attachmentDragStart({ startAttachmentDrag: async () => answer, endAttachmentDrag: async () => {} })!;
    render(<button aria-label="one" draggable onDragStart={(event) => start(file('one'), event)} />);
    fireEvent.dragStart(screen.getByRole('button'));
    await vi.advanceTimersByTimeAsync(0);
    assert.deepEqual(
      toasts.snapshot().map(({ message }) => message),
      [toast],
    );
    cleanup();
  }
});

test('the picture names the kind of file, and there is none where the page cannot draw', () => {
  const names = ['a.tar.gz', 'b.xlsx', 'photo.jpeg', 'dir.d/README', '.profile', 'odd.'];
  assert.deepEqual(names.map(extensionLabel), ['GZ', 'XLSX', 'JPEG', 'FILE', 'FILE', 'FILE']);
  assert.equal(renderAttachmentDragIcon([file('one')]), undefined);
});
