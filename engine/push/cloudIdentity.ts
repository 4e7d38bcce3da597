/** The Tavren cloud is believed here as in the main process: only with a key that the program knows. */
import { createHash, X509Certificate } from 'node:crypto';
import { checkServerIdentity, type DetailedPeerCertificate } from 'node:tls';
import { checkPins, TAVREN_API_PIN_SET } from '../../src/engine/apiPins.ts';

/** Why this server is not the one that it says it is. */
export function cloudIdentityFault(
  host: string,
  certificate: DetailedPeerCertificate,
  pinSet = TAVREN_API_PIN_SET,
): Error | undefined {
  const fault = checkServerIdentity(host, certificate);
  if (fault) return fault;
  const verdict = checkPins(pinSet, host, keysFrom(certificate), Date.now());
  return verdict.kind === 'mismatch' && verdict.enforced ? new Error(verdict.reason) : undefined;
}

/** From the server's own certificate up. Each must have signed the one below: a server can show any foreign one as well. */
function keysFrom(leaf: DetailedPeerCertificate): string[] {
  const keys: string[] = [];
  let below: X509Certificate | undefined;
  for (let each = leaf; ; each = each.issuerCertificate) {
    const certificate = new X509Certificate(each.raw);
    if (below && !below.verify(certificate.publicKey)) return keys;
    const spki = certificate.publicKey.export({ type: 'spki', format: 'der' });
    keys.push(createHash('sha256').update(spki).digest('base64'));
    // A root names itself.
    if (!each.issuerCertificate || each.issuerCertificate === each) return keys;
    below = certificate;
  }
}
