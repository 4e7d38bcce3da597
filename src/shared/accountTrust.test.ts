/*
 * Checks the trust settings of an account: the record with its pins, authority and proxy, the PEM
 * file of authorities, fingerprints, loopback names and the marker that asks for trust. Tables of
 * inputs with the exact expected answer drive the tests of the record and of PEM structure, so a
 * changed wording of a reason fails here too. Most inputs are plain text made from the constants
 * at the top. Only the tests of certificate validity need real certificates, which the `openssl`
 * program creates in a temporary folder; it must be on the path, and the folder is removed at the
 * end.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, test } from 'vitest';
import type { AccountTrustWire } from '../engine/accounts.ts';
import {
  certificateSha256Hex,
  formatFingerprint,
  formatTofuMarker,
  isLoopbackLiteral,
  MAX_CREDENTIAL_BYTES,
  MAX_CUSTOM_CA_PEM_BYTES,
  normalizeFingerprint,
  parseAccountTrust,
  parsePemCertificates,
  parseTofuMarker,
  trustSummary,
  validateCustomCa,
} from './accountTrust.ts';

/**
 * 64 lowercase hex digits, the one form in which the record accepts a pin.
 */
const PIN = 'ab'.repeat(32);
const LOCAL = { imap: '127.0.0.1', smtp: 'localhost' };
/**
 * The default body is valid base64 but no certificate. That is enough wherever only the structure
 * is read, and it makes the X.509 parser fail where that is wanted.
 */
const block = (label: string, body = 'AAAA') => `-----BEGIN ${label}-----\n${body}\n-----END ${label}-----\n`;
const CERTIFICATE = block('CERTIFICATE');
const PROXY = { kind: 'socks5', host: 'proxy.example', port: 1080 } as const;
const LOGIN = { username: 'ann', password: 'secret' };

const PINS = { imap_loopback_cert_sha256: PIN, smtp_loopback_cert_sha256: PIN };
/**
 * The leading line end has to survive: the accepted answer must equal this text exactly, so
 * trimming would fail the test.
 */
const AUTHORITY = { custom_ca_pem: `\r\n${CERTIFICATE}` };
/**
 * A colon in the user name is fine for SOCKS5. The refused table has the same name under
 * `http_connect`, where it is an error.
 */
const WITH_LOGIN = { proxy: { ...PROXY, ...LOGIN, username: 'a:b' } };

/**
 * Without `trust`, the answer must not even have that key, since strict `deepEqual` tells a
 * missing key from an undefined one. Null and blank members count as absent.
 */
const accepted: { name: string; value: unknown; trust?: AccountTrustWire }[] = [
  { name: 'nothing', value: null },
  { name: 'an object without members', value: { proxy: null, custom_ca_pem: undefined } },
  { name: 'pins for servers on this computer', value: PINS, trust: PINS },
  { name: 'an authority, letter by letter', value: AUTHORITY, trust: AUTHORITY },
  {
    name: 'a proxy with blank credentials',
    value: { proxy: { ...PROXY, username: '', password: null } },
    trust: { proxy: PROXY },
  },
  { name: 'a proxy with credentials', value: WITH_LOGIN, trust: WITH_LOGIN },
];

/**
 * The start of a reason that ends with the server's kind and host, as in "IMAP server is
 * mail.example".
 */
const NOT_LOCAL = 'a certificate pin only applies to a server on this computer (127.0.0.1 / localhost); the';
const TOGETHER = 'proxy username and password must be given together';
/**
 * Each value breaks one rule, so the reason shows which check answered. `imap` replaces the local
 * server where the host matters. In the last row, 128 letters "é" take 256 bytes in UTF-8, so the
 * limit has to be measured in bytes and not in characters.
 */
const refused: { name: string; value: unknown; imap?: string; reason: string }[] = [
  { name: 'a list', value: [], reason: 'trust settings must be an object' },
  { name: 'a misspelt member', value: { pinned: PIN }, reason: 'unknown trust setting "pinned"' },
  {
    name: 'a pin in capitals',
    value: { imap_loopback_cert_sha256: PIN.toUpperCase() },
    reason: 'imap_loopback_cert_sha256 must be 64 lowercase hex characters',
  },
  {
    name: 'a pin for a remote server',
    value: { imap_loopback_cert_sha256: PIN },
    imap: 'mail.example',
    reason: `${NOT_LOCAL} IMAP server is mail.example`,
  },
  {
    name: 'a private key',
    value: { custom_ca_pem: block('PRIVATE KEY') },
    reason: 'the file contains a PRIVATE KEY block — only certificates can be imported (never a private key)',
  },
  {
    name: 'an unknown kind of proxy',
    value: { proxy: { ...PROXY, kind: 'socks4' } },
    reason: 'proxy type must be HTTP (CONNECT) or SOCKS5',
  },
  {
    name: 'a space in the proxy host',
    value: { proxy: { ...PROXY, host: 'a\u00a0b' } },
    reason: 'proxy host is not a host name or IP address',
  },
  { name: 'port 0', value: { proxy: { ...PROXY, port: 0 } }, reason: 'proxy port must be 1–65535' },
  { name: 'an unknown proxy member', value: { proxy: { ...PROXY, tls: true } }, reason: 'unknown proxy setting "tls"' },
  { name: 'a user name alone', value: { proxy: { ...PROXY, username: 'ann' } }, reason: TOGETHER },
  { name: 'a password alone', value: { proxy: { ...PROXY, password: 'secret' } }, reason: TOGETHER },
  {
    name: 'a colon that would part the login elsewhere',
    value: { proxy: { ...PROXY, ...LOGIN, kind: 'http_connect', username: 'a:b' } },
    reason: "an HTTP proxy username cannot contain ':'",
  },
  {
    name: 'a line end in the password',
    value: { proxy: { ...PROXY, ...LOGIN, password: 'a\r\nb' } },
    reason: 'proxy credentials must not contain control characters',
  },
  {
    name: 'credentials that are too long in bytes',
    value: { proxy: { ...PROXY, ...LOGIN, password: 'é'.repeat(128) } },
    reason: `proxy username and password must each be at most ${MAX_CREDENTIAL_BYTES} bytes`,
  },
];

