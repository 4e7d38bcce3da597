/*
 * Drives the sign-in by phone, from the first code to the renewals that follow, through the
 * runtime's own calls against a trial cloud. A test replaces functions of trial.cloud to choose
 * the answers and then moves the trial clock, because polls and renewals wait for it. A
 * replacement has to be in place before the clock reaches the request it answers. The outcome is
 * read from the results, from trial.asked, which lists the requests in order, and from the session
 * file in the trial's user data.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { createTrialSignIn, MINUTE, OFFLINE, type Say } from './trialCloud.ts';

const SESSION_FILE = 'tavren-mail-auth-session.enc';

/** Begins a link and lets the clock run until it has ended. */
async function link(trial: ReturnType<typeof createTrialSignIn>, { runtime } = trial.start()) {
  const begun = await runtime.linkBegin();
  // Not awaited yet: the wait sleeps on the trial clock and would hang here before pass could move
  // the time. Twenty minutes outlast the 600 seconds of a code, so an answer comes even when
  // nobody approves.
  const answer = runtime.linkAwait();
  await trial.pass(20 * MINUTE);
  return { begun, answer: await answer, runtime };
}

const PENDING: ReturnType<Say> = [400, { error: 'authorization_pending' }];
/**
 * Without expires_in the client assumes 900 seconds, so this still counts as a whole grant.
 */
const good = { access_token: 'a', refresh_token: 'r' };
/**
 * Answers are served in order, one per poll; asked is the number of polls until the link ends. A
 * 502 and a lost connection both count as network errors, and eight in a row end the wait. In the
 * last row the deadline lies at 600 + 5 = 605 seconds. It is checked before the five-second sleep,
 * so a last poll comes at 610, and 610 / 5 = 122.
 */
const polls: [name: string, answers: (ReturnType<Say> | 'offline')[], reason: string, asked: number][] = [
  ['an approval after a while', [PENDING, [400, { error: 'slow_down' }], [200, good]], 'ok', 3],
  ['a server that restarts meanwhile', [[502], 'offline', [200, { data: good }]], 'ok', 3],
  ['a refusal on the phone', [PENDING, [400, { error: 'access_denied' }]], 'access_denied', 2],
  ['a code that is over', [[400, { data: { error: 'expired_token' } }]], 'expired_token', 1],
  ['a cloud out of reach', Array(8).fill('offline'), 'network_exhausted', 8],
  ['half a grant', [[200, { access_token: 'a' }]], 'bad_response', 1],
  ['a blank token', [[200, { ...good, refresh_token: ' ' }]], 'bad_response', 1],
  ['another kind of token', [[200, { ...good, token_type: 'Basic' }]], 'bad_response', 1],
  ['nobody who approves', [], 'expired_token', 122],
];
test.each(polls)('a link by phone: %s', async (_name, answers, reason, asked) => {
  const trial = createTrialSignIn();
  trial.cloud.poll = (body, bearer) => {
    const answer = answers.shift() ?? PENDING;
    return answer === 'offline' ? OFFLINE(body, bearer) : answer;
  };
  // A renewal would ask for more than the link did.
  trial.cloud.refresh = OFFLINE;
  const { answer } = await link(trial);
  assert.deepEqual(answer, reason === 'ok' ? { ok: true } : { ok: false, reason });
  assert.equal(trial.asked.filter((route) => route === 'poll').length, asked);
  assert.equal(existsSync(join(trial.userData, SESSION_FILE)), reason === 'ok');
});

