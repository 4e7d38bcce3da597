/** A mailbox from the first key press to the last trace: added, cut off, brought back, filled from a file and removed. */
import assert from 'node:assert/strict';
import { X509Certificate } from 'node:crypto';
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test, vi } from 'vitest';
import { Application } from '../tools/application.ts';
import { fillInMailbox } from '../tools/mailboxForm.ts';
import { type MailServer, makeCertificate, startMailServer } from '../tools/mailServer.ts';
import { enginePid } from '../tools/processes.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { accountOn } from '../tools/sampleMailbox.ts';

/**
 * Drives the application through its window, mostly by key presses, against a local mail server.
 * The server and its letters last for the whole run while each test gets a new profile, so a test
 * compares what the window shows with `delivered`, the count of letters on the server so far.
 * Steps wait for a text, a focus or a health state before the next key, because a key goes to
 * whatever has the focus at that moment. The last test also quits the application and searches the
 * files of its profile for the address, the password and the word that marks the letters.
 */
const ADDRESS = 'ada@harbour.example';
const PASSWORD = 'lantern-4471-quay';
/** Stands in every message and nowhere else. */
const WORD = 'Zwilkfurnace';
const DELIVERED = 20;
/**
 * Enough letters that an import can be stopped past 20 and again past 40 percent and still leave
 * some for the third run.
 */
const IMPORTED = 5000;

let server: MailServer;
let folder: string;
let userData: string;
/**
 * Replaced at each opening, so a test that restarts has to quit the earlier one first; `afterEach`
 * reaches only the latest.
 */
let application: Application;

/**
 * Each letter needs an id of its own, since `untilStored` expects as many conversations as there
 * are letters.
 */
const letter = (id: string) =>
  `From: Bo <bo@two.example>\nTo: ${ADDRESS}\nSubject: ${WORD} ${id}\nMessage-ID: <${id}@two.example>\n` +
  `Date: ${new Date().toUTCString()}\n\nThe ${WORD} of ${id} is ready.\n`;
let delivered = 0;
const deliver = async (id: string) => {
  await server.deliver(ADDRESS, letter(id));
  delivered++;
};

/**
 * Opening again within a test uses the same profile and finds what the last run left in it.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData });
  await application.ready();
}

/** Where there is a mailbox, the window shows its mail first. */
async function manageMailboxes(): Promise<void> {
  await application.until(`!!document.querySelector('.mail')`);
  await application.act({ do: 'click', selector: '.tavren-account-trigger' });
  // An arrow key pressed before the menu has taken the focus would go to the page instead.
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  await application.goTo('Manage mailboxes', 'ArrowDown');
  await application.press('Enter');
}

async function openMailboxes(): Promise<void> {
  await open();
  await manageMailboxes();
}

/** Without the form, for what comes after it. */
async function openWithMailbox(): Promise<void> {
  await open();
  const account = accountOn(server, { email: ADDRESS, name: null, password: PASSWORD });
  const added = await application.evaluate(`tavren.accounts.add(${JSON.stringify(account)})`);
  // `putIntoOutbox` builds the same account id from the address. The strict comparison also fails
  // if the answer carries anything more, such as the password.
  assert.deepEqual(added, { ok: true, summary: { account_id: `acc:${ADDRESS}`, email: ADDRESS, display_name: null } });
  await manageMailboxes();
  await untilHealth('connected');
}

/** What the account's line says. Nobody should wait longer than a minute for the truth. */
const untilHealth = (kind: string) =>
  application.until(`document.querySelector('[data-health]')?.dataset.health === '${kind}'`, { withinMs: 60_000 });
/**
 * The window groups its digits: 22 delivered and 5000 imported letters are awaited as "5,022
 * conversations on this computer".
 */
const untilStored = (count: number) =>
  application.untilShown(`${count.toLocaleString('en')} conversations on this computer`);

beforeAll(async () => {
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'accounts-journey-server-')),
    users: { [ADDRESS]: PASSWORD },
  });
  for (let number = 0; number < DELIVERED; number++) await deliver(`note-${number}`);
});
afterAll(() => server?.remove());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'accounts-journey-'));
  // The profile is a folder within `folder`, so the mail file and the database copy that tests put
  // beside it aren't searched for traces.
  userData = join(folder, 'profile');
});
afterEach(async () => {
  // Quits before the folder is removed, as a running application would still be using its profile.
  await application?.quit();
  rmSync(folder, { recursive: true, force: true });
});

