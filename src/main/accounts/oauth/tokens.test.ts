/** A sign-in is lost with its newest token, so that one must survive whatever happens to the file. */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { ClientCommand } from '../../../engine/commands.ts';
import type { EngineEvent } from '../../../engine/events.ts';
import { createFakeCipher } from '../../secrets/fakeCipher.ts';
import { StandaloneTokenStoreBridge } from './tokenBridge.ts';
import { createTokenKeeper } from './tokenKeeper.ts';
import { parseTokensWire, StandaloneTokenStore } from './tokenStore.ts';

/**
 * Runs the bridge, the keeper and the store together on a real file in a temporary directory, with
 * a fake cipher and a fake engine port. Renewals enter as engine events and are read back through
 * the answers that the bridge sends, so the tests see what an engine would be given. Changing the
 * cipher's key or availability makes the file unreadable or unwritable, and fake timers drive the
 * retries.
 */
const ADA = 'acc:ada@mail.example';
const BO = 'acc:bo@mail.example';
const tokens = (name: string) => ({
  access_token: `access-${name}`,
  expires_at: '2027-01-01T01:00:00Z',
  refresh_token: `refresh-${name}`,
});

/**
 * Builds a fresh set of parts for each test. Both mailboxes start out as expected; deleting one
 * from the set plays its removal.
 */
function open() {
  const cipher = createFakeCipher();
  const store = new StandaloneTokenStore(mkdtempSync(join(tmpdir(), 'tokens-')), cipher);
  const expected = new Set([ADA, BO]);
  const log: string[] = [];
  const keeper = createTokenKeeper({
    store,
    isExpected: (accountId) => expected.has(accountId),
    warn: (line) => log.push(line),
    retryMs: 1000,
  });
  const sent: ClientCommand[] = [];
  let tell: (event: EngineEvent) => void = () => {};
  const bridge = new StandaloneTokenStoreBridge(
    {
      onEvent(listener) {
        tell = listener;
        // Unsubscribing swaps in a listener that does nothing, so a test can go on sending events
        // after stop.
        return () => (tell = () => {});
      },
      // The command is recorded before the rejection, so every question also checks that the
      // bridge swallows a failed send.
      async sendCommand(command) {
        sent.push(command);
        throw new Error('the engine has gone');
      },
    },
    keeper,
  );
  bridge.start();
  /** What the engine is given when it asks. */
  const ask = (accountId: string) => {
    // The bridge answers within this call, so the answer can be taken from the list at once.
    // Popping it leaves the list empty again.
    tell({ event: 'request_stored_oauth_tokens', account_id: accountId, request_id: 7 });
    const answer = sent.pop();
    assert.ok(answer?.command === 'provide_stored_oauth_tokens' && answer.request_id === 7);
    return answer.read_error ? 'unreadable' : (answer.tokens?.refresh_token ?? null);
  };
  const renew = (accountId: string, name: string) =>
    tell({ event: 'persist_oauth_tokens', account_id: accountId, tokens: tokens(name) });
  return { cipher, store, expected, log, keeper, bridge, sent, ask, renew };
}

// The timers must be faked before open is called, since the keeper sets its retry timer with
// whatever setTimeout is then in place.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('what the engine saves is kept encrypted, and given to the next engine', () => {
  const { store, bridge, sent, ask, renew } = open();
  assert.equal(ask(ADA), null);
  renew(ADA, 'a1');
  renew(BO, 'b1');
  renew(ADA, 'a2');
  assert.deepEqual([ask(ADA), ask(BO)], ['refresh-a2', 'refresh-b1']);
  const file = readFileSync(store.filePath, 'latin1');
  assert.ok(!/access-|refresh-/.test(file), store.filePath);
  // The envelope's version stays readable as plain JSON, and the file's mode lets only its owner
  // read and write.
  assert.deepEqual([(JSON.parse(file) as { v: number }).v, statSync(store.filePath).mode & 0o777], [1, 0o600]);
  bridge.stop();
  renew(ADA, 'a3');
  // The third renewal came after stop, so the second is still the stored one. Nothing is left in
  // sent because ask removed each answer.
  assert.deepEqual([bridge.isRunning, store.get(ADA)?.refresh_token, sent], [false, 'refresh-a2', []]);
});

