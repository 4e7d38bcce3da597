/*
 * Sends one revocation to a local HTTPS server that answers with a redirect, then compares what
 * the server heard with what the caller got. The certificate is made for this run, and the mocked
 * system authorities hand it out as the one to trust.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { afterAll, test, vi } from 'vitest';
import { makeCertificate } from '../../../tools/mailServer.ts';
import { requestRevocation } from './revocation.ts';

const folder = mkdtempSync(join(tmpdir(), 'revocation-'));
makeCertificate(folder);
const [key, cert] = ['key.pem', 'cert.pem'].map((name) => readFileSync(join(folder, name)));
// Vitest lifts this call above the imports, so the factory must not touch cert itself; the inner
// function reads it later, when a connection is made.
vi.mock('../network/systemAuthorities.ts', () => ({
  systemAuthorities: async () => createSecureContext({ ca: cert }),
}));
afterAll(() => rmSync(folder, { recursive: true }));

test('the token goes to the one address, in the body alone, and follows nobody elsewhere', async () => {
  const heard: unknown[] = [];
  const server = createServer({ key, cert }, (request, response) => {
    request.on('data', (body: Buffer) => heard.push([request.method, request.url, String(body)]));
    // A 307 asks for the same method and body again, so a client that followed it would show up as
    // a second POST in heard.
    request.on('end', () => response.writeHead(307, { location: '/elsewhere' }).end('moved'));
  });
  // Port 0 lets the system pick a free one.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const message = { method: 'POST', headers: {}, body: 'token=t' } as const;
  assert.deepEqual(await requestRevocation(`https://localhost:${port}/revoke`, message), { status: 307 });
  assert.deepEqual(heard, [['POST', '/revoke', 'token=t']]);
  server.close();
});
