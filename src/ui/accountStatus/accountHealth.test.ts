/*
 * Follows an engine report to the words a user sees: error text gets a class, classifySyncState
 * weighs that class against the sticky record left by the report before, and
 * classifyShellFreshness shortens the resulting health to a label. Held faults and the time of the
 * last synchronisation live in that sticky record alone, so a sequence of reports means something
 * only when each result's sticky is handed to the next call. Ages are counted back from one fixed
 * NOW that is passed in, which keeps them independent of the machine's clock.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { SyncState } from '../../engine/events.ts';
import { STALE_AFTER_MS } from '../../shared/syncAge.ts';
import { classifySyncState, EMPTY_STICKY, healthSeededFromStore, toAccountHealth } from './accountHealth.ts';
import {
  classifyErrorMessage,
  stripProviderErrorPrefix,
  tlsAdvice,
  tlsFaultHost,
  tlsHeadline,
} from './errorClasses.ts';
import { classifyShellFreshness } from './freshness.ts';

const NOW = Date.UTC(2030, 0, 7, 12);
const MINUTE = 60_000;
/**
 * This prefix speaks of authentication itself. Certificate faults are wrapped in it below to prove
 * that the words behind it decide the class, not the prefix.
 */
const WRAPPED = 'authentication failed or token expired: ';

/**
 * Each key is the class expected of the messages under it, so a new case needs only a new string
 * in the right list.
 */
const errorClasses = {
  tls_error: [
    `${WRAPPED}tls pin mismatch for imap.bank.example (got ab, want cd)`,
    'network error: invalid peer certificate: UnknownIssuer',
    `${WRAPPED}tls pin: refusing to connect to imap.bank.example: pin table holds no valid pins`,
    'STARTTLS rejected: no TLS handshake with mail.example is possible',
  ],
  auth_expired: [`${WRAPPED}invalid_grant`, 'token expired', 'http_401', '401 Unauthorized', 'consent required'],
  throttled: ['Graph rate-limited (429)', '429 Too Many Requests — retry after 30s'],
  offline: ['network error: connection refused', 'connection timed out', 'network error: name or service not known'],
  config_error: [
    '',
    'provider rejected the request: mailbox not understood',
    'provider rejected the request: plaintext IMAP (ImapSecurity::None) is disabled; use TLS or STARTTLS',
  ],
};

test('an error is judged as certificate, sign-in, throttling, network or other, in this order', () => {
  // map also hands over the index and the array. classifyErrorMessage takes one parameter and
  // ignores them; a second, optional parameter there would silently receive the index here.
  const judged = Object.fromEntries(
    Object.entries(errorClasses).map(([kind, messages]) => [kind, messages.map(classifyErrorMessage)]),
  );
  // Has the same shape as judged, with each message replaced by its key, so a single comparison
  // covers all messages and a failure shows which one went astray.
  const expected = Object.fromEntries(
    Object.entries(errorClasses).map(([kind, messages]) => [kind, messages.map(() => kind)]),
  );
  assert.deepEqual(judged, expected);
});

/**
 * The words stand here without a prefix, because the test adds its own. Two rows guard the host:
 * the full stop after imap.bank.example must not reach the headline, and localhost is not named at
 * all.
 */
const headlines: [words: string, headline: string][] = [
  [
    'tls pin mismatch for imap.bank.example.',
    'The security certificate for imap.bank.example doesn’t match the one Tavren Mail trusts',
  ],
  [
    'TLS handshake with mail.example: STARTTLS rejected',
    'The mail server for mail.example refused to start an encrypted connection',
  ],
  [
    'tls pin: no peer certificate chain available for mail.example (mail-data pins expired)',
    'The mail server for mail.example presented no security certificate at all',
  ],
  [
    'TLS handshake with mail.example: invalid peer certificate: NotValidForName',
    'The security certificate for mail.example was issued for a different server name',
  ],
  [
    'TLS handshake with mail.example: invalid peer certificate: Expired',
    'The mail server’s security certificate for mail.example has expired',
  ],
  ['invalid peer certificate: UnknownIssuer', 'The security certificate isn’t from a trusted authority'],
  [
    'tls pin: could not extract SPKI for mail.example',
    'Tavren Mail couldn’t complete its certificate check for mail.example, so the connection was refused',
  ],
  ['TLS handshake with localhost: alert', 'Tavren Mail couldn’t verify the secure connection'],
];

