/*
 * Tries the desktop notifications against a real `dbus-daemon`, which therefore has to be
 * installed. `startBus` gives an environment with the address of a fresh bus, and `start` and
 * `startService` take that same environment, so that the code under test and a hand-made
 * notification service meet there. The service records what reaches it and can send clicks back.
 * One test replaces the bus by a bare socket server that never answers. Whatever is opened puts
 * its end into `endings`, which is emptied after each test.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, test, vi } from 'vitest';
import { until } from '../../../tools/until.ts';
import { createBusNotifications } from './notifications.ts';
import { busSocketPath, createSessionBus } from './sessionBus.ts';
import { decodeMessage, encodeMessage, type BusMessage } from './wire.ts';

const endings: (() => void)[] = [];
// `splice(0)` empties the list while handing it over, so no ending runs again after a later test.
afterEach(() => endings.splice(0).forEach((end) => end()));

/** The bus of a real session: it hangs up on whoever sends a message that is not as it should be. */
async function startBus(): Promise<NodeJS.ProcessEnv> {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  endings.push(() => daemon.kill());
  const [address] = (await once(daemon.stdout, 'data')) as [Buffer];
  return { DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
}

/** Shows nothing, but takes what it is asked to show. */
async function startService(env: NodeJS.ProcessEnv, capabilities: string[]) {
  const socket = connect({ path: busSocketPath(env)! });
  endings.push(() => socket.destroy());
  const taken: BusMessage[] = [];
  let serial = 0;
  let isNamed = false;
  // The serial stands last, so nothing in the message can override it. It is counted up before
  // use: Hello goes out as 1, RequestName as 2, AddMatch as 3.
  const send = (message: Partial<BusMessage>) =>
    socket.write(encodeMessage({ kind: 'call', body: [], ...message, serial: ++serial }));
  const answer = ({ member, sender, serial: replyTo }: BusMessage) => {
    // The message is already in `taken` when it is answered, so the first banner gets 41 and the
    // second 42. Every other call is answered with the capabilities.
    const [signature, value] = member === 'Notify' ? ['u', 40 + taken.length] : ['as', capabilities];
    send({ kind: 'reply', replyTo, destination: sender!, signature, body: [value] });
  };
  // The user's number travels as the hex of its decimal digits: 1000 becomes 31303030.
  socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid!())).toString('hex')}\r\n`);
  await once(socket, 'data');
  socket.write('BEGIN\r\n');
  let received = Buffer.alloc(0);
  socket.on('data', (bytes) => {
    received = Buffer.concat([received, bytes]);
    for (let next = decodeMessage(received); next; next = decodeMessage(received)) {
      received = received.subarray(next.length);
      const { message } = next;
      // 2 is the serial of RequestName below. Sending anything between Hello and it would shift
      // that number.
      if (message.kind === 'reply' && message.replyTo === 2) isNamed = true;
      if (message.member === 'Notify' || message.member === 'Update') taken.push(message);
      if (message.kind === 'call') answer(message);
    }
  });
  const bus = {
    destination: 'org.freedesktop.DBus',
    path: '/org/freedesktop/DBus',
    interfaceName: 'org.freedesktop.DBus',
  };
  send({ ...bus, member: 'Hello' });
  send({ ...bus, member: 'RequestName', signature: 'su', body: ['org.freedesktop.Notifications', 0] });
  const rule = "type='signal',interface='com.canonical.Unity.LauncherEntry'";
  // The count is sent as a signal to nobody in particular, and the bus passes it on only to those
  // who asked with a matching rule.
  send({ ...bus, member: 'AddMatch', signature: 's', body: [rule] });
  await until('the service has its name', () => isNamed);
  const name = 'org.freedesktop.Notifications';
  return {
    taken,
    // The bus takes the name back once the connection is gone, so that another service can have
    // it.
    end: () => socket.destroy(),
    click: (id: number) =>
      send({
        kind: 'signal',
        path: '/org/freedesktop/Notifications',
        interfaceName: name,
        member: 'ActionInvoked',
        signature: 'us',
        body: [id, 'default'],
      }),
  };
}

const start = (env: NodeJS.ProcessEnv) =>
  createBusNotifications({
    bus: createSessionBus(env),
    appName: 'Tavren Mail',
    desktopEntry: 'tavren-mail',
    iconPath: '/opt/tavren mail/icon.svg',
  });

// Only a service that knows 'body-markup' gets the body escaped; to the other one the entities
// would be visible text.
for (const { capabilities, body } of [
  { capabilities: ['body', 'body-markup'], body: '&lt;img src=&quot;x&quot;&gt; – é' },
  { capabilities: ['body'], body: '<img src="x"> – é' },
]) {
  test(`a stranger's words are shown as they are where the service knows ${capabilities.join(' and ')}`, async () => {
    const env = await startBus();
    const service = await startService(env, capabilities);
    let clicks = 0;
    // The title holds a zero and half a surrogate pair. The bus would hang up on either, so the
    // zero is expected to vanish and the half to arrive as U+FFFD.
    start(env).show({ title: 'Ann <b>\0\ud800', body: '<img src="x"> – é', onClick: () => clicks++ });
    await until('it was asked to show them', () => service.taken.length === 1);
    assert.deepEqual(service.taken[0]?.body, [
      'Tavren Mail',
      0,
      'file:///opt/tavren%20mail/icon.svg',
      'Ann <b>\ufffd',
      body,
      ['default', 'Open'],
      [
        ['desktop-entry', { signature: 's', value: 'tavren-mail' }],
        ['sound-name', { signature: 's', value: 'message-new-email' }],
      ],
      -1,
    ]);
    // 7 was never given to a banner, while the only one shown has 41, so just the second click
    // counts.
    service.click(7);
    service.click(41);
    await until('the click is heard', () => clicks === 1);
  });
}