test('the keyboard alone leads to a synchronising mailbox, past an unknown certificate and a wrong password', async () => {
  await open();
  await fillInMailbox(application, server, { email: ADDRESS, password: 'a wrong one' });
  await application.press('Enter');

  await application.untilShown('Confirm the server certificate');
  const { fingerprint256 } = new X509Certificate(server.certificatePem);
  // The fingerprint is worked out here from the server's own certificate, so the window can't pass
  // by showing just any.
  assert.ok((await application.text()).includes(fingerprint256));
  await application.press('Space');
  await application.goTo('Trust this certificate');
  await application.press('Enter');
  // Enter goes to whatever has the focus, so the form must have it back on its button before it is
  // sent again.
  await application.until(`document.activeElement.innerText === 'Add account'`);
  await application.press('Enter');

  // The wrong password comes to light only now, since the certificate had to be accepted before
  // signing in.
  await application.untilShown('Incoming mail (IMAP): auth — the server doesn’t accept this username and password');
  await application.until(`document.activeElement.name === 'imap.password'`);
  await application.type(PASSWORD);
  await application.press('Enter');
  await manageMailboxes();
  await untilHealth('connected');
  await untilStored(delivered);
});

test('a server that is gone, or shows another certificate, is named as such until it is back', async () => {
  await openWithMailbox();
  await server.stop();
  await untilHealth('offline');
  await server.start();
  await untilHealth('connected');
  await server.stop();

  const files = ['cert.pem', 'key.pem'].map((name) => join(server.folder, name));
  // The trusted pair is kept in memory, because the new certificate is made in the same folder.
  // Written back later, it lets the server show what the mailbox already trusts.
  const trusted = files.map((file) => readFileSync(file));
  makeCertificate(server.folder);
  await server.start();
  await untilHealth('tls_error');
  const shown = await application.text();
  assert.match(shown, /The security certificate for 127\.0\.0\.1 doesn’t match the one Tavren Mail trusts/);
  // The password is still right, so the window mustn't blame the sign-in for a certificate that
  // differs.
  assert.doesNotMatch(shown, /Sign in again\n/);

  await server.stop();
  files.forEach((file, index) => writeFileSync(file, trusted[index]!));
  await server.start();
  await pressButton(`Sync now ${ADDRESS}`);
  await untilHealth('connected');
});

test('a mailbox is back after a restart and after its engine was killed', async () => {
  await openWithMailbox();
  await untilStored(delivered);
  await application.quit();
  // Arrives while nothing runs, and raises the count the restarted application has to reach, as
  // from 20 to 21.
  await deliver('while-closed');
  // Such a start fails where there is no mail to read.
  vi.stubEnv('TAVREN_REQUIRE_LIVE_SOURCE', '1');
  await openMailboxes();
  vi.unstubAllEnvs();
  await untilStored(delivered);

  // SIGKILL leaves the engine no chance to finish anything. The window stays open and nothing here
  // restarts the engine, so the letter delivered next shows up only if the application does that
  // itself.
  process.kill(enginePid(userData)!, 'SIGKILL');
  await deliver('after-the-crash');
  await untilStored(delivered);
});

