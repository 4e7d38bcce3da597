// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { installDropNavigationGuard, registerDropZone } from './dropGuard.ts';

/** Says whether the guard stopped the drop that would have navigated the window away. */
function isRefused(name: string, target: EventTarget, types: string[]): boolean {
  // The guard listens on the window, so the event has to bubble up to it; without `cancelable`,
  // preventDefault would leave defaultPrevented false.
  const event = new Event(name, { bubbles: true, cancelable: true });
  const dataTransfer = { types, dropEffect: 'copy' };
  Object.assign(event, { dataTransfer });
  target.dispatchEvent(event);
  assert.equal(dataTransfer.dropEffect, event.defaultPrevented ? 'none' : 'copy');
  return event.defaultPrevented;
}

test('refuses files everywhere but in a drop zone, and leaves other drags alone', () => {
  document.body.innerHTML = '<ul id="list"></ul><form id="composer"><p id="inner"></p></form>';
  const inner = document.getElementById('inner')!;
  const list = document.getElementById('list')!;
  const removeGuard = installDropNavigationGuard(window);
  const removeZone = registerDropZone(document.getElementById('composer'));
  // A missing element must still give back something callable, and calling it must leave the
  // composer's zone registered.
  registerDropZone(null)();

  for (const name of ['dragover', 'drop']) {
    assert.ok(isRefused(name, list, ['Files']));
    // The window is an event target but no Node, so it can't lie in a zone; one 'Files' among
    // several types is enough to refuse.
    assert.ok(isRefused(name, window, ['text/plain', 'Files']));
    assert.ok(!isRefused(name, inner, ['Files']));
    assert.ok(!isRefused(name, list, ['application/x-tavren-thread']));
  }
  // The same drop on `inner` changes sides twice: refused once its zone is gone, let through once
  // the guard is.
  removeZone();
  assert.ok(isRefused('drop', inner, ['Files']));
  removeGuard();
  assert.ok(!isRefused('drop', inner, ['Files']));
});
