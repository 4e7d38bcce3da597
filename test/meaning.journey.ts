/** Mail is found by what it means once the user has turned that on, also after a crash, and nothing of it stays after an "off". */
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { SemanticSearchState } from '../bridge/settings.ts';
import type { AccountConfig } from '../src/engine/accounts.ts';
import type { MailSearchResult } from '../src/main/search/mailSearch.ts';
import { EMBEDDINGS_FILE } from '../src/main/secrets/encryptedMail.ts';
import { Application } from '../tools/application.ts';
import type { MailServer } from '../tools/mailServer.ts';
import { processesOf } from '../tools/processes.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { startSampleMailboxes } from '../tools/sampleMailboxes.ts';
import { root } from '../tools/steps.ts';
import { until } from '../tools/until.ts';

const BY_MEANING = 'dense embedding cosine (embedder injected)';
const SWITCH = 'Search by meaning';

let server: MailServer;
let userData: string;
let application: Application;
let accounts: AccountConfig[];

/**
 * Each start uses the same profile, so a later test finds the accounts and vectors an earlier one
 * left. Without a folder the spread adds no key at all.
 */
async function open(programFolder?: string): Promise<void> {
  application = await Application.open({ userData, ...(programFolder && { programFolder }) });
  await application.ready();
}
const vectorPath = () => join(userData, EMBEDDINGS_FILE);
const status = () => application.evaluate<SemanticSearchState>('tavren.settings.semanticSearch.getStatus()');
const untilAllIsRead = () =>
  until('all mail is read', async () => {
    const { modelStatus, indexing } = await status();
    return modelStatus === 'ready' && !indexing.active;
  });

/** As the assistant asks in the Private mailbox. */
async function find(query: string): Promise<[subject: string | null | undefined, reason: string | undefined]> {
  const toolArgs = { query, account_id: accounts[1]!.account_id };
  const { threads } = (await application.act({ do: 'searchMail', toolArgs })) as MailSearchResult;
  // Only the first thread counts. When nothing is found, both values are undefined.
  return [threads[0]?.subject, threads[0]?.match_reason];
}

/**
 * Ends with the focus on the switch, so the caller only has to press Space to turn it over.
 */
async function openSettings(): Promise<void> {
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('General', 'ArrowDown');
  await application.goTo(SWITCH);
}
/** What stands below the switch. */
const said = () =>
  application.evaluate<string>(
    `[...document.querySelectorAll('.tavren-meaning-search > p')].map(({ innerText }) => innerText).join(' ')`,
  );
/**
 * "1,234 messages done" becomes 1234. Text without a count gives 0, which is falsy, so the
 * function can be handed to `until` as it is.
 */
const messagesDone = async () => Number(/([\d,]+) messages? done/.exec(await said())?.[1]?.replace(',', '') ?? 0);

/** How many vectors there are, and when the first of them was made. */
async function vectors(): Promise<{ count: number; first: number }> {
  const db = openWithKey(vectorPath(), await profileKey(userData));
  try {
    // The earliest time shows whether the store was kept or rebuilt: it stays the same when
    // indexing goes on, and is later when all vectors are made anew.
    return db.prepare('SELECT count(*) AS count, min(indexed_at_ms) AS first FROM message_embedding').get() as Awaited<
      ReturnType<typeof vectors>
    >;
  } finally {
    db.close();
  }
}

/** The processes in which this copy's model runs. */
const models = () => processesOf('inferenceProgram').filter((line) => line.includes(root));

/**
 * The listener is set before the signal, so the exit cannot be missed. SIGKILL cannot be caught,
 * so the program has no chance to finish or close anything.
 */
async function kill(): Promise<void> {
  const ended = new Promise((done) => application.process.once('exit', done));
  application.process.kill('SIGKILL');
  await ended;
}

// The tests share this one profile and build on each other: what one leaves switched on or off is
// where the next begins, so their order matters.
beforeAll(async () => {
  userData = mkdtempSync(join(tmpdir(), 'meaning-journey-'));
  ({ server, accounts } = await startSampleMailboxes(mkdtempSync(join(tmpdir(), 'meaning-journey-server-'))));
  await open();
  for (const account of accounts) await application.evaluate(`tavren.accounts.add(${JSON.stringify(account)})`);
  await application.untilShown('Lunch on Sunday');
  await application.settled();
});
// This also runs when the setup failed halfway, so each part may still be undefined.
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  if (userData) rmSync(userData, { recursive: true, force: true });
});

