/** A connection to the message bus of the user's Linux session, opened when it is first needed and again after it broke. */
import { existsSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { join } from 'node:path';
import { decodeMessage, encodeMessage, type BusMessage } from './wire.ts';

const ANSWER_MS = 10_000;

const BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interfaceName: 'org.freedesktop.DBus',
};

export type BusCall = Required<Pick<BusMessage, 'destination' | 'path' | 'interfaceName' | 'member'>> &
  Partial<Pick<BusMessage, 'signature' | 'body'>>;
export type BusSignal = Required<Pick<BusMessage, 'path' | 'interfaceName' | 'member'>> &
  Partial<Pick<BusMessage, 'signature' | 'body'>>;

export interface SessionBus {
  /** The answer; rejects when the bus or the one who is called refuses, is missing or stays silent. */
  call(call: BusCall): Promise<BusMessage>;
  emit(signal: BusSignal): Promise<void>;
  /** Signals that match the rule, on every connection that is opened from now on. */
  listen(rule: string, listener: (signal: BusMessage) => void): void;
}

/** Where the socket lies: a path, or a name that begins with a zero and lies in no folder. */
export function busSocketPath(env: NodeJS.ProcessEnv): string | undefined {
  for (const address of (env['DBUS_SESSION_BUS_ADDRESS'] ?? '').split(';')) {
    if (!address.startsWith('unix:')) continue;
    const values = new Map(
      address
        .slice('unix:'.length)
        .split(',')
        .map((pair) => [pair.slice(0, pair.indexOf('=')), decodeURIComponent(pair.slice(pair.indexOf('=') + 1))]),
    );
    const [path, abstract] = [values.get('path'), values.get('abstract')];
    if (path !== undefined) return path;
    if (abstract !== undefined) return `\0${abstract}`;
  }
  const usual = join(env['XDG_RUNTIME_DIR'] ?? `/run/user/${process.getuid?.() ?? 0}`, 'bus');
  return existsSync(usual) ? usual : undefined;
}

interface Connection {
  send(message: Omit<BusMessage, 'serial'>): number;
  answerTo(serial: number): Promise<BusMessage>;
}

export function createSessionBus(env: NodeJS.ProcessEnv): SessionBus {
  const listeners = new Map<string, (signal: BusMessage) => void>();
  let connection: Promise<Connection> | undefined;

  function open(): Promise<Connection> {
    connection ??= start().catch((error: unknown) => {
      connection = undefined;
      throw error;
    });
    return connection;
  }

  async function start(): Promise<Connection> {
    const path = busSocketPath(env);
    if (path === undefined) throw new Error('this session has no message bus');
    const socket = connect({ path });
    // Nobody keeps the program running for it.
    socket.unref();
    // A bus that takes connections and says nothing would keep every later banner waiting too.
    const patience = setTimeout(() => socket.destroy(), ANSWER_MS);
    try {
      await authenticate(socket);
      return await introduce(socket);
    } catch (error) {
      socket.destroy();
      throw error;
    } finally {
      clearTimeout(patience);
    }
  }

  async function introduce(socket: Socket): Promise<Connection> {
    const opened = speak(socket, {
      onSignal: (signal) => listeners.forEach((listener) => listener(signal)),
      onClosed: () => (connection = undefined),
    });
    await ask(opened, { ...BUS, member: 'Hello' });
    for (const rule of listeners.keys())
      await ask(opened, { ...BUS, member: 'AddMatch', signature: 's', body: [rule] });
    return opened;
  }

  const ask = (to: Connection, { body = [], ...call }: BusCall) =>
    to.answerTo(to.send({ kind: 'call', body, ...call }));

  return {
    call: async (call) => ask(await open(), call),
    async emit({ body = [], ...signal }) {
      (await open()).send({ kind: 'signal', body, ...signal });
    },
    listen: (rule, listener) => void listeners.set(rule, listener),
  };
}

/** The bus asks the system who is at the other end, so all there is to say is whom it will find. */
function authenticate(socket: Socket): Promise<void> {
  return new Promise((resolve, reject) => {
    let answer = '';
    const hangUp = () => reject(new Error('the message bus hung up'));
    const listen = (bytes: Buffer) => {
      answer += bytes.toString('latin1');
      if (!answer.includes('\r\n')) return;
      socket.off('data', listen).off('error', reject).off('close', hangUp);
      if (!answer.startsWith('OK ')) {
        socket.destroy();
        reject(new Error('the message bus refused this user'));
        return;
      }
      socket.write('BEGIN\r\n');
      resolve();
    };
    socket.on('data', listen).once('error', reject).once('close', hangUp);
    const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex');
    socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
  });
}

interface Ears {
  onSignal(signal: BusMessage): void;
  onClosed(): void;
}

function speak(socket: Socket, { onSignal, onClosed }: Ears): Connection {
  const waiting = new Map<number, PromiseWithResolvers<BusMessage>>();
  let received = Buffer.alloc(0);
  let lastSerial = 0;

  function take({ kind, replyTo = 0, errorName, ...rest }: BusMessage): void {
    if (kind === 'signal') return onSignal({ kind, ...rest });
    const asked = waiting.get(replyTo);
    waiting.delete(replyTo);
    if (kind === 'reply') asked?.resolve({ kind, ...rest });
    else if (kind === 'error') asked?.reject(new Error(errorName ?? 'the message bus refused'));
  }

  socket.on('data', (bytes) => {
    received = Buffer.concat([received, bytes]);
    try {
      for (let next = decodeMessage(received); next; next = decodeMessage(received)) {
        received = received.subarray(next.length);
        take(next.message);
      }
    } catch (error) {
      socket.destroy(error as Error);
    }
  });
  // 'close' follows.
  socket.on('error', () => {});
  socket.once('close', () => {
    onClosed();
    for (const asked of waiting.values()) asked.reject(new Error('the message bus hung up'));
  });

  return {
    send(message) {
      lastSerial++;
      socket.write(encodeMessage({ ...message, serial: lastSerial }));
      return lastSerial;
    },
    answerTo(serial) {
      const asked = Promise.withResolvers<BusMessage>();
      waiting.set(serial, asked);
      const timer = setTimeout(() => {
        waiting.delete(serial);
        asked.reject(new Error('nobody answered on the message bus'));
      }, ANSWER_MS);
      return asked.promise.finally(() => clearTimeout(timer));
    },
  };
}
