/**
 * Proton gives nobody a way in: its users forward their mail to an address at the cloud, which keeps it on a mail server of
 * its own. The first letter links the mailbox:
 *
 *     await cloud.forwarding.forward('ann@tavren.example', 'ann@proton.me', letter);
 *     cloud.forwarding.server!.sent; // what the cloud sent for it
 */
import { appendFileSync, mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { startMailServer, type MailServer } from '../mailServer.ts';
import type { LinkedMailbox, Mailboxes } from './mailboxes.ts';
import { inEnvelope, type Routes } from './routes.ts';

const PASSWORD = 'forwarded';

export function createForwarding({ find, add }: Mailboxes, folder: string) {
  const routes: Routes = {
    'POST /api/v1/providers/proton/connect'({ person }) {
      const next_steps = ['Open the settings at Proton.', 'Forward your mail to this address.'];
      return inEnvelope({ inbound_alias: `${person.split('@')[0]}-7f3k@in.tavren.example`, next_steps });
    },
  };
  const forwarding = {
    /** From the first letter on. */
    server: undefined as MailServer | undefined,
    routes,
    async forward(person: string, address: string, letter: string): Promise<LinkedMailbox> {
      forwarding.server ??= await startMailServer({ folder: mkdtempSync(join(folder, 'forwarded-')), users: {} });
      const { server } = forwarding;
      const login = { user: address, pass: PASSWORD };
      const known = find(person, address);
      if (!known) appendFileSync(join(server.folder, 'users'), `${address}:{PLAIN}${PASSWORD}::::::\n`);
      await server.deliver(address, letter);
      return known ?? add({ person, provider: 'proton', address, mail: { server, signIn: async () => login } });
    },
  };
  return forwarding;
}
