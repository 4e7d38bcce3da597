/*
 * Checks how the owner of a caller or a listening port is read from the system's connection table.
 * The first test hands createPortOwners a made-up table, so the expected owner of each row is
 * known beforehand. The second opens real sockets on Linux and lets the default reader find them,
 * which ties the made-up rows to what the kernel writes.
 */
import assert from 'node:assert/strict';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { test } from 'vitest';
import { createPortOwners } from './portOwners.ts';

const USER = process.getuid?.() ?? 0;
/**
 * One above this user's number is never 0, so its rows come out as somebody_else and not as root.
 */
const STRANGER = USER + 1;
const MAPPED = '0000000000000000FFFF0000';
const ANY_IPV6 = '0'.repeat(32);

/**
 * ownerIn splits a row on runs of spaces and takes user and inode by position, so the order of the
 * columns counts and their padding does not.
 */
const rowOf = (from: string, to: string, state: string, user: number, inode = 4711) =>
  `   7: ${from} ${to} ${state} 00000000:00000000 00:00000000 00000000 ${String(user).padStart(5)}        0 ${inode} 1 0000000000000000 20 4 30 10 -1\n`;
const CONNECTIONS = [
  '  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode\n',
  // The port's own ends of the connections are not the callers.
  rowOf('0100007F:1C9E', '0100007F:C350', '01', USER),
  rowOf('0100007F:C350', '0100007F:1C9E', '01', STRANGER),
  rowOf('0100007F:C351', '0100007F:1C9E', '01', USER),
  rowOf('0100007F:C352', '0100007F:1C9E', '05', 0, 0),
  rowOf('0200007F:C353', '0100007F:1C9E', '01', USER),
  rowOf(`${MAPPED}0100007F:C354`, `${MAPPED}0100007F:1C9E`, '01', STRANGER),
  rowOf('0100007F:1C9F', '00000000:0000', '0A', USER),
  rowOf('00000000:1CA0', '00000000:0000', '0A', STRANGER),
  rowOf(`${ANY_IPV6}:1CA1`, `${ANY_IPV6}:0000`, '0A', STRANGER),
].join('');

test('a connection belongs to whoever opened it, and to nobody once that program has closed it', async () => {
  const owners = createPortOwners(async () => CONNECTIONS);
  const cases: [address: string | undefined, port: number, owner: string][] = [
    ['127.0.0.1', 50_000, 'somebody_else'],
    ['127.0.0.1', 50_001, 'this_user'],
    ['127.0.0.1', 50_002, 'nobody'],
    ['127.0.0.2', 50_003, 'this_user'],
    ['127.0.0.1', 50_003, 'nobody'],
    ['127.0.0.1', 50_004, 'somebody_else'],
    [undefined, 50_001, 'nobody'],
  ];
  for (const [remoteAddress, remotePort, owner] of cases) {
    const caller = { remoteAddress, remotePort, localPort: 7326 };
    assert.equal(await owners.ofCaller(caller), owner, `${remoteAddress}:${remotePort}`);
  }
  const listeners = [7326, 7327, 7328, 7329].map((port) => owners.ofListener(port));
  // 7326 stands only in rows of state 01, and a listener needs 0A.
  assert.deepEqual(await Promise.all(listeners), ['nobody', 'this_user', 'somebody_else', 'somebody_else']);
  assert.equal(await createPortOwners(async () => '').ofListener(7326), 'unknown');

  // A failed look rejects for whoever asked, but must not block the next one, which reads anew.
  const looks = [Promise.reject(new Error('too many open files')), Promise.resolve(CONNECTIONS)];
  const hindered = createPortOwners(() => looks.shift()!);
  await assert.rejects(hindered.ofListener(7327), /too many open files/);
  assert.equal(await hindered.ofListener(7327), 'this_user');
});

test.runIf(process.platform === 'linux')('finds real connections, many with few looks', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((listening) => server.once('listening', listening));
  const { port } = server.address() as AddressInfo;
  const owners = createPortOwners();
  const asked: Promise<string>[] = [];
  const accepted: Socket[] = [];
  server.on('connection', (socket) => {
    accepted.push(socket);
    asked.push(owners.ofCaller(socket));
  });
  // The mapped address makes an IPv6 socket at the caller's end, so its row has the longer form
  // although the server listens on plain IPv4.
  const callers = ['127.0.0.1', '::ffff:127.0.0.1'].map((host) => connect(port, host));
  while (asked.length < callers.length) await new Promise(setImmediate);
  assert.deepEqual([...(await Promise.all(asked)), await owners.ofListener(port)], Array(3).fill('this_user'));
  for (const socket of [...callers, ...accepted]) socket.destroy();
  server.close();
});
