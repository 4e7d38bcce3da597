/**
 * Stands before a real mail server and decides what becomes of each message that is put into a folder: it can be refused,
 * arrive late, or arrive without an answer. Everything else passes.
 */
import { readFileSync } from 'node:fs';
import { connect, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { createServer, type TLSSocket } from 'node:tls';
import type { MailServer } from './mailServer.ts';

export interface Upload {
  path: string;
  source: Buffer;
}

export type Fate =
  | 'take'
  | 'take without an answer'
  /** The line breaks, and the message never comes. */
  | 'lose'
  /** The line breaks, and the message comes later. */
  | { comesAfter: Promise<void> }
  | { refusal: string };

export interface UploadRelay {
  port: number;
  /** Whatever was tried, in order. */
  uploads: Upload[];
  close(): Promise<void>;
}

export async function startUploadRelay(
  server: MailServer,
  decide: (upload: Upload) => Fate | Promise<Fate>,
  /** On a slow line each piece waits for it before the server gets the next. */
  delay?: (piece: Buffer) => Promise<void>,
): Promise<UploadRelay> {
  const uploads: Upload[] = [];
  const sockets = new Set<Socket>();

  async function serve(client: TLSSocket, real: Socket): Promise<void> {
    const chunks = client.iterator({ destroyOnReturn: false }) as AsyncIterator<Buffer>;
    let input: Buffer = Buffer.alloc(0);
    /** Takes so many bytes, or a line. */
    async function take(size?: number): Promise<Buffer> {
      const pieces = [input];
      let length = input.length;
      let end = size ?? input.indexOf('\n') + 1;
      while (end === 0 || length < end) {
        const { value, done } = await chunks.next();
        if (done) throw new Error('the client is gone');
        await delay?.(value);
        if (size === undefined) end = value.includes('\n') ? length + value.indexOf('\n') + 1 : 0;
        pieces.push(value);
        length += value.length;
      }
      const all = Buffer.concat(pieces);
      input = all.subarray(end);
      return all.subarray(0, end);
    }

    let hidden: string | undefined;
    real.on('data', (data) => {
      const isHidden = hidden !== undefined && data.includes(`${hidden} OK`);
      if (isHidden) [client, real].forEach((socket) => socket.destroy());
      else if (!client.destroyed) client.write(data);
    });
    for (;;) {
      const line = (await take()).toString('latin1');
      const [, tag, path, size, plus] = /^(\S+) APPEND "?([^" ]+)"? .*\{(\d+)(\+?)\}\r\n$/.exec(line) ?? [];
      if (tag === undefined || path === undefined) {
        real.write(line, 'latin1');
        continue;
      }
      if (!plus) client.write('+ go on\r\n');
      const upload = { path, source: await take(Number(size)) };
      await take(2);
      uploads.push(upload);
      const fate = await decide(upload);
      if (typeof fate === 'object' && 'refusal' in fate) {
        client.write(`${tag} NO ${fate.refusal}\r\n`);
        continue;
      }
      if (fate !== 'take') hidden = tag;
      if (fate === 'lose' || typeof fate === 'object') client.destroy();
      if (fate === 'lose') return void real.destroy();
      if (typeof fate === 'object') await fate.comesAfter;
      real.write(line.replace(/\+?\}\r\n$/, '+}\r\n'), 'latin1');
      real.write(upload.source);
      real.write('\r\n');
      if (typeof fate === 'object') return;
    }
  }

  const key = readFileSync(join(server.folder, 'key.pem'));
  const listener = createServer({ key, cert: server.certificatePem }, (client) => {
    const real = connect(server.imapPort, '127.0.0.1');
    for (const socket of [client, real]) {
      // Line by line, each would wait for the other side to take note of the one before.
      socket.setNoDelay(true);
      sockets.add(socket);
      socket.on('error', () => {});
      socket.on('close', () => sockets.delete(socket));
    }
    real.on('close', () => client.destroy());
    serve(client, real).catch(() => real.destroy());
  });
  await new Promise<void>((ready) => listener.listen(0, '127.0.0.1', ready));
  return {
    port: (listener.address() as AddressInfo).port,
    uploads,
    async close() {
      for (const socket of sockets) socket.destroy();
      await new Promise((done) => listener.close(done));
    },
  };
}
