/** Fills in the form for a new mailbox with the keyboard alone, as far as the key that sends it. */
import type { Application } from './application.ts';
import type { MailServer } from './mailServer.ts';

type Server = Pick<MailServer, 'host' | 'imapsPort' | 'smtpPort'>;
type Owner = { email: string; password: string };

/** Begins in a window that has no mailbox yet. */
export async function fillInMailbox(application: Application, server: Server, owner: Owner): Promise<void> {
  await application.untilShown('No mailbox connected yet');
  await application.goTo('Add a mailbox');
  await application.press('Enter');
  await fillInSetup(application, server, owner);
}

/** Begins where the provider is chosen. */
export async function fillInSetup(
  application: Application,
  { host, imapsPort, smtpPort }: Server,
  { email, password }: Owner,
): Promise<void> {
  await application.untilShown('How would you like to connect?');
  await application.goTo('Other (IMAP / SMTP)');
  await application.press('Enter');
  await application.untilShown('Email address');
  await application.type(email);
  await application.goTo('App password');
  await application.type(password);
  for (const port of [imapsPort, smtpPort]) {
    await application.goTo('Server');
    await application.type(host);
    await application.goTo('Port');
    await application.type(String(port));
  }
  await application.goTo('TLS');
  await application.press('ArrowRight');
}