test('turned on, the count rises and mail is found by what it means, also new mail', async () => {
  assert.notEqual((await find('medical check-up'))[1], BY_MEANING);
  // The starting point for the last check after "off": no vector file and no model process before
  // the switch is touched.
  assert.deepEqual([existsSync(vectorPath()), models()], [false, []]);

  await openSettings();
  await application.press('Space');
  await until('the first messages are done', messagesDone);
  const first = await messagesDone();
  await until('more of them are', async () => (await messagesDone()) > first);
  await application.untilShown('Ready. New mail is added by itself.');

  // Neither query shares a word with the subject it has to find, and the reason must match
  // exactly, so a hit by words would not pass.
  assert.deepEqual(await find('medical check-up'), ['Your appointment on the 22nd', BY_MEANING]);
  assert.deepEqual(await find('invitation to a meal'), ['Lunch on Sunday', BY_MEANING]);

  const letter = ['From: Vet <vet@paws.example>', 'Subject: Bello', 'Message-ID: <bello@paws.example>'];
  // The empty string between headers and body becomes the blank line that ends the headers of a
  // mail.
  await server.deliver(accounts[1]!.email, [...letter, '', 'The dog has got his injection.'].join('\n'));
  await until('the new letter is found', async () => (await find('vaccination of a pet'))[0] === 'Bello');
});

test('killed in the middle it goes on where it was, and it can be quit in the middle of a text', async () => {
  // Turning it off deletes the vectors, so turning it on again starts from nothing and leaves a
  // run that can be interrupted.
  await application.evaluate('tavren.settings.semanticSearch.disable()');
  await application.evaluate('tavren.settings.semanticSearch.enable()');
  // At least one vector has to exist before the kill. In an empty table `min` gives null, and
  // there would be no time to compare later.
  await until('the first messages are done', async () => (await status()).indexing.indexed > 0);
  await kill();
  // Read while the program is dead, so the count cannot move between the kill and the restart.
  const before = await vectors();

  await open();
  await until('it goes on', async () => (await status()).indexing.indexed > 0);
  await application.quit();
  // A process ended by a signal has the exit code null, so 0 shows that it left by itself although
  // texts were still being read.
  assert.equal(application.process.exitCode, 0);
  assert.deepEqual(models(), []);

  await open();
  await untilAllIsRead();
  const after = await vectors();
  // An equal first time proves that the vectors from before the kill survived. With a fresh start
  // the count could also have grown, but the first time would be later.
  assert.equal(after.first, before.first);
  assert.ok(after.count > before.count);
});

test('mail that is erased takes along what was noted of it', async () => {
  const [, , club] = accounts;
  const before = await vectors();
  assert.deepEqual(await application.evaluate(`tavren.accounts.remove(${JSON.stringify(club!.account_id)})`), {
    ok: true,
  });
  const others = await vectors();
  // Both bounds matter: fewer than before shows that the vectors of the removed account went, more
  // than none that those of the others stayed.
  assert.ok(others.count > 0 && others.count < before.count);

  // Not awaited here, because the call ends only after the dialog is answered below. Awaiting it
  // at once would wait forever.
  const erasing = application.evaluate<{ ok: boolean }>('tavren.settings.eraseLocalMailData()');
  await application.untilAsked(/Erase all mail data/);
  await application.act({ do: 'answerDialog', button: 'Erase' });
  assert.equal((await erasing).ok, true);
  await until('the mail that comes again is read', async () => (await status()).indexing.indexed > 0);
  const after = await vectors();
  assert.ok(after.first > others.first);
});

test('turned off, nothing of the mail is left, and no word of it ever stood in the clear', async () => {
  // The program is running and may remove a file between the listing and `statSync`, which then
  // gives undefined instead of throwing.
  const files = readdirSync(userData, { recursive: true, encoding: 'utf8' })
    .map((name) => join(userData, name))
    .filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
  // Makes sure that the search below really covers the vector store, since an empty result would
  // also come from a list that lacks it.
  assert.ok(files.includes(vectorPath()));
  assert.deepEqual(
    files.filter((path) => readFileSync(path).includes('ten minutes early')),
    [],
  );
  await openSettings();
  await application.press('Space');
  await until('it is off', async () => !(await status()).enabled);
  assert.deepEqual([existsSync(vectorPath()), models()], [false, []]);
  assert.equal(await said(), '');
  assert.notEqual((await find('medical check-up'))[1], BY_MEANING);
});

test('a copy without the model says so, and the assistant searches by words', async () => {
  await application.quit();
  // All but `resources`.
  const copy = mkdtempSync(join(tmpdir(), 'meaning-journey-copy-'));
  for (const name of ['package.json', 'dist']) cpSync(join(root, name), join(copy, name), { recursive: true });
  // The engine is only linked, so the removal at the end takes away the link and not the folder it
  // points to.
  symlinkSync(join(root, 'engine'), join(copy, 'engine'));
  await open(join(copy, 'dist', 'main'));
  await openSettings();
  await application.press('Space');
  await application.untilShown('This copy of Tavren Mail has no model for it, so the assistant searches by words.');
  assert.match(await said(), /no such file/i);
  // These words stand in the letter itself, so it can be found without the model.
  assert.equal((await find('ten minutes early'))[0], 'Your appointment on the 22nd');
  await application.press('Space');
  await until('it is off', async () => !(await status()).enabled);
  rmSync(copy, { recursive: true });
});
