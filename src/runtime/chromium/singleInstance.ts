/** Keeps one instance per user-data folder: the first listens on a socket there, later ones hand over and end. */
import { createHash } from 'node:crypto';
import { linkSync, lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';

/** The kernel cuts longer socket paths short. */
const LONGEST_SOCKET_PATH = 100;
const ANSWER_TIMEOUT_MS = 3000;
const LARGEST_MESSAGE = 1_000_000;

export function socketPath(userDataFolder: string, platform: NodeJS.Platform): string {
  const name = createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
  if (platform === 'win32') return `\\\\.\\pipe\\tavren-mail-${name}`;
  const path = join(userDataFolder, 'instance.sock');
  return path.length <= LONGEST_SOCKET_PATH
    ? path
    : join(tmpdir(), `tavren-mail-${process.getuid?.()}`, `${name}.sock`);
}

const identity = (path: string) => {
  const stat = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return stat && `${stat.ino}:${stat.birthtimeNs}`;
};

/** Removes the socket that a crashed instance left, and puts it back if another start has replaced it meanwhile. */
function removeStale(path: string, stale: string | undefined) {
  const aside = `${path}.${process.pid}`;
  try {
    renameSync(path, aside);
    if (identity(aside) !== stale) linkSync(aside, path);
  } catch {
    // Gone already, or replaced again: the next attempt finds out.
  }
  rmSync(aside, { force: true });
}

const TAKEN = 'taken\n';
/** Whoever hears this may start as soon as the connection closes. */
const LEAVING = 'leaving\n';

function parseArguments(text: string): string[] | undefined {
  try {
    const argv: unknown = JSON.parse(text);
    return Array.isArray(argv) && argv.every((arg) => typeof arg === 'string') ? argv : undefined;
  } catch {
    return undefined;
  }
}

function listen(path: string, onArguments: (argv: string[]) => void): Promise<InstanceLock | undefined> {
  let isLeaving = false;
  const waiting = new Set<Socket>();
  const server = createServer((socket) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('error', () => {});
    socket.on('close', () => waiting.delete(socket));
    socket.on('data', (chunk: string) => {
      text += chunk;
      if (text.length > LARGEST_MESSAGE) return void socket.destroy();
      if (!text.endsWith('\n')) return;
      if (isLeaving) {
        waiting.add(socket);
        return void socket.write(LEAVING);
      }
      const argv = parseArguments(text);
      if (!argv) return void socket.destroy();
      socket.end(TAKEN);
      onArguments(argv);
    });
  });
  return new Promise((done, fail) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? done(undefined) : fail(error),
    );
    server.listen(path, () => {
      server.unref();
      done({
        leave: () => void (isLeaving = true),
        release() {
          server.close();
          for (const socket of waiting) socket.destroy();
        },
      });
    });
  });
}

/** 'nobody' found a socket without a process, 'gone' a process that has ended or let go meanwhile. */
function handOver(path: string, argv: string[]): Promise<'taken' | 'gone' | 'nobody'> {
  return new Promise((done, fail) => {
    const socket = connect(path, () => socket.write(`${JSON.stringify(argv)}\n`));
    socket.setTimeout(ANSWER_TIMEOUT_MS, () => {
      socket.destroy();
      // It holds the socket, so it runs; it is only too busy to answer.
      done('taken');
    });
    socket.setEncoding('utf8');
    socket.on('data', (answer: string) => {
      if (answer === TAKEN) done('taken');
      else socket.setTimeout(0);
    });
    socket.on('error', (error: NodeJS.ErrnoException) => {
      if (['ECONNREFUSED', 'ENOENT'].includes(error.code ?? '')) done('nobody');
      else if (['ECONNRESET', 'EPIPE'].includes(error.code ?? '')) done('gone');
      else fail(error);
    });
    socket.on('close', () => done('gone'));
  });
}

/**
 * Among everybody's temporary files, another user may have made the folder first: to be handed the links that are
 * meant for us, and to pass for an instance that runs.
 */
function prepareFolder(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (dirname(folder) === tmpdir() && lstatSync(folder).uid !== process.getuid?.()) {
    throw new Error(`${folder} belongs to another user: please have it removed, then start again.`);
  }
}

export interface InstanceLock {
  /** This instance is about to end: from now on other starts wait for that, and then start. */
  leave(): void;
  release(): void;
}

/** Undefined when another instance runs on; it has got the arguments then. */
export async function lockInstance(
  path: string,
  argv: string[],
  onSecondStart: (argv: string[]) => void,
): Promise<InstanceLock | undefined> {
  if (!path.startsWith('\\\\')) prepareFolder(dirname(path));
  for (let attempt = 0; attempt < 20; attempt++) {
    const lock = await listen(path, onSecondStart);
    if (lock) return lock;
    const found = identity(path);
    const answer = await handOver(path, argv);
    if (answer === 'taken') return undefined;
    if (answer === 'nobody') removeStale(path, found);
  }
  throw new Error(`Another start of the application keeps replacing ${path}`);
}
