/*
 * Runs the `test_account` command against a mail server and a proxy started for the purpose, and
 * compares the whole answer with the expected one: a verdict for each of the two legs, or a
 * refusal without legs. Setup first makes an authority and a server certificate, because the
 * server is started with their folder and the tests need the authority's PEM and the certificate's
 * fingerprint. All tests share that one server and proxy.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { AccountConfig, AccountTrustWire } from '../../src/engine/accounts.ts';
import type { EventOf } from '../../src/engine/events.ts';
import { plainRefusals, tellRefusals } from '../../src/engine/failures.ts';
import { startMailServer, type MailServer } from '../../tools/mailServer.ts';
import { startProxy, type TestProxy } from '../../tools/proxy.ts';
import { createAccountFamily } from '../commands/accounts.ts';
import type { Engine } from '../types.ts';

const HOST = 'mail.harbour.example';
/**
 * Has the form of a SHA-256 fingerprint, 64 lowercase hex digits, so it fails by its value and not
 * by its shape.
 */
const OTHER_PIN = 'ab'.repeat(32);
/**
 * The proxy login is full of signs that mean something in a URL. `connectThrough` must encode
 * them, here to `an%40n` and `p%3Aw%2F%25`, or the proxy's address would be misread.
 */
const LOGIN = { username: 'an@n', password: 'p:w/%' };

let server: MailServer;
let proxy: TestProxy;
let authority: string;
let pin: string;

/** The server's certificate comes from an authority that only this test knows, and names the server by its host. */
beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), 'connection-'));
  const at = (name: string) => join(folder, name);
  const openssl = (...args: string[]) => execFileSync('openssl', args, { stdio: 'ignore' });
  const key = ['-newkey', 'rsa:2048', '-nodes', '-days', '2'];
  openssl('req', '-x509', ...key, '-subj', '/CN=Harbour CA', '-keyout', at('ca.key'), '-out', at('ca.pem'));
  // Leaves out `-days`, since a request has no term of its own; the signing step sets it.
  openssl('req', ...key.slice(0, 3), '-subj', `/CN=${HOST}`, '-keyout', at('key.pem'), '-out', at('request'));
  // The certificate covers this host name only, not 127.0.0.1.
  writeFileSync(at('names'), `subjectAltName=DNS:${HOST}\nbasicConstraints=CA:FALSE\n`);
  const signer = ['-CA', at('ca.pem'), '-CAkey', at('ca.key'), '-CAcreateserial', '-days', '2'];
  openssl('x509', '-req', '-in', at('request'), ...signer, '-extfile', at('names'), '-out', at('cert.pem'));
  authority = readFileSync(at('ca.pem'), 'utf8');
  // Node.js gives the fingerprint as `AB:CD:…`, while pins and markers hold it as `abcd…`.
  pin = new X509Certificate(readFileSync(at('cert.pem'))).fingerprint256.replaceAll(':', '').toLowerCase();
  server = await startMailServer({ folder });
  proxy = await startProxy(LOGIN);
});
afterAll(async () => {
  await proxy.close();
  await server.remove();
});

interface Trial {
  host?: string;
  trust?: AccountTrustWire;
  security?: 'tls' | 'starttls';
  password?: string;
  /** Without one that of the security. */
  port?: number;
}

/**
 * `security` and `port` change the incoming leg alone; the outgoing one stays on STARTTLS at its
 * usual port.
 */
async function probe({ host = '127.0.0.1', trust, security = 'starttls', password = 'pw1', port }: Trial) {
  const login = { host, username: 'alice', password, security };
  const config: AccountConfig = {
    account_id: 'acc:alice@harbour.example',
    email: 'alice@harbour.example',
    display_name: null,
    imap: { ...login, port: port ?? (security === 'tls' ? server.imapsPort : server.imapPort) },
    smtp: { ...login, port: server.smtpPort, security: 'starttls' },
    trust,
  };
  // The cast hides that this engine has nothing but an empty `noted` list, so a handler that needs
  // more of it fails here.
  const { family } = createAccountFamily({ store: { accountMail: { noted: () => [] } } } as unknown as Engine);
  const answer = await family.handlers.test_account!({ command: 'test_account', request_id: 7, config });
  return answer as EventOf<'account_probe_result'>;
}

const OK = { event: 'account_probe_result', request_id: 7, ok: true };
const bothOk = {
  ...OK,
  legs: [
    { leg: 'incoming', status: 'ok' },
    { leg: 'outgoing', status: 'ok' },
  ],
};
const bothFailed = (kind: string, detail: string) => ({
  ...OK,
  ok: false,
  legs: [
    { leg: 'incoming', status: 'failed', kind, detail },
    { leg: 'outgoing', status: 'failed', kind, detail },
  ],
  error: detail,
});

