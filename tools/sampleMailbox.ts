/** A throw-away mail server with a mailbox full of sample mail, and the account that reads it. */
import { X509Certificate } from 'node:crypto';
import type { AccountConfig } from '../src/engine/accounts.ts';
import { accountIdForEmail } from '../src/engine/accounts.ts';
import { startMailServer, type MailServer } from './mailServer.ts';
import { fillMaildir, generateMessages, SAMPLE_OWNER } from './sampleMail.ts';

const PASSWORD = 'harbour-4471';

export async function startSampleMailbox(folder: string, messageCount: number): Promise<MailServer> {
  const server = await startMailServer({ folder, users: { [SAMPLE_OWNER.email]: PASSWORD } });
  fillMaildir(server, SAMPLE_OWNER.email.split('@')[0]!, generateMessages(messageCount));
  return server;
}

export const sampleAccount = (server: MailServer) => accountOn(server, { ...SAMPLE_OWNER, password: PASSWORD });

/** The configuration by which a user's mailbox on this server is reached, its certificate confirmed. */
export function accountOn(
  server: MailServer,
  { email, name, password }: { email: string; name: string | null; password: string },
): AccountConfig {
  const pin = new X509Certificate(server.certificatePem).fingerprint256.replaceAll(':', '').toLowerCase();
  const login = { host: server.host, username: email, password };
  return {
    account_id: accountIdForEmail(email),
    email,
    display_name: name,
    imap: { ...login, port: server.imapsPort, security: 'tls' },
    smtp: { ...login, port: server.smtpPort, security: 'starttls' },
    trust: { imap_loopback_cert_sha256: pin, smtp_loopback_cert_sha256: pin },
  };
}