describe('the trust record', () => {
  for (const { name, value, trust } of accepted) {
    test(`accepts ${name}`, () => {
      assert.deepEqual(parseAccountTrust(value, LOCAL), trust ? { ok: true, trust } : { ok: true });
    });
  }
  for (const { name, value, imap = LOCAL.imap, reason } of refused) {
    test(`refuses ${name}`, () => {
      // The SMTP server stays local, so a refusal for the host can only come from the IMAP side.
      assert.deepEqual(parseAccountTrust(value, { ...LOCAL, imap }), { ok: false, reason });
    });
  }

  test('keeps the stored proxy password when an edit leaves it blank', () => {
    // The user name changes along with the blank password, which shows that only the password is
    // taken from the stored record.
    const edited = { proxy: { ...PROXY, username: 'new name', password: '' } };
    const stored = { proxy: { ...PROXY, ...LOGIN } };
    // The summary drops the password but keeps the user name, so it can stand for the stored
    // record where the secret is not at hand.
    const shown = trustSummary(stored);
    assert.deepEqual(shown, { proxy: { ...PROXY, username: 'ann' } });
    const parse = (...more: [AccountTrustWire, object?]) => parseAccountTrust(edited, LOCAL, ...more);
    assert.deepEqual(parse(stored), { ok: true, trust: { proxy: { ...edited.proxy, password: 'secret' } } });
    // The summary has no password to fill in, so by default the edit counts as a user name alone.
    assert.deepEqual(parse(shown), { ok: false, reason: TOGETHER });
    // With the option the blank password is accepted and stays blank in the answer, leaving it to
    // the holder of the secret to put it in.
    assert.deepEqual(parse(shown, { blankPasswordMeansRetain: true }), { ok: true, trust: edited });
    // Whoever may change an account must not learn the password by naming a proxy of their own.
    for (const other of [{ host: 'evil.example' }, { port: 1 }]) {
      const elsewhere = { proxy: { ...edited.proxy, ...other } };
      // Same login, but another host or port: neither the stored password nor the option helps,
      // and the password has to be typed again.
      const answer = parseAccountTrust(elsewhere, LOCAL, stored, { blankPasswordMeansRetain: true });
      assert.deepEqual(answer, { ok: false, reason: TOGETHER });
    }
  });
});

/**
 * Pairs of file text and reason. Nine copies of one block count as nine, so duplicates are not
 * merged. The oversized text has no PEM block either, yet the size is the reason expected, so that
 * check must come before the structure is read.
 */
const pemFaults = [
  ['', 'the file contains no certificate'],
  ['hello', 'the CA file has text outside a PEM block'],
  ['-----BEGIN CERTIFICATE-----\nAAAA', 'the CA file has an unterminated PEM block'],
  ['-----BEGIN CERTIFICATE-----\n-----BEGIN CERTIFICATE-----', 'the CA file has a PEM block inside another'],
  ['-----END CERTIFICATE-----', 'the CA file has an END line with no BEGIN'],
  ['-----BEGIN CERTIFICATE-----\nAAAA\n-----END KEY-----', 'the CA file has mismatched BEGIN/END lines'],
  [block('CERTIFICATE', '!!!!'), 'a certificate in the file is not valid base64'],
  [block('CERTIFICATE', ''), 'a certificate in the file is not valid base64'],
  [CERTIFICATE.repeat(9), 'the CA file holds 9 certificates; the limit is 8'],
  ['x'.repeat(MAX_CUSTOM_CA_PEM_BYTES + 1), `the CA file is larger than ${MAX_CUSTOM_CA_PEM_BYTES} bytes`],
];

