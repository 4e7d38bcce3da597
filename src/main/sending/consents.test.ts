/*
 * Checks, with a clock set by hand, how a yes is used up and how content becomes a digest. The
 * store and the ledger read the time through a closure over `now`, so assigning it moves time. A
 * token goes at the first attempt to use it, while a held consent survives a take with the wrong
 * bind.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { ConfirmedSendLedger, type ConfirmedSend } from './confirmedSendLedger.ts';
import { canonicalJson, nativeSendBind, sha256Hex, sha256OfMessage } from './digests.ts';
import { IntentNonceStore, type Intent, type TokenRefusal } from './intentNonceStore.ts';

const SEND: Intent = { operationId: 'op', kind: 'send', bind: 'b' };
type Validation = [operationId: string, kind: Intent['kind'], bind?: string];

// The end itself still counts: minted at 0, a token ends at 60,000, which is accepted, and 60,001
// is refused. An absent bind matches only an absent one.
test.for<[name: string, intent: Intent, afterMs: number, validation: Validation, refusal?: TokenRefusal]>([
  ['in time', SEND, 60_000, ['op', 'send', 'b']],
  ['too late', SEND, 60_001, ['op', 'send', 'b'], 'expired'],
  ['for another operation', SEND, 0, ['other', 'send', 'b'], 'operation_mismatch'],
  ['for another kind of consent', SEND, 0, ['op', 'connected_action', 'b'], 'kind_mismatch'],
  ['for other content', SEND, 0, ['op', 'send', 'c'], 'bind_mismatch'],
  ['for no content', SEND, 0, ['op', 'send'], 'bind_mismatch'],
  ['that names no content', { operationId: 'op', kind: 'connected_action' }, 0, ['op', 'connected_action']],
  ['that names none, for some', { operationId: 'op', kind: 'send' }, 0, ['op', 'send', 'b'], 'bind_mismatch'],
])('a token is good once: %s', ([, intent, afterMs, validation, refusal]) => {
  let now = 0;
  const store = new IntentNonceStore(undefined, () => now);
  const { token } = store.mint(intent);
  now = afterMs;
  assert.deepEqual(store.validate(token, ...validation), refusal ? { ok: false, reason: refusal } : { ok: true });
  // Repeats the intent's own values, so `unknown` can come only from the first call having spent
  // the token, even where that call refused.
  const again = store.validate(token, intent.operationId, intent.kind, intent.bind);
  assert.deepEqual([again, store.size()], [{ ok: false, reason: 'unknown' }, 0]);
  assert.deepEqual(store.validate(undefined, 'op', 'send'), { ok: false, reason: 'missing' });
});

const confirmed = (change: Partial<ConfirmedSend>): ConfirmedSend => ({
  rail: 'native',
  operationId: 'op',
  bind: 'b',
  source: 'composer',
  expiresAt: 10,
  ...change,
});

test('what was confirmed is given out once and in time, and held only for what people sent by hand', () => {
  let now = 0;
  const ledger = new ConfirmedSendLedger(() => now);
  ledger.put('one', confirmed({}));
  ledger.put('two', confirmed({}));
  assert.deepEqual([ledger.take('one'), ledger.take('one'), ledger.take(undefined)], [confirmed({}), null, null]);
  now = 11;
  // The order matters: `size()` sweeps out 'two', whose end at 10 lies before 11, and `take` then
  // finds nothing.
  assert.deepEqual([ledger.size(), ledger.take('two')], [0, null]);

  const holds: [Partial<ConfirmedSend>, boolean][] = [
    [{}, true],
    [{ operationId: 'cloud', source: 'outbox', rail: 'platform' }, true],
    [{ source: 'assistant' }, false],
    [{ source: 'voice' }, false],
    [{ source: 'calendar', rail: 'calendar_write' }, false],
    [{ rail: 'resend' }, false],
  ];
  assert.deepEqual(
    holds.map(([change]) => ledger.holdForReplay(confirmed(change))),
    holds.map(([, isHeld]) => isHeld),
  );
  // The two accepted rows have different operation ids; under one id the second would replace the
  // first.
  assert.equal(ledger.heldSize(), 2);
  ledger.dropHeldForOperation('op');
  assert.deepEqual([ledger.takeHeld('op', 'b'), ledger.takeHeld('cloud', 'c')], [null, null]);
  assert.equal(ledger.takeHeld('cloud', 'b')?.rail, 'platform');
});

test('the same content has one digest, and any change another', async () => {
  // Names sort by code unit, so B (66) precedes a (97), b (98) and Ä (196). Undefined vanishes as
  // a member but becomes null in an array, where dropping it would shift the others.
  const value = { b: [1, undefined, 'ü"'], a: { y: null, x: undefined }, Ä: Number.NaN, B: true };
  assert.equal(canonicalJson(value), '{"B":true,"a":{"y":null},"b":[1,null,"ü\\""],"Ä":null}');
  assert.equal(canonicalJson(undefined), 'null');

  const payload = { accountId: 'a', draftId: 'd', fromIdentity: '', sha256: sha256Hex('x') };
  const binds = [
    nativeSendBind(payload),
    nativeSendBind(payload, 1),
    nativeSendBind(payload, 2),
    nativeSendBind({ ...payload, accountId: 'b' }),
    nativeSendBind({ ...payload, sha256: sha256Hex('y') }),
  ];
  assert.equal(new Set(binds).size, binds.length);
  // No piece may end within a character.
  const long = `x${'😀'.repeat(1_200_000)}`;
  // The x puts the first half of each pair at an odd index. A cut at 1,048,576 would follow such a
  // half at 1,048,575, so the piece ends one unit earlier.
  assert.equal(await sha256OfMessage(long), sha256Hex(long));
});
