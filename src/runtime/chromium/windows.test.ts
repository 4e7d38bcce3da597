/*
 * Checks how windows and unseen browsers follow the life of a browser, without starting a real
 * one. Hand-made objects answer the few calls that are reached and are cast to the full types, so
 * a call beyond those fails. The window tests go through `createWindows` into the targets beneath
 * it, while the last one counts starts and ends of a pretended host.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { Browser } from './browser.ts';
import { createEmitter } from './emitter.ts';
import { createUnseenBrowser } from './unseenBrowser.ts';
import { createWindows, type WindowPorts } from './windows.ts';

test('a browser that ends before it shows a window fails the start instead of holding it up', async () => {
  const browser = { on: () => () => {}, send: async () => ({}), tell: () => {} };
  // No page ever attaches, so the settled `exited` decides the race for the first window;
  // otherwise the wait would last a minute.
  const ended = { connection: { browser }, exited: Promise.resolve(false), hasFirstWindow: true } as unknown as Browser;
  await assert.rejects(createWindows(ended, { isHeadless: false } as WindowPorts), /please check that it opens/);
});

test('a window that the user makes the browser open brings the application back, one that a page opens does not', async () => {
  const events = createEmitter<Record<string, [params: object]>>();
  const told: string[] = [];
  const session = { on: events.on, send: async () => ({}), tell: (method: string) => void told.push(method) };
  const browser = { connection: { browser: session, session: () => session }, exited: new Promise(() => {}) };
  let returns = 0;
  const ports = { isHeadless: true, onReturn: () => (returns += 1) } as unknown as WindowPorts;
  await createWindows(browser as unknown as Browser, ports);
  // Only the first has no opener, which counts as the user's doing; with no window open it calls
  // `onReturn`.
  for (const opener of [{}, { openerId: 'page' }]) {
    const targetInfo = { targetId: 'new', url: 'chrome://newtab/', ...opener };
    events.emit('Target.attachedToTarget', { sessionId: 'new', targetInfo });
  }
  assert.equal(returns, 1);
  // A page stands still for good when the window that it opened is closed before that may begin.
  const ends = told.filter((method) => /closeTarget|runIfWaiting/.test(method));
  const end = ['Runtime.runIfWaitingForDebugger', 'Target.closeTarget'];
  assert.deepEqual(ends, [...end, ...end]);
});

test('an unseen browser serves several jobs at once, ends with the last, and starts again once it has ended', async () => {
  const happened: string[] = [];
  let isRunning = false;
  const useBrowser = createUnseenBrowser(async () => {
    // Each job calls this, also while the browser runs, so only a real start is noted.
    if (!isRunning) happened.push('start');
    isRunning = true;
    return {
      async end() {
        // Ending takes a turn of the event loop: a job that did not wait for it would find the
        // browser still running and note no start.
        await new Promise(setImmediate);
        isRunning = false;
        happened.push('end');
      },
    };
  });
  const job = (name: string) =>
    useBrowser(async () => {
      await new Promise(setImmediate);
      if (!isRunning || name === 'broken') throw new Error('no page');
      happened.push(name);
    });

  await job('first');
  await Promise.all([job('second'), assert.rejects(job('broken'), /no page/), job('third')]);
  await assert.rejects(job('broken'), /no page/);
  await job('last');
  const rounds = [['first'], ['second', 'third'], [], ['last']];
  // The last job does not wait for the browser's end, so that final entry is not there yet.
  assert.deepEqual(happened, rounds.flatMap((names) => ['start', ...names, 'end']).slice(0, -1));
});
