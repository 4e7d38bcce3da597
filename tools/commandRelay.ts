/** Stands before a real mail server and decides what becomes of each command: a busy server, or a line that breaks. */
import { readFileSync } from 'node:fs';
import { connect, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { createServer } from 'node:tls';
import type { MailServer } from './mailServer.ts';

/** Nothing lets a command pass, and a text refuses it: "[INUSE] Try again". */
export type CommandFate =
  | undefined
  | 'lose'
  | 'do, and lose the answer'
  | 'do, and hang up on everybody'
  | { refusal: string }
  | { comesAfter: Promise<void> };

export interface CommandRelay {
  port: number;
  /** Is asked for each command, for example "UID MOVE 1 Archive". */
  decide(command: string): CommandFate;
  close(): Promise<void>;
}

export async function startCommandRelay(server: MailServer): Promise<CommandRelay> {
  const sockets = new Set<Socket>();
  const key = readFileSync(join(server.folder, 'key.pem'));
  const listener = createServer({ key, cert: server.certificatePem }, (client) => {
    const real = connect(server.imapPort, '127.0.0.1');
    const cut = () => [client, real].forEach((socket) => socket.destroy());
    for (const socket of [client, real]) {
      // Line by line, each would wait for the other side to take note of the one before.
      socket.setNoDelay(true);
      sockets.add(socket);
      socket.on('error', () => {});
      socket.on('close', () => (sockets.delete(socket), cut()));
    }
    let hidden: string | undefined;
    let hangUp = cut;
    let rest = '';
    client.on('data', (chunk: Buffer) => {
      const lines = (rest + chunk.toString('latin1')).split(/(?<=\r\n)/);
      rest = lines.at(-1)!.endsWith('\r\n') ? '' : lines.pop()!;
      for (const line of lines) {
        const [, tag, command] = /^(\S+) (.*)\r\n$/.exec(line) ?? [];
        const fate = command === undefined ? undefined : relay.decide(command);
        if (fate === 'lose') cut();
        else if (typeof fate === 'object' && 'refusal' in fate) client.write(`${tag} NO ${fate.refusal}\r\n`);
        else if (typeof fate === 'object') void fate.comesAfter.then(() => real.write(line, 'latin1'));
        else real.write(line, 'latin1');
        if (typeof fate === 'string') hidden = tag;
        if (fate === 'do, and hang up on everybody') hangUp = () => sockets.forEach((socket) => socket.destroy());
      }
    });
    real.on('data', (data: Buffer) => {
      if (hidden === undefined) client.write(data);
      else if (data.includes(`${hidden} `)) hangUp();
    });
  });
  await new Promise<void>((ready) => listener.listen(0, '127.0.0.1', ready));
  const relay: CommandRelay = {
    port: (listener.address() as AddressInfo).port,
    decide: () => undefined,
    async close() {
      for (const socket of sockets) socket.destroy();
      await new Promise((done) => listener.close(done));
    },
  };
  return relay;
}
