/*
 * Checks cloudIdentityFault with real certificates, which the openssl command makes in a temporary
 * folder. Two roots share a name but not a key, and the second alone signs the leaf. The test
 * joins leaf and root by hand into the linked shape that TLS hands over, then pins one root's key
 * or the other's.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash, X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DetailedPeerCertificate } from 'node:tls';
import { afterAll, test } from 'vitest';
import type { PinSet } from '../../src/engine/apiPins.ts';
import { cloudIdentityFault } from './cloudIdentity.ts';

const HOST = 'cloud.example';
const folder = mkdtempSync(join(tmpdir(), 'cloud-identity-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Two authorities of the same name, and what the second has signed. */
function makeCertificates() {
  // Bare file names land in the folder because of cwd. A command that fails throws, with its piped
  // output in the error.
  const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];
  for (const name of ['known', 'impostor']) {
    openssl('req', '-x509', ...key, '-subj', '/CN=Root', '-keyout', `${name}.key`, '-out', `${name}.pem`);
  }
  // Without -x509 this is only a request; the next command has the impostor sign it.
  openssl('req', ...key, '-subj', `/CN=${HOST}`, '-keyout', 'leaf.key', '-out', 'leaf.csr');
  openssl('x509', '-req', '-in', 'leaf.csr', '-CA', 'impostor.pem', '-CAkey', 'impostor.key', '-out', 'leaf.pem');
  return ['known', 'impostor', 'leaf'].map((name) => new X509Certificate(readFileSync(join(folder, `${name}.pem`))));
}

test('the cloud is believed with a known key alone, which must have signed the one that it shows', () => {
  const [known, impostor, leaf] = makeCertificates() as [X509Certificate, X509Certificate, X509Certificate];
  const shown = (issuer: X509Certificate) => {
    const root = { raw: issuer.raw } as DetailedPeerCertificate;
    // Node links a self-signed root to itself, and keysFrom ends its climb on that.
    root.issuerCertificate = root;
    const names = { subject: { CN: HOST }, subjectaltname: `DNS:${HOST}` };
    return { ...names, raw: leaf.raw, issuerCertificate: root } as DetailedPeerCertificate;
  };
  const pinsOn = ({ publicKey }: X509Certificate): PinSet => {
    const spki = publicKey.export({ type: 'spki', format: 'der' });
    const spkiSha256 = createHash('sha256').update(spki).digest('base64');
    const pins = [{ spkiSha256, label: 'Root', source: 'test' }];
    return { host: HOST, owner: 'test', verifiedAt: '', enforceUntil: '2999-01-01T00:00:00Z', pins };
  };
  assert.equal(cloudIdentityFault(HOST, shown(impostor), pinsOn(impostor)), undefined);
  // The chain itself holds, but its keys are the leaf's and the impostor's, and neither is pinned.
  assert.match(cloudIdentityFault(HOST, shown(impostor), pinsOn(known))!.message, /^tls pin mismatch/);
  // The pinned root is in the chain here, yet its key did not sign the leaf, so keysFrom stops
  // before adding it.
  assert.match(cloudIdentityFault(HOST, shown(known), pinsOn(known))!.message, /^tls pin mismatch/);
  // The pins would match; the host name is checked before them and fails first.
  assert.match(cloudIdentityFault('other.example', shown(impostor), pinsOn(impostor))!.message, /does not match/);
});
