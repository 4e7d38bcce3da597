/**
 * A network of its own on this computer, with its own names for hosts. Programs run in it by a command line; whoever
 * opened it answers at its addresses without being in it. It ends with the program that opened it, however that ends.
 */
import { fork, spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import type { Server } from 'node:net';
import { join } from 'node:path';

export interface Network {
  /** What goes before a command line, so that the program runs in this network. */
  command: string[];
  /** Servers of this process that listen in the network, in the order of `doors`. */
  listen(doors: { address: string; port: number }[]): Promise<Server[]>;
  close(): Promise<void>;
}

/** Waits for the end of its opener, then ends all that still runs in the network or for the folder, and removes that. */
const KEEPER = `
trap '' INT TERM HUP
set -e
ip link set lo up
# Without another connection than its own, a browser says that the computer is offline.
ip link add wire0 type veth peer name wire1
ip address add 192.0.2.1/32 dev wire0
ip link set wire0 up
ip link set wire1 up
mount --bind "$1/hosts" /etc/hosts
echo 0 >/proc/sys/net/ipv4/ip_unprivileged_port_start
set +e
echo open
read -r _
own=$(readlink /proc/$$/ns/net)
for process in /proc/[0-9]*; do
  [ "$process" = "/proc/$$" ] && continue
  [ "$(readlink "$process/ns/net")" = "$own" ] && kill -KILL "\${process#/proc/}"
  grep -q "$1/" "$process/cmdline" && kill -TERM "\${process#/proc/}"
done 2>/dev/null
rm -rf "$1"`;

/** `folder` is removed when the network closes. */
export async function openNetwork(folder: string, addresses: Record<string, string>): Promise<Network> {
  const hosts = Object.entries({ localhost: '127.0.0.1', ...addresses }).map(
    ([name, address]) => `${address} ${name}\n`,
  );
  writeFileSync(join(folder, 'hosts'), hosts.join(''));
  // Everybody but root needs to be root there first.
  const asRoot = process.getuid?.() === 0;
  const kinds = ['--net', '--mount', ...(asRoot ? [] : ['--user'])];
  const opening = [...kinds, ...(asRoot ? [] : ['--map-root-user']), 'sh', '-c', KEEPER, 'keeper', folder];
  const keeper = spawn('unshare', opening, {
    detached: true, // so that Ctrl+C in a terminal reaches it no sooner than its opener
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const ended = new Promise<void>((done) => keeper.once('exit', () => done()));
  await new Promise<void>((done, fail) => {
    keeper.stdout.once('data', () => done());
    keeper.once('error', fail);
    void ended.then(() => fail(new Error('this system opens a network of its own to nobody but root')));
  });
  const entering = ['nsenter', '--target', `${keeper.pid}`, ...kinds, ...(asRoot ? [] : ['--preserve-credentials'])];
  const command = [...entering, 'env', '-C', process.cwd()];
  return {
    command,
    async listen(doors) {
      const listener = fork(join(import.meta.dirname, 'listener.ts'), [JSON.stringify(doors)], {
        execPath: command[0],
        execArgv: [...command.slice(1), process.execPath],
      });
      const servers: Server[] = [];
      await new Promise<void>((done, fail) => {
        listener.on('message', (_, server) => {
          servers.push(server as Server);
          if (servers.length === doors.length) listener.disconnect();
        });
        listener.once('exit', () => (servers.length === doors.length ? done() : fail(new Error('cannot listen'))));
      });
      return servers;
    },
    async close() {
      keeper.stdin.end();
      await ended;
    },
  };
}
