/*
 * Checks the mail server against independent clients in both directions. A message handed over by
 * `deliver` is read back over IMAPS, then one sent through the submission port has to turn up in
 * `sent`. Both use one login and one server, which lives in a fresh temporary folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ImapFlow } from 'imapflow';
import { createTransport } from 'nodemailer';
import { test } from 'vitest';
import { startMailServer } from './mailServer.ts';

test('the throw-away server takes deliveries, serves them and catches what is sent', async () => {
  const server = await startMailServer({ folder: mkdtempSync(join(tmpdir(), 'mail-')) });
  try {
    await server.deliver('alice', 'From: bob@localhost\nSubject: Hello\n\n.dots stay\n');
    // The server's certificate is self-signed, so both clients would refuse it otherwise.
    const tls = { rejectUnauthorized: false };
    const auth = { user: 'alice', pass: 'pw1' };
    const client = new ImapFlow({ host: server.host, port: server.imapsPort, secure: true, auth, tls, logger: false });
    await client.connect();
    await client.mailboxOpen('INBOX');
    const message = await client.fetchOne('1', { source: true });
    // `deliver` turns line ends into CRLF and doubles a leading dot for the transfer; the stored
    // text must have the single dot again.
    assert.match(message ? (message.source?.toString() ?? '') : '', /Subject: Hello\r\n\r\n\.dots stay/);
    await client.logout();
    await createTransport({ host: server.host, port: server.smtpPort, auth, tls }).sendMail({
      from: 'alice@localhost',
      to: 'carol@elsewhere.example',
      subject: 'Out',
      text: 'bye',
    });
    // The exact list also shows that the earlier delivery to alice didn't count as sent.
    assert.deepEqual(
      server.sent.map(({ from, to }) => ({ from, to })),
      [{ from: 'alice@localhost', to: ['carol@elsewhere.example'] }],
    );
  } finally {
    await server.remove();
  }
});
