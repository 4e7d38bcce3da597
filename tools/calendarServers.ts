/**
 * Two throw-away calendar servers on this computer, which do much differently: Radicale and Xandikos, with TLS and a
 * password. Programs reach them so:
 *
 *     const servers = await startCalendarServers(folder);
 *     new EngineProcess(store, { among: { command: [], environment: servers.environment } });
 *     Application.open({ userData, among: { env: servers.environment } });
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request as askPlainly } from 'node:http';
import { createServer, type Server } from 'node:https';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { endProgram, freePorts, makeCertificate, waitForPort } from './mailServer.ts';
import type { Certificates } from './providers/certificates.ts';

export interface CalendarServer {
  /** Its root: `https://localhost:PORT/`. */
  url: string;
  /** The calendar of alice, whose password is "pw1" unless `password` says otherwise. */
  calendarUrl: string;
  /** What it was asked so far, such as "PROPFIND /alice/". */
  requests(): string[];
  stop(): Promise<void>;
  /** On the same port, with all that it held. */
  start(): Promise<void>;
}

export interface CalendarServers {
  /**
   * Knows bob with "pw2" too. Files that are laid into the folder are events of alice's calendar: thousands take it minutes
   * to accept.
   */
  radicale: CalendarServer & { calendarFolder: string };
  xandikos: CalendarServer;
  certificates: Certificates;
  /** For programs that are to trust the servers. */
  environment: NodeJS.ProcessEnv;
  /** The same for this process. */
  trustHere(): void;
  stop(): Promise<void>;
  start(): Promise<void>;
  /** Ends them and deletes their folder. */
  remove(): Promise<void>;
}

/** For connections of this very process. */
export const trustCertificate = (certificate: string): void =>
  setDefaultCACertificates([...new Set([...getCACertificates('default'), certificate])]);

/** `certificates` are those of the providers, where a program is to meet both. */
export async function startCalendarServers(
  folder: string,
  { certificates, password = 'pw1' }: { certificates?: Certificates; password?: string } = {},
): Promise<CalendarServers> {
  mkdirSync(folder, { recursive: true });
  if (certificates) {
    writeFileSync(join(folder, 'key.pem'), certificates.key);
    writeFileSync(join(folder, 'cert.pem'), certificates.cert);
  } else if (!existsSync(join(folder, 'cert.pem'))) makeCertificate(folder);
  const own = {
    authorityFile: certificates?.authorityFile ?? join(folder, 'cert.pem'),
    key: readFileSync(join(folder, 'key.pem'), 'utf8'),
    cert: readFileSync(join(folder, 'cert.pem'), 'utf8'),
  };
  const [radicalePort, xandikosPort, plainPort] = await freePorts();
  const radicale = createRadicale(join(folder, 'radicale'), folder, radicalePort, { alice: password, bob: 'pw2' });
  const xandikos = createXandikos(join(folder, 'xandikos'), own, [xandikosPort, plainPort], password);
  const both = [radicale, xandikos];
  const servers: CalendarServers = {
    radicale,
    xandikos,
    certificates: own,
    environment: { ...process.env, NODE_EXTRA_CA_CERTS: own.authorityFile },
    trustHere: () => trustCertificate(readFileSync(own.authorityFile, 'utf8')),
    async start() {
      await Promise.all(both.map((server) => server.start()));
    },
    async stop() {
      await Promise.all(both.map((server) => server.stop()));
    },
    async remove() {
      await servers.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  await servers.start();
  return servers;
}

/** A program whose whole output goes into a file, until it is ended. */
function createDaemon(command: string[], log: string) {
  let running: ChildProcess | undefined;
  return {
    async start(port: number) {
      const file = openSync(log, 'a');
      running = spawn(command[0]!, command.slice(1), { stdio: ['ignore', file, file] });
      await waitForPort(port, log);
    },
    stop: () => endProgram(running),
  };
}

const RADICALE_REQUEST = /\] ([A-Z]+) request for '([^']*)'/g;

function createRadicale(
  folder: string,
  certificateFolder: string,
  port: number,
  logins: Record<string, string>,
): CalendarServers['radicale'] {
  mkdirSync(folder, { recursive: true });
  const users = join(folder, 'users');
  const config = join(folder, 'config');
  const log = join(folder, 'log');
  const entries = Object.entries(logins);
  writeFileSync(users, entries.map(([name, password]) => `${name}:${password}\n`).join(''));
  writeFileSync(
    config,
    `[server]
hosts = 127.0.0.1:${port}
ssl = True
certificate = ${join(certificateFolder, 'cert.pem')}
key = ${join(certificateFolder, 'key.pem')}
[auth]
type = htpasswd
htpasswd_filename = ${users}
htpasswd_encryption = plain
delay = 0
[storage]
filesystem_folder = ${join(folder, 'collections')}
[logging]
level = info
`,
  );
  const calendarOf = (name: string) => join(folder, 'collections', 'collection-root', name, 'calendar');
  for (const [name] of entries) {
    const calendar = calendarOf(name);
    mkdirSync(calendar, { recursive: true });
    writeFileSync(join(calendar, '.Radicale.props'), '{"tag": "VCALENDAR", "D:displayname": "Calendar"}');
  }
  const daemon = createDaemon(['radicale', '--config', config], log);
  const url = `https://localhost:${port}/`;
  return {
    url,
    calendarUrl: `${url}alice/calendar/`,
    calendarFolder: calendarOf('alice'),
    requests: () =>
      [...readFileSync(log, 'utf8').matchAll(RADICALE_REQUEST)].map(([, method, path]) => `${method} ${path}`),
    start: () => daemon.start(port),
    stop: () => daemon.stop(),
  };
}

/** It knows neither TLS nor passwords, so a door of ours stands before it. */
function createXandikos(
  folder: string,
  { key, cert }: Certificates,
  [port, plainPort]: [number, number],
  password: string,
): CalendarServer {
  mkdirSync(folder, { recursive: true });
  const command = ['xandikos', '--defaults', '--current-user-principal', '/alice/', '-d', join(folder, 'data')];
  const daemon = createDaemon([...command, '-l', '127.0.0.1', '-p', String(plainPort)], join(folder, 'log'));
  const authorization = `Basic ${btoa(`alice:${password}`)}`;
  const asked: string[] = [];
  let door: Server | undefined;
  const url = `https://localhost:${port}/`;
  return {
    url,
    calendarUrl: `${url}alice/calendars/calendar/`,
    requests: () => [...asked],
    async start() {
      await daemon.start(plainPort);
      door = createServer({ key, cert }, (request, response) => {
        const { method, url: path, headers } = request;
        asked.push(`${method} ${path}`);
        if (headers.authorization !== authorization) {
          response.writeHead(401, { 'www-authenticate': 'Basic realm="calendars"' }).end();
          return;
        }
        const inner = askPlainly({ port: plainPort, host: '127.0.0.1', method, path, headers }, (answer) => {
          response.writeHead(answer.statusCode!, answer.headers);
          answer.pipe(response);
        });
        inner.on('error', () => response.destroy());
        request.pipe(inner);
      });
      await new Promise<void>((done) => door!.listen(port, '127.0.0.1', done));
    },
    async stop() {
      door?.closeAllConnections();
      door?.close();
      await daemon.stop();
    },
  };
}
