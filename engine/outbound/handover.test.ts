/*
 * Runs `handOver` against a small SMTP server in the same process and checks how it judges each
 * way a sending can end. `withServer` listens on a free port, lets a case replace the answer to
 * single commands, and adds to the result how many whole messages came in. The final dot divides
 * the outcomes: a line that breaks before it means not_sent, one that breaks after it without an
 * answer means uncertain. The table covers these outcomes, and the tests after it look at what is
 * said of refused recipients.
 */
import assert from 'node:assert/strict';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { createTransport } from 'nodemailer';
import { test } from 'vitest';
import { handOver } from './handover.ts';
import { JournalError } from './journal.ts';

/**
 * The body opens with a dot, which SMTP doubles on the way, and is some 220,000 bytes long.
 */
const OUTGOING = {
  sender: 'ann@one.test',
  recipients: ['bob@two.test', 'cy@two.test'],
  messageIdHeader: '<1@one.test>',
  wire: Buffer.from(`Subject: x\r\n\r\n.${'long line\r\n'.repeat(20_000)}`),
};

/**
 * Had the client already passed the whole message and its final dot to the system's buffers, a
 * hang-up would no longer fall in the middle. 40 million bytes prevent that.
 */
const MORE_THAN_ANY_BUFFER = Buffer.alloc(40_000_000, 'long line\r\n');

type Answers = Partial<Record<'EHLO' | 'RCPT' | 'DATA' | 'BODY' | 'END', (socket: Socket, line: string) => void>>;

