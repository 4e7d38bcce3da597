/** The mail engine under the application's own supervisor and key, against a real mail server: what it does and survives. */
import assert from 'node:assert/strict';
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ImapFlow } from 'imapflow';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import { connectImap, inMailbox } from '../engine/server/imapClient.ts';
import { disagreements } from '../engine/store/disagreements.ts';
import type { KeyedDatabase } from '../engine/store/open.ts';
import type { EngineEvent, EventOf } from '../src/engine/events.ts';
import { storeKeyUnavailableMessage, storeTooNewMessage } from '../src/engine/notices.ts';
import { archive, executeTaskCommand, move, setStarred, setUnread, type MailTaskWire } from '../src/engine/tasks.ts';
import { createMailEngine, type MailEngine } from '../src/main/engine/mailEngine.ts';
import { createKeychain } from '../src/runtime/chromium/keychain.ts';
import { createFakeDesktop } from '../src/runtime/fakeDesktop.ts';
import type { MailServer } from '../tools/mailServer.ts';
import { openWithKey } from '../tools/profileStore.ts';
import { sampleAccount, startSampleMailbox } from '../tools/sampleMailbox.ts';
import { root } from '../tools/steps.ts';
import { until } from '../tools/until.ts';

const MESSAGES = 3000;
/**
 * Five computers with five rounds of two crashes each make the fifty of the second test.
 */
const COMPUTERS = 5;
/** Each brings two crashes: one at any moment of a start, one at any moment of a send. */
const ROUNDS = 5;

/**
 * One mailbox serves all the tests, so mail and folders made by one are still there for the next.
 * Expectations are therefore read from the server and not written down as fixed counts.
 */
let server: MailServer;
let folder: string;
const opened: MailEngine[] = [];

beforeAll(async () => {
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'engine-journey-server-')), MESSAGES);
});
afterAll(() => server?.remove());
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'engine-journey-'))));
afterEach(async () => {
  // Taking the engines out of the list leaves it empty for the next test. They are stopped before
  // their folder goes, as they still have files open in it.
  await Promise.all(opened.splice(0).map((engine) => engine.stop()));
  rmSync(folder, { recursive: true, force: true });
});

type Computer = ReturnType<typeof openComputer>;

/** The application's engine with a profile and a keychain of its own. */
function openComputer() {
  // Each call makes another profile, while the account below is the same one. Several computers
  // are thus rival clients of a single mailbox.
  const { desktop } = createFakeDesktop({ userData: mkdtempSync(join(folder, 'profile-')), isPackaged: false });
  const account = sampleAccount(server);
  const heard: EngineEvent[] = [];
  const engine = createMailEngine({
    desktop: { ...desktop, keychain: createKeychain('key_file', randomBytes(32)) },
    developmentRoot: root,
    // The engine may die before it answers, which happens on purpose here. An uncaught rejection
    // would fail the run, so it is swallowed.
    replayAccounts: () => void ask({ command: 'add_account', config: account }).catch(() => {}),
    // Noted like an error of the engine, so that the tests which expect no notices also fail when
    // a store was replaced.
    onStoreReplaced: () => heard.push({ event: 'error', message: 'a sound store was given up' }),
  });
  const { supervisor, storeKey, storePath } = engine;
  supervisor.onEvent((event) => heard.push(event));

  // The number is put in last and is new for each command, so a caller can't overwrite it.
  function ask(command: object): Promise<EngineEvent> {
    const request_id = supervisor.nextRequestId();
    return supervisor.sendCommand({ ...command, request_id } as Parameters<typeof supervisor.sendCommand>[0]);
  }

  opened.push(engine);
  return {
    engine,
    heard,
    ask,
    notices: () => heard.flatMap((event) => (event.event === 'error' ? event.message : [])),
    // Turns the result into one text: "done", or the engine's error. The crash test reads from the
    // beginning of that error whether the letter can have left.
    async run(task: MailTaskWire) {
      const command = executeTaskCommand(account.account_id, supervisor.nextRequestId(), task);
      const { ok, error } = (await supervisor.sendCommand(command)) as EventOf<'task_result'>;
      return ok ? 'done' : error!;
    },
    /** As a crash, or the system when it runs out of memory. */
    async kill() {
      // Needs a running engine, as the process number must be there. The end is awaited, so that a
      // restart doesn't meet the old process.
      process.kill(supervisor.status().pid!, 'SIGKILL');
      await supervisor.ended();
    },
    /** What "Restart" in the window does: no wait, and a new count of crashes. */
    restart() {
      supervisor.stop();
      supervisor.reset();
      supervisor.start();
    },
    /** Everything on the server is here when this resolves. */
    async catchUp() {
      const look = { command: 'wake_account', account_id: account.account_id };
      // A first synchronisation is answered before its end when it takes long.
      const isWhole = () => heard.findLast((event) => event.event === 'sync_status')?.state.state === 'idle';
      // The question comes first and the state is looked at after its answer, so the state is at
      // least as recent. Both must hold; otherwise the wait asks again.
      const isThere = async () => ((await ask(look)) as EventOf<'task_result'>).ok && isWhole();
      await until('the account is in step with its server', isThere);
    },
    // Opens a connection of its own with the computer's key, beside an engine that may be running,
    // and closes it even when the work throws. The work must finish synchronously and keep no
    // statement for later.
    read<T>(work: (db: KeyedDatabase) => T): T {
      const db = openWithKey(storePath, storeKey);
      try {
        return work(db);
      } finally {
        db.close();
      }
    },
  };
}

