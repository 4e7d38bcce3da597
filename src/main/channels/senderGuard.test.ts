import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ChannelEvent, ChannelHandler, SenderFrame } from '../../runtime/desktop.ts';
import { decideRendererPermission } from './permissions.ts';
import { installIpcSenderGuard, isTrustedIpcSender } from './senderGuard.ts';

const APP = 'file:///app/index.html';
const isAppDocument = (url: string) => url.split(/[?#]/)[0] === APP;
const from = (senderFrame: SenderFrame | null) => ({ senderFrame }) as ChannelEvent;
const topFrame: SenderFrame = { url: `${APP}#mail`, parent: null };
const disposed = {
  get url(): string {
    throw new Error('frame was disposed');
  },
  parent: null,
};

const FOREIGN: [name: string, event: ChannelEvent | undefined][] = [
  ['a frame inside the page, with the page’s own address', from({ url: APP, parent: topFrame })],
  ['another document', from({ url: 'file:///app/index.html.bak', parent: null })],
  ['a frame that is gone', from(null)],
  ['a disposed frame', from(disposed)],
  ['no event', undefined],
];

test('a guarded registrar serves the top frame and refuses everyone else, in all four forms', () => {
  const registered = new Map<string, ChannelHandler>();
  const register = (channel: string, handler: ChannelHandler) => void registered.set(channel, handler);
  const registrar = { handle: register, handleOnce: register, on: register, once: register };
  const rejected: string[] = [];
  const ran: string[] = [];
  const note = (name: string) => () => ran.push(name);

  registrar.handle('early', note('early'));
  const isTrusted = (event: ChannelEvent) => isTrustedIpcSender(event, isAppDocument);
  assert.equal(
    installIpcSenderGuard(registrar, isTrusted, (channel) => rejected.push(channel)),
    true,
  );
  assert.equal(
    installIpcSenderGuard(registrar, () => true),
    false,
  );
  registrar.handle('ask', (_event, word) => `heard ${String(word)}`);
  registrar.handleOnce('ask-once', note('ask-once'));
  registrar.on('tell', note('tell'));
  registrar.once('tell-once', note('tell-once'));
  const call = (channel: string, event: ChannelEvent | undefined) =>
    registered.get(channel)?.(event as ChannelEvent, 'hello');

  for (const [name, event] of FOREIGN) {
    assert.throws(() => call('ask', event), { message: 'ipc_sender_rejected' }, name);
    assert.throws(() => call('ask-once', event), { message: 'ipc_sender_rejected' }, name);
    call('tell', event);
    call('tell-once', event);
  }
  assert.deepEqual(ran, []);
  assert.deepEqual(rejected.slice(0, 4), ['ask', 'ask-once', 'tell', 'tell-once']);

  assert.equal(call('ask', from(topFrame)), 'heard hello');
  call('tell', from(topFrame));
  call('early', undefined);
  assert.deepEqual(ran, ['tell', 'early']);
});

const microphone = { permission: 'media', requestingUrl: APP, isMainFrame: true, mediaTypes: ['audio'] };
const PERMISSIONS = [
  { name: 'microphone', query: microphone, granted: true },
  { name: 'clean clipboard write', query: { ...microphone, permission: 'clipboard-sanitized-write' }, granted: true },
  { name: 'camera', query: { ...microphone, mediaTypes: ['audio', 'video'] }, granted: false },
  { name: 'media of no kind', query: { ...microphone, mediaTypes: [] }, granted: false },
  { name: 'microphone for a frame', query: { ...microphone, isMainFrame: false }, granted: false },
  { name: 'microphone without an address', query: { ...microphone, requestingUrl: undefined }, granted: false },
  { name: 'clipboard read', query: { ...microphone, permission: 'clipboard-read' }, granted: false },
  { name: 'geolocation', query: { ...microphone, permission: 'geolocation' }, granted: false },
];

for (const { name, query, granted } of PERMISSIONS) {
  test(`permission: ${name} is ${granted ? 'granted' : 'denied'}`, () => {
    assert.equal(decideRendererPermission(query, isAppDocument), granted);
  });
}