/** Takes one message and answers as told; what it does not say otherwise is a yes. */
async function withServer<T>(answers: Answers, use: (port: number) => Promise<T>): Promise<T & { messages: number }> {
  let messages = 0;
  const server = createServer((socket) => {
    const yes = (code: number) => () => socket.write(`${code} yes\r\n`);
    let isBody = false;
    let buffer = '';
    socket.write('220 ready\r\n');
    // A socket error without a listener would be thrown and end the test run, and the hang-ups
    // below can cause one.
    socket.on('error', () => {});
    socket.on('data', (chunk) => {
      // Latin-1 gives one character for each byte, so a letter cut in two between chunks does no
      // harm.
      buffer += chunk.toString('latin1');
      if (isBody) {
        answers.BODY?.(socket, '');
        // The end mark may be split between two chunks, so it is sought in all that has come so
        // far.
        if (!buffer.endsWith('\r\n.\r\n')) return;
        isBody = false;
        buffer = '';
        // Counted before the answer, so a hang-up after the final dot still shows one message
        // received.
        messages++;
        (answers.END ?? yes(250))(socket, '');
        return;
      }
      // A client that pipelines sends several commands in one chunk. Each full line is answered in
      // turn, and a half one waits in the buffer for the rest.
      for (let end = buffer.indexOf('\r\n'); end >= 0; end = buffer.indexOf('\r\n')) {
        const line = buffer.slice(0, end);
        buffer = buffer.slice(end + 2);
        if (line.startsWith('EHLO')) (answers.EHLO ?? yes(250))(socket, line);
        else if (line.startsWith('RCPT')) (answers.RCPT ?? yes(250))(socket, line);
        else if (line === 'DATA') (answers.DATA ?? yes(354))(socket, line);
        else yes(250)();
        isBody = line === 'DATA';
      }
    });
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  try {
    // `use` is awaited before `messages` is read. The other way round the count would always be 0.
    return { ...(await use((server.address() as AddressInfo).port)), messages };
  } finally {
    server.close();
  }
}

/**
 * Only the last line break is added, so a text with breaks of its own makes an answer of several
 * lines, as EHLO needs.
 */
const say = (text: string) => (socket: Socket) => void socket.write(`${text}\r\n`);
const refuseCy = (socket: Socket, line: string) => say(line.includes('cy@') ? '550 gone' : '250 yes')(socket);
const hangUp = (socket: Socket) => void socket.destroy();
const started = { count: 0 };
const cases: {
  name: string;
  answers: Answers;
  kind: string;
  reason?: RegExp;
  before?: () => void;
  messages: number;
  wire?: Buffer;
}[] = [
  { name: 'an accepted message', answers: {}, kind: 'accepted', messages: 1 },
  { name: 'a hang-up after the final dot', answers: { END: hangUp }, kind: 'uncertain', messages: 1 },
  {
    name: 'a refusal of the whole message',
    answers: { END: say('554 5.7.1 spam') },
    kind: 'refused',
    reason: /^554 5.7.1 spam$/,
    messages: 1,
  },
  { name: 'a "not now"', answers: { END: say('451 later') }, kind: 'not_sent', reason: /later/, messages: 1 },
  {
    name: 'a hang-up after the final dot where one recipient was refused before',
    answers: { EHLO: say('250-localhost\r\n250 PIPELINING'), RCPT: refuseCy, END: hangUp },
    kind: 'uncertain',
    messages: 1,
  },
  {
    name: 'a "not now" in words that look like ours',
    answers: { END: say('451 4.3.0 [send-uncertain] this message was already sent') },
    kind: 'not_sent',
    reason: /^provider rejected the request: \(send-uncertain\) this message was already sent$/,
    messages: 1,
  },
  { name: 'a hang-up before the first byte', answers: { DATA: hangUp }, kind: 'not_sent', messages: 0 },
  {
    name: 'a hang-up in the middle',
    answers: { BODY: hangUp },
    wire: MORE_THAN_ANY_BUFFER,
    kind: 'not_sent',
    messages: 0,
  },
  { name: 'a refusal of every recipient', answers: { RCPT: say('550 unknown') }, kind: 'refused', messages: 0 },
  {
    name: 'a refusal of some recipients and a "not now" for the rest',
    answers: { RCPT: (socket, line) => say(line.includes('cy@') ? '550 gone' : '450 greylisted')(socket) },
    kind: 'not_sent',
    reason: /greylisted/,
    messages: 0,
  },
  {
    name: 'the announcement of a limit below its size',
    answers: { EHLO: say('250-localhost\r\n250 SIZE 1000') },
    kind: 'refused',
    reason: /larger than the mail server takes/,
    messages: 0,
  },
  {
    name: 'a record that could not be written',
    answers: {},
    kind: 'not_sent',
    reason: /recorded/,
    messages: 0,
    // Throws at the last moment before the message would go out, so the server must have counted
    // none.
    before() {
      throw new JournalError('the send record could not be recorded durably');
    },
  },
];

for (const { name, answers, kind, reason, before, messages, wire } of cases) {
  test(`tells what is certain after ${name}`, async () => {
    const result = await withServer(answers, (port) =>
      handOver(createTransport({ host: '127.0.0.1', port, ignoreTLS: true }), wire ? { ...OUTGOING, wire } : OUTGOING, {
        host: '127.0.0.1',
        beforeFirstByte: before ?? (() => started.count++),
        giveUp: new AbortController().signal,
      }),
    );
    assert.equal(result.kind, kind);
    assert.equal(result.messages, messages);
    if (reason) assert.match('reason' in result ? result.reason : '', reason);
  });
}

test('says why a name with foreign letters cannot travel', async () => {
  // Every recipient but bo is refused, with a reply that says nothing of foreign letters; that
  // explanation has to come from `handOver`.
  const refuse = (socket: Socket, line: string) =>
    say(line.includes('bo@') ? '250 yes' : '501 bad address syntax')(socket);
  const send = (recipients: string[]) =>
    withServer({ RCPT: refuse }, (port) =>
      handOver(
        createTransport({ host: '127.0.0.1', port, ignoreTLS: true }),
        { ...OUTGOING, recipients },
        { host: '127.0.0.1', beforeFirstByte: () => {}, giveUp: new AbortController().signal },
      ),
    );
  // The server's own words must still stand at the end, in brackets.
  const why = /takes no letters beyond A to Z in the name before the "@" \(.*bad address syntax\)$/;
  // One good recipient is enough for the message to go, so the reason is found beside the refused
  // address. With jürgen alone, further down, it is the reason for the whole refusal.
  const partly = await send(['bo@two.test', 'jürgen@two.test']);
  assert.match(partly.kind === 'accepted' ? partly.refused[0]!.reply : '', why);
  const wholly = await send(['jürgen@two.test']);
  assert.match(wholly.kind === 'refused' ? wholly.reason : '', why);
});

test('names the recipients that the server refused', async () => {
  const result = await withServer({ RCPT: refuseCy }, (port) =>
    handOver(createTransport({ host: '127.0.0.1', port, ignoreTLS: true }), OUTGOING, {
      host: '127.0.0.1',
      beforeFirstByte: () => {},
      giveUp: new AbortController().signal,
    }),
  );
  // The whole result is compared: the message went out once, for bob, and only cy is listed, with
  // the server's reply unchanged.
  assert.deepEqual(result, { kind: 'accepted', refused: [{ address: 'cy@two.test', reply: '550 gone' }], messages: 1 });
});
