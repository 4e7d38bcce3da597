/** Opens signed-in IMAP connections, with the account's trust settings and proxy. */
import { getHeapStatistics } from 'node:v8';
import { ImapFlow } from 'imapflow';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import { ServerFailure, type AccessToken, type MailTokens } from '../types.ts';
import { beginTls, CONNECT_TIMEOUT_MS, openSocket } from './connection.ts';
import { isServerError, timedOut, toServerFailure } from './failures.ts';
import { signedIn } from './signedIn.ts';

/** Everything from the first packet to the server's yes. Requests are answered within 30 seconds, so it is less. */
const SIGN_IN_TIMEOUT_MS = 22_000;
/** How long a server may say nothing while it owes an answer. */
const SILENCE_MS = 60_000;
const ALIVE_MS = 5000;
const MAX_MESSAGE_BYTES = 96 * 1024 * 1024;

/** How often the memory is looked at while a server says something, and while it is silent. */
const BUSY_LOOK_MS = 100;
const QUIET_LOOK_MS = 1000;
/** The share of its memory that the engine may use before a connection on which much arrives is given up. */
const MOST_MEMORY = 0.75;
const MUCH_BYTES = 256 * 1024;

const latestRefusals = new WeakMap<ImapFlow, Error>();

/** Why the latest command was refused, told once: the library answers many of them with `false` and logs the reason. */
export function takeRefusal(client: ImapFlow): Error | undefined {
  const refusal = latestRefusals.get(client);
  latestRefusals.delete(client);
  return refusal;
}

const tokensInUse = new WeakMap<ImapFlow, AccessToken>();

/** With what the connection was signed in, where the provider wants a token: it hangs up when that ends. */
export const tokenOf = (client: ImapFlow): AccessToken | undefined => tokensInUse.get(client);

export interface ConnectOptions {
  tokens?: MailTokens | undefined;
  /** For the one connection that the server tells of new mail while nobody asks. */
  watches?: boolean;
}

export function connectImap(
  config: AccountConfig,
  { tokens, watches = false }: ConnectOptions = {},
): Promise<ImapFlow> {
  return signedIn(tokens, async (token) => {
    const client = await connectWith(config, token, watches);
    if (token) tokensInUse.set(client, token);
    return client;
  });
}

async function connectWith(config: AccountConfig, token: AccessToken | undefined, watches: boolean): Promise<ImapFlow> {
  const { host, port, security, username, password } = config.imap;
  let client: ImapFlow | undefined;
  try {
    const socket = await openSocket(config, 'imap');
    client = new ImapFlow({
      host,
      port,
      secure: security === 'tls',
      // Without it, a server that is made to look as if it had no TLS would get the password in the clear.
      ...(security === 'starttls' ? { doSTARTTLS: true } : {}),
      auth: token ? { user: username, accessToken: token.text } : { user: username, pass: password },
      logger: {
        debug() {},
        info() {},
        error() {},
        warn({ err }: { err?: Error & { responseStatus?: string } }) {
          if (client && err?.responseStatus) latestRefusals.set(client, err);
        },
      },
      clientInfo: { name: 'Tavren Mail', version: false, vendor: false, 'support-url': false },
      transport: {
        connect: (_options, onConnect) => (setImmediate(onConnect), socket),
        upgrade: (_plain, _options, onSecure) => beginTls(socket, config, 'imap', onSecure),
      },
      connectionTimeout: CONNECT_TIMEOUT_MS,
      greetingTimeout: CONNECT_TIMEOUT_MS,
      socketTimeout: SILENCE_MS,
      maxIdleTime: 5 * 60_000,
      autoIdleDelay: 50,
      disableAutoIdle: !watches,
      qresync: true,
      maxLiteralSize: MAX_MESSAGE_BYTES,
      maxResponseSize: MAX_MESSAGE_BYTES * 1.1,
      maxLineLength: 32 * 1024 * 1024,
    });
    // A lost connection shows as "close"; the error itself reaches whoever waits for an answer.
    client.on('error', () => {});
    leaveWhenFull(client);
    await within(SIGN_IN_TIMEOUT_MS, client.connect(), host);
    return client;
  } catch (error) {
    client?.close();
    throw toServerFailure(error, host);
  }
}

/**
 * The library keeps lists whole until their end. A server that never ends one must not take the engine with it, and
 * thereby every other account.
 */
function leaveWhenFull(client: ImapFlow): void {
  let before = 0;
  let whileRoom = 0;
  let timer: NodeJS.Timeout;
  const look = () => {
    const { received } = client.stats();
    const { used_heap_size: used, heap_size_limit: limit } = getHeapStatistics();
    // Without room the engine is slow, and little arrives from one look to the next.
    if (used < limit * MOST_MEMORY) whileRoom = received;
    else if (received - whileRoom > MUCH_BYTES) return client.close();
    timer = setTimeout(look, received === before ? QUIET_LOOK_MS : BUSY_LOOK_MS).unref();
    before = received;
  };
  look();
  client.once('close', () => clearTimeout(timer));
}

/** Signs in and leaves again. */
export async function probeImap(config: AccountConfig, tokens?: MailTokens): Promise<void> {
  const client = await connectImap(config, { tokens });
  client.close();
}

export async function within<T>(limitMs: number, work: Promise<T>, host: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(timedOut(host)), limitMs);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}

export const isGoogle = (client: ImapFlow): boolean => client.capabilities.has('X-GM-EXT-1');

/** The open mailbox, or a failure where the server closed it meanwhile. */
export function openMailbox(client: ImapFlow) {
  if (!client.mailbox) throw new ServerFailure('offline', 'offline: the server closed the folder');
  return client.mailbox;
}

export async function inMailbox<T>(client: ImapFlow, path: string, work: () => Promise<T>): Promise<T> {
  const before = client.mailbox;
  const lock = await client.getMailboxLock(path);
  const wasOpen = before !== false && client.mailbox === before;
  try {
    // In a mailbox that was open already, a search finds nothing of what has come since the last command.
    if (wasOpen) await client.noop();
    return await work();
  } catch (error) {
    if (wasOpen && client.usable && isRefusal(error)) await assertSameMailbox(client, path);
    throw error;
  } finally {
    lock.release();
  }
}

const isRefusal = (error: unknown) =>
  isServerError(error) && ['refused', 'busy'].includes(toServerFailure(error, '').kind);

/**
 * Once another program has renamed a mailbox or made it anew, a connection that had it open is refused everything there.
 * That says nothing about what was asked.
 */
async function assertSameMailbox(client: ImapFlow, path: string): Promise<void> {
  const { uidValidity } = openMailbox(client);
  await client.mailboxOpen(path);
  if (openMailbox(client).uidValidity === uidValidity) return;
  throw new ServerFailure('busy', 'temporarily unavailable: another program has just changed this folder');
}

/** Whether the server still answers. */
export async function isAlive(client: ImapFlow, host: string): Promise<boolean> {
  try {
    await within(ALIVE_MS, client.noop(), host);
    return client.usable;
  } catch {
    return false;
  }
}
