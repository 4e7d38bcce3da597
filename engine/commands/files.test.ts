/*
 * Checks, against a sample mail server and an engine in its own process, that files come back byte
 * for byte and messages as their source. Letters are put together as MIME text, delivered to the
 * server or written to an mbox file, and read back through engine commands. Both tests share one
 * server and one engine. The second wakes the account that the first has added, so it cannot run
 * alone.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { UNAVAILABLE_FILE } from '../../src/engine/notices.ts';
import { MAX_FILE_BYTES } from '../../src/engine/frames.ts';
import type { MessageModel } from '../../src/engine/mail.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import type { MailServer } from '../../tools/mailServer.ts';
import { sampleAccount, startSampleMailbox } from '../../tools/sampleMailbox.ts';
import { until } from '../../tools/until.ts';

let server: MailServer;
let engine: EngineProcess;
beforeAll(async () => {
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'files-')), 3);
  engine = new EngineProcess(join(server.folder, 'mail.sqlite'), { keyHex: 'ab'.repeat(32) });
});
afterAll(async () => {
  // The engine goes first, because its database lies in the server's folder.
  engine.kill();
  await server.remove();
});

/**
 * Enough for the engine to detect `image/png`. A byte such as 0xff is not valid UTF-8, so a detour
 * through text would change the content and fail the comparison.
 */
const PICTURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0x00, 0xff]);
const LARGE = Buffer.alloc(3_000_000, 'kites in the wind');

/**
 * MIME allows at most 76 characters in a line of base64. A shorter last line gets no break here;
 * `file` adds it.
 */
const inBase64 = (bytes: Buffer) => bytes.toString('base64').replace(/.{76}/g, '$&\r\n');
/**
 * One part, opened with the boundary `b` that `letter` declares by default. The closing `--b--` is
 * left to the caller, so that several parts can follow each other.
 */
const file = (type: string, name: string, encoding: string, content: string) =>
  `--b\r\nContent-Type: ${type}; name="${name}"\r\nContent-Disposition: attachment\r\nContent-Transfer-Encoding: ${encoding}\r\n\r\n${content}\r\n`;
/**
 * The subject also goes into the Message-ID, so letters with different subjects are different
 * messages.
 */
const letter = (subject: string, body: string, type = 'multipart/mixed; boundary=b') =>
  `From: bo@x.example\r\nMessage-ID: <${subject}@x.example>\r\nSubject: ${subject}\r\nContent-Type: ${type}\r\n\r\n${body}`;

/**
 * In the second file `=FC` is the single byte for ü in ISO-8859-1, and the `=` at the end of the
 * line is a soft break that disappears: what must arrive is "Jürgen and Bo" in Latin-1.
 */
const SMALL = letter(
  'Small',
  `--b\r\n\r\nHello\r\n${file('image/png', 'kite.png', 'base64', inBase64(PICTURE))}${file('text/plain; charset=iso-8859-1', 'names.txt', 'quoted-printable', 'J=FCrgen=\r\n and Bo')}--b--\r\n`,
);
/**
 * Changing the word everywhere gives it a Message-ID of its own too. The added third file, at
 * index 2, holds only the notice that stands in for a file left out of an export.
 */
const EXPORTED = SMALL.replaceAll('Small', 'Imported').replace(
  '--b--',
  `${file('application/pdf', 'quay.pdf', '7bit', UNAVAILABLE_FILE)}--b--`,
);
/**
 * The files stand in the order of the message's attachments. The last letter has no MIME parts:
 * its file is uuencoded within the plain text, where `#` announces three bytes and `0V%T` is
 * "Cat".
 */
