/**
 * Google and Microsoft as a mail program meets them, at their real addresses, on this computer alone: a certified OpenID
 * provider for each, and a mail server that asks it about every token: a Dovecot for Microsoft, and for Google one that
 * knows labels. Beside them answers a stand-in for the Tavren cloud.
 * Programs reach them from a network of their own:
 *
 *     const providers = await startProviders();
 *     fork(file, args, providers.forkOptions);            // or: spawn(...) of [...providers.command, program, ...args]
 *     providers.google.identity.behaviour.tokenSeconds = 4;
 *     await providers.google.mail.deliver('alice', letter); // alice@gmail.com, or alice at any other domain
 *     await providers.close();
 *
 * A program that runs there trusts their certificates, finds the client ids in its environment, and opens links in a
 * browser that says yes (`providers.browser`). Only root can open such a network.
 */
import type { ForkOptions } from 'node:child_process';
import { chmodSync, copyFileSync, mkdirSync, mkdtempSync } from 'node:fs';
import {
  createServer as createHttpServer,
  type IncomingMessage,
  type RequestListener,
  type ServerResponse,
} from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { AddressInfo, Server } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { createStandInCloud, type StandInCloud } from '../cloud/cloud.ts';
import { FILES_ORIGIN } from '../cloud/messages.ts';
import { startGmailServer, type GmailServer } from '../gmail/gmailServer.ts';
import { startMailServer, type MailServer, type MailServerOptions } from '../mailServer.ts';

import { createBrowser, type Browser } from './browser.ts';
import { makeCertificates, type Certificates } from './certificates.ts';
import {
  authorizeUrlOfCloud,
  CLOUD_ORIGIN,
  createIdentityProvider,
  google,
  microsoft,
  type IdentityProvider,
} from './identityProvider.ts';
import { openMailDoor } from './mailDoor.ts';
import { googleSettings, type GoogleMailbox } from './googleSettings.ts';
import { microsoftSettings, type MicrosoftMailbox } from './microsoftSettings.ts';
import { openNetwork, type Network } from './network.ts';
import { createSettingsSite, type SettingsSite } from './settingsSite.ts';
import { messageIds, userFolders } from './userFolders.ts';

export interface MailProvider<Mail extends MailServer = MailServer> {
  identity: IdentityProvider;
  /** Its mailboxes go by the part before the "@". */
  mail: Mail;
  /** Ends each mail connection whose token has ended. Google does so, Microsoft does not. */
  cutsEndedTokens: boolean;
  /** Shared mailboxes, each with the addresses of those who may open it. */
  shared: Record<string, string[]>;
  /** How many bytes the mail server has said so far. */
  saidBytes: number;
  /** All that it gave out until now have ended, whatever it said then. */
  endTokens(): void;
}

export interface Providers {
  google: MailProvider<GmailServer> & { settings: SettingsSite<GoogleMailbox> };
  microsoft: MailProvider & { settings: SettingsSite<MicrosoftMailbox> };
  cloud: StandInCloud;
  /** Where programs outside of the network reach the cloud. */
  cloudUrl: string;
  browser: Browser;
  network: Network;
  /** What goes before a command line, so that the program runs among the providers, with `environment`. */
  command: string[];
  environment: NodeJS.ProcessEnv;
  forkOptions: ForkOptions;
  close(): Promise<void>;
}

const WEB = '127.0.1.1';
const GOOGLE_MAIL = '127.0.1.2';
const MICROSOFT_MAIL = '127.0.1.3';
const CLOUD = '127.0.1.4';
/** Programs refuse to fetch files from this computer's own addresses, so the host of the cloud's files has one for examples. */
const FILES = '192.0.2.1';
const GOOGLE_SITES = ['accounts.google.com', 'oauth2.googleapis.com', 'www.googleapis.com'].concat(
  ['gmail.googleapis.com', 'people.googleapis.com'], //
);
const MICROSOFT_SITES = ['login.microsoftonline.com', 'graph.microsoft.com'];
const ADDRESSES: Record<string, string> = {
  ...Object.fromEntries([...GOOGLE_SITES, ...MICROSOFT_SITES].map((name) => [name, WEB])),
  'imap.gmail.com': GOOGLE_MAIL,
  'smtp.gmail.com': GOOGLE_MAIL,
  'outlook.office365.com': MICROSOFT_MAIL,
  'smtp.office365.com': MICROSOFT_MAIL,
  [new URL(CLOUD_ORIGIN).hostname]: CLOUD,
  [new URL(FILES_ORIGIN).hostname]: FILES,
};
const SETTINGS_PATH = /^\/(?:(?:gmail\/)?v1(?:\.0)?|calendar\/v3)\//;
const MAIL_PORTS = [993, 465, 587];

