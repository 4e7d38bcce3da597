/**
 * A throw-away mail server on the loopback address: a real Dovecot (IMAP, IMAPS, LMTP, submission) with everything
 * in one folder, and behind its submission port a catcher that keeps what would have gone out into the world.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SMTPServer, type SMTPServerOptions } from 'smtp-server';
import { runningPrograms } from './processes.ts';
import { until } from './until.ts';

export interface SentMail {
  from: string;
  to: string[];
  data: string;
}

export interface MailServer {
  host: string;
  /** STARTTLS and plain text. */
  imapPort: number;
  imapsPort: number;
  /** Submission with STARTTLS. */
  smtpPort: number;
  certificatePem: string;
  folder: string;
  /** What the submission port accepted, in order. */
  sent: SentMail[];
  /** Hands a message to the server as another mail server would. */
  deliver(user: string, message: string | Buffer): Promise<void>;
  /** Ends the server; its mail stays, and `start` brings it back on the same ports. */
  stop(): Promise<void>;
  start(): Promise<void>;
  /** Ends the server and deletes its folder. */
  remove(): Promise<void>;
}

/** Two mailboxes exist unless `users` says otherwise: alice with pw1 and bob with pw2, both at localhost. */
export interface MailServerOptions {
  folder: string;
  users?: Record<string, string>;
  /** The paths of the folders that each mailbox has beside the Inbox, with what the server says that they are for. */
  specialFolders?: Record<string, string>;
  /** Answers each outgoing message; a refusal is the text that the server then reports. */
  acceptOutgoing?(mail: SentMail): string | undefined;
  /**
   * Takes tokens as well as passwords, and asks this address about each. It answers for a good one with the mailboxes
   * that it opens: `{ active: true, mailboxes: ',alice@example.com,team@example.com,' }`.
   */
  tokenCheckUrl?: string;
}

/** Usually it takes a quarter of a second. */
const START_WITHIN_MS = 60_000;
const SPECIAL_FOLDERS = {
  Drafts: '\\Drafts',
  Sent: '\\Sent',
  Archive: '\\Archive',
  Trash: '\\Trash',
  Junk: '\\Junk',
};
/** As Google names them. To have everything in "All Mail" is left to the test. */
export const GOOGLE_FOLDERS = {
  '[Gmail]/All Mail': '\\All',
  '[Gmail]/Drafts': '\\Drafts',
  '[Gmail]/Sent Mail': '\\Sent',
  '[Gmail]/Spam': '\\Junk',
  '[Gmail]/Trash': '\\Trash',
};