const LETTERS: [source: string, files: Buffer[]][] = [
  // As it was sent: a text keeps its character set.
  [SMALL, [PICTURE, Buffer.from('Jürgen and Bo', 'latin1')]],
  [
    letter('Large', `--b\r\n\r\nHello\r\n${file('application/pdf', 'l.pdf', 'base64', inBase64(LARGE))}--b--\r\n`),
    [LARGE],
  ],
  [
    letter('Program', `--b\r\n\r\nHello\r\n${file('application/pdf', 'bill.pdf', 'base64', 'TVqQAAM=')}--b--\r\n`),
    [Buffer.from('TVqQAAM=', 'base64')],
  ],
  [letter('Old', 'See this:\r\nbegin 644 cat.txt\r\n#0V%T\r\n`\r\nend\r\n', 'text/plain'), [Buffer.from('Cat')]],
];

test('brings each file as its sender had it, and the message as it travelled, from the server and from an import', async () => {
  const config = sampleAccount(server);
  const { account_id } = config;
  for (const [source] of LETTERS) await server.deliver(config.email, source);
  // Listening starts before the account is added, so that an idle state reported before the answer
  // is not missed.
  const isIdle = engine.until((event) => event.event === 'sync_status' && event.state.state === 'idle');
  await engine.ask({ command: 'add_account', config });
  await isIdle;

  // Reads the inbox and the imported folder together, as it is called again after the import.
  const messages = async (): Promise<MessageModel[]> => {
    const list = { command: 'list_threads', account_id, folder: 'inbox', limit: 50, offset: 0 } as const;
    const { headers } = (await engine.ask(list)) as EventOf<'thread_headers'>;
    const imported = { ...list, folder: 'local:imported' };
    const others = ((await engine.ask(imported)) as EventOf<'thread_headers'>).headers;
    const threads = [...headers, ...others].map(({ thread_id }) =>
      engine.ask({ command: 'fetch_thread', thread_id, account_id }),
    );
    return ((await Promise.all(threads)) as EventOf<'messages'>[]).flatMap((answer) => answer.messages);
  };
  const fetch = async (message_id: string, attachment_id: string) =>
    (await engine.ask({
      command: 'fetch_attachment',
      account_id,
      message_id,
      attachment_id,
    })) as EventOf<'attachment_result'>;

  const found = await messages();
  for (const [source, files] of LETTERS) {
    // A dot does not match a carriage return, so this is the subject alone, without its line end.
    const subject = /Subject: (.*)\r/.exec(source)![1];
    const message = found.find((one) => one.subject === subject)!;
    const fetched = await Promise.all(message.attachments.map((one) => fetch(message.message_id, one.attachment_id)));
    // Comparing whole lists also checks how many files were found: for "Small" it must be `[[true,
    // false], [true, false]]`.
    assert.deepEqual(
      fetched.map(({ ok, data_base64 }) => [ok, data_base64 === undefined]),
      files.map(() => [true, false]),
      subject,
    );
    fetched.forEach(({ data_base64, size_bytes }, index) => {
      assert.ok(Buffer.from(data_base64, 'base64').equals(files[index]!), subject);
      assert.equal(size_bytes, files[index]!.length);
    });
    const raw = (await engine.ask({
      command: 'export_raw_message',
      account_id,
      message_id: message.message_id,
    })) as EventOf<'raw_message_result'>;
    // Only the end is compared, so header lines put in front on delivery do no harm, nor does
    // white space at the very end.
    assert.ok(Buffer.from(raw.data_base64, 'base64').toString().trimEnd().endsWith(source.trimEnd()), subject);
  }

  // Leaves the bulky data out of what is compared, and instead works out the digest of the decoded
  // bytes itself. A refusal carries no digest, so `isWhole` is then false.
  const extract = async (subject: string, index: number, part: 'attachment' | 'inline' = 'attachment') => {
    const { message_id } = found.find((one) => one.subject === subject)!;
    const ask = { command: 'extract_attachment', account_id, message_id, part, index } as const;
    const { data_base64, sha256, ...rest } = (await engine.ask(ask)) as EventOf<'attachment_result'>;
    const digest = createHash('sha256').update(data_base64, 'base64').digest('hex');
    return { ...rest, isWhole: sha256 === digest };
  };
  assert.partialDeepStrictEqual(await extract('Small', 0), {
    ok: true,
    isWhole: true,
    filename: 'kite.png',
    size_bytes: PICTURE.length,
    declared_mime: 'image/png',
    detected_mime: 'image/png',
    mime_mismatch: false,
  });
  // It calls itself a document.
  assert.partialDeepStrictEqual(await extract('Program', 0), {
    isWhole: true,
    filename: 'bill.pdf',
    declared_mime: 'application/pdf',
    mime_mismatch: true,
    detected_mime: 'application/vnd.microsoft.portable-executable',
  });
  // "Small" has two files, so index 2 is one past the last; it has none inline.
  assert.match((await extract('Small', 2)).error!, /^not_found: /);
  assert.match((await extract('Small', 0, 'inline')).error!, /^not_found: /);

  // The default is evaluated only if nothing was found, and then fails the test.
  const [{ message_id } = assert.fail()] = found;
  // First a part that this message lacks, then a message that the store does not know. Both give
  // the bare code.
  assert.deepEqual(await fetch(message_id, '9.9').then(({ ok, error }) => [ok, error]), [false, 'not_found']);
  assert.deepEqual(await fetch('another', '1').then(({ ok, error }) => [ok, error]), [false, 'not_found']);

  const path = join(server.folder, 'old.mbox');
  // In an mbox file a line beginning with "From " opens a message. The carriage returns are taken
  // out, so the import has to cope with bare line feeds.
  writeFileSync(path, `From bo Thu Jan  1 00:00:00 2026\n${EXPORTED.replaceAll('\r', '')}\n`);
  await engine.ask({ command: 'start_import', account_id, source: path });
  const kept = (await messages()).find(({ subject }) => subject === 'Imported')!;
  const { data_base64 } = await fetch(kept.message_id, kept.attachments[0]!.attachment_id);
  assert.deepEqual(Buffer.from(data_base64, 'base64'), PICTURE);
  // The notice itself must not be handed over as if it were `quay.pdf`.
  const lost = await fetch(kept.message_id, kept.attachments[2]!.attachment_id);
  assert.match(lost.error!, /left out when the message was exported/);
});

