/*
 * Runs the session store against a bridge made of plain functions, so that each test decides what
 * the main process answers. A fresh session and bridge come from openSession, along with a record
 * of the authState calls and a push that plays the main process reporting a lapse. The session
 * tests act, let the answers arrive, and then compare the snapshot. A session has to be attended
 * before a push, because attending is what subscribes its listener. The last test needs no session
 * and checks only the sentences for failure reasons.
 */
import assert from 'node:assert/strict';
import { test, vi } from 'vitest';
import type { AuthState, TavrenSessionLapse } from '../../../bridge/auth.ts';
import { tavrenSignInErrorCopy } from './signInErrors.ts';
import { createTavrenSession, type SessionBridge } from './tavrenSession.ts';

const SIGNED_IN: AuthState = { signedIn: true, platformSessionUsable: true };
const lapse = (reason: TavrenSessionLapse['reason'], retrying = false): TavrenSessionLapse => ({
  rail: 'device',
  reason,
  retrying,
});
/**
 * A timer fires after the pending promise callbacks, so one turn is enough for answers that wait
 * for no timer themselves.
 */
const settle = () => new Promise((done) => setTimeout(done));

function openSession(answers: Partial<SessionBridge> = {}) {
  const calls: string[] = [];
  const listeners = new Set<(value: TavrenSessionLapse | null) => void>();
  // Taken out of the rest on purpose: left in, the spread at the end of the bridge would replace
  // the method that counts the calls.
  const { authState = async () => SIGNED_IN, ...others } = answers;
  const bridge: SessionBridge = {
    authState() {
      calls.push('authState');
      // This is the function taken from the answers, not the method around it, so nothing calls
      // itself.
      return authState();
    },
    login: async (email) => ({ ok: true, email, remembered: false }),
    logout: async () => ({ ok: true }),
    chat: async () => ({ ok: false, reason: 'not_available' }),
    linkBegin: async () => ({ ok: false, reason: 'unreachable' }),
    linkAwait: async () => ({ ok: true }),
    linkCancel: async () => ({ ok: true }),
    endChat: async () => ({ ok: true }),
    onSessionLapse(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    ...others,
  };
  const session = createTavrenSession(() => bridge);
  return {
    session,
    calls,
    push: (value: TavrenSessionLapse | null) => listeners.forEach((listener) => listener(value)),
  };
}

test('views that open together ask once, and a channel that fails signs nobody out', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  let isBroken = true;
  const { session, calls } = openSession({
    authState: async () => (isBroken ? Promise.reject(new Error('no channel')) : SIGNED_IN),
  });
  session.attend();
  // The first question is still under way here, so the second view shares its promise and only one
  // call is counted.
  session.attend();
  await settle();
  const { probed, probeFailed, signedIn } = session.snapshot();
  assert.deepEqual([calls.length, probed, probeFailed, signedIn], [1, false, true, false]);
  assert.equal(warn.mock.lastCall?.[0], '[tavren-mail][tavren-session] no channel');

  isBroken = false;
  // The failure left probed false and cleared the pending question, so the next view to open asks
  // again.
  session.attend();
  await settle();
  assert.deepEqual([calls.length, session.snapshot().signedIn, session.snapshot().probeFailed], [2, true, false]);
  isBroken = true;
  // Asking anew resets probed but not signedIn, and a rejection sets only probeFailed. The sign-in
  // known from before therefore stays.
  await session.reprobe();
  assert.equal(session.snapshot().signedIn, true);
  warn.mockRestore();
});

/**
 * The last column is the signedIn expected while the lapse stands, although authState keeps
 * answering that the user is signed in.
 */
const lapses: [name: string, standing: TavrenSessionLapse, signedIn: boolean][] = [
  ['an outage', lapse('renewal_unreachable', true), true],
  ['a refused grant', lapse('grant_rejected'), false],
  ['nothing to renew with', lapse('no_renewal_path'), false],
];

for (const [name, standing, signedIn] of lapses) {
  test(`${name} ${signedIn ? 'leaves the user signed in' : 'ends the sign-in, whatever is still kept on this device'}`, async () => {
    // A lapse can arrive in two ways, and both must end in the same state: this session pulls it
    // when first attended, the later one has it pushed after its probe has answered.
    const atStart = openSession({ sessionLapse: async () => standing });
    atStart.session.attend();
    await settle();
    const later = openSession();
    later.session.attend();
    await settle();
    later.push(standing);
    for (const { session } of [atStart, later]) {
      assert.deepEqual([session.snapshot().signedIn, session.snapshot().sessionLapse], [signedIn, standing]);
    }
    later.push(null);
    await settle();
    // The pushed null makes only the later session ask again. This one has to be told to, and
    // although its bridge would still report the lapse, asking anew does not pull it a second
    // time.
    await atStart.session.reprobe();
    for (const { session } of [atStart, later]) {
      assert.deepEqual([session.snapshot().signedIn, session.snapshot().sessionLapse], [true, null]);
    }
  });
}

test('a sign-in that the cloud has yet to take after a start is not called usable before', async () => {
  let isTaken = false;
  const { session, push } = openSession({
    authState: async () => ({ signedIn: true, platformSessionUsable: isTaken }),
  });
  session.attend();
  await settle();
  assert.deepEqual([session.snapshot().signedIn, session.snapshot().isUsable], [true, false]);
  isTaken = true;
  // A plain probe would return at once, because the first answer has set probed. The null clears
  // that and asks again.
  push(null);
  await settle();
  assert.equal(session.snapshot().isUsable, true);
});

test('a sign-out holds, also against an answer that was under way, and keeps the password unless told otherwise', async () => {
  // Stays open until the test resolves it, which lets a sign-in and a sign-out overtake the first
  // question.
  const asked = Promise.withResolvers<AuthState>();
  const forgotten: boolean[] = [];
  const { session } = openSession({
    authState: () => asked.promise,
    async logout(forget) {
      forgotten.push(forget === true);
      return { ok: true };
    },
  });
  session.attend();
  await session.login('ada@x.example', 'secret', false);
  assert.equal(session.snapshot().email, 'ada@x.example');
  await session.logout();
  // The question was asked at turn 0, and the sign-in and sign-out have moved the turn to 2. The
  // late answer no longer matches and is dropped, or it would sign the user in again.
  asked.resolve(SIGNED_IN);
  await settle();
  assert.deepEqual([session.snapshot().signedIn, session.snapshot().email], [false, null]);
  await session.logout(true);
  assert.deepEqual(forgotten, [false, true]);
});

test('a link that its user cancelled is no failure', async () => {
  let reason = 'access_denied';
  const { session } = openSession({ linkAwait: async () => ({ ok: false, reason }) });
  await session.awaitDeviceLink();
  assert.equal(session.snapshot().error, 'access_denied');
  // A cancelled link leaves the error as it was, so the earlier one must go first or the last
  // check would find it.
  session.forgetError();
  reason = 'canceled';
  await session.awaitDeviceLink();
  assert.equal(session.snapshot().error, null);
});

test('a failure is told by its kind, and never by its code', () => {
  // Only the first sentence is compared. The spaces around "server_error" are trimmed, 429 is
  // outside the 5xx range, and "network:" matches by its beginning, whatever follows.
  const told = ['http_503', 'server_error_502', ' server_error ', 'http_429', 'http_5031', 'network:ECONNRESET'].map(
    (reason) => tavrenSignInErrorCopy(reason).split('.')[0],
  );
  const [server, other] = ['Tavren had a server error', "Couldn't sign in"];
  assert.deepEqual(told, [server, server, server, other, other, 'Tavren cloud unreachable']);
});
