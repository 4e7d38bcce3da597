/*
 * Runs the kept chat through its two channels, as a page would, against a real temporary folder
 * and a sign-in that the test can switch over. The table plays one session each: a chat is kept,
 * the session ends, a late reply arrives, and somebody signs in next. The last test covers the
 * limit on turns, the sealing, input that is turned down and a damaged file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test, vi } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { KeptConversationResult } from '../../../bridge/assistant.ts';
import type { Channels } from '../channels/channels.ts';
import { createKeptConversation } from './keptConversation.ts';

const folders: string[] = [];
// Taking the folders out of the list as they are removed keeps the next test from removing them
// again, which would throw.
afterEach(() => folders.splice(0).forEach((folder) => rmSync(folder, { recursive: true })));

const turn = { who: 'you' as const, text: 'Did Bo pay?' };
const CHAT = { conversationId: 'c-1', turns: [turn], waiting: ['And Eva?'], truncated: false };
const LATE = { ...CHAT, conversationId: 'late' };
const NOTHING = { ok: true, conversation: null };

/**
 * Only a missing argument becomes ann; null stays null and stands for somebody signed in without a
 * name.
 */
function openKept(person: string | null = 'ann') {
  const userData = mkdtempSync(join(tmpdir(), 'kept-conversation-'));
  folders.push(userData);
  const signIn = { person, isOver: false };
  let ends = 0;
  // Turning every bit round twice gives the first bytes back, so the same function seals and
  // opens.
  const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff);
  const service = createKeptConversation({
    userData,
    seal: { seal: flip, open: flip },
    signIn: { person: () => (signIn.isOver ? null : signIn.person), isSignedOut: () => signIn.isOver },
  });
  // The service takes the owner from the sign-in at this moment, so it must come before a test
  // ends the session.
  service.sessionBegan();
  service.onEnd(() => ends++);
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  service.registerChannels({
    handle: (name: string, handler: never) => handlers.set(name, handler),
  } as unknown as Channels);
  const folder = join(userData, 'assistant-chat');
  return {
    service,
    signIn,
    ends: () => ends,
    keep: (conversation: unknown) => handlers.get(IPC.keepConversation)!({}, conversation),
    kept: () => handlers.get(IPC.keptConversation)!({}) as KeptConversationResult,
    files: () => readdirSync(folder).map((name) => join(folder, name)),
  };
}

/**
 * The columns are who had the chat, whether the user ended the session, who signs in next, and
 * what that person then finds.
 */
const endings: [name: string, person: string | null, byUser: boolean, next: string | null, found: object][] = [
  [
    'a session that ended by itself leaves it for the same person',
    'ann',
    false,
    'ann',
    { ok: true, conversation: LATE },
  ],
  ['and for nobody else', 'ann', false, 'bo', NOTHING],
  ['nor for somebody without a name', 'ann', false, null, NOTHING],
  ['without a name it goes with the session', null, false, null, NOTHING],
  ['a sign-out takes it along', 'ann', true, 'ann', NOTHING],
];
for (const [name, person, isByUser, next, foundNext] of endings) {
  test(`the chat: ${name}`, () => {
    const { keep, kept, service, signIn } = openKept(person);
    assert.deepEqual([keep(CHAT), kept()], [{ ok: true }, { ok: true, conversation: CHAT }]);
    signIn.isOver = true;
    service.sessionEnded(isByUser);
    // The last words of a reply come late. Only whoever is still expected back has them, and what they go on to write.
    const isAwaited = person !== null && !isByUser;
    const found = isAwaited ? { ok: true, conversation: CHAT } : NOTHING;
    // The array is evaluated from left to right: the first chat is read before the late one
    // replaces it.
    assert.deepEqual([kept(), keep(LATE)], [found, { ok: isAwaited }]);
    Object.assign(signIn, { isOver: false, person: next });
    assert.deepEqual(kept(), foundNext);
  });
}

test('only the last turns are kept, unreadable on the disk, and a file that is damaged is no empty chat', () => {
  const { keep, kept, files, ends } = openKept();
  const turns = Array.from({ length: 41 }, (_, index) => ({ who: 'you', text: `Line ${index}` }));
  keep({ ...CHAT, turns });
  assert.deepEqual(kept(), { ok: true, conversation: { ...CHAT, turns: turns.slice(1), truncated: true } });
  const [file] = files();
  assert.doesNotMatch(readFileSync(file!, 'latin1'), /Line/);
  // A missing field, turns that are no list, and a speaker who is neither you nor tavren.
  for (const bad of [{}, { ...CHAT, turns: 'all' }, { ...CHAT, turns: [{ who: 'ann', text: '' }] }]) {
    assert.deepEqual(keep(bad), { ok: false });
  }

  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(file!, 'half a fi');
  assert.deepEqual(kept(), { ok: false, reason: 'unreadable' });
  warn.mockRestore();
  // Neither refused input nor a failed read counts as leaving the chat; only the null below does.
  assert.equal(ends(), 0);
  assert.deepEqual([keep(null), kept(), ends()], [{ ok: true }, NOTHING, 1]);
});
