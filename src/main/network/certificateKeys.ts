/** Reads the public keys of a server's certificates, in the form in which pins name them. */
import { createHash, X509Certificate } from 'node:crypto';

/** Null for what is no certificate. */
export function readCertificate(certificate: Uint8Array | string): X509Certificate | null {
  try {
    return new X509Certificate(certificate);
  } catch {
    return null;
  }
}

export const spkiSha256 = ({ publicKey }: X509Certificate) =>
  createHash('sha256')
    .update(publicKey.export({ type: 'spki', format: 'der' }))
    .digest('base64');

/**
 * The keys of a chain, from the server's own certificate up. Each must have signed the one below: a server can show any
 * foreign certificate beside its own, and issuers are otherwise found by their name alone.
 */
export function keysOfChain(chain: Iterable<Uint8Array | string>): string[] {
  const keys: string[] = [];
  let below: X509Certificate | undefined;
  for (const raw of chain) {
    const certificate = readCertificate(raw);
    if (!certificate || (below && !below.verify(certificate.publicKey))) break;
    keys.push(spkiSha256(certificate));
    below = certificate;
  }
  return keys;
}
