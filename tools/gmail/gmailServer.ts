/**
 * A throw-away mail server that does what sets Google's apart. It stands where a Dovecot can stand, and keeps its mail in
 * memory:
 *
 *     const server = await startGmailServer({ folder, users: { 'ada@gmail.com': 'pw' } });
 *     await server.deliver('ada', letter, { labels: ['\\Inbox', 'Clients'], isImportant: true, category: 'updates' });
 *     const mailbox = server.mailbox('ada');                 // to look at, and to change as another client would
 *     mailbox.deleteFolder('Clients');
 *     server.counts.commands['UID FETCH'];
 */
import { mkdirSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { createServer as createTlsServer } from 'node:tls';
import {
  freePorts,
  makeCertificate,
  startCatcher,
  type MailServer,
  type MailServerOptions,
  type SentMail,
} from '../mailServer.ts';
import { createGoogleMailbox, type Arrival, type GoogleMailbox } from './googleMailbox.ts';
import { serveImap, type Counts, type Login } from './imapSession.ts';

export interface GmailServer extends MailServer {
  /** Without labels, it goes to the Inbox. */
  deliver(user: string, message: string | Buffer, arrival?: Arrival): Promise<void>;
  /** By the part before the "@". It is there from the first question on. */
  mailbox(user: string): GoogleMailbox;
  /** Of all connections. `Object.assign` sets single ones back. */
  counts: Counts;
}

export type GmailServerOptions = Omit<MailServerOptions, 'specialFolders'>;

export async function startGmailServer(options: GmailServerOptions): Promise<GmailServer> {
  const { folder, users = { alice: 'pw1', bob: 'pw2' }, acceptOutgoing, tokenCheckUrl } = options;
  mkdirSync(folder, { recursive: true });
  if (!existsSync(join(folder, 'cert.pem'))) makeCertificate(folder);
  const [imapPort, imapsPort, , smtpPort] = await freePorts();
  const mailboxes = new Map<string, GoogleMailbox>();
  const open = new Set<Socket>();
  let closing: (() => Promise<void>)[] = [];

  function mailbox(user: string): GoogleMailbox {
    const name = user.split('@')[0]!;
    const found = mailboxes.get(name) ?? createGoogleMailbox();
    mailboxes.set(name, found);
    return found;
  }

  async function isLogin({ user, password, token }: Login): Promise<boolean> {
    if (password !== undefined) return users[user] === password;
    if (!tokenCheckUrl || !token) return false;
    const response = await fetch(tokenCheckUrl, { method: 'POST', body: new URLSearchParams({ token }) });
    const { active, mailboxes: opened = '' } = (await response.json()) as { active: boolean; mailboxes?: string };
    return active && opened.includes(`,${user},`);
  }

  /** What leaves by this server lies in Sent Mail, whatever the client does. */
  function send(mail: SentMail, user = ''): string | undefined {
    const refusal = acceptOutgoing?.(mail);
    if (refusal === undefined) {
      mailbox(user).add(Buffer.from(mail.data, 'latin1'), { labels: ['\\Sent'], flags: ['\\Seen'] });
    }
    return refusal;
  }

  const serve = (socket: Socket) => {
    open.add(socket);
    socket.setNoDelay(true);
    socket.on('error', () => {}).on('close', () => open.delete(socket));
    const signIn = async (login: Login) => ((await isLogin(login)) ? mailbox(login.user) : undefined);
    // Whoever hangs up in mid-sentence is no fault of the server.
    serveImap(socket, { signIn, counts: server.counts }).catch((error: NodeJS.ErrnoException) => {
      if (!socket.destroyed || !error.code) throw error;
    });
  };

  const listen = async (listener: Server, port: number) => {
    await new Promise<void>((done) => listener.listen(port, '127.0.0.1', done));
    closing.push(() => new Promise((done) => listener.close(() => done())));
  };

  const server: GmailServer = {
    host: '127.0.0.1',
    imapPort,
    imapsPort,
    smtpPort,
    certificatePem: readFileSync(join(folder, 'cert.pem'), 'utf8'),
    folder,
    sent: [],
    counts: { commands: {}, sources: 0, bytes: 0 },
    mailbox,
    async deliver(user, message, arrival) {
      const text = Buffer.isBuffer(message) ? message.toString('latin1') : Buffer.from(message).toString('latin1');
      const source = Buffer.from(text.replace(/\r?\n/g, '\r\n'), 'latin1');
      mailbox(user).add(source, { labels: ['\\Inbox'], ...arrival });
    },
    async start() {
      const [key, cert] = ['key.pem', 'cert.pem'].map((name) => readFileSync(join(folder, name)));
      await listen(createServer(serve), imapPort);
      await listen(createTlsServer({ key, cert }, serve), imapsPort);
      const catcher = await startCatcher(server.sent, send, smtpPort, {
        key,
        cert,
        // Where TLS ends before this port.
        allowInsecureAuth: true,
        authMethods: ['PLAIN', 'LOGIN', 'XOAUTH2'],
        onAuth({ username: user = '', password, accessToken: token }, _, done) {
          const judge = async () => {
            const isRight = await isLogin(token === undefined ? { user, password: password ?? '' } : { user, token });
            if (isRight) done(null, { user });
            else done(new Error('Username and Password not accepted'));
          };
          void judge();
        },
      });
      closing.push(catcher.close);
    },
    async stop() {
      for (const socket of open) socket.destroy();
      await Promise.all(closing.splice(0).map((close) => close()));
    },
    async remove() {
      await server.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  await server.start();
  return server;
}