interface ServerMessage {
  /** Mailbox and number: "Sent 12". */
  place: string;
  subject: string;
  /**
   * Sorted and joined by blanks, so that two readings can be compared as text.
   */
  flags: string;
}

/** The mailbox as any other program sees it, whole or some folders of it. */
async function onServer(wanted?: string[]): Promise<ServerMessage[]> {
  const found: ServerMessage[] = [];
  const client: ImapFlow = await connectImap(sampleAccount(server));
  for (const { path, flags: uses } of await client.list()) {
    // Without a list the comparison is with undefined and no folder is left out for its name.
    // Folders marked \Noselect are mere parents and can't be opened.
    if (uses.has('\\Noselect') || wanted?.includes(path) === false) continue;
    await inMailbox(client, path, async () => {
      // An empty folder has no message for the range 1:* to name, so it is passed over before
      // fetching.
      if (!client.mailbox || client.mailbox.exists === 0) return;
      for (const { uid, flags, envelope } of await client.fetchAll('1:*', { uid: true, flags: true, envelope: true })) {
        // \Recent depends on which session looked first and says nothing about the message, so it
        // would make equal mailboxes look different.
        const shown = [...flags!].filter((flag) => flag !== '\\Recent').sort();
        found.push({ place: `${path} ${uid}`, subject: envelope?.subject ?? '', flags: shown.join(' ') });
      }
    });
  }
  client.close();
  return found;
}

/** Where store and server differ, and where the store contradicts itself. */
function faults(computer: Computer, expected: ServerMessage[]): string[] {
  // Returns one readable line for each fault, so a sound store gives an empty list and a failed
  // comparison shows what is wrong.
  return computer.read((db) => {
    const list = (sql: string) => db.prepare<[], string>(sql).pluck().all();
    // A copy counts as being here only once its body has been stored. A message with nothing but
    // its header is reported as missing.
    const here = list(`SELECT path || ' ' || uid FROM copy JOIN mailbox USING (mailbox_id) WHERE has_body`);
    const there = expected.map(({ place }) => place);
    return [
      ...new Set(there)
        .difference(new Set(here))
        .keys()
        .map((place) => `missing: ${place}`),
      ...new Set(here)
        .difference(new Set(there))
        .keys()
        .map((place) => `not on the server: ${place}`),
      ...list('SELECT subject FROM message GROUP BY message_id_header HAVING count(*) > 1').map((s) => `double: ${s}`),
      ...disagreements(db),
    ];
  });
}

/**
 * The same id gives the same bytes each time, with no date in them. Saving and sending rely on
 * this, because the hash in the intent has to fit the text saved earlier.
 */
const letter = (id: string) =>
  `From: alice@harbourline.example\r\nTo: bob@two.example\r\nSubject: ${id}\r\n` +
  `Message-ID: <tavren-draft-id.${id}@harbourline.example>\r\n\r\nText\r\n`;
const save = (id: string): MailTaskWire => ({ op: 'save_draft', draft_id: id, rfc822: letter(id) });
/**
 * Each call makes a new random part, but the hash stays that of the letter. A repeated call is
 * thus a new intent for the same text.
 */