export async function startProviders(): Promise<Providers> {
  const folder = mkdtempSync(join(tmpdir(), 'providers-'));
  chmodSync(folder, 0o755);
  const certificates = makeCertificates(folder, ['localhost', ...Object.keys(ADDRESSES)]);
  const network = await openNetwork(folder, ADDRESSES);
  const mailDoors = [GOOGLE_MAIL, MICROSOFT_MAIL].flatMap((address) => MAIL_PORTS.map((port) => ({ address, port })));
  const sites = [WEB, CLOUD, FILES].map((address) => ({ address, port: 443 }));
  const [web, cloudDoor, filesDoor, ...mail] = await network.listen([...sites, ...mailDoors]);

  const identities = { google: createIdentityProvider(google), microsoft: createIdentityProvider(microsoft) };
  const site = createHttpsServer(certificates, (request, response) => {
    const name = GOOGLE_SITES.includes(request.headers.host!) ? 'google' : 'microsoft';
    const isForSettings = SETTINGS_PATH.test(request.url!);
    void (isForSettings ? settings : identities)[name].callback(request, response);
  });

  const googleMail = await startMail({
    start: startGmailServer,
    identity: identities.google,
    scopes: ['https://mail.google.com/'],
    folder: join(folder, 'google'),
    certificates,
    doors: mail.slice(0, MAIL_PORTS.length),
    cutsEndedTokens: true,
  });
  const microsoftMail = await startMail({
    start: startMailServer,
    identity: identities.microsoft,
    scopes: ['https://outlook.office.com/IMAP.AccessAsUser.All', 'https://outlook.office.com/SMTP.Send'],
    folder: join(folder, 'microsoft'),
    certificates,
    doors: mail.slice(MAIL_PORTS.length),
    cutsEndedTokens: false,
  });

  const homes = {
    google: { authorizeUrl: authorizeUrlOfCloud(google), identity: identities.google, mail: googleMail.provider.mail },
    m365: {
      authorizeUrl: authorizeUrlOfCloud(microsoft),
      identity: identities.microsoft,
      mail: microsoftMail.provider.mail,
    },
  };
  const cloud = createStandInCloud(CLOUD_ORIGIN, homes, folder);
  const cloudSite = createHttpsServer(certificates, cloud.listener);
  cloudDoor!.on('connection', (socket) => {
    if (cloud.behaviour.conduct === 'gone') socket.destroy();
    // A silent one does not even agree on a cipher.
    else if (cloud.behaviour.conduct === 'silent') socket.on('error', () => socket.destroy()).resume();
    else cloudSite.emit('connection', socket);
  });
  filesDoor!.on('connection', (socket) => cloudSite.emit('connection', socket));
  const cloudOutside = await listenLocally(cloud.listener);

  const settings = {
    google: createSettingsSite(
      googleSettings((address) => googleMail.provider.mail.mailbox(address).userLabels()),
      identities.google,
      (address, caller) => address === caller,
    ),
    microsoft: createSettingsSite(
      microsoftSettings(
        (address) => userFolders(microsoftMail.provider.mail, address),
        (address) => messageIds(microsoftMail.provider.mail, address),
      ),
      identities.microsoft,
      (address, caller) => address === caller || !!microsoftMail.provider.shared[address]?.includes(caller),
    ),
  };
  web!.on('connection', (socket) => site.emit('connection', socket));

  const browserFolder = join(folder, 'browser');
  mkdirSync(browserFolder);
  const browser = createBrowser(browserFolder);
  const environment = {
    ...process.env,
    PATH: [browserFolder, process.env.PATH].join(delimiter),
    NODE_EXTRA_CA_CERTS: certificates.authorityFile,
    TAVREN_GOOGLE_CLIENT_ID: google.client.id,
    TAVREN_GOOGLE_CLIENT_SECRET: google.client.secret,
    TAVREN_M365_CLIENT_ID: microsoft.client.id,
    TAVREN_API_URL: CLOUD_ORIGIN,
    TAVREN_MAIL_PUSH_RELAY_URL: CLOUD_ORIGIN,
  };
  const { command } = network;
  return {
    google: Object.assign(googleMail.provider, { settings: settings.google }),
    microsoft: Object.assign(microsoftMail.provider, { settings: settings.microsoft }),
    cloud,
    cloudUrl: cloudOutside.url,
    browser,
    network,
    command,
    environment,
    forkOptions: { execPath: command[0]!, execArgv: [...command.slice(1), process.execPath], env: environment },
    async close() {
      await Promise.all([googleMail.close(), microsoftMail.close(), cloud.close()]);
      for (const server of [site, cloudSite]) server.closeAllConnections();
      cloudOutside.close();
      for (const door of [web, cloudDoor, filesDoor]) door!.close();
      await network.close();
    },
  };
}

