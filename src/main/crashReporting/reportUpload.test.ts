/** A receiver may answer with anything: each report has an outcome, or the program could not even quit. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSecureContext, createServer } from 'node:tls';
import { afterAll, test, vi } from 'vitest';
import { makeCertificate } from '../../../tools/mailServer.ts';
import { uploadReport } from './reportUpload.ts';

const folder = mkdtempSync(join(tmpdir(), 'upload-'));
makeCertificate(folder);
const [key, cert] = ['key.pem', 'cert.pem'].map((name) => readFileSync(join(folder, name)));
// Vitest moves this call above the imports. That works because `cert` is read only when the upload
// asks for the authorities, by which time it is loaded. Without it the home-made certificate would
// be rejected.
vi.mock('../network/systemAuthorities.ts', () => ({
  systemAuthorities: async () => createSecureContext({ ca: cert }),
}));
afterAll(() => rmSync(folder, { recursive: true }));

// The last two are not HTTP responses, yet the report had already been handed over, so its fate is
// unknown and not absent.
test.each([
  ['accepted', 'HTTP/1.1 200 OK\r\n\r\nand so on'],
  ['refused', 'HTTP/1.1 307 Elsewhere\r\nLocation: https://elsewhere.example/\r\n\r\n'],
  ['absent', 'HTTP/1.1 503 Busy\r\n\r\n'],
  ['unknown', 'SSH-2.0\r\n'],
  ['unknown', 'HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: x\r\n\r\n'],
])('a report is %s after the answer %j', async (outcome, answer) => {
  // A bare TLS server, because an HTTP one could not send these broken answers. It leaves the
  // connection open, so the outcome must not wait for its end.
  const server = createServer({ key, cert }, (socket) => {
    socket.on('error', () => {});
    socket.once('data', () => socket.write(answer));
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const report = { name: 'a.dmp', dump: Buffer.from('MDMP'), fields: {} };
  const options = { compress: true, signal: new AbortController().signal };
  assert.equal(await uploadReport(`https://localhost:${port}/`, report, options), outcome);
  // Not awaited, as closing completes only when the connections have ended.
  server.close();
});