const send = (id: string): MailTaskWire => ({
  op: 'send_draft',
  draft_id: id,
  intent: `${randomUUID()};sha256=${createHash('sha256').update(letter(id)).digest('hex')}`,
});

test('mail of every folder arrives, changes reach the server, and a killed engine is back within its backoff', async () => {
  const computer = openComputer();
  const { engine } = computer;
  engine.start();
  await computer.catchUp();
  assert.deepEqual(faults(computer, await onServer()), []);

  // Takes the three newest inbox letters whose subject occurs once among those rows, since the
  // places are looked up by subject below. They are unstarred, so that starring one is a real
  // change.
  const inbox = computer.read((db) =>
    db
      .prepare<[], { message_id: string; subject: string }>(
        `SELECT message_id, subject FROM message WHERE labels_json = '["inbox"]' AND is_starred = 0
         GROUP BY subject HAVING count(*) = 1 ORDER BY date_ms DESC LIMIT 3`,
      )
      .all(),
  );
  const [starred, archived, moved] = inbox.map(({ message_id: id }) => id);
  // The order matters: the folder is made before a letter is moved into it, and the second draft
  // is saved before it is sent. The loop below waits for each task before the next.
  const tasks: MailTaskWire[] = [
    setStarred(starred!, true),
    setUnread(starred!, false),
    archive(archived!),
    { op: 'create_folder', name: 'Harbour' },
    move(moved!, { custom: 'Harbour' }),
    save('kept'),
    save('sent'),
    send('sent'),
  ];
  for (const task of tasks) assert.equal(await computer.run(task), 'done', task.op);
  // A draft follows when its writer has paused.
  await until('the draft is there', async () => (await onServer()).some(({ subject }) => subject === 'kept'));
  const seen = await onServer();
  // Cuts the number off the place, "Harbour 1" becoming "Harbour", as the server assigns a new
  // number on each move. The result is a list, so a copy left behind in the old folder would show.
  const placesOf = (subject: string) =>
    seen.filter((message) => message.subject === subject).map(({ place }) => place.replace(/ \d+$/, ''));
  // The letter that was sent stands in Sent alone, so its draft must have gone from Drafts.
  assert.deepEqual([...inbox.map(({ subject }) => subject), 'kept', 'sent'].map(placesOf), [
    ['INBOX'],
    ['Archive'],
    ['Harbour'],
    ['Drafts'],
    ['Sent'],
  ]);
  assert.equal(seen.find(({ subject }) => subject === inbox[0]!.subject)?.flags, '\\Flagged \\Seen');
  assert.deepEqual(
    server.sent.map(({ to }) => to),
    [['bob@two.example']],
  );

  // Nothing restarts the engine here, unlike in the next test: the supervisor has to notice the
  // crash and start another one by itself.
  await computer.kill();
  await until('the next engine starts', () => engine.supervisor.status().pid);
  // Questions may fail while the new engine is still starting. That counts as "not yet" and is
  // tried again.
  await until('it answers', () => computer.ask({ command: 'list_accounts' }).catch(() => false));
  await computer.catchUp();
  assert.deepEqual([faults(computer, await onServer()), computer.notices()], [[], []]);
});

