/** Whose programs are at the ports of this computer. Linux names the user of each connection; elsewhere nobody knows. */
import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { AGENT_BIND_HOST } from './loopbackServer.ts';

/** `nobody` where the system knows all connections, and this one has no program (any more). */
export type PortOwner = 'this_user' | 'root' | 'somebody_else' | 'nobody' | 'unknown';

const hex = (value: number, digits: number) => value.toString(16).toUpperCase().padStart(digits, '0');
/** The system writes addresses as numbers in the processor's own order. */
const hexOf = (...bytes: number[]) =>
  Array.from(new Uint32Array(Uint8Array.from(bytes).buffer), (word) => hex(word, 8)).join('');
const hexOfAddress = (address: string) => hexOf(...address.split('.').map(Number));

type Caller = Pick<Socket, 'localPort' | 'remoteAddress' | 'remotePort'>;

/** Before an IPv4 address for which a program uses IPv6. */
const MAPPED = hexOf(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255);
const ANY = hexOf(0, 0, 0, 0);
const ANY_IPV6 = ANY.repeat(4);
const HERE = hexOfAddress(AGENT_BIND_HOST);
const LISTENS = '0A';

/** Empty where the system keeps that to itself. Any other failure rejects, or whoever causes one would be let in. */
async function readConnections(): Promise<string> {
  if (process.platform !== 'linux') return '';
  const tables = ['/proc/net/tcp', '/proc/net/tcp6'].map((path) =>
    readFile(path, 'latin1').catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT' || error.code === 'EACCES') return '';
      throw error;
    }),
  );
  return (await Promise.all(tables)).join('');
}

function ownerIn(connections: string, beginnings: readonly string[]): PortOwner {
  if (connections === '') return 'unknown';
  const at = beginnings.map((beginning) => connections.indexOf(` ${beginning}`)).find((index) => index !== -1);
  if (at === undefined) return 'nobody';
  const [, , , , , , , user, , inode] = connections.slice(at, connections.indexOf('\n', at)).split(/ +/);
  // What a program has closed stays for a while, and looks like root's.
  if (inode === '0') return 'nobody';
  if (Number(user) === process.getuid?.()) return 'this_user';
  return user === '0' ? 'root' : 'somebody_else';
}

export function createPortOwners(read = readConnections) {
  let reading: Promise<unknown> = Promise.resolve();
  let next: Promise<string> | undefined;

  /** With thousands of connections a look takes a while. All who ask during one share the next. */
  function look(): Promise<string> {
    next ??= reading.then(() => {
      next = undefined;
      const connections = read();
      reading = connections.catch(() => {});
      return connections;
    });
    return next;
  }

  return {
    /** Who is at the other end of a connection that came in here. */
    async ofCaller({ remoteAddress, remotePort = 0, localPort = 0 }: Caller): Promise<PortOwner> {
      if (remoteAddress === undefined) return 'nobody';
      const [from, to] = [`${hexOfAddress(remoteAddress)}:${hex(remotePort, 4)}`, `${HERE}:${hex(localPort, 4)}`];
      return ownerIn(await look(), [`${from} ${to} `, `${MAPPED}${from} ${MAPPED}${to} `]);
    },
    /** Whose program answers agents that call this port. */
    async ofListener(port: number): Promise<PortOwner> {
      const at = `:${hex(port, 4)} `;
      const lines = [HERE, ANY].map((address) => `${address}${at}${ANY}:0000 ${LISTENS} `);
      const inIpv6 = [MAPPED + HERE, ANY_IPV6].map((address) => `${address}${at}${ANY_IPV6}:0000 ${LISTENS} `);
      return ownerIn(await look(), [...lines, ...inIpv6]);
    },
  };
}