test('a renewal that cannot be written is handed out from memory, written later, and told once without its tokens', () => {
  const { cipher, store, log, ask, renew, keeper } = open();
  renew(ADA, 'a1');
  renew(BO, 'b1');
  const rightKey = cipher.key;
  const before = readFileSync(store.filePath);
  // With another key the file can be neither read nor safely rewritten, so both renewals of ADA
  // wait in memory, the later replacing the earlier. Five retries fail in the 5000 ms that follow.
  cipher.key = 'another';
  renew(ADA, 'a2');
  renew(ADA, 'a3');
  vi.advanceTimersByTime(5000);
  // ADA is answered from memory without touching the file, while BO has nothing waiting and meets
  // the read error.
  assert.deepEqual([ask(ADA), ask(BO), keeper.isSaved(ADA)], ['refresh-a3', 'unreadable', false]);
  assert.ok(readFileSync(store.filePath).equals(before), store.filePath);
  // Only the first failure warns: by the second, ADA is already among the unsaved, and the retries
  // do not warn.
  assert.equal(log.length, 1);
  assert.doesNotMatch(log[0]!, /access-|refresh-/);

  cipher.key = rightKey;
  // One more retry interval is enough for a3 to be written, and BO's record has come through the
  // failed writes unharmed.
  vi.advanceTimersByTime(1000);
  assert.deepEqual([store.get(ADA)?.refresh_token, store.get(BO)?.refresh_token], ['refresh-a3', 'refresh-b1']);
  cipher.isAvailable = false;
  renew(BO, 'b2');
  cipher.isAvailable = true;
  // Stopping tries the waiting tokens at once, so b2 is written although no time has passed since
  // it failed.
  keeper.stop();
  assert.equal(store.get(BO)?.refresh_token, 'refresh-b2');
});

test('nothing of a removed mailbox stays, also what the engine saves while it goes and what a crash has left', () => {
  const { cipher, store, expected, keeper, ask, renew } = open();
  renew(ADA, 'a1');
  renew(BO, 'b1');
  const rightKey = cipher.key;
  cipher.key = 'another';
  renew(ADA, 'a2');
  // The waiting a2 is dropped from memory before the read throws, but a1 is still on the disk, so
  // the removal must not pass for done.
  assert.throws(() => keeper.remove(ADA), /undecryptable/);
  cipher.key = rightKey;
  assert.equal(keeper.remove(ADA), true);
  expected.delete(ADA);
  // ADA is no longer expected, so a3 is refused outright: it is neither written nor queued for a
  // retry.
  renew(ADA, 'a3');
  vi.advanceTimersByTime(5000);
  assert.deepEqual([ask(ADA), keeper.remove(ADA)], [null, false]);
  expected.delete(BO);
  keeper.sweep();
  // BO's was the last record, and with it the file itself goes.
  assert.equal(existsSync(store.filePath), false);
});

test('half a bundle is none', () => {
  const whole = { ...tokens('a'), subject_tenant_id: 't', subject_object_id: 'o' };
  // Unusable scopes are dropped one by one and the unknown field is stripped, without costing the
  // bundle.
  assert.deepEqual(parseTokensWire({ ...whole, scopes: ['', 'mail', 3], more: 1 }), { ...whole, scopes: ['mail'] });
  const least = { access_token: 'a', expires_at: 'b' };
  assert.deepEqual(parseTokensWire({ ...least, refresh_token: ' ', scopes: [] }), least);
  // Each fault alone spoils a whole bundle: two hit required fields, and two hit one half of the
  // identity pair.
  const faults = [
    { access_token: ' ' },
    { expires_at: undefined },
    { subject_tenant_id: null },
    { subject_object_id: '' },
  ];
  for (const fault of faults) assert.equal(parseTokensWire({ ...whole, ...fault }), null, JSON.stringify(fault));
});
