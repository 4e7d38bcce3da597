/*
 * Checks the wording that describeLeg and testOkHeadline give for probe legs built by hand. The
 * first test compares texts and tones over a list of kinds and statuses; the second reads the
 * server names back out of the headline with a pattern.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ProbeLeg } from '../../../bridge/accounts.ts';
import { describeLeg, testOkHeadline } from './serverVerdict.ts';

const leg = (status: string, kind?: string) => ({ leg: 'incoming', status, kind }) as unknown as ProbeLeg;

test('each fault of a server has words of its own, and a certificate is never called unreachable', () => {
  // The last kind has no entry in the table of faults, so it checks that the general text differs
  // from the other six.
  const kinds = ['connect', 'tls', 'auth', 'timeout', 'protocol', 'certificate', 'something new'];
  const texts = kinds.map((kind) => describeLeg(leg('failed', kind)).text);
  assert.equal(new Set(texts).size, kinds.length);
  const certificate = describeLeg(leg('failed', 'certificate'));
  assert.match(certificate.text, /the server's certificate isn't trusted/);
  assert.doesNotMatch(certificate.text, /server name|port|reach/);
  assert.deepEqual(
    ['ok', 'not_applicable', 'inconclusive'].map((status) => describeLeg(leg(status)).tone),
    ['ok', 'warn', 'warn'],
  );
});

test('a successful test names only the servers that signed the user in', () => {
  const outgoing: ProbeLeg = { leg: 'outgoing', status: 'ok' };
  const named = (legs?: ProbeLeg[]) => testOkHeadline(legs).match(/IMAP|SMTP/g) ?? [];
  assert.deepEqual(named([leg('ok'), outgoing]), ['IMAP', 'SMTP']);
  assert.deepEqual(named([leg('inconclusive'), outgoing]), ['SMTP']);
  assert.deepEqual([...named([]), ...named()], []);
});