test('mail from a file comes in once however often the import is begun, and goes with its mailbox without a trace', async () => {
  // About 13 KB of lines for each of 5000 letters makes a file of more than 60 MB.
  const file = join(folder, 'old.mbox');
  // Long letters, so that there is time to cancel.
  const lines = Array.from({ length: 300 }, (_, line) => `Line ${line} of the old ledger, copied by hand.\n`).join('');
  const entries = Array.from(
    { length: IMPORTED },
    (_, number) => `From bo Thu Jan  1 00:00:00 2026\n${letter(`old-${number}`)}${lines}\n`,
  );
  writeFileSync(file, entries.join(''));
  await openWithMailbox();
  const before = delivered;
  await untilStored(before);

  await pressButton(`Import mail into ${ADDRESS}`);
  await application.until(`document.activeElement.innerText === 'Choose mail…'`);
  await application.press('Enter');
  await application.untilAsked(/./);
  await application.act({ do: 'chooseInDialog', paths: [file] });
  await application.untilShown('old.mbox');
  const importPast = async (percent: number) => {
    await application.goTo('Import into Imported folder');
    await application.press('Enter');
    // The value is a string that `>=` compares as a number. While there is no progress bar it is
    // undefined, which is never at or past the mark, so the wait goes on.
    await application.until(`document.querySelector('[role=progressbar]')?.ariaValueNow >= ${percent}`);
  };
  await importPast(20);
  await application.goTo('Cancel import');
  await application.press('Enter');
  await application.untilShown('The import was cancelled.');

  await importPast(40);
  process.kill(enginePid(userData)!, 'SIGKILL');
  await application.untilShown('The mail engine stopped before the import was complete.');
  // The next import needs an engine that answers again after the kill.
  await application.until(`tavren.accounts.list().then(({ engineRead }) => engineRead === 'ok')`);

  await application.goTo('Import into Imported folder');
  await application.press('Enter');
  await application.untilShown('Import complete');
  // The leading comma drops the whole match, which `Number` turns into NaN; the two counts follow
  // it.
  const [, imported, kept] = /(\d+) imported\s+(\d+) skipped[^]*0 failed/.exec(await application.text())!.map(Number);
  assert.ok(kept! > 0 && imported! > 0, `${kept} came in before the cancellation, ${imported} after it`);
  // What the broken-off runs brought in is skipped, not imported again: with 2100 skipped, 2900
  // must be imported.
  assert.equal(imported! + kept!, IMPORTED);
  await application.press('Escape');
  await untilStored(before + IMPORTED);

  await application.quit();
  const stored = await findTraces();
  // What finds nothing later has to find something now.
  assert.ok(
    stored.includes(`${WORD} in tavren-mail-store.sqlite`) && stored.includes(`${WORD} in tavren-mail-opqueue.sqlite`),
  );
  // The password may not be readable in any file even while the mailbox is still there, whereas
  // the address and the word may.
  assert.deepEqual(
    stored.filter((trace) => trace.startsWith(PASSWORD)),
    [],
  );

  await openMailboxes();
  await untilHealth('connected');
  // Listens before the removal begins, so that no event is missed, and keeps the events on the
  // window where a later wait can read them. The expression ends in true to give `evaluate` a
  // plain result.
  await application.evaluate(`window.removals = [], tavren.live.onEngineEvent((event) => {
    if (event.event === 'account_state' && event.state.state === 'removed') removals.push(event);
  }), true`);
  await putIntoOutbox('unsent');
  await pressButton(`Remove ${ADDRESS}`);
  await application.untilShown('1 message in the Outbox will not be sent.');
  await application.goTo('Remove');
  await application.press('Enter');
  await application.untilShown('No mailbox connected yet');
  // The application says it as soon as nobody has to wait for the rest, and the engine when no trace is left.
  await application.until(`removals.length === 2`);
  await application.quit();
  assert.deepEqual(await findTraces(), []);
});

async function pressButton(name: string): Promise<void> {
  await application.goTo(name);
  await application.press('Enter');
}

/** A letter that waits there until its user sends it. */
async function putIntoOutbox(id: string): Promise<void> {
  const recipients = { to: ['bo@two.example'], cc: [], bcc: [] };
  // The letter carries the address and the word, so removing the mailbox has to clear the outbox
  // of them as well.
  const item = { id, draftId: id, accountId: `acc:${ADDRESS}`, rail: 'native', rfc822: letter(id), ...recipients };
  const confirmed = { ...item, subject: WORD, idempotencyKey: id };
  await application.evaluate(`tavren.live.outboxEnqueue(${JSON.stringify(confirmed)})`);
  await application.evaluate(`tavren.live.outboxUpdateStatus({ id: '${id}', status: 'held' })`);
}

/** Looks through every file of the profile, and through every page of its databases, for what is the user's own. */
async function findTraces(): Promise<string[]> {
  const key = await profileKey(userData);
  const contentOf = (path: string): Buffer => {
    if (!path.endsWith('.sqlite')) return readFileSync(path);
    const copy = join(folder, 'plain.sqlite');
    // Works on a copy, so that the profile's own database stays as the application left it.
    copyFileSync(path, copy);
    const db = openWithKey(copy, key);
    // In this mode changes go into the database file itself and not into a log beside it, and only
    // that one file is read back.
    db.pragma('journal_mode=DELETE');
    db.pragma(`rekey=''`);
    db.close();
    // Reads raw bytes and not rows, so the remains of a deleted row count as a trace too.
    return readFileSync(copy);
  };
  return readdirSync(userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .flatMap((path) => {
      const content = contentOf(path);
      // The same text may be stored in either encoding, and a search for one would miss the other.
      const holds = (text: string) =>
        (['utf8', 'utf16le'] as const).some((encoding) => content.includes(text, 0, encoding));
      // The callers rely on this form: text first, then the path within the profile.
      return [ADDRESS, PASSWORD, WORD].filter(holds).map((text) => `${text} in ${relative(userData, path)}`);
    });
}
