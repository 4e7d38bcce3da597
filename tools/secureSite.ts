/** A web server on this computer that this process trusts, for answers that no real server gives on demand. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { trustCertificate } from './calendarServers.ts';
import { makeCertificate } from './mailServer.ts';

export interface SecureSite {
  /** `https://localhost:PORT/` */
  url: string;
  /** For other programs that are to trust it. */
  certificate: string;
  /** What answers from now on. */
  listener: RequestListener;
  close(): void;
}

export async function startSecureSite({ isTrusted = true } = {}): Promise<SecureSite> {
  const folder = mkdtempSync(join(tmpdir(), 'secure-site-'));
  makeCertificate(folder);
  const [key, cert] = ['key.pem', 'cert.pem'].map((name) => readFileSync(join(folder, name), 'utf8'));
  rmSync(folder, { recursive: true });
  if (isTrusted) trustCertificate(cert!);
  const server = createServer({ key: key!, cert: cert! }, (request, response) => site.listener(request, response));
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const site: SecureSite = {
    url: `https://localhost:${(server.address() as AddressInfo).port}/`,
    certificate: cert!,
    listener: (_, response) => void response.writeHead(404).end(),
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  return site;
}
