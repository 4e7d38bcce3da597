/** Mail from files that lies in a mailbox of the Tavren cloud: only this computer has it, whoever lists or serves the mailbox. */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { until } from '../tools/until.ts';

const ANN = 'ann@tavren.example';
const BEN = 'ben@tavren.example';
const PASSWORD = 'correct horse';
const EMAIL = 'alice@gmail.com';
const HERE = `acc:${EMAIL}`;
/**
 * Each number from 1 to 40 serves as a uid and as a day counted from 1 January 2015, so 32 rolls
 * over into February and 40 is the 9th of that month. Keep it at 100 or below, the limit with
 * which imported() lists, or the counts can never match.
 */
const LETTERS = 40;

let providers: Providers;
let folder: string;
let application: Application;

const userData = () => join(folder, 'profile');
const open = async () => {
  application = await Application.open({ userData: userData(), among: providers.forkOptions });
  await application.ready();
};
/**
 * Asked of the cloud at each call, because the id changes when the mailbox is unlinked and linked
 * again. While Ann has no such link there is nothing to take an id from, and this throws.
 */
const idNow = () => `platform:${providers.cloud.mailboxes.find(ANN, EMAIL)!.id}`;
const link = () => providers.cloud.mailboxes.link(ANN, 'google', EMAIL);

/** An earlier version let them in. */
async function putImported(accountId: string): Promise<void> {
  // This writes straight into the program's own database with the key of the profile, so
  // beforeEach calls it between quit() and open(), while the program is closed.
  const queue = openWithKey(join(userData(), 'tavren-mail-opqueue.sqlite'), await profileKey(userData()));
  for (let uid = 1; uid <= LETTERS; uid++) {
    queue
      .prepare(`INSERT INTO imported VALUES (?, ?, ?, 'local:imported', 1, 0, 0, ?)`)
      .run(uid, accountId, `digest ${uid}`, Date.UTC(2015, 0, uid));
    const head = `From: Bo <bo@two.example>\nDate: ${new Date(Date.UTC(2015, 0, uid)).toUTCString()}`;
    const source = Buffer.from(
      `${head}\nMessage-ID: <old-${uid}@two.example>\nSubject: Ledger ${uid}\n\nPage ${uid}\n`,
    );
    // The uid joins this source to its row in the other table.
    queue.prepare('INSERT INTO imported_source VALUES (?, ?)').run(uid, source);
  }
  queue.close();
}

/**
 * A failed call counts as an empty list, so that polling goes on while the account is not there
 * yet. An empty answer therefore proves nothing about hiding, and untilHidden counts in the store
 * instead.
 */
const imported = (accountId: string) =>
  application.evaluate<{ subject: string }[]>(
    `tavren.live.listThreads({ accountId: '${accountId}', folder: 'local:imported', limit: 100, offset: 0 }).catch(() => [])`,
  );
async function untilImported(accountId: string, count: number): Promise<void> {
  await until(`${count} letters are in ${accountId}`, async () => (await imported(accountId)).length === count, 60_000);
}
/** Whatever the mailbox. */
async function countInStore(): Promise<number> {
  const store = openWithKey(join(userData(), 'tavren-mail-store.sqlite'), await profileKey(userData()));
  try {
    // Only the letters of putImported have such subjects. The delivered one is called Ferry and
    // stays out of the count.
    return store.prepare(`SELECT count(*) FROM message WHERE subject LIKE 'Ledger %'`).pluck().get() as number;
  } finally {
    store.close();
  }
}
const untilHidden = () => until('none of them is shown', async () => (await countInStore()) === 0, 60_000);
const set = (settings: object) => application.evaluate(`tavren.settings.set(${JSON.stringify(settings)})`);
const signIn = async (person = ANN) => {
  const { ok } = await application.evaluate<{ ok: boolean }>(`tavren.auth.login('${person}', '${PASSWORD}')`);
  assert.ok(ok);
};
const signOut = () => application.evaluate('tavren.auth.logout(true)');