test('a click on what another service shows under an old number is not for us', async () => {
  const env = await startBus();
  const notifications = start(env);
  const clicked: string[] = [];
  const show = (title: string) => notifications.show({ title, body: '', onClick: () => clicked.push(title) });
  const first = await startService(env, []);
  ['one', 'two'].forEach(show);
  await until('both are shown', () => first.taken.length === 2);
  first.end();
  // This service starts numbering at 41 again, so 'three' gets the number that 'one' had.
  const second = await startService(env, []);
  show('three');
  await until('it is shown', () => second.taken.length === 1);
  // 42 comes first on purpose: if the banners of the first service were still remembered, 'two'
  // would be heard before 'three' and the comparison would fail.
  for (const number of [42, 41]) second.click(number);
  await until('a click is heard', () => clicked.length > 0);
  assert.deepEqual(clicked, ['three']);
});

test('a bus that takes connections and says nothing is given up, and asked anew', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'silent-bus-')), 'bus');
  let asked = 0;
  const silent = createServer(() => asked++).listen(path);
  endings.push(() => silent.close());
  // Only these two are faked, so the sockets go on working in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  endings.push(() => vi.useRealTimers());
  const bus = createSessionBus({ DBUS_SESSION_BUS_ADDRESS: `unix:path=${path}` });
  const call = { destination: 'a.b', path: '/', interfaceName: 'a.b', member: 'c' };
  for (let time = 0; time < 2; time++) {
    // The rejection is awaited only after the clock has moved, but its handler has to be attached
    // before. `call` has set its timer by the time it returns, so advancing by the full ten
    // seconds at once ends the wait.
    const answer = assert.rejects(bus.call(call), /hung up/);
    vi.advanceTimersByTime(10_000);
    await answer;
  }
  vi.useRealTimers();
  await until('it was asked anew', () => asked === 2);
});

test('a desktop without notifications is complained of once', async () => {
  const notifications = start(await startBus());
  const complain = vi.spyOn(console, 'warn').mockImplementation(() => {});
  endings.push(() => complain.mockRestore());
  notifications.show({ title: 'one', body: '' });
  await until('somebody complains', () => complain.mock.calls.length > 0);
  notifications.show({ title: 'two', body: '' });
  // That no second warning comes can't be waited for, so the second refusal gets some time to
  // arrive.
  await sleep(300);
  assert.equal(complain.mock.calls.length, 1);
});

test('the count on the icon is told when it changes', async () => {
  const env = await startBus();
  const service = await startService(env, []);
  const notifications = start(env);
  // The count starts at 0, so the first 0 and the second 3 change nothing; 3 and the last 0 are
  // told.
  for (const count of [0, 3, 3, 0]) notifications.setBadgeCount(count);
  await until('both changes are told', () => service.taken.length === 2);
  assert.deepEqual(
    service.taken.map(({ body }) => body),
    [3, 0].map((count) => [
      'application://tavren-mail.desktop',
      [
        ['count', { signature: 'x', value: count }],
        ['count-visible', { signature: 'b', value: count > 0 }],
      ],
    ]),
  );
});