interface MailStart<Mail> {
  start(options: MailServerOptions): Promise<Mail>;
  identity: IdentityProvider;
  /** A token must have one of them. */
  scopes: string[];
  folder: string;
  certificates: Certificates;
  /** For IMAP with TLS, submission with TLS, and submission with STARTTLS. */
  doors: Server[];
  cutsEndedTokens: boolean;
}

async function startMail<Mail extends MailServer>({
  start,
  identity,
  scopes,
  folder,
  certificates,
  doors,
  cutsEndedTokens,
}: MailStart<Mail>) {
  mkdirSync(folder);
  for (const name of ['key.pem', 'cert.pem']) copyFileSync(join(folder, '..', name), join(folder, name));
  const shared: MailProvider['shared'] = {};
  const check = await startTokenCheck(async (token) => {
    const holder = await identity.holder(token);
    if (!holder?.scopes.some((scope) => scopes.includes(scope))) return { active: false };
    const opened = Object.keys(shared).filter((address) => shared[address]!.includes(holder.address));
    return { active: true, mailboxes: `,${[holder.address, ...opened].join(',')},` };
  });
  const mail = await start({ folder, tokenCheckUrl: check.url });
  const endTokens = () => {
    identity.endTokens();
    for (const door of mailDoors) door.endTokens();
  };
  const provider: MailProvider<Mail> = { identity, mail, cutsEndedTokens, shared, saidBytes: 0, endTokens };
  const { key, cert } = certificates;
  const farewell = '* BYE Session expired, please login again.\r\n';
  const ways = [
    { port: mail.imapPort, tls: { key, cert } },
    { port: mail.smtpPort, tls: { key, cert } },
    { port: mail.smtpPort },
  ];
  const mailDoors = ways.map((way, index) =>
    openMailDoor(doors[index]!, {
      ...way,
      onTokenEnd: () => (provider.cutsEndedTokens && way.port === mail.imapPort ? { farewell } : undefined),
      endOf: async (token) => (await identity.holder(token))?.endsAtMs,
      onSaid: (bytes) => void (provider.saidBytes += bytes),
    }),
  );
  return {
    provider,
    async close() {
      for (const door of mailDoors) door.close();
      await mail.remove();
      check.close();
    },
  };
}

/** Where the mail server asks about tokens. */
async function startTokenCheck(answer: (token: string) => Promise<object>) {
  const respond = async (request: IncomingMessage, response: ServerResponse) => {
    const form = new URLSearchParams(await text(request));
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify(await answer(form.get('token') ?? '')));
  };
  return listenLocally((request, response) => void respond(request, response));
}

async function listenLocally(listener: RequestListener) {
  const server = createHttpServer(listener);
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