beforeEach(async () => {
  providers = await startProviders();
  folder = mkdtempSync(join(tmpdir(), 'imported-journey-'));
  await providers.google.mail.deliver(
    'alice',
    'From: Bo <bo@two.example>\nSubject: Ferry\nMessage-ID: <1@two.example>\n\nAt noon',
  );
  await link();
  await open();
  await set({ ingestionAutoPopulate: true });
  await signIn();
  // The mailbox has to be served here before the program closes, so that the second start finds
  // the imported rows beside an account that it already knows.
  await application.until(`tavren.accounts.list().then(({ accounts: [row] }) => row?.is_served_here)`);
  await application.quit();
  await putImported(idNow());
  await open();
  await untilImported(idNow(), LETTERS);
});
afterEach(async () => {
  await application?.quit();
  await providers?.close();
  rmSync(folder, { recursive: true, force: true });
});

test('it is hidden with its mailbox and back with it, and nobody else sees it', async () => {
  providers.cloud.signIn.accounts[BEN] = PASSWORD;
  const vips = `localStorage['tavren.classic.vipSenders.${idNow()}']`;
  await application.evaluate(`${vips} = '["bo@two.example"]'`);
  // The two rounds with a session that is over come last, because nothing in the loop signs in
  // again.
  for (const [setting, section, isOver] of [
    ['ingestionAutoPopulate', 'Tavren', false],
    ['engineOAuthRail', 'Sync engine', false],
    ['engineOAuthRail', 'Sync engine', true],
    ['ingestionAutoPopulate', 'Tavren', true],
  ] as const) {
    if (isOver) {
      providers.cloud.signIn.revokeSessions();
      await application.until('tavren.auth.sessionLapse().then((lapse) => lapse?.retrying === false)');
    }
    await set({ [setting]: false });
    await untilHidden();
    await application.press('Ctrl+,');
    await application.untilFocusOn('Appearance');
    await application.goTo(section, 'ArrowDown');
    await application.untilShown(`While this is off, ${LETTERS} imported messages`);
    await application.press('Escape');
    await set({ [setting]: true });
    await untilImported(idNow(), LETTERS);
  }
  // Hiding the mailbox four times has left its VIP senders alone, whereas the sign-out below must
  // remove them.
  assert.equal(await application.evaluate(vips), '["bo@two.example"]');

  await signOut();
  await untilHidden();
  await application.until(`${vips} === undefined`);
  await providers.cloud.mailboxes.link(BEN, 'google', EMAIL);
  await signIn(BEN);
  await application.until(`tavren.accounts.list().then(({ accounts: [row] }) => row?.is_served_here)`);
  // The wait above has seen Ben's mailbox served here, under the same address, so this zero is not
  // merely an answer that came too early.
  assert.equal(await countInStore(), 0);
  assert.equal(await application.evaluate('tavren.accounts.importedIntoCloud()'), 0);
  await signOut();
  // In the middle of whatever follows from it.
  application.process.kill('SIGKILL');
  // The profile is opened again only once the killed process is gone, so two never share it.
  await once(application.process, 'exit');
  await open();
  await signIn();
  await untilImported(idNow(), LETTERS);

  const former = idNow();
  // An id such as platform:7 gives the number 7, which is what the cloud unlinks.
  await providers.cloud.mailboxes.unlink(Number(former.split(':')[1]));
  await application.quit();
  await open();
  await untilHidden();
  await link();
  assert.notEqual(idNow(), former);
  await application.evaluate('tavren.accounts.list()');
  // The rows were stored under the former id. That they show under the new one means they follow
  // the mailbox's address through a new link.
  await untilImported(idNow(), LETTERS);
});

test('it moves to this computer with its mailbox, also where the cloud alone served that', async () => {
  await set({ engineOAuthRail: false });
  await untilHidden();
  await application.until('tavren.auth.authState().then((state) => state.platformSessionUsable)');
  const { outcome } = await application.evaluate<{ outcome: string }>(`tavren.accounts.migrationRun('${idNow()}')`);
  assert.equal(outcome, 'migrated');
  await untilImported(HERE, LETTERS);
});