test('a file comes whole as long as one answer has room for it', async () => {
  const config = sampleAccount(server);
  const { account_id } = config;
  // The first file is exactly at the limit, the second ten bytes above it.
  const largest = Buffer.alloc(MAX_FILE_BYTES, 'kites in the wind');
  const sources = [largest, Buffer.concat([largest, PICTURE])].map((bytes, index) =>
    letter(`Huge ${index}`, `--b\r\n\r\nHello\r\n${file('video/mp4', 'k.mp4', 'base64', inBase64(bytes))}--b--\r\n`),
  );
  for (const source of sources) await server.deliver(config.email, source);
  await engine.ask({ command: 'wake_account', account_id });
  // Sorted by subject, so that the answers come in the order of `sources` whichever arrived first.
  const find = async () => {
    const list = { command: 'list_threads', account_id, folder: 'inbox', limit: 50, offset: 0 } as const;
    const { headers } = (await engine.ask(list)) as EventOf<'thread_headers'>;
    return headers
      .filter(({ subject }) => subject?.startsWith('Huge'))
      .toSorted((a, b) => (a.subject! < b.subject! ? -1 : 1));
  };
  await until('they have arrived', async () => (await find()).length === 2);
  const answers = [];
  for (const { thread_id } of await find()) {
    const { messages } = (await engine.ask({ command: 'fetch_thread', thread_id, account_id })) as EventOf<'messages'>;
    const [{ message_id, attachments } = assert.fail()] = messages;
    const { attachment_id } = attachments[0]!;
    const ask = { command: 'fetch_attachment', account_id, message_id, attachment_id } as const;
    const { ok, error, data_base64 } = (await engine.ask(ask)) as EventOf<'attachment_result'>;
    // Gives true for the same bytes, false for others, and the error where it was refused.
    answers.push(ok ? Buffer.from(data_base64, 'base64').equals(largest) : error);
  }
  assert.deepEqual(answers, [true, 'too_large']);
}, 120_000);
