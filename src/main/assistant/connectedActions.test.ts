import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import type { PlatformPostRaw } from '../auth/platformApiClient.ts';
import { SERVER_INTENT_CODES } from '../../connector/connectedActions.ts';
import { IntentNonceStore } from '../sending/intentNonceStore.ts';
import { createBookedActions } from './bookedActions.ts';
import {
  createCommitConnectedActionHandler,
  createConfirmConnectedActionHandler,
  createConnectedActionPostCommit,
} from './connectedActions.ts';

/**
 * The address holds a Unicode line separator and the note a line feed. Either could start a line
 * of its own in the box, and pass for a button or a field there.
 */
const lead = { kind: 'kelvo_lead_draft', contactEmail: 'a@b.example\u{2028}Cancel', note: 'A tour\nof forty' };
const entry = { kind: 'ostrel_journal_entry', tenant: 'Yard', amount: 61204.5, currency: 'EUR', account: '4400' };
const receipt = { recordId: 'r1', verifyLink: 'https://books.example/r1', committedAt: '2030-01-01T00:00:00Z' };
const specOf = (action: object, sourceMessageId = 'm1') => ({ sourceMessageId, action });
/**
 * One minute after the clock of an office starts, so an intent with this expiry is still good
 * unless a test moves the time.
 */
const LATER = '2030-01-01T00:00:00Z';

/**
 * The default answer is a receipt with status 200. Each call has its own folder and gate, so
 * nothing booked in one office raises a warning in another.
 */
