/** A mailbox that is linked in the Tavren cloud is switched to this computer, and nothing on the way can lose or double its mail. */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import PostalMime from 'postal-mime';
import { afterEach, beforeEach, test } from 'vitest';
import { MIGRATION_KEY } from '../src/main/accounts/migration/migrationStore.ts';
import { PERSISTENT_STORE_OPTIONS } from '../src/main/settings/persistentStore.ts';
import { Application } from '../tools/application.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { until } from '../tools/until.ts';

const ANN = 'ann@tavren.example';
const EMAIL = 'alice@gmail.com';
/**
 * The account's name once it is on this computer. While it is linked in the cloud it goes by
 * `inCloud`, and the tests check that everything moves from one name to the other.
 */
const HERE = `acc:${EMAIL}`;
const LETTERS = 300;
/**
 * 25 characters 100 times make 2,500 for each letter, so 300 letters come to about 750,000 bytes.
 * assertSwitched() measures against that.
 */
const TEXT = 'The boats leave at noon.\n'.repeat(100);

let providers: Providers;
let folder: string;
let application: Application;
let inCloud: string;
let letters = 0;

const userData = () => join(folder, 'profile');
const open = async () => {
  application = await Application.open({ userData: userData(), among: providers.forkOptions });
  await application.ready();
};
/** The newest last. */
function deliver(): Promise<void> {
  // Starts a day ago and adds a minute for each letter: the first is dated one minute into that
  // day, the 300th five hours into it. The counter goes up in this line, so the subject and the
  // Message-ID below use the new number.
  const date = new Date(Date.now() - 86_400_000 + (letters += 1) * 60_000).toUTCString();
  const head = `From: Bo <bo@two.example>\nTo: ${EMAIL}\nSubject: Letter ${letters}\nDate: ${date}`;
  return providers.google.mail.deliver('alice', `${head}\nMessage-ID: <${letters}@two.example>\n\n${TEXT}`);
}