export async function startMailServer(options: MailServerOptions): Promise<MailServer> {
  const { folder, users, specialFolders = SPECIAL_FOLDERS, acceptOutgoing, tokenCheckUrl } = options;
  mkdirSync(join(folder, 'run'), { recursive: true });
  mkdirSync(join(folder, 'mail'), { recursive: true });
  const [imapPort, imapsPort, lmtpPort, smtpPort] = await freePorts();
  const sent: SentMail[] = [];
  const catcher = await startCatcher(sent, acceptOutgoing);
  if (!existsSync(join(folder, 'cert.pem'))) makeCertificate(folder);

  const logins = Object.entries(users ?? { alice: 'pw1', bob: 'pw2' });
  writeFileSync(join(folder, 'users'), logins.map(([name, password]) => `${name}:{PLAIN}${password}::::::\n`).join(''));

  const asRoot = process.getuid?.() === 0;
  // As root the server drops to "nobody" first, so root and a normal user run the same configuration.
  const user = asRoot ? 'nobody' : output('id', '-un');
  const group = output('id', '-gn', user);
  const config = join(folder, 'dovecot.conf');
  const tokens = tokenCheckUrl ? tokenLogins(folder, tokenCheckUrl) : '';
  const ports = { imapPort, imapsPort, lmtpPort, smtpPort, relayPort: catcher.port };
  writeFileSync(config, configuration({ folder, user, group, ...ports, specialFolders, tokens }));
  if (asRoot) spawnSync('chown', ['-R', `${user}:${group}`, folder]);

  let running: ChildProcess | undefined;
  const server: MailServer = {
    host: '127.0.0.1',
    imapPort,
    imapsPort,
    smtpPort,
    certificatePem: readFileSync(join(folder, 'cert.pem'), 'utf8'),
    folder,
    sent,
    deliver: (name, message) => deliver(lmtpPort, name, message),
    async start() {
      const command = ['dovecot', '-F', '-c', config];
      if (asRoot) command.unshift('setpriv', '--reuid', user, '--regid', group, '--clear-groups');
      running = spawn(command[0]!, command.slice(1), {
        stdio: 'ignore',
        env: { ...process.env, PATH: [process.env.PATH, '/usr/sbin'].join(delimiter) },
      });
      for (const port of [imapPort, imapsPort, lmtpPort, smtpPort])
        await waitForPort(port, join(folder, 'dovecot.log'));
    },
    stop: () => endProgram(running),
    async remove() {
      await server.stop();
      await catcher.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  await server.start();
  return server;
}

function output(command: string, ...args: string[]): string {
  return spawnSync(command, args, { encoding: 'utf8' }).stdout.trim();
}

/**
 * Four ports in a row that nobody listens on. They lie below those that systems hand out by themselves, or another
 * program's connection could take one before the server does.
 */
export async function freePorts(): Promise<[number, number, number, number]> {
  for (;;) {
    const first = randomInt(12_000, 32_000);
    const ports: [number, number, number, number] = [first, first + 1, first + 2, first + 3];
    const areFree = await Promise.all(ports.map(isFree));
    if (areFree.every(Boolean)) return ports;
  }
}

function isFree(port: number): Promise<boolean> {
  return new Promise((done) => {
    const server = createServer();
    server.once('error', () => done(false));
    server.listen(port, '127.0.0.1', () => server.close(() => done(true)));
  });
}

function end(pid: number): void {
  try {
    process.kill(pid, 'SIGTERM');
  } catch {
    // It has ended by itself.
  }
}

/** With what it has started: a mail server's open connections would outlive it by minutes. */
export async function endProgram(program: ChildProcess | undefined): Promise<void> {
  // One that a signal has ended has no exit code.
  if (!program || program.exitCode !== null || program.signalCode !== null) return;
  const started = [...runningPrograms()].flatMap(([pid, parent]) => (parent === program.pid ? [pid] : []));
  const ended = new Promise((done) => program.once('exit', done));
  program.kill('SIGTERM');
  await ended;
  for (const pid of started) end(pid);
  await until('all that it has started has ended', () => !started.some((pid) => runningPrograms().has(pid)));
}

export async function waitForPort(port: number, log: string): Promise<void> {
  for (const deadline = Date.now() + START_WITHIN_MS; Date.now() < deadline;) {
    const reached = await new Promise<boolean>((done) => {
      const socket = connect(port, '127.0.0.1');
      socket.once('connect', () => (socket.destroy(), done(true)));
      socket.once('error', () => done(false));
    });
    if (reached) return;
    await sleep(25);
  }
  throw new Error(`the server did not start: ${existsSync(log) ? readFileSync(log, 'utf8').slice(-2000) : 'no log'}`);
}

/** Also replaces the one that a server has, from its next start on. */
export function makeCertificate(folder: string): void {
  const names = 'subjectAltName=DNS:localhost,IP:127.0.0.1';
  const made = spawnSync(
    'openssl',
    ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '30', '-subj', '/CN=localhost', '-addext', names].concat(
      ['-keyout', join(folder, 'key.pem'), '-out', join(folder, 'cert.pem')],
    ),
  );
  if (made.status !== 0) throw new Error(`openssl made no certificate: ${made.stderr.toString()}`);
}

/** Takes mail from anybody, unless the options ask for a login. */
export async function startCatcher(
  sent: SentMail[],
  accept: ((mail: SentMail, user?: string) => string | undefined) | undefined,
  port = 0,
  options: SMTPServerOptions = { authOptional: true, disabledCommands: ['STARTTLS', 'AUTH'] },
) {
  const catcher = new SMTPServer({
    ...options,
    onData(stream, session, done) {
      const chunks: Buffer[] = [];
      stream.on('data', (chunk: Buffer) => chunks.push(chunk));
      stream.on('end', () => {
        const from = session.envelope.mailFrom;
        const mail = {
          from: from ? from.address : '',
          to: session.envelope.rcptTo.map(({ address }) => address),
          data: Buffer.concat(chunks).toString('latin1'),
        };
        const refusal = accept?.(mail, session.user);
        if (refusal === undefined) sent.push(mail);
        done(refusal === undefined ? null : Object.assign(new Error(refusal), { responseCode: 554 }));
      });
    },
  });
  // A sender that is killed in mid-sentence is no fault of the server.
  catcher.on('error', () => {});
  await new Promise<void>((done) => catcher.listen(port, '127.0.0.1', done));
  return {
    port: (catcher.server.address() as AddressInfo).port,
    close: () => new Promise<void>((done) => catcher.close(() => done())),
  };
}

async function deliver(port: number, user: string, message: string | Buffer): Promise<void> {
  const text = Buffer.isBuffer(message) ? message.toString('latin1') : message;
  const body = text.replace(/\r?\n/g, '\r\n').replace(/^\./gm, '..');
  const lines = ['LHLO localhost', 'MAIL FROM:<sender@localhost>', `RCPT TO:<${user}>`, 'DATA', `${body}\r\n.`, 'QUIT'];
  const socket = connect(port, '127.0.0.1');
  let answer = '';
  await new Promise<void>((done, fail) => {
    socket.on('error', fail);
    socket.on('end', done);
    socket.on('data', (chunk) => {
      answer += chunk.toString('latin1');
      if (!/^\d{3} .*\r\n$/m.test(answer) || !answer.endsWith('\r\n')) return;
      const code = answer.trimEnd().split('\r\n').at(-1)!;
      answer = '';
      if (!/^[23]/.test(code)) return fail(new Error(`the mail server refused a delivery: ${code}`));
      const next = lines.shift();
      if (next !== undefined) socket.write(`${next}\r\n`, Buffer.isBuffer(message) ? 'latin1' : 'utf8');
    });
  });
  socket.destroy();
}

/** The part of the configuration that has tokens checked. */
function tokenLogins(folder: string, checkUrl: string): string {
  // The server compares the token's owner with the login, which a shared mailbox cannot pass. So any owner passes, and
  // the network from which the login may come depends on the mailboxes that the token opens.
  const networks = '%{if;%{oauth2:mailboxes};*;*,%u,*;127.0.0.0/8;0.0.0.0/32}';
  const settings = [
    `introspection_url = ${checkUrl}`,
    'introspection_mode = post',
    'active_attribute = active',
    'active_value = true',
    'username_attribute = mailboxes',
    'username_format = anyone',
    `pass_attrs = allow_nets=${networks}`,
  ];
  writeFileSync(join(folder, 'tokens.conf'), `${settings.join('\n')}\n`);
  return `auth_mechanisms = plain login xoauth2 oauthbearer
passdb {
  driver = oauth2
  mechanisms = xoauth2 oauthbearer
  args = ${folder}/tokens.conf
}
`;
}

interface Configuration {
  folder: string;
  user: string;
  group: string;
  imapPort: number;
  imapsPort: number;
  lmtpPort: number;
  smtpPort: number;
  relayPort: number;
  specialFolders: Record<string, string>;
  tokens: string;
}

function configuration(options: Configuration): string {
  const { folder, user, group } = options;
  const specialFolders = Object.entries(options.specialFolders)
    .map(([path, use]) => `  mailbox "${path}" {\n    special_use = ${use}\n    auto = subscribe\n  }\n`)
    .join('');
  const listener = (name: string, port: number, more = '') =>
    `  inet_listener ${name} {\n    port = ${port}\n${more}  }\n`;
  return `base_dir = ${folder}/run
state_dir = ${folder}/run
log_path = ${folder}/dovecot.log
protocols = imap lmtp submission
listen = 127.0.0.1
default_internal_user = ${user}
default_internal_group = ${group}
default_login_user = ${user}
disable_plaintext_auth = no
auth_failure_delay = 0
mail_fsync = never
auth_mechanisms = plain login
mail_max_userip_connections = 50
ssl = yes
ssl_cert = <${folder}/cert.pem
ssl_key = <${folder}/key.pem
first_valid_uid = 1
mail_location = maildir:${folder}/mail/%n
mail_plugins = quota
passdb {
  driver = passwd-file
  mechanisms = plain login
  args = ${folder}/users
}
${options.tokens}userdb {
  driver = static
  args = uid=${user} gid=${group} home=${folder}/mail/%n allow_all_users=yes
}
plugin {
  quota = maildir:User quota
  quota_rule = *:storage=2G
}
protocol imap {
  mail_plugins = quota imap_quota
}
namespace inbox {
  inbox = yes
  separator = /
${specialFolders}}
submission_relay_host = 127.0.0.1
submission_relay_port = ${options.relayPort}
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  chroot =
${listener('imap', options.imapPort)}${listener('imaps', options.imapsPort, '    ssl = yes\n')}}
service submission-login {
  chroot =
${listener('submission', options.smtpPort)}}
service lmtp {
${listener('lmtp', options.lmtpPort)}}
`;
}
