/** All mail on this computer is erased, with its key and without: it comes again by itself, and open letters keep their words. */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import type { MailServer } from '../tools/mailServer.ts';
import { fillInMailbox } from '../tools/mailboxForm.ts';
import { enginePid } from '../tools/processes.ts';
import { sampleAccount, startSampleMailbox } from '../tools/sampleMailbox.ts';

const ERASE = 'Erase all local mail data';
/**
 * These are names of folders in the profile. The first test puts one file into each of them, and
 * kept() then tells which of them still hold something after an erase.
 */
const LETTERS = ['composer-drafts', 'composer-files', 'outbox-letters', 'pending-sends'];

let server: MailServer;
let userData: string;
let application: Application;

async function open(): Promise<void> {
  application = await Application.open({ userData });
  await application.ready();
}
/**
 * The sample mailbox starts with 300 messages, so more than five rows soon stand in the list once
 * mail arrives. A handful of rows is enough, as the tests only need to see that mail is back.
 */
const untilMailIsThere = () => application.until(`document.querySelectorAll('[role=option]').length > 5`);

/** What lies in the folders of unsent letters. */
const kept = () =>
  LETTERS.flatMap((name) => {
    try {
      // Each file is replaced by the name of its folder, so a folder appears as often as it has
      // files. One draft and one attached file give ['composer-drafts', 'composer-files'], in the
      // order of LETTERS.
      return readdirSync(join(userData, name)).map(() => name);
    } catch {
      // A folder that is missing counts as an empty one, because the erase may remove the folder
      // or only what is in it.
      return [];
    }
  });

/** Answers with the question. */
async function erase(): Promise<string> {
  await application.press('Ctrl+,');
  await application.untilShown('Sync engine');
  const tab = `[...document.querySelectorAll('[role=tab]')].find(({ innerText }) => innerText === 'Data')`;
  // The tab is chosen by a mousedown of the main button instead of click(). The event bubbles, so
  // that a listener further up in the page gets it too.
  await application.evaluate(`${tab}.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, button: 0 }))`);
  await application.untilShown(ERASE);
  await application.evaluate(
    `[...document.querySelectorAll('button')].find(({ innerText }) => innerText === '${ERASE}').click()`,
  );
  // The question is taken before the answer closes the dialog. Callers compare its words, which
  // differ with the state of the mailboxes.
  const question = await application.untilAsked(/Erase all mail data/);
  await application.act({ do: 'answerDialog', button: 'Erase' });
  await application.untilShown('Local mail data erased.');
  await application.press('Escape');
  return question;
}

/**
 * Leaves the composer open with an unsent letter. Its body is made from the subject, so 'The
 * harbour chart' gives 'All of The harbour chart', which the first test looks for after the erase.
 */
async function write(subject: string): Promise<void> {
  await application.press('c');
  await application.untilFocusOn('To');
  await application.act({ do: 'type', text: 'ada@two.example' });
  await application.press('Enter');
  await application.goTo('Subject');
  await application.act({ do: 'type', text: subject });
  await application.goTo('Message body');
  await application.act({ do: 'type', text: `All of ${subject}` });
}

beforeAll(async () => {
  userData = mkdtempSync(join(tmpdir(), 'erase-journey-'));
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'erase-journey-server-')), 300);
  await open();
  await application.evaluate(`tavren.accounts.add(${JSON.stringify(sampleAccount(server))})`);
  await untilMailIsThere();
});
afterAll(async () => {
  // Setup may have failed before any of these was assigned, hence the question marks and the
  // condition. The option force forgives a path that doesn't exist, but not an undefined one.
  await application?.quit();
  await server?.remove();
  if (userData) rmSync(userData, { recursive: true, force: true });
});

test('mail comes back by itself, and the letter that is open keeps its words and its file', async () => {
  await write('The harbour chart');
  const chart = join(userData, 'chart.txt');
  writeFileSync(chart, 'here lie rocks');
  await application.act({ do: 'dropFiles', selector: '.composer', paths: [chart] });
  await application.untilShown('chart.txt');
  // As an earlier run has left them.
  for (const name of LETTERS) {
    // With recursive set, a folder that the application has already made is no error.
    mkdirSync(join(userData, name), { recursive: true });
    writeFileSync(join(userData, name, 'a'.repeat(40)), 'old');
  }

  await erase();
  // The old file in composer-drafts must be gone and the open letter's own must be there. Had the
  // old one stayed beside it, the name would come twice and the comparison would fail.
  assert.deepEqual(kept(), ['composer-drafts', 'composer-files']);
  await untilMailIsThere();
  await application.untilShown('All of The harbour chart');

  // Also where the program dies now, nothing of it is lost. What its mailbox had got would lie in Drafts.
  const engine = enginePid(userData)!;
  // A stopped process stays alive but does nothing, so the words typed next can't get to the
  // mailbox through the engine. They can only come back from what is on this device.
  process.kill(engine, 'SIGSTOP');
  await application.goTo('Message body');
  await application.act({ do: 'type', text: ' and more' });
  await application.untilShown('Saved on this device');
  application.process.kill('SIGKILL');
  // The listener is added in the same turn as the kill, so the exit can't have been reported
  // before it.
  await new Promise((done) => application.process.once('exit', done));
  // The engine goes on only after the window's process is dead. Left stopped, it could neither
  // work nor end by itself.
  process.kill(engine, 'SIGCONT');
  await open();
  await application.untilShown('There is an unsaved draft from a previous session: “The harbour chart”.');
});

test('without its key nothing can be read, and the erase is the way out', async () => {
  await application.quit();
  // The file is removed while the program is closed, so that the next start is the first to miss
  // it.
  rmSync(join(userData, 'tavren-mail-store-key.enc'));
  await open();
  await application.untilShown('Mailbox locked');
  assert.match(await erase(), /contacts that you entered can’t be kept/);
  // No letter is open this time, so all four folders must be empty, the two that kept a file in
  // the first test included.
  assert.deepEqual(kept(), []);
  await untilMailIsThere();
  assert.doesNotMatch(await application.text(), /Mailbox locked|Couldn't check/);
});

test('after the system’s keychain was lost, one button leads over the erase to a new sign-in, and the mail is back', async () => {
  await application.quit();
  rmSync(join(userData, 'key'));
  await open();
  await application.untilShown('Mailbox locked');
  await application.untilShown('can’t be read any more');
  // The same way is gone twice. After Cancel the button must still be there and ask the same
  // question, and only the second round erases.
  for (const button of ['Cancel', 'Erase']) {
    await application.goTo('Connect anew');
    await application.press('Enter');
    assert.match(await application.untilAsked(/Erase all mail data/), /you may have to connect the mailboxes anew/);
    await application.act({ do: 'answerDialog', button });
  }
  await application.untilShown('How would you like to connect?');
  assert.doesNotMatch(await application.text(), /Mailbox locked/);
  await application.press('Escape');
  await application.untilShown('No mailbox connected yet');
  // The erase also has to work with no mailbox connected, and its question then says so.
  assert.match(await erase(), /No mailbox is connected/);

  const { email, imap } = sampleAccount(server);
  // The account is entered through the form here, not with accounts.add as in the setup, so the
  // server's certificate has to be confirmed by keyboard before the account can be added.
  await fillInMailbox(application, server, { email, password: imap.password });
  await application.press('Enter');
  await application.untilShown('Confirm the server certificate');
  await application.press('Space');
  await application.goTo('Trust this certificate');
  await application.press('Enter');
  await application.untilFocusOn('Add account');
  await application.press('Enter');
  await untilMailIsThere();
});