test('the page sees only codes, and the phone approves only this very request', async () => {
  const trial = createTrialSignIn();
  const sent: Record<string, string>[] = [];
  const { start, poll } = trial.cloud;
  // Notes the body, then hands on to the function taken out above. So sent[0] is the start and
  // sent[1] the first poll.
  trial.cloud.start = (body, bearer) => (sent.push(body), start(body, bearer));
  trial.cloud.poll = (body, bearer) => (sent.push(body), poll(body, bearer));
  const { begun, runtime } = await link(trial);
  const { user_code: userCode, match_code: matchCode, verification_uri: verificationUri } = trial.link;
  const verificationUriComplete = trial.link.verification_uri_complete;
  assert.deepEqual(begun, {
    ok: true,
    link: { userCode, matchCode, verificationUriComplete, verificationUri, expiresIn: 600 },
  });
  const challenge = createHash('sha256').update(sent[1]!['code_verifier']!).digest('base64url');
  assert.equal(sent[0]!['code_challenge'], challenge);

  // The cloud knows the device again after a sign-out.
  runtime.logout(false);
  await runtime.linkBegin();
  // The sign-out deleted the stored seed, but the device session still holds it in memory and
  // hashes the same one again.
  assert.equal(sent.at(-1)!['device_id_hash'], sent[0]!['device_id_hash']);
  assert.match(sent[0]!['device_id_hash']!, /^[\da-f]{64}$/);
});

test('a page of somebody else’s never gets to approve', async () => {
  // A host that merely begins like the right one, http in place of https, and an address whose
  // origin is the string "null".
  for (const url of [
    'https://app.tavren.example.evil.example/',
    'http://app.tavren.example/link',
    'javascript:alert(1)',
  ]) {
    for (const field of ['verification_uri', 'verification_uri_complete']) {
      const trial = createTrialSignIn();
      trial.cloud.start = () => [200, { ...trial.link, [field]: url }];
      assert.deepEqual(await trial.start().runtime.linkBegin(), { ok: false, reason: 'bad_response' });
    }
  }
});

test('a cancelled link, or one that a new one replaced, ends at once and signs nobody in', async () => {
  const trial = createTrialSignIn();
  const { runtime } = trial.start();
  await runtime.linkBegin();
  const first = runtime.linkAwait();
  await runtime.linkBegin();
  const second = runtime.linkAwait();
  await trial.settle();
  runtime.linkCancel();
  const canceled = { ok: false, reason: 'canceled' };
  assert.deepEqual(await Promise.all([first, second]), [canceled, canceled]);
  // Two starts and no poll: both waits ended within their first sleep.
  assert.deepEqual([trial.asked, trial.waiting()], [['start', 'start'], []]);
});

test('a renewed grant that can’t be saved is used and saved later; the used-up one is never shown again', async () => {
  const trial = createTrialSignIn();
  const signIn = trial.start();
  await signIn.runtime.linkBegin();
  void signIn.runtime.linkAwait();
  await trial.settle();
  await trial.pass(5000);
  trial.cipher.isAvailable = false;
  await trial.pass(14 * MINUTE);
  // A crash now leaves no used-up token for the next start.
  assert.deepEqual(
    [signIn.runtime.authState().signedIn, existsSync(join(trial.userData, SESSION_FILE))],
    [true, false],
  );
  // The second renewal has to use refresh-2, which so far lies in memory alone. No trial time
  // passes between the cipher's return and dispose, so the shutdown itself must save refresh-3 for
  // the next start.
  await trial.pass(14 * MINUTE);
  trial.cipher.isAvailable = true;
  await signIn.dispose();
  const next = createTrialSignIn(trial.userData);
  await next.start().runtime.bootstrapSession();
  const renewals = [...trial.asked, ...next.asked].filter((route) => route.startsWith('refresh'));
  assert.deepEqual(renewals, ['refresh refresh-1', 'refresh refresh-2', 'refresh refresh-3']);
});

test('a renewal that arrives after the user signed out, or in anew, changes nothing', async () => {
  const trial = createTrialSignIn();
  const { runtime } = await link(trial);
  const late = Promise.withResolvers<void>();
  const { refresh } = trial.cloud;
  trial.cloud.refresh = (async (...sent: Parameters<Say>) => {
    await late.promise;
    return refresh(...sent);
  }) as never;
  await trial.pass(14 * MINUTE);
  assert.deepEqual(await runtime.login('ann@x.example', 'right', false), {
    ok: true,
    email: 'Ann@x.example',
    remembered: false,
  });
  const token = runtime.getCurrentJwt();
  // The held renewal is answered now, when its refresh token is no longer the stored one, so its
  // tokens must be dropped.
  late.resolve();
  await trial.settle();
  assert.equal(runtime.getCurrentJwt(), token);
  runtime.logout(false);
  assert.equal(existsSync(join(trial.userData, SESSION_FILE)), false);
});
