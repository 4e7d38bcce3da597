/*
 * Runs an engine process over a store prepared for each test and checks what its export_mbox
 * command leaves on disk. A test calls start first, which fills the store and launches the engine
 * over it. exportTo then sends the command and waits for the closing event, and readByOthers hands
 * the file to Python's mailbox module, so that the result is not judged by the engine's own
 * reader. The last tests break a running export off in different ways and look at what remains in
 * the target folder.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import type { EventOf } from '../../src/engine/events.ts';
import { EngineProcess } from '../../tools/engineProcess.ts';
import { createEncryptedStoreWriter } from '../../tools/storeWriter.ts';

const ME = 'acc:me@home.example';
/**
 * Enough mail that an export is still under way when its first progress event arrives, which the
 * tests that break it off depend on.
 */
const MESSAGES = 3000;
/**
 * One line begins with "From " and one with ">From ", so quoting has to add a mark to both: ">From
 * here on" and ">>From there".
 */
const TEXT = 'Grüße!\nFrom here on it is quoted:\n>From there\n';

let folder: string;
/**
 * Kept apart from the store's own files, so that listing it shows just what an export put there or
 * left behind.
 */
let target: string;
let engine: EngineProcess;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'export-'));
  target = join(folder, 'target');
  mkdirSync(target);
});
afterEach(() => {
  engine.kill();
  rmSync(folder, { recursive: true });
});

/**
 * Message 0 is the newest and each later index is one minute older, so an export has them in
 * falling order of index. Message 0 alone lies in Papers and has a file of which just the
 * description is stored; message 1 has neither text nor HTML.
 */
function start(messages: number): void {
  const path = join(folder, 'mail.sqlite');
  const writer = createEncryptedStoreWriter(path, 'ab'.repeat(32));
  for (let index = 0; index < messages; index++) {
    writer.addThread({
      threadId: `t${index}`,
      accountId: ME,
      folders: [index === 0 ? 'Papers' : 'inbox'],
      subject: `Größe ${index}`,
      messages: [
        {
          messageId: `m${index}`,
          dateMs: Date.UTC(2030, 0, 7, 12) - index * 60_000,
          from: { display_name: 'Jürgen, Käpt’n', email: 'jo@far.example' },
          ...(index === 1 ? {} : { text: TEXT, html: `<style>p { color: red }</style><p>Grüße ${index}</p>` }),
          ...(index === 0 && {
            attachments: [
              {
                attachment_id: '2',
                filename: 'Pläne.pdf',
                mime_type: 'application/pdf',
                size_bytes: 9,
                content_id: null,
              },
            ],
          }),
        },
      ],
    });
  }
  writer.finish();
  engine = new EngineProcess(path);
}

/**
 * Goes by the name of the event and not by its request id, so exports whose end is awaited here
 * must run one after another.
 */
const finished = () => engine.until(({ event }) => event === 'export_finished') as Promise<EventOf<'export_finished'>>;

/**
 * Resolves with the closing event even when the export failed, and its reason tells why. A command
 * that is refused at once fails the assertion instead, so refusals are tested with engine.ask.
 */
async function exportTo(path: string, inFolder?: string): Promise<EventOf<'export_finished'>> {
  // The wait begins before the command is sent, so that a quick export cannot end unnoticed.
  const end = finished();
  const command = { command: 'export_mbox', account_id: ME, dest_path: path } as const;
  const { ok, error } = (await engine.ask(
    inFolder === undefined ? command : { ...command, folder: inFolder },
  )) as EventOf<'task_result'>;
  assert.deepEqual([ok, error], [true, null]);
  return end;
}

/** Subject, sender, files, text and HTML of each message, as a program of somebody else sees them. */
const READER = `
import json, mailbox, sys
from email import policy, message_from_bytes
def read(raw):
    message = message_from_bytes(raw, policy=policy.default)
    parts = [message.get_body((kind,)) for kind in ('plain', 'html')]
    files = [[part.get_filename(), part['X-Tavren-Attachment-Unavailable']] for part in message.iter_attachments()]
    texts = [part and part.get_content().replace('\\r\\n', '\\n').rstrip('\\n') for part in parts]
    return [message['subject'], message['from'].addresses[0].display_name, files, *texts]
box = mailbox.mbox(sys.argv[1], create=False)
print(json.dumps([read(box.get_bytes(key)) for key in box.keys()]))
`;
/**
 * Each row holds subject, sender's name, files, text and HTML, with null for a part that the
 * message lacks.
 */
const readByOthers = (path: string) =>
  JSON.parse(execFileSync('python3', ['-c', READER, path], { encoding: 'utf8' })) as unknown[][];