test('fifty crashes lose nothing, double nothing and send nothing twice', async () => {
  // The server still remembers the letter of the test before, which would otherwise be among those
  // counted here.
  server.sent.length = 0;
  const computers = Array.from({ length: COMPUTERS }, openComputer);
  const idOf = (number: number, round: number) => `letter-${number}-${round}`;
  await Promise.all(
    computers.map(async (computer, number) => {
      computer.engine.start();
      for (let round = 0; round < ROUNDS; round++) {
        const id = idOf(number, round);
        // A random wait of up to three seconds lets the crash fall anywhere in the start or the
        // first synchronisation, and at different moments on each computer.
        await sleep(Math.random() * 3000);
        await computer.kill();
        computer.restart();
        await until('the draft is saved', () => computer.run(save(id)).then((outcome) => outcome === 'done'));
        // Not awaited, so that the crash can come in the middle. Its answer may be lost with the
        // engine, and the loop below asks again for the outcome.
        computer.run(send(id)).catch(() => {});
        await sleep(Math.random() * 800);
        await computer.kill();
        computer.restart();
        // What the outbox does with a send that provably did not happen, also when the server had no time; every other
        // answer stops it.
        await until('the send is settled', async () => {
          const outcome = await computer.run(send(id));
          // "pre_transport" means that the letter has not left, so false lets the wait send it
          // again. Where the refusal is final, or concerns the stored draft, it goes on to the
          // next line, which accepts no such answer and fails the test.
          if (outcome.startsWith('pre_transport: ') && !/refused for good|stored draft/.test(outcome)) return false;
          assert.match(outcome, /^(done$|post_transport_uncertain: |post_send_bookkeeping: )/);
          return true;
        });
      }
    }),
  );

  // A submission counts as settled once it holds on to no letter any more. The filing state tells
  // separately whether the letter was filed.
  const journal = (computer: Computer) =>
    computer.read((db) =>
      db
        .prepare<[], { id: string; state: string; isSettled: 0 | 1 }>(
          'SELECT draft_id AS id, filing_state AS state, retained_blob_ref IS NULL AS isSettled FROM send_submission',
        )
        .all(),
    );
  for (const computer of computers) {
    await until('accepted letters are in order', () => journal(computer).every(({ isSettled }) => isSettled));
  }
  const ids = computers.flatMap((_, number) => Array.from({ length: ROUNDS }, (_, round) => idOf(number, round)));
  // Before the last one has brought its drafts there, the others cannot see them.
  await until('each letter has its one place', async () => {
    const subjects = (await onServer(['Drafts', 'Sent'])).map(({ subject }) => subject);
    // Exactly one among Drafts and Sent together: none would be a lost letter, two a doubled one
    // or a draft left beside its sent copy.
    return ids.every((id) => subjects.filter((subject) => subject === id).length === 1);
  });
  // The computers synchronise only after the server has come to rest, so one reading of it can
  // serve as the measure for all five stores.
  await Promise.all(computers.map((computer) => computer.catchUp()));
  const seen = await onServer();
  for (const [number, computer] of computers.entries()) {
    assert.deepEqual([faults(computer, seen), computer.notices()], [[], []]);
    const states = new Map(journal(computer).map(({ id, state }) => [id, state]));
    for (let round = 0; round < ROUNDS; round++) {
      const id = idOf(number, round);
      // The line break belongs to the search: without it "letter-1-1" would also be found in
      // "letter-1-10" if there were more rounds.
      const sent = server.sent.filter(({ data }) => data.includes(`Subject: ${id}\r\n`)).length;
      const places = seen.filter(({ subject }) => subject === id).map(({ place }) => place.replace(/ \d+$/, ''));
      // A filed letter went out once and lies in Sent. For any other, a crash may have hidden the
      // server's answer, so it went out once or not at all, and its draft must still be there for
      // the user to decide.
      if (states.get(id) === 'filed') assert.deepEqual([sent, places], [1, ['Sent']], id);
      else assert.ok(sent <= 1 && places.join() === 'Drafts', `${id}: sent ${sent} times, in ${places.join()}`);
    }
  }
});

test('a store of another key or a newer program stays untouched, and the user is told', async () => {
  const [owner, stranger] = [openComputer(), openComputer()];
  const running = ({ engine }: Computer) => engine.supervisor.status().phase;
  owner.engine.start();
  // An answer to this question shows that the engine has opened its store, so there is a file to
  // copy.
  await until('there is a store', () => owner.ask({ command: 'list_accounts' }).catch(() => false));
  // Stopped before copying, so that the file is not written to meanwhile.
  await owner.engine.stop();
  // The stranger has a working key of its own before it starts, so the failure below comes from a
  // wrong key and not from a lacking one.
  assert.equal(stranger.engine.storeKey.load().ok, true);
  copyFileSync(owner.engine.storePath, stranger.engine.storePath);
  stranger.engine.start();
  await until('the engine gives up', () => running(stranger) === 'failed');
  assert.deepEqual(stranger.notices(), [storeKeyUnavailableMessage('key-rejected')]);
  // The stranger's key still can't open the file. Had the engine replaced it with a fresh store,
  // this reading would succeed.
  assert.throws(() => stranger.read(() => {}), /not a database/);

  // One above the version this engine wrote is enough to count as newer. The owner's key still
  // fits, so the version is the one reason left to refuse.
  owner.read((db) => db.exec('UPDATE schema_meta SET version = version + 1'));
  owner.engine.start();
  await until('the engine gives up', () => running(owner) === 'failed');
  // The whole list is compared, so a notice that the store had been given up would fail here as
  // well.
  assert.deepEqual(owner.notices(), [storeTooNewMessage()]);
});