test('a certificate fault is put into words that the connection’s own words bear out, however it was wrapped', () => {
  for (const [words, headline] of headlines) {
    // The last of the four prefixes stacks two wrappings, so stripping must go on after the first
    // one is gone.
    for (const prefix of ['', WRAPPED, 'network error: ', `${WRAPPED}network error: `]) {
      assert.equal(tlsHeadline(prefix + words), headline);
      // What remains must equal the bare words exactly, including a full stop at their end.
      assert.equal(stripProviderErrorPrefix(prefix + words), words);
    }
  }
  // Here the host is followed by a colon and a further reason, and the name has to end before that
  // colon.
  const refusal = `${WRAPPED}tls pin: refusing to connect to mail.example: unusable`;
  assert.equal(tlsFaultHost(refusal), 'mail.example');
  assert.match(tlsAdvice(refusal), /^Signing in again won’t help — .* connection to “mail\.example” can be verified\./);
});

const error = (message: string): SyncState => ({ state: 'error', message });
/**
 * map gives an array of unknown length, so the cast to a tuple promises the compiler that all four
 * names have a value. This syncing carries no progress and therefore does not count as mail that
 * arrived.
 */
const [idle, offline, connecting, syncing] = (['idle', 'offline', 'connecting', 'syncing'] as const).map((state) => ({
  state,
})) as [SyncState, SyncState, SyncState, SyncState];
const certificate = error('invalid peer certificate: UnknownIssuer');
const signIn = error('authentication failed: no such password');

test('only a provider that limits is said to do so', () => {
  // Both messages below belong to the class throttled, which a busy server shares. Only the
  // wording differs: a busy server's own words are kept, given a capital and closed with one full
  // stop.
  const messageFor = (words: string) => classifySyncState(error(words), EMPTY_STICKY, NOW).health.message;
  assert.match(messageFor('rate limited: mail.example wants to be asked less often'), /limiting sync/);
  assert.equal(
    messageFor('temporarily unavailable: mail.example cannot do this now'),
    'Temporarily unavailable: mail.example cannot do this now.',
  );
});

/**
 * kinds[i] is what must be shown after states[i], given all the states before it. In the first
 * course a progress of 0.8 still shows auth_expired; only idle clears the fault, after which the
 * same offline state is told plainly.
 */
const courses: { name: string; states: SyncState[]; kinds: string[] }[] = [
  {
    name: 'a refused sign-in is held through every retry, until a synchronisation has ended well',
    states: [signIn, offline, connecting, { state: 'syncing', progress: 0.8 }, idle, offline],
    kinds: ['auth_expired', 'auth_expired', 'auth_expired', 'auth_expired', 'connected', 'offline'],
  },
  {
    name: 'so is a certificate fault, which a later refused sign-in replaces',
    states: [certificate, offline, syncing, signIn, offline],
    kinds: ['tls_error', 'tls_error', 'tls_error', 'auth_expired', 'auth_expired'],
  },
  {
    name: 'a lost network is told as it is and does not end a held fault',
    states: [certificate, error('offline: connection refused'), connecting],
    kinds: ['tls_error', 'offline', 'tls_error'],
  },
  {
    name: 'an account without a fault connects and synchronises plainly',
    states: [connecting, syncing, { state: 'idle', message: '2 folders could not be read' }],
    kinds: ['syncing', 'syncing', 'folders_degraded'],
  },
];

