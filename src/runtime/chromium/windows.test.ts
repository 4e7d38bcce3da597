import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { AppWindow, WindowOptions } from '../desktop.ts';
import type { Browser } from './browser.ts';
import { createEmitter } from './emitter.ts';
import { createUnseenWindows } from './unseenWindows.ts';
import { createWindows, type WindowPorts } from './windows.ts';

test('a browser that ends before it shows a window fails the start instead of holding it up', async () => {
  const browser = { on: () => () => {}, send: async () => ({}), tell: () => {} };
  const ended = { connection: { browser }, exited: Promise.resolve(false) } as unknown as Browser;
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
  for (const opener of [{}, { openerId: 'page' }]) {
    const targetInfo = { targetId: 'new', url: 'chrome://newtab/', ...opener };
    events.emit('Target.attachedToTarget', { sessionId: 'new', targetInfo });
  }
  assert.equal(returns, 1);
  assert.equal(told.filter((method) => method === 'Target.closeTarget').length, 2);
});

test('an unseen window opens also while the browser of the one before still ends, and after a failure', async () => {
  const happened: string[] = [];
  let isRunning = false;
  const closers: (() => void)[] = [];
  const createWindow = createUnseenWindows(async () => {
    if (!isRunning) happened.push('start');
    isRunning = true;
    return {
      async createWindow({ title }) {
        await new Promise(setImmediate);
        if (!isRunning || title === 'broken') throw new Error('no window');
        happened.push(title);
        return { on: (_name: string, listener: () => void) => closers.push(listener) } as unknown as AppWindow;
      },
      async end() {
        await new Promise(setImmediate);
        isRunning = false;
        happened.push('end');
      },
    };
  });
  const open = (title: string) => createWindow({ title } as WindowOptions);

  await open('first');
  closers.pop()!();
  const second = open('second');
  const broken = open('broken');
  await Promise.all([second, assert.rejects(broken, /no window/)]);
  closers.pop()!();
  await assert.rejects(open('broken'), /no window/);
  await open('last');
  assert.deepEqual(happened, ['start', 'first', 'end', 'start', 'second', 'end', 'start', 'end', 'start', 'last']);
});
