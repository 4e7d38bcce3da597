/**
 * A throw-away proxy on the loopback address. It speaks HTTP CONNECT and SOCKS5, asks for a login, leads every name to
 * this computer, and can cut all its connections as a failing network does.
 */
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';

export interface TestProxy {
  port: number;
  /** Where connections were asked to go, as "host:port". */
  destinations: string[];
  /** Drops every connection and refuses new ones, or lets them pass again. */
  setOnline(isOnline: boolean): void;
  close(): Promise<void>;
}

export async function startProxy({ username, password }: { username: string; password: string }): Promise<TestProxy> {
  // Holds both ends of each connection, those of clients and those to targets, so that `cut`
  // reaches them all. Closed sockets take themselves out.
  const sockets = new Set<Socket>();
  const destinations: string[] = [];
  let isOnline = true;

  const track = (socket: Socket) => {
    sockets.add(socket);
    // Without a listener, a reset connection would throw and take the whole process down.
    socket.on('error', () => socket.destroy());
    socket.on('close', () => sockets.delete(socket));
  };

  const join = (client: Socket, host: string, port: number, greeting: Buffer | string) => {
    destinations.push(`${host}:${port}`);
    const target = connect(port, '127.0.0.1', () => {
      client.write(greeting);
      client.pipe(target).pipe(client);
    });
    track(target);
    // When one end closes, the other goes too, so neither is left half open.
    target.on('close', () => client.destroy());
    client.on('close', () => target.destroy());
  };

  const serveHttp = (client: Socket, request: string) => {
    const [, host = '', port = ''] = /^CONNECT (.+):(\d+) HTTP/.exec(request) ?? [];
    const login = Buffer.from(`${username}:${password}`).toString('base64');
    if (!request.includes(`Proxy-Authorization: Basic ${login}\r\n`)) {
      client.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
    } else {
      join(client, host, Number(port), 'HTTP/1.1 200 OK\r\n\r\n');
    }
  };

  const serveSocks = (client: Socket) => {
    // Version 5, and method 2 of SOCKS5: login by name and password.
    client.write(Buffer.from([5, 2]));
    client.once('data', (login) => {
      // The login is a version byte, then name and password, each after its length. For "ann" and
      // "pw" the bytes are 1, 3, "ann", 2, "pw": the name is 2 to 4, the password starts at 3 + 3
      // = 6.
      const user = login.subarray(2, 2 + login[1]!);
      const isWelcome = user.toString() === username && login.subarray(3 + user.length).toString() === password;
      client.write(Buffer.from([1, isWelcome ? 0 : 1]));
      if (!isWelcome) client.end();
      client.once('data', (request) => {
        // Type 3 is a name, whose length stands in byte 4 and whose text starts at 5. An IPv4
        // address starts at 4, and its four bytes are joined with dots. The last two bytes are the
        // port.
        const isName = request[3] === 3;
        const host = isName ? request.subarray(5, -2).toString() : request.subarray(4, -2).join('.');
        join(client, host, request.readUInt16BE(request.length - 2), Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
      });
    });
  };

  const server = createServer((client) => {
    track(client);
    if (!isOnline) client.destroy();
    // The first byte tells the protocols apart: SOCKS5 opens with its version number, CONNECT with
    // a letter.
    client.once('data', (first) => (first[0] === 5 ? serveSocks(client) : serveHttp(client, first.toString())));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const cut = () => {
    for (const socket of sockets) socket.destroy();
  };
  return {
    port: (server.address() as AddressInfo).port,
    destinations,
    setOnline(next) {
      // The server goes on listening while offline, so the port stays the same; new connections
      // are accepted and dropped at once.
      isOnline = next;
      if (!next) cut();
    },
    async close() {
      // close() calls back only after the last connection has ended, so they are cut first.
      cut();
      await new Promise((done) => server.close(done));
    },
  };
}