/** How many messages each account has in the store. */
async function counts(): Promise<Record<string, number>> {
  const path = join(userData(), 'tavren-mail-store.sqlite');
  const key = await profileKey(userData());
  // The engine may just be making it: an empty file has nothing yet that the key could fit.
  if (!(statSync(path, { throwIfNoEntry: false })?.size ?? 0)) return {};
  const db = openWithKey(path, key);
  try {
    // A file with content may still lack its tables. That counts as no messages, so the callers
    // can just keep asking.
    if (!db.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'message'`).get()) return {};
    const rows = db.prepare('SELECT account_id AS id, count(*) AS n FROM message GROUP BY account_id').all();
    return Object.fromEntries((rows as { id: string; n: number }[]).map(({ id, n }) => [id, n]));
  } finally {
    db.close();
  }
}

/** As it stands on the disk. */
function stateOfSwitch(): string | undefined {
  // Undefined until a switch has begun for this account. Being on the disk, it is what a program
  // that was killed finds at its next start.
  const path = join(userData(), `${PERSISTENT_STORE_OPTIONS.name}.json`);
  return JSON.parse(readFileSync(path, 'utf8'))[MIGRATION_KEY]?.[inCloud]?.state;
}

beforeEach(async () => {
  providers = await startProviders();
  folder = mkdtempSync(join(tmpdir(), 'switch-journey-'));
  letters = 0;
  // The mailbox is full before it is linked, so the cloud account has all the letters to fetch
  // from the start.
  for (let count = 0; count < LETTERS; count++) await deliver();
  // The cloud chooses the identifier, so the account's name is known only from here on.
  const { id } = await providers.cloud.mailboxes.link(ANN, 'google', EMAIL);
  inCloud = `platform:${id}`;
  await open();
  await application.evaluate(`tavren.settings.set({ ingestionAutoPopulate: true })`);
  await application.evaluate(`tavren.auth.login('${ANN}', 'correct horse')`);
  await until('the engine has all mail', async () => (await counts())[inCloud] === letters, 60_000);
  // Having all messages is not yet the end of the first fetch. The tests start from an account
  // that is past it.
  await application.until(`tavren.accounts.list().then(({ accounts: [row] }) => row && !row.is_first_sync)`);
});
afterEach(async () => {
  await application?.quit();
  await providers?.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Finds the mailbox by the name 'Ada', so that name must have been given beforehand. The switch
 * itself starts with the second button, which confirms the first.
 */
async function switchInSettings(): Promise<void> {
  await application.act({ do: 'click', selector: '.tavren-account-trigger' });
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  await application.goTo('Manage mailboxes', 'ArrowDown');
  await application.press('Enter');
  await application.goTo(`Switch Ada to on-device`);
  await application.press('Enter');
  await application.goTo(`Confirm switch Ada to on-device`);
  await application.press('Enter');
}

/** Each message is here once, under the new account, which alone is linked, granted and fed. */
async function assertSwitched(saidBefore: number): Promise<void> {
  const { google, cloud, browser } = providers;
  await until('the switch is over', () => stateOfSwitch() === 'migrated', 60_000);
  // The comparison is with the whole object: a letter that is doubled or lost changes the number,
  // and one left under the old account adds a second key.
  assert.deepEqual(await counts(), { [HERE]: letters });
  assert.deepEqual(cloud.mailboxes.linked, []);
  assert.equal(google.identity.grants().length, 1);
  // Counts the visits that came to an end, so a second sign-in asked of the owner would show.
  assert.equal(browser.visits().filter(({ endedOn }) => endedOn).length, 1);
  // Raises `letters` by one, so the next line waits for 301 and not for a number that was already
  // reached.
  await deliver();
  await until('new mail arrives', async () => (await counts())[HERE] === letters);
  const saidBytes = google.saidBytes - saidBefore;
  // A third of the text is 250,000 bytes. Fetching the mailbox again would take about three times
  // that, so the mail must have been taken over from the old account.
  assert.ok(saidBytes < (LETTERS * TEXT.length) / 3, `${saidBytes} bytes were read`);
  const list = await application.evaluate<{ accounts: { account_id: string }[] }>('tavren.accounts.list()');
  assert.deepEqual(
    list.accounts.map(({ account_id }) => account_id),
    [HERE],
  );
}

test('it is switched with its mail and what was set for it', async () => {
  // Three things that belong to the account are kept in three places, each under its cloud name:
  // the display name, the colour in the settings, and the important senders in the window's own
  // storage.
  await application.evaluate(`tavren.accounts.setDisplayName('${inCloud}', 'Ada')`);
  await application.evaluate(`tavren.settings.set({ accountColors: { '${inCloud}': '#aa3300' } })`);
  await application.evaluate(`localStorage.setItem('tavren.classic.vipSenders.${inCloud}', '["bo@two.example"]')`);
  await application.quit();
  await open();
  await application.until(`tavren.accounts.list().then(({ platformRead }) => platformRead === 'ok')`);
  // Copied before the switch, so that what was read for the first fetch does not count.
  const { saidBytes } = providers.google;
  await switchInSettings();
  await assertSwitched(saidBytes);
  await application.until(`document.querySelector('[aria-label="Reconnect Ada"]') !== null`);
  const { accountColors } = await application.evaluate<{ accountColors: object }>('tavren.settings.getAll()');
  // Exact, so the old name must be gone from the colours and not merely be joined by the new one.
  assert.deepEqual(accountColors, { [HERE]: '#aa3300' });
  assert.equal(
    await application.until(`localStorage.getItem('tavren.classic.vipSenders.${HERE}')`),
    '["bo@two.example"]',
  );
  assert.equal(await application.evaluate(`localStorage.getItem('tavren.classic.vipSenders.${inCloud}')`), null);
  await application.untilShown('Switched Ada to on-device.');
  await application.until(`document.activeElement.closest('.tavren-account-card')?.innerText.includes('Ada')`);
});

test('it goes on after the program was killed at each step, and asks its owner once', async () => {
  const { saidBytes } = providers.google;
  // Without this the last step would be over before anybody could kill it.
  providers.cloud.faults[`DELETE /api/v1/providers/:id`] = { slowMs: 1000 };
  // Not awaited, because the program is killed before it can answer. The catch takes the error
  // that this causes, which would otherwise be an unhandled rejection.
  void application.evaluate(`tavren.accounts.migrationRun('${inCloud}')`).catch(() => {});
  for (const state of ['connected', 'rekeyed', 'verified']) {
    // 'migrated' is accepted as well: a switch that has finished will not show an earlier state
    // again, and waiting for one would run into the time limit.
    await until(`it is ${state}`, () => stateOfSwitch() === state || stateOfSwitch() === 'migrated', 60_000);
    application.process.kill('SIGKILL');
    // The old process has to be gone before the next one opens the same profile. Nobody asks for
    // the switch again after that; the program has to take it up by itself.
    await once(application.process, 'exit');
    await open();
  }
  await assertSwitched(saidBytes);
});

test('whoever reads and answers a letter meanwhile goes on where they were', async () => {
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
  await application.quit();
  await open();
  await application.until(`tavren.accounts.list().then(({ platformRead }) => platformRead === 'ok')`);
  await application.openConversation(`Letter ${letters}`);
  await application.press('r');
  await application.untilFocusOn('Message body');
  await application.act({ do: 'type', text: 'At noon, then. ' });
  // The switch runs while the answer is half written, and the composer stays open throughout.
  const { outcome } = await application.evaluate<{ outcome: string }>(`tavren.accounts.migrationRun('${inCloud}')`);
  assert.equal(outcome, 'migrated');
  await application.until(`document.querySelector('.composer')?.innerText.includes('${EMAIL}')`);
  await application.act({ do: 'type', text: 'See you.' });
  await application.send();
  const { sent } = providers.google.mail;
  await until('the answer has left', () => sent.length === 1);
  // Both halves have to be there in one piece: what was typed before the switch and what was added
  // after it. Only the start is compared, so that other text may follow.
  assert.ok((await PostalMime.parse(sent[0]!.data)).text!.startsWith('At noon, then. See you.'));
  // The reader must still be in the same conversation, though its account now has another name.
  assert.equal(
    await application.evaluate(`document.querySelector('article').ariaLabel`),
    `Conversation: Letter ${letters}`,
  );
});
