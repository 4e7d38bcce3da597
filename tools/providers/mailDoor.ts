/** Leads connections from another network to a mail server's port, and ends them when their token has ended. */
import { connect, type Server, type Socket } from 'node:net';
import { TLSSocket } from 'node:tls';

export interface MailDoorOptions {
  port: number;
  /** For ports that speak TLS from the first byte. */
  tls?: { key: string; cert: string };
  /** What the server says before it ends a connection whose token has ended; without it, it stays open. */
  onTokenEnd(): { farewell: string } | undefined;
  endOf(token: string): Promise<number | undefined>;
  /** What the mail server says. */
  onSaid(bytes: number): void;
}

/** "user=" or "n,a=" in Base64: the beginning of what a client sends for XOAUTH2 or OAUTHBEARER. */
const TOKEN_LOGIN = /(?:dXNlcj|bixhP)[0-9A-Za-z+/=]+/;

export function openMailDoor(server: Server, { port, tls, onTokenEnd, endOf, onSaid }: MailDoorOptions) {
  const open = new Set<Socket>();
  /** For each connection that has signed in with a token. */
  const endings = new Map<Socket, () => void>();
  server.on('connection', (raw) => {
    const client = tls ? new TLSSocket(raw, { isServer: true, ...tls }) : raw;
    const target = connect(port, '127.0.0.1');
    let timer: NodeJS.Timeout | undefined;
    const end = () => {
      clearTimeout(timer);
      for (const socket of [raw, client, target]) socket.destroy();
      open.delete(client);
      endings.delete(client);
    };
    for (const socket of [raw, client, target]) socket.on('error', end).on('close', end);
    open.add(client);
    client.pipe(target).pipe(client);
    target.on('data', (said) => onSaid(said.length));

    const watch = async (token: string) => {
      const endsAtMs = await endOf(token);
      if (endsAtMs === undefined) return;
      clearTimeout(timer);
      const bidFarewell = () => {
        const last = onTokenEnd();
        if (last) client.end(last.farewell, end);
      };
      timer = setTimeout(bidFarewell, endsAtMs - Date.now());
      endings.set(client, bidFarewell);
    };
    client.on('data', (data: Buffer) => {
      const login = TOKEN_LOGIN.exec(data.toString('latin1'))?.[0] ?? '';
      const token = /Bearer ([\w.~+/=-]+)/.exec(Buffer.from(login, 'base64').toString())?.[1];
      if (token) void watch(token);
    });
  });
  return {
    endTokens: () => [...endings.values()].forEach((bidFarewell) => bidFarewell()),
    close() {
      for (const socket of open) socket.destroy();
      server.close();
    },
  };
}