describe('a file of authorities', () => {
  // Created while the tests are being collected, before any hook or test runs.
  const folder = mkdtempSync(join(tmpdir(), 'authorities-'));
  // Makes a self-signed certificate, valid for two days, and returns its PEM text. `-nodes` leaves
  // the key without a passphrase, so `openssl` does not stop to ask for one.
  const make = (name: string, ...more: string[]) => {
    const file = join(folder, name);
    const args = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', '-subj', `/CN=${name}`, ...more];
    execFileSync('openssl', [...args, '-keyout', `${file}.key`, '-out', file], { stdio: 'ignore' });
    return readFileSync(file, 'utf8');
  };
  let authority = '';
  beforeAll(() => void (authority = make('Harbour CA')));
  afterAll(() => rmSync(folder, { recursive: true }));

  test('is read for its structure alone', () => {
    for (const [pem = '', reason] of pemFaults) assert.deepEqual(parsePemCertificates(pem), { ok: false, reason });
    // Blank space and CRLF between blocks are allowed, unlike the text "hello" in the table above.
    const parsed = parsePemCertificates(`${CERTIFICATE}\r\n  ${CERTIFICATE}`);
    assert.equal(parsed.ok && parsed.ders.length, 2);
  });

  test('must hold authorities that are valid now', async () => {
    const parser = (der: Uint8Array) => new X509Certificate(der);
    const { subject, validTo, validFrom, fingerprint256, raw } = new X509Certificate(authority);
    // Sound and valid now, but marked as no authority, so only that check can refuse it.
    const server = make('server', '-addext', 'basicConstraints=critical,CA:FALSE');
    // One second past the end of validity, in milliseconds. Passing the time in lets the test see
    // an expired certificate without waiting.
    const later = Date.parse(validTo) + 1000;
    assert.deepEqual(validateCustomCa(authority, parser, Date.now()), {
      ok: true,
      cas: [{ subject, validTo, fingerprint256 }],
    });
    // Numbers in the reasons start at 1 and follow the order in the file: the authority passes as
    // #1, so the server is #2.
    const faults = [
      [validateCustomCa(authority + server, parser, Date.now()), 'certificate #2 (CN=server) is not a CA certificate'],
      [
        validateCustomCa(authority, parser, later),
        `certificate #1 (CN=Harbour CA) is not valid now (valid ${validFrom} – ${validTo})`,
      ],
    ];
    for (const [answer, reason] of faults) assert.deepEqual(answer, { ok: false, reason });
    // Only the start of the reason is matched, because what follows the bracket is not fixed here.
    assert.match(JSON.stringify(validateCustomCa(CERTIFICATE, parser, 0)), /certificate #1 could not be read \(/);

    // Node's own `fingerprint256`, uppercase pairs joined by colons, serves as the independent
    // reference for the hash and the format.
    const hex = await certificateSha256Hex(new Uint8Array(raw));
    assert.equal(formatFingerprint(hex), fingerprint256);
    // Lowercase letters and spaces instead of colons lead back to the same plain hex.
    assert.equal(normalizeFingerprint(fingerprint256.toLowerCase().replaceAll(':', ' ')), hex);
    // 63 digits are refused, not padded.
    assert.equal(normalizeFingerprint(hex.slice(1)), undefined);
  });
});

test('only literal names of this computer count as local', () => {
  const local = ['127.0.0.1', '127.9.9.9', '::1', '0:0:0:0:0:0:0:1', '0::0:1', 'localhost', 'LOCALHOST'];
  const foreign = ['127.0.0.1.example.com', 'localhost.localdomain', '[::1]', ' 127.0.0.1', '10.0.0.1', ''];
  // Near misses: the unspecified address, a leading zero, an octet above 255, three parts instead
  // of four, an IPv4-mapped address, and IPv6 forms with a second "::", a zone or a stray colon.
  foreign.push('0.0.0.0', '127.0.0.01', '127.0.0.256', '127.0.1', '::ffff:127.0.0.1', '::2', '::1::', '::1%lo', ':::1');
  // Comparing the leftovers with an empty list makes a failure name the hosts that were judged
  // wrongly.
  assert.deepEqual(
    local.filter((host) => !isLoopbackLiteral(host)),
    [],
  );
  assert.deepEqual(foreign.filter(isLoopbackLiteral), []);
});

test('a marker opens a trust question only for a certificate of this computer', () => {
  const unconfirmed = { state: 'unconfirmed', host: '::1', sha256: PIN } as const;
  const mismatch = { state: 'mismatch', host: 'localhost', sha256: PIN, pinned: 'cd'.repeat(32) } as const;
  for (const marker of [unconfirmed, mismatch]) {
    // The marker is found behind other text and comes back with the same members, so formatting
    // and parsing have to change together.
    assert.deepEqual(parseTofuMarker(`it presented a certificate ${formatTofuMarker(marker)}`), marker);
  }
  // Each marker here differs from a usable one in a single point: a remote host, capitals in the
  // hash, or a mismatch without its pinned hash. The answer is undefined, not an error.
  const unusable = [
    undefined,
    'no tag',
    formatTofuMarker({ ...unconfirmed, host: 'mail.example' }),
    formatTofuMarker({ ...unconfirmed, sha256: PIN.toUpperCase() }),
    formatTofuMarker(mismatch).replace(/ pinned=\w+/, ''),
  ];
  for (const message of unusable) assert.equal(parseTofuMarker(message), undefined);
});
