/*
 * Checks that the engine gets its mail, or says what is wrong, when a mail server misbehaves. The
 * tests share one sample mailbox, and all but the last put a TLS proxy before it, which hands on
 * the engine's commands as they are and lets a function of the test alter the answers. The account
 * is added with the proxy's port, and the test waits for the states that the engine reports and
 * looks at its count of messages. As the tests run concurrently, none of them may change the
 * shared mailbox.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { connect, type AddressInfo, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer, type TLSSocket } from 'node:tls';
import { afterAll, beforeAll, describe, test, vi } from 'vitest';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import { openNewStore, startEngineParts, until, type EngineParts } from '../../tools/engineParts.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import type { MailServer } from '../../tools/mailServer.ts';
import { sampleAccount, startSampleMailbox } from '../../tools/sampleMailbox.ts';

const COUNT = 200;

let server: MailServer;
let config: AccountConfig;

beforeAll(async () => {
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'faulty-server-')), COUNT);
  config = sampleAccount(server);
});
afterAll(() => server.remove());

/**
 * Stands before the real server and changes, or swallows, what it says line by line, until it is told to be honest. What is on
 * a slow line when that breaks is lost.
 */
async function startLiar(lie: (line: string, socket: TLSSocket) => string | undefined, isSlow = false) {
  const sockets = new Set<Socket>();
  let isHonest = false;
  const key = readFileSync(join(server.folder, 'key.pem'));
  const liar = createServer({ key, cert: server.certificatePem }, (client) => {
    const real = connect(server.imapPort, '127.0.0.1');
    for (const socket of [client, real]) {
      // Line by line, each would wait for the other side to take note of the one before.
      socket.setNoDelay(true);
      sockets.add(socket);
      socket.on('error', () => {});
      // Whichever side closes takes the other along, so the engine sees a break at once and no
      // connection to the real server is left over.
      socket.on('close', () => [client, real].forEach((one) => one.destroy()));
    }
    client.pipe(real);
    let rest = '';
    real.on('data', (chunk) => {
      // The lookbehind leaves the line end on each piece, and latin1 turns each byte into one
      // character and back, so an honest line passes unchanged even inside a message.
      const lines = (rest + chunk.toString('latin1')).split(/(?<=\r\n)/);
      // A chunk can stop in the middle of a line. Of "* OK\r\n* LI" the first line goes on now,
      // and "* LI" waits for the next chunk.
      rest = lines.at(-1)!.endsWith('\r\n') ? '' : lines.pop()!;
      // All lines of a chunk are judged before any is written, so a lie that destroys the socket
      // also loses the lines before it in the same chunk.
      const said = lines.map((line) => (isHonest ? line : lie(line, client)) ?? '').join('');
      const say = () => client.write(said, 'latin1');
      if (isSlow) setTimeout(say, 2);
      else say();
    });
  });
  await new Promise<void>((ready) => liar.listen(0, '127.0.0.1', ready));
  return {
    port: (liar.address() as AddressInfo).port,
    // Cutting the open connections matters as much as the honesty: the engine has to connect anew
    // and cannot go on with what it was told before.
    reform() {
      isHonest = true;
      for (const socket of sockets) socket.destroy();
    },
    // The callback waits for open connections to end, so stop the engine or call `reform` first.
    close: () => new Promise((done) => liar.close(done)),
  };
}