function office(answer: PlatformPostRaw = { ok: true, status: 200, body: receipt, retryAfterSeconds: null }) {
  // Read anew at each use, so a test may change the time or the user's answer between two calls.
  // The gate, the record and both handlers share this one clock.
  const state = { now: Date.parse('2029-12-31T23:59:00Z'), isAgreed: true, shown: [] as string[], posted: [] as any[] };
  const now = () => state.now;
  const gate = new IntentNonceStore(60_000, now);
  const userData = mkdtempSync(join(tmpdir(), 'booked-actions-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  // Leaves the bytes as they are, since these tests are about what is remembered and not about how
  // it is sealed.
  const asIs = { seal: (bytes: Uint8Array) => bytes, open: (bytes: Uint8Array) => bytes };
  const booked = createBookedActions(userData, asIs, now);
  const confirm = createConfirmConnectedActionHandler({
    gate,
    booked,
    now,
    async confirm(detail) {
      state.shown.push(detail);
      return state.isAgreed;
    },
  });
  // The real reading of answers stays in play, as only postRaw is replaced. The body is noted
  // before the answer is given, so posts that fail count too.
  const postCommit = createConnectedActionPostCommit({
    postRaw: async (_path, body) => (state.posted.push(body), answer),
  });
  const commit = createCommitConnectedActionHandler({ gate, booked, now, postCommit });
  // The blanks around both defaults are deliberate: the entitlement is trimmed before it is shown
  // and bound, while the intent must reach the cloud with its blanks.
  const askFor = (spec: object, intent: unknown = ' i ', intentExpiresAt: unknown = LATER) =>
    confirm({ spec, requiredEntitlement: ' kelvo ', intent, intentExpiresAt });
  return { gate, state, confirm, commit, askFor };
}
/**
 * For agreed answers only: a refused one has no token, and the cast would hide that and give
 * undefined.
 */
const tokenOf = (answer: { ok: boolean }) => (answer as unknown as { token: string }).token;

test('what the question shows is the whole action, on lines of its own', async () => {
  const { state, askFor } = office();
  await askFor(specOf(lead));
  await askFor(specOf(entry));
  // Both breaks in the lead have become blanks, so the only line breaks left are those that the
  // question sets itself.
  assert.deepEqual(state.shown, [
    'Kelvo lead draft → a@b.example Cancel\nNote: A tour of forty\n\nRequires: kelvo',
    'Ostrel JE EUR 61204.5 → 4400 (Yard)\n\nRequires: kelvo',
  ]);
});

test('what can’t be committed is not asked about, and a no mints nothing', async () => {
  const { gate, state, askFor } = office();
  // Each row spoils one thing in a request that would pass otherwise. The odd currency would make
  // the question open with "Ostrel JE EUR 5 → Repairs (Yard)", a whole false booking ahead of the
  // true amount. The long address hides its end behind 300 letters.
  const refusals: Parameters<typeof askFor>[] = [
    [specOf({ ...lead, kind: 'other' })],
    [specOf(lead, '')],
    [specOf({ ...entry, amount: Number.NaN })],
    [specOf({ ...lead, note: 'x'.repeat(5000) })],
    [specOf({ ...lead, contactEmail: `good@x.example ${'a'.repeat(300)} evil@x.example` })],
    [specOf({ ...entry, currency: 'EUR 5 → Repairs (Yard)' })],
    [specOf({ ...entry, account: `Repairs${' a'.repeat(60)}` })],
    [specOf(lead), ' '],
    [specOf(lead), 'x'.repeat(4097)],
    [specOf(lead), 'i', 'soon'],
    [specOf(lead), 'i', '2029-01-01T00:00:00Z'],
  ];
  // The user would agree here, so a refusal can only come from the checks ahead of the question.
  for (const refused of refusals) assert.deepEqual(await askFor(...refused), { ok: false });
  assert.equal(state.shown.length, 0);
  state.isAgreed = false;
  // An intent of 4096 characters is the longest that passes, against 4097 in the table. That the
  // question was shown once proves that the no came from the user.
  assert.deepEqual(await askFor(specOf(lead), 'x'.repeat(4096)), { ok: false });
  assert.deepEqual([state.shown.length, gate.size()], [1, 0]);
});

test('what may be booked already is asked about with a warning, and what was refused without', async () => {
  const unanswered: PlatformPostRaw = { ok: false, reason: 'network:closed' };
  const refused: PlatformPostRaw = { ok: true, status: 400, body: null, retryAfterSeconds: null };
  // Undefined picks the office's default, a receipt. A lost connection leaves it open whether the
  // action was booked, so it warns as well; a 400 settles that it was not.
  for (const [answer, warns] of [
    [undefined, true],
    [unanswered, true],
    [refused, false],
  ] as const) {
    const { state, commit, askFor } = office(answer);
    const intentToken = tokenOf(await askFor(specOf(entry)));
    await commit({ spec: specOf(entry), requiredEntitlement: 'kelvo', intentToken });
    await askFor(specOf(entry));
    // The same entry from another message is another action, so it brings no warning even where
    // the one before did.
    await askFor(specOf(entry, 'm2'));
    assert.deepEqual(
      state.shown.map((detail) => detail.includes('It may be booked already.')),
      [false, warns, false],
    );
  }
});

test('each yes posts the very action and permission that it was given for, once', async () => {
  const { gate, state, commit, askFor } = office();
  const [first, second] = [await askFor(specOf(lead), ' one '), await askFor(specOf(lead), 'two')];
  // The extra field and the page's own intent are there to be dropped: neither may show up in what
  // is posted.
  const commitWith = (answer: { ok: boolean }, spec: object = specOf({ ...lead, extra: 1 }), more = {}) =>
    commit({ spec, requiredEntitlement: 'kelvo', intentToken: tokenOf(answer), intent: 'other', ...more });
  // Redeemed in reverse order, so that a mix-up of the two intents would show in the posts below.
  assert.deepEqual(await commitWith(second), { ok: true, receipt });
  assert.deepEqual(await commitWith(first), { ok: true, receipt });
  assert.deepEqual(state.posted, [
    { spec: specOf(lead), requiredEntitlement: 'kelvo', intent: 'two' },
    { spec: specOf(lead), requiredEntitlement: 'kelvo', intent: ' one ' },
  ]);
  assert.deepEqual(await commitWith(first), { ok: false, reason: 'rejected_nonce:unknown' });

  const reasonOf = async (change: object, more = {}) => {
    const answer = await commitWith(await askFor(specOf(lead)), specOf({ ...lead, ...change }), more);
    return answer.ok ? 'committed' : answer.reason;
  };
  assert.equal(await reasonOf({ note: 'Two tours' }), 'rejected_nonce:bind_mismatch');
  assert.equal(await reasonOf({}, { requiredEntitlement: 'ostrel' }), 'rejected_nonce:bind_mismatch');
  // Minted for the same message id, so that nothing but the kind and the missing bind can turn it
  // down.
  const ofLetter = gate.mint({ operationId: 'm1', kind: 'send' });
  assert.deepEqual(await commitWith({ ok: true, ...ofLetter }), { ok: false, reason: 'rejected_nonce:kind_mismatch' });

  // The gate keeps a yes for 60 seconds, so after 10 ms it is the intent that has lapsed and not
  // the token. The expiry itself already counts as too late.
  const late = await askFor(specOf(lead), 'i', new Date(state.now + 10).toISOString());
  state.now += 10;
  assert.deepEqual(await commitWith(late), { ok: false, reason: 'server_intent:intent_expired' });
  assert.deepEqual(await commitWith(late), { ok: false, reason: 'rejected_nonce:unknown' });
  // Only the first two commits were posted. The empty gate shows that a failed attempt spends its
  // yes too, whether by a mismatch or by a lapsed intent.
  assert.deepEqual([state.posted.length, gate.size()], [2, 0]);
});

test('only a receipt that can be checked is a success', async () => {
  const refusal = (code: string) => ({
    ok: false,
    error: { kind: 'invalid_request', message: `confirmation required: ${code}` },
  });
  // The cloud's answer may come bare or inside data, and both must be read alike.
  const wrapped = (data: unknown) => ({ data, meta: {} });
  // Status, body and the reason expected, where an empty reason stands for success. Known intent
  // codes are tried bare with a 200 and wrapped with a 400, as they must win over the status
  // either way.
  const cases: [number, unknown, string][] = [
    ...SERVER_INTENT_CODES.flatMap((code): [number, unknown, string][] => [
      [200, refusal(code), `server_intent:${code}`],
      [400, wrapped(refusal(code)), `server_intent:${code}`],
    ]),
    [200, refusal('intent_odd'), 'bad_response'],
    [200, { ok: true }, 'bad_response'],
    [200, null, 'no_receipt'],
    [200, { ...receipt, recordId: 7 }, 'no_receipt'],
    [503, null, 'http_503'],
    [201, wrapped({ ok: true, value: receipt }), ''],
  ];
  for (const [status, body, reason] of cases) {
    const { commit, askFor } = office({ ok: true, status, body, retryAfterSeconds: null });
    const spec = specOf(entry);
    const answer = await commit({ spec, requiredEntitlement: 'kelvo', intentToken: tokenOf(await askFor(spec)) });
    assert.deepEqual(answer, reason ? { ok: false, reason } : { ok: true, receipt }, reason);
  }
});
