/** An outgoing mail server that does with each letter what a test says, and counts what it got. */
import { readFileSync } from 'node:fs';
import type { AddressInfo, Socket } from 'node:net';
import { join } from 'node:path';
import { SMTPServer } from 'smtp-server';
import type { MailServer } from './mailServer.ts';

export type LetterFate =
  | 'take'
  /** It has the whole letter when the line breaks. */
  | 'take and hang up'
  /** It has the whole letter and never answers. */
  | 'take in silence'
  | { refusal: string };

export interface OutgoingServer {
  port: number;
  /** What becomes of the letters from now on. */
  fate: LetterFate;
  refusesLogins: boolean;
  /** How often anybody has tried to sign in. */
  logins: number;
  /** The subjects of all letters that it has. */
  taken: string[];
  close(): void;
}

export async function startOutgoingServer({ folder, certificatePem }: MailServer): Promise<OutgoingServer> {
  const sockets = new Set<Socket>();
  const smtp = new SMTPServer({
    secure: true,
    key: readFileSync(join(folder, 'key.pem')),
    cert: certificatePem,
    onAuth(_login, _session, accept) {
      server.logins++;
      accept(server.refusesLogins ? new Error('wrong password') : null, { user: 'alice' });
    },
    onData(stream, _session, answer) {
      const chunks: Buffer[] = [];
      stream.on('data', (chunk: Buffer) => chunks.push(chunk));
      stream.on('end', () => {
        const { fate } = server;
        if (typeof fate === 'object') return answer(Object.assign(new Error(fate.refusal), { responseCode: 554 }));
        server.taken.push(/^Subject: (.*)\r$/m.exec(Buffer.concat(chunks).toString())![1]!);
        if (fate === 'take') answer();
        if (fate === 'take and hang up') for (const socket of sockets) socket.destroy();
      });
    },
  });
  smtp.on('error', () => {});
  smtp.server.on('connection', (socket: Socket) => sockets.add(socket));
  await new Promise<void>((ready) => smtp.listen(0, '127.0.0.1', ready));
  const server: OutgoingServer = {
    port: (smtp.server.address() as AddressInfo).port,
    fate: 'take',
    refusesLogins: false,
    logins: 0,
    taken: [],
    close() {
      smtp.close();
      for (const socket of sockets) socket.destroy();
    },
  };
  return server;
}