test('another program finds each message once, the oldest first, with all that is known of it', async () => {
  start(4);
  const source = join(folder, 'old.mbox');
  const old = `From: Bo <bo@x.example>\nDate: Tue, 1 Jan 2019 12:00:00 +0000\nSubject: =?utf-8?q?Fr=C3=BCher?=\nContent-Type: text/plain; charset=utf-8\n\n`;
  // An mbox file needs its "From " lines quoted. The import takes the marks off again, and the
  // export has to put them back.
  writeFileSync(source, `From bo@x.example Tue Jan  1 12:00:00 2019\n${old}${TEXT.replace(/^(>*From )/gm, '>$1')}\n`);
  const login = { host: '127.0.0.1', port: 1, username: 'me', password: 'pw', security: 'tls' } as const;
  const config = { account_id: ME, email: 'me@home.example', display_name: null, imap: login, smtp: login };
  await engine.ask({ command: 'add_account', config });
  await engine.ask({ command: 'start_import', account_id: ME, source });

  const path = join(target, 'all.mbox');
  // With a file already there, the checks below also show that it is replaced, and that the new
  // one has its own mode 0600.
  writeFileSync(path, 'an earlier one');
  const { ok, messages, bytes_written, bodies_missing } = await exportTo(path);
  // Four stored messages and the imported one make five. The one missing body is that of message
  // 1, and no unfinished file is left beside the result.
  assert.deepEqual(
    [ok, messages, bytes_written, bodies_missing, statSync(path).mode & 0o777, readdirSync(target)],
    [true, 5, statSync(path).size, 1, 0o600, ['all.mbox']],
  );
  const text = TEXT.trimEnd();
  const letter = (index: number) => [
    `Größe ${index}`,
    'Jürgen, Käpt’n',
    index === 0 ? [['Pläne.pdf', 'true']] : [],
    ...(index === 1 ? ['', null] : [text, `<style>p { color: red }</style><p>Grüße ${index}</p>`]),
  ];
  // What lies here as it was sent goes out so, with its lines quoted as this kind of file has them.
  const quoted = text.replace(/^(>*From )/gm, '>$1');
  // The imported letter of 2019 comes first, then 3, 2, 1, 0. Its quoting marks are still there
  // because Python's reader leaves them in place.
  assert.deepEqual(readByOthers(path), [['Früher', 'Bo', [], quoted, null], ...[3, 2, 1, 0].map(letter)]);
  // Message 3 is three minutes older than 12:00, hence 11:57. The empty line before it closes the
  // entry of the message that precedes it.
  assert.ok(readFileSync(path, 'latin1').includes(`\n\nFrom jo@far.example Mon Jan  7 11:57:00 2030\n`));

  // It takes the place of the one before, and holds one folder.
  await exportTo(path, 'Papers');
  assert.deepEqual(readByOthers(path), [letter(0)]);
  const command = { command: 'export_mbox', account_id: ME, dest_path: path } as const;
  const refusals = [{ account_id: 'acc:nobody@home.example' }, { folder: 'Nowhere' }].map((one) =>
    engine.ask({ ...command, ...one }),
  );
  assert.deepEqual(
    (await Promise.all(refusals)).map((answer) => answer.event === 'task_result' && answer.error),
    ['account_not_found', 'folder_not_found'],
  );
  // The command is accepted, and the missing folder is noticed when the place is resolved. ENOENT
  // has no word of its own among the reasons, so it becomes write_failed.
  assert.equal((await exportTo(join(folder, 'missing', 'all.mbox'))).reason, 'write_failed');
});

test('no export takes the place of the store, by whatever name, or of what is no file', async () => {
  start(2);
  const at = (name: string) => join(target, name);
  await engine.ask({ command: 'list_accounts' });
  const store = join(folder, 'mail.sqlite');
  // A hard link has another name in another folder, so it is recognised by its inode and device
  // alone.
  linkSync(store, at('second name'));
  symlinkSync(join(folder, 'tavren-mail-opqueue.sqlite'), at('link'));
  // The link leads to a file that does not exist yet. It is resolved against the folder it lies
  // in, so the export creates target/new and the link stays.
  symlinkSync('new', at('nowhere'));
  execFileSync('mkfifo', [at('pipe')]);
  const reasons = [];
  for (const path of [store, `${store}-wal`, at('second name'), at('link'), at('pipe'), at('nowhere')]) {
    reasons.push((await exportTo(path)).reason);
  }
  // In the order of the paths above; undefined stands for an export that succeeded.
  assert.deepEqual(reasons, ['own_file', 'own_file', 'own_file', 'own_file', 'not_a_file', undefined]);
  assert.equal(readByOthers(at('new')).length, 2);
});

/**
 * Each way of ending a running export, with the reason its closing event must give, or undefined
 * where no such event can come.
 */
const ends: { name: string; reason: string | undefined; end(): Promise<unknown> }[] = [
  {
    name: 'the account is removed',
    reason: 'account_not_found',
    end: () => engine.ask({ command: 'remove_account', account_id: ME }),
  },
  { name: 'the program is quit', reason: 'canceled', end: () => engine.stop() },
  {
    name: 'the engine is killed',
    reason: undefined,
    // A killed engine cannot tidy up. The next one removes the files noted as unfinished, and its
    // orderly stop waits for that, so the folder can be looked at afterwards.
    async end() {
      engine.kill();
      await engine.ended;
      engine = new EngineProcess(join(folder, 'mail.sqlite'));
      await engine.ask({ command: 'list_accounts' });
      await engine.stop();
    },
  },
];

for (const { name, reason, end } of ends) {
  test(`nothing half-written stays, and an earlier file does, when ${name}`, async () => {
    start(MESSAGES);
    const path = join(target, 'all.mbox');
    writeFileSync(path, 'an earlier one');
    const begun = engine.until(({ event }) => event === 'export_progress');
    // Taken now, because the killed case puts another engine into the variable while the events of
    // the first are what counts.
    const { events } = engine;
    // Not awaited, since a killed engine sends no end. A rejection on the way must not fail the
    // test by itself.
    void exportTo(path).catch(() => {});
    await begun;
    // The earlier file and the unfinished one beside it: the export is caught half-way.
    assert.equal(readdirSync(target).length, 2);
    await end();
    const last = events.find(({ event }) => event === 'export_finished') as EventOf<'export_finished'> | undefined;
    assert.deepEqual([last?.reason, readdirSync(target)], [reason, ['all.mbox']]);
    assert.equal(readFileSync(path, 'utf8'), 'an earlier one');
  });
}