for (const { name, states, kinds } of courses) {
  test(name, () => {
    // Starts anew for each course, so that no fault leaks from one into the next.
    let sticky = EMPTY_STICKY;
    const seen = states.map((state) => {
      const result = classifySyncState(state, sticky, NOW);
      // Without this hand-over the second report of the first course would read offline instead of
      // auth_expired.
      sticky = result.sticky;
      return result.health.kind;
    });
    assert.deepEqual(seen, kinds);
  });
}

test('the time of the last synchronisation comes from mail that arrived, never from an attempt', () => {
  // Looks only at the time that is carried on. By default nothing is known beforehand, so a null
  // means that the state itself added no time.
  const after = (state: SyncState, sticky = EMPTY_STICKY) => classifySyncState(state, sticky, NOW).sticky.lastSyncedAt;
  assert.deepEqual(
    [after({ state: 'syncing', progress: null }), after({ state: 'syncing', progress: 0 }), after(connecting)],
    [null, null, null],
  );
  // A progress above zero proves that something was stored, so 0.4 stamps NOW just as a finished
  // synchronisation does.
  assert.deepEqual([after({ state: 'syncing', progress: 0.4 }), after(idle)], [NOW, NOW]);
  const { sticky } = classifySyncState(certificate, EMPTY_STICKY, NOW);
  // While a fault is held, classifySyncState returns before it looks at progress, so even 0.8
  // leaves the time as it was.
  assert.equal(after({ state: 'syncing', progress: 0.8 }, sticky), null);
});

test('the shell says how old the mail is, and claims no synchronisation that it has not heard of', () => {
  // The time goes in through the prior sticky record, as it would from earlier reports. Error and
  // offline states keep it, which is how an expired session can still show an age.
  const live = (state: SyncState, lastSyncedAt: number | null) =>
    toAccountHealth('a', classifySyncState(state, { ...EMPTY_STICKY, lastSyncedAt }, NOW), NOW);
  // An idle report stamps NOW over whatever was known before, so the wanted time has to be set on
  // the finished health.
  const connected = (lastSyncedAt: number | null) => ({ ...live(idle, null), lastSyncedAt });
  const stored = (ageMs: number) => healthSeededFromStore('a', NOW - ageMs, NOW)?.health;
  // The ages probe the edges: one second below STALE_AFTER_MS is rounded down to 29m and still
  // counts as fresh, while 16 days are stale and change the wording from "Synced" to "Not synced
  // for".
  const cases: [ReturnType<typeof stored> | null, label: string, freshness: string][] = [
    [null, 'Sync unknown', 'unknown'],
    [connected(null), 'Not synced yet', 'never'],
    [connected(NOW - 2 * MINUTE), 'Synced 2m ago', 'fresh'],
    [connected(NOW - 16 * 24 * 60 * MINUTE), 'Not synced for 16d', 'stale'],
    [stored(10_000), 'Last synced 10s ago', 'fresh'],
    [stored(STALE_AFTER_MS - 1000), 'Last synced 29m ago', 'fresh'],
    [live(syncing, null), 'First sync in progress…', 'never'],
    [live(syncing, NOW - MINUTE), 'Syncing…', 'fresh'],
    [live(signIn, NOW - 2 * MINUTE), 'Session expired · 2m', 'fresh'],
    [live(offline, null), 'Offline', 'never'],
  ];
  for (const [health, label, freshness] of cases) {
    const shown = classifyShellFreshness(health, NOW);
    assert.deepEqual([shown.label, shown.freshness], [label, freshness]);
  }
  // Exactly STALE_AFTER_MS is already stale. Only the start of the label is compared, because the
  // time after it is written for the local time zone.
  assert.match(classifyShellFreshness(stored(STALE_AFTER_MS), NOW).label, /^Sync stalled since /);
  // Without a stored time there is no health at all, rather than one that claims an age.
  assert.equal(healthSeededFromStore('a', undefined, NOW), null);
});
