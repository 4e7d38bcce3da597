// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { test } from 'vitest';

test('the page finds its bridge in place for good, and no way to the channels behind it', async () => {
  globalThis.__tavrenTransport = () => ({
    platform: 'linux',
    invoke: async () => null,
    send() {},
    on: () => () => {},
    readSnapshot: () => null,
    pathForFile: () => '',
  });
  await import('./entry.ts');
  assert.equal('__tavrenTransport' in globalThis, false);
  const { value, writable, configurable } = Object.getOwnPropertyDescriptor(window, 'tavren') ?? {};
  assert.deepEqual([value.platform, writable, configurable], ['linux', false, false]);
});