describe.concurrent('an account whose server', () => {
  const hangUp = (_line: string, socket: TLSSocket) => void socket.destroy();
  // A case without `says` expects the account to become idle in spite of the lie.
  const cases: { does: string; lie: Parameters<typeof startLiar>[0]; says?: RegExp }[] = [
    { does: 'hangs up at once', lie: hangUp, says: /^offline: 127\.0\.0\.1: the server closed the connection/ },
    { does: 'says nothing', lie: () => undefined, says: /^offline: 127\.0\.0\.1 did not answer in time/ },
    {
      does: 'hangs up in every message',
      lie: (line, socket) => (/BODY\[\]<0> \{\d\d/.test(line) ? hangUp(line, socket) : line),
      says: /^offline: /,
    },
    {
      does: 'refuses everything after the login in words that look like ours',
      // Only tagged answers match, as untagged ones begin with "*". "5 OK List completed" becomes
      // a NO, while the answer with "Logged in" is spared, so that the refusals begin after the
      // login.
      lie: (line) => line.replace(/^(\w+) OK (?!.*Logged in)/, '$1 NO Sorry [tavren-tavren-tofu '),
      says: /^provider rejected the request: Sorry \(tavren-/,
    },
    { does: 'talks nonsense', lie: (line) => line.replace(/^\* LIST/, '* )(}{" \0'), says: /it lists no Inbox$/ },
    // These two lie about everything but the messages, so mail comes all the same.
    {
      does: 'has more messages than there are numbers',
      lie: (line) => line.replace(/^\* \d+ EXISTS/, '* 99999999999999999999 EXISTS'),
    },
    {
      does: 'renumbers its folders with each answer',
      // A new UIDVALIDITY tells a client that the message numbers it remembers for the folder no
      // longer hold.
      lie: (line) => line.replace(/UIDVALIDITY \d+/, () => `UIDVALIDITY ${Math.ceil(Math.random() * 1e9)}`),
    },
  ];
  const lastState = (engine: EngineParts) => engine.states().at(-1);

  test.for(cases)('$does has its mail here as soon as it behaves', async ({ lie, says }) => {
    const liar = await startLiar(lie);
    const engine = startEngineParts(openNewStore(server.folder));
    await engine.add({ ...config, imap: { ...config.imap, port: liar.port } });
    await until('the outcome is told', () => lastState(engine)?.state === (says ? 'error' : 'idle'));
    if (says) assert.match(lastState(engine)?.message ?? '', says);
    liar.reform();
    // After an error this holds at once. After a lie that ended in idle it waits for the cut to
    // show, or else the old idle would satisfy the wait below.
    await until('the loss is noticed', () => lastState(engine)?.state !== 'idle');
    engine.networkChanged();
    await until('all is here', () => lastState(engine)?.state === 'idle');
    assert.equal(engine.countMessages(), COUNT);
    await engine.stop();
    await liar.close();
  });

  test('hangs up at its newest message gives all the others', async () => {
    const isWorst = (line: string) => line.startsWith('Message-ID: <1.157.');
    const liar = await startLiar((line, socket) => (isWorst(line) ? hangUp(line, socket) : line), true);
    const engine = startEngineParts(openNewStore(server.folder));
    await engine.add({ ...config, imap: { ...config.imap, port: liar.port } });
    // The lie goes on, so the wait is for 199 of 200 messages. Each check that fails moves the
    // engine's clock on by 100.
    const areHere = () => lastState(engine)?.state === 'idle' && engine.countMessages() >= COUNT - 1;
    // A neighbour that was on its way as the line broke comes a look later.
    await until('the others are here', () => areHere() || engine.clock.pass(100));
    assert.equal(engine.countMessages(), COUNT - 1);
    await engine.stop();
    await liar.close();
  });

  test('has a folder deleted while its mail is fetched is not said to keep one back', async () => {
    let isDeleted = false;
    const liar = await startLiar((line) => {
      // Once the real server has refused a command for the invented folder, the folder is no
      // longer listed, as if it had been deleted in between.
      isDeleted ||= / NO .*Ghost/.test(line);
      return !isDeleted && /^\* LIST .* INBOX\r/.test(line) ? `${line}${line.replace('INBOX', 'Ghost')}` : line;
    });
    const engine = startEngineParts(openNewStore(server.folder));
    await engine.add({ ...config, imap: { ...config.imap, port: liar.port } });
    await until('all is here', () => lastState(engine)?.state === 'idle');
    // The first value proves that the engine did try the folder. The second allows no message
    // beside the idle state.
    assert.deepEqual([isDeleted, lastState(engine)], [true, { state: 'idle' }]);
    await engine.stop();
    await liar.close();
  });

  test('never ends a list takes neither the engine nor the other accounts along', async () => {
    // This stands in place of the line that ends the list: 33 bytes two million times, about 66
    // MB, against a heap of 128 MB.
    const endless = '* LIST () "/" "again and again"\r\n'.repeat(2_000_000);
    const liar = await startLiar((line) => (/OK List completed/.test(line) ? endless : line));
    // Nothing is awaited before the variable is restored, so no concurrent test sees the small
    // heap.
    vi.stubEnv('NODE_OPTIONS', '--max-old-space-size=128 --max-semi-space-size=2');
    const engine = new EngineProcess(join(server.folder, 'flooded.db'));
    vi.unstubAllEnvs();
    // The wait begins before the account is added, so an early error is not missed.
    const state = engine.until((event) => event.event === 'sync_status' && event.state.state === 'error');
    await engine.ask({ command: 'add_account', config: { ...config, imap: { ...config.imap, port: liar.port } } });
    await state;
    assert.equal((await engine.ask({ command: 'list_accounts' })).event, 'accounts');
    await engine.stop('SIGKILL');
    liar.reform();
    await liar.close();
  });

  test('is away is asked again after growing waits, and only once where it was added twice', async ({
    onTestFinished,
  }) => {
    // With a fixed value, chance cannot make a later wait shorter than an earlier one.
    const chance = vi.spyOn(Math, 'random').mockReturnValue(0.5);
    onTestFinished(() => chance.mockRestore());
    const engine = startEngineParts(openNewStore(server.folder));
    const away = { ...config, imap: { ...config.imap, port: 1 } };
    await Promise.all([engine.add(away), engine.add(away)]);
    const attempts: number[] = [];
    // The first attempt was the replaced account's.
    for (const count of [2, 3, 4]) {
      const isMade = () => engine.states().filter(({ state }) => state === 'connecting').length >= count;
      await until(`attempt ${count}`, () => isMade() || engine.clock.pass(100));
      attempts.push(engine.clock.now());
    }
    const [first = 0, second = 0, third = 0] = attempts;
    // Attempts at 100, 1700 and 4800 would pass: 1600 is over 1000, and 3100 is over 1600. A
    // second account that went on asking would put attempts in between and spoil the growth.
    assert.ok(second - first > 1000 && third - second > second - first, attempts.join());
    await engine.stop();
  });
});
