/** The first minutes of a new user: from the greeting to the inbox, without a pointer and without a Tavren account. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { fillInSetup } from '../tools/mailboxForm.ts';
import { type MailServer, startMailServer } from '../tools/mailServer.ts';
import { until } from '../tools/until.ts';

const ADDRESS = 'ada@harbour.example';
const PASSWORD = 'lantern-4471-quay';

let server: MailServer;
let folder: string;
let application: Application;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'first-run-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'first-run-server-')),
    users: { [ADDRESS]: PASSWORD },
  });
  // The only message of this mailbox. Its subject, Lantern, is what both tests wait for to know
  // that the mail is there.
  await server.deliver(ADDRESS, 'From: Bo <bo@two.example>\nSubject: Lantern\nMessage-ID: <1@two.example>\n\nLit.\n');
});
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});

test('the keyboard alone leads a new user through the first steps to the inbox, and nobody sees them twice', async () => {
  const userData = join(folder, 'profile');
  // Each start uses the same profile and the same option, so any difference between the starts
  // comes from what the profile holds.
  const open = async () => {
    application = await Application.open({ userData, isFirstRun: true });
    await application.ready();
  };
  await open();
  // Waits for the exact heading and for the focus on the named button. The Enter that follows a
  // call therefore presses this button and not one of the step before.
  const begin = async (title: string, button: string) => {
    await application.until(`document.querySelector('[role=dialog] h1')?.innerText === ${JSON.stringify(title)}`);
    await application.untilFocusOn(button);
  };
  await begin('Welcome to Tavren Mail', 'Get started');
  // The program may be gone before it can say that its key was pressed.
  await application.press('Ctrl+Q').catch(() => {});
  // The exit code is null while the program runs, and stays null if a signal ended it, so this
  // asks for an end of its own accord. The next start then has the profile to itself.
  await until('the program has ended', () => application.process.exitCode !== null);
  await open();
  // Quitting at the greeting doesn't count as having gone through the steps, so it comes again.
  await begin('Welcome to Tavren Mail', 'Get started');
  // Neither leads out of it, nor to what it covers.
  await application.press('Escape', 'Ctrl+2', 'Enter');
  await begin('Add your email account', 'Connect an email account');
  await application.press('Enter');
  await fillInSetup(application, server, { email: ADDRESS, password: PASSWORD });
  await application.press('Enter');
  await application.untilShown('Confirm the server certificate');
  await application.press('Space');
  await application.goTo('Trust this certificate');
  await application.press('Enter');
  // After the certificate is trusted, the focus has to be back on this button. An Enter pressed
  // sooner would go to whatever had the focus then.
  await application.untilFocusOn('Add account');
  await application.press('Enter');

  await application.untilShown("Mailbox connected. You're ready to continue.");
  await begin('Add your email account', 'Continue');
  await application.press('Enter');
  await begin('Sign in to Tavren', 'Sign in with browser');
  // The focus starts on the button that signs in, so Enter alone would open the browser. The
  // keyboard has to be moved to Skip first.
  await application.goTo('Skip');
  await application.press('Enter');
  await begin('Use your own Claude', 'Connect');
  await application.goTo('Skip');
  await application.press('Enter');
  await begin('Bring your mail', 'Continue');
  await application.press('Enter');
  await begin('Add your sign-off', 'Continue');
  await application.press('Enter');
  await begin('Choose your default view', 'Continue');
  await application.press('Enter');
  await begin("You're all set", 'Open my inbox');
  await application.press('Enter');
  // The mail may have been there already, below the last of the first steps.
  await application.until(`document.activeElement.closest('[aria-label="Message list"]') !== null`);
  await application.untilShown('Lantern');
  // The program is closed before its settings file is read and changed, so it can't write over the
  // change.
  await application.quit();

  // A profile of somebody who had mailboxes before there were first steps.
  const path = join(userData, 'tavren-mail-appearance.json');
  // Takes the one key out and keeps everything else in earlier. The file written back lacks the
  // key altogether, which is not the same as having it set to false.
  const { 'settings.onboardingCompleted': isCompleted, ...earlier } = JSON.parse(readFileSync(path, 'utf8'));
  assert.equal(isCompleted, true);
  writeFileSync(path, JSON.stringify(earlier));
  await open();
  await application.untilShown('Lantern');
  // The greeting could still appear after the first rows, so its absence is checked only when the
  // window has come to rest.
  await application.settled();
  assert.doesNotMatch(await application.text(), /Welcome to Tavren Mail/);
  // The program has added the missing key by itself, so the next start finds this profile marked
  // as done.
  assert.equal(JSON.parse(readFileSync(path, 'utf8'))['settings.onboardingCompleted'], true);
});

test('whoever writes as soon as the first rows are there has every word in its place, and changes no mail', async () => {
  const userData = join(folder, 'profile');
  // Starts again on the profile of the first test, with its mailbox. Unlike there, ready() isn't
  // awaited: the keys come as soon as one row is listed, when a slow part of the window could
  // still lose them.
  const begin = async () => {
    await application.quit();
    application = await Application.open({ userData });
    await application.until(`document.querySelector('[role=option]') !== null`);
  };
  await begin();
  // Each word is split into single letters, so every one is a key press of its own. All go out in
  // one call, with no wait between the composer's opening and the first letter.
  await application.press('c', ...'bo@two.example'.split(''), 'Tab', ...'oil'.split(''), 'Tab', ...'please'.split(''));
  await application.until(`document.querySelector('[aria-label="Message body"]')?.innerText.trim() === 'please'`);
  assert.match(await application.text(), /To\nbo@two\.example/);
  assert.equal(await application.evaluate(`document.querySelector('[placeholder=Subject]').value`), 'oil');
  await begin();
  // Letters that come before the command bar has the focus would act on the list instead, as c
  // does when it opens the composer. The whole word must arrive in the bar, and the message must
  // still be listed afterwards.
  await application.press('Ctrl+K', ...'delete'.split(''));
  await application.until(`document.querySelector('[aria-label="Command bar"] input')?.value === 'delete'`);
  await application.press('Escape');
  await application.untilShown('Lantern');
});
