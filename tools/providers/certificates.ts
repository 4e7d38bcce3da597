/** A certificate authority that only a test believes, and one certificate of it for all names. */
import { spawnSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Certificates {
  /**
   * A path, for programs that want a file of authorities to believe, while `key` and `cert` hold
   * the PEM text itself.
   */
  authorityFile: string;
  key: string;
  cert: string;
}

/** Leaves `key.pem` and `cert.pem` in the folder. */
export function makeCertificates(folder: string, names: string[]): Certificates {
  const file = (name: string) => join(folder, name);
  const openssl = (...args: string[]) => {
    // spawnSync does not throw when the command fails. The status is null if openssl could not
    // start, which also ends here.
    const made = spawnSync('openssl', args, { encoding: 'utf8' });
    if (made.status !== 0) throw new Error(`openssl made no certificate: ${made.stderr}`);
  };
  const newKey = ['-newkey', 'rsa:2048', '-nodes', '-days', '30'];
  openssl('req', '-x509', ...newKey, '-subj', '/CN=Test authority', '-keyout', file('ca.key'), '-out', file('ca.pem'));
  // For a.test and b.test this writes subjectAltName=DNS:a.test,DNS:b.test. Clients compare the
  // host with this list.
  writeFileSync(file('names'), `subjectAltName=${names.map((name) => `DNS:${name}`).join(',')}`);
  openssl(
    'req',
    ...newKey.slice(0, 3),
    '-subj',
    `/CN=${names[0]}`,
    '-keyout',
    file('key.pem'),
    '-out',
    file('csr.pem'),
  );
  // The names are given at signing, because the request does not carry them.
  const signing = ['-CA', file('ca.pem'), '-CAkey', file('ca.key'), '-CAcreateserial', '-extfile', file('names')];
  openssl('x509', '-req', '-days', '30', '-in', file('csr.pem'), ...signing, '-out', file('cert.pem'));
  return {
    authorityFile: file('ca.pem'),
    key: readFileSync(file('key.pem'), 'utf8'),
    cert: readFileSync(file('cert.pem'), 'utf8'),
  };
}