test('a server on this computer is trusted by its fingerprint alone', async () => {
  const marker = `host=127.0.0.1 sha256=${pin}`;
  const unconfirmed = `127.0.0.1 presented a certificate that nobody vouches for (invalid peer certificate: UnknownIssuer) [tavren-tofu state=unconfirmed ${marker}]`;
  const mismatch = `tls pin mismatch for 127.0.0.1: it presents another certificate than the one you trusted [tavren-tofu state=mismatch ${marker} pinned=${OTHER_PIN}]`;
  const pins = (sha256: string) => ({ imap_loopback_cert_sha256: sha256, smtp_loopback_cert_sha256: sha256 });
  for (const security of ['tls', 'starttls'] as const) {
    assert.deepEqual(await probe({ security }), bothFailed('certificate', unconfirmed));
    assert.deepEqual(await probe({ security, trust: pins(OTHER_PIN) }), bothFailed('certificate', mismatch));
    // The issuer is still unknown here; the matching pin alone makes `localCertificateFault`
    // return nothing.
    assert.deepEqual(await probe({ security, trust: pins(pin) }), bothOk);
  }
  const refusal = await probe({ trust: pins(pin), password: 'wrong' });
  assert.deepEqual(
    refusal.legs.map(({ kind }) => kind),
    ['auth', 'auth'],
  );
  // The lowercase words are the engine's, without the `auth_required: ` that `judge` puts before
  // them; the capitalised ones are the server's.
  assert.match(refusal.legs[0]!.detail!, /^authentication failed: .*Authentication failed/);
});

test('after the wrong kind of encryption the user reads which other one there is', async () => {
  // Keeps the incoming leg only, because the outgoing one fails over its unconfirmed certificate,
  // which is beside the point here.
  const told = async (trial: Trial) => plainRefusals(tellRefusals((await probe(trial)).legs.slice(0, 1)));
  const [onPlainPort, onTlsPort] = await Promise.all([
    told({ security: 'tls', port: server.imapPort }),
    told({ security: 'starttls', port: server.imapsPort }),
  ]);
  assert.deepEqual(onPlainPort, [
    'Incoming mail (IMAP): tls — no secure connection to 127.0.0.1 came about. Try STARTTLS',
  ]);
  // Client and server each wait for the other to speak first, so only a timeout ends this, hence
  // the longer limit for the test.
  assert.deepEqual(onTlsPort, ['Incoming mail (IMAP): timeout — 127.0.0.1 did not answer in time. Try TLS']);
}, 30_000);

test('a distant server needs an authority that vouches for its name, also through a proxy', async () => {
  for (const kind of ['http_connect', 'socks5'] as const) {
    const through = { proxy: { kind, host: '127.0.0.1', port: proxy.port, ...LOGIN } };
    const trust = { ...through, custom_ca_pem: authority };
    // Emptied in place, or the connections of the previous proxy kind would be counted too.
    proxy.destinations.length = 0;
    assert.deepEqual(await probe({ host: HOST, trust }), bothOk);
    // The proxy is given the name, not an address looked up beforehand. Sorting makes the order in
    // which the legs connect irrelevant.
    assert.deepEqual(proxy.destinations.sort(), [`${HOST}:${server.imapPort}`, `${HOST}:${server.smtpPort}`].sort());
    assert.deepEqual(await probe({ host: HOST, trust, security: 'tls' }), bothOk);
    const fault = (host: string, cause: string) =>
      bothFailed('certificate', `TLS handshake with ${host}: invalid peer certificate: ${cause}`);
    assert.deepEqual(await probe({ host: HOST, trust: through }), fault(HOST, 'UnknownIssuer'));
    // The authority is known this time, but its certificate is for another name.
    assert.deepEqual(await probe({ host: 'evil.example', trust }), fault('evil.example', 'NotValidForName'));
    const wrongLogin = { proxy: { ...through.proxy, password: 'other' } };
    const detail = `${HOST}: the proxy refused the connection`;
    assert.deepEqual(await probe({ host: HOST, trust: wrongLogin }), bothFailed('connect', detail));
  }
});

test('an account that cannot be run is refused before anything is sent', async () => {
  const refused = (error: string) => ({ ...OK, ok: false, legs: [], error });
  const notTls = 'provider rejected the request: plaintext connections are disabled; use TLS or STARTTLS';
  // The wording is not that of `openSocket`, so the refusal comes before a socket is asked for.
  assert.deepEqual(await probe({ security: 'none' as 'tls' }), refused(notTls));
  const trust = { pinned: pin } as AccountTrustWire;
  // Were the unknown key ignored, the answer would be an unconfirmed certificate on both legs
  // instead.
  assert.deepEqual(await probe({ trust }), refused('unknown trust setting "pinned"'));
});
