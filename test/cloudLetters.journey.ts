/** Letters of a mailbox in the Tavren cloud between "Send" and their arrival, while lines and the program itself break off. */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import PostalMime from 'postal-mime';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import type { LinkedMailbox } from '../tools/cloud/mailboxes.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { root } from '../tools/steps.ts';
import { until } from '../tools/until.ts';

const SEND = 'POST /api/v1/messages';
const ANN = 'ann@tavren.example';
const PICTURE = readFileSync(join(root, 'tools', 'ferry.jpg'));

/**
 * These four are shared by the tests, which run in order and build on each other: the second and
 * third open the program again, and the third puts a newly linked mailbox in place of the first.
 */
let providers: Providers;
let folder: string;
let application: Application;
let mailbox: LinkedMailbox;

/**
 * The line breaks on both sides make the whole header line match, so a subject that merely
 * contains the words is not counted. It works for plain subjects that stand unencoded on one line.
 */
const sent = (subject: string) =>
  providers.google.mail.sent.filter(({ data }) => data.includes(`\r\nSubject: ${subject}\r\n`));

/**
 * The profile folder stays the same, so opening again after a crash or a quit finds what the
 * process before it left there, such as a waiting letter.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData: join(folder, 'profile'), among: providers.forkOptions });
  await application.ready();
}

beforeAll(async () => {
  providers = await startProviders();
  folder = mkdtempSync(join(tmpdir(), 'cloud-letters-'));
  mailbox = await providers.cloud.mailboxes.link(ANN, 'google', 'alice@gmail.com');
  // Taken away before the program starts, so the first test meets a mailbox that can be read but
  // not sent from.
  mailbox.rights.send = false;
  await open();
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}');
    tavren.settings.set({ ingestionAutoPopulate: true }).then(() => tavren.auth.login('${ANN}', 'correct horse', true))`);
  await application.until(`!!document.querySelector('[aria-label="Message list"]')`);
});
afterAll(async () => {
  await application?.quit();
  await providers?.close();
  rmSync(folder, { recursive: true, force: true });
});

test('whose mailbox may only be read gives the permission in the browser, and the letter leaves with its picture', async () => {
  await application.writeLetter('Harbour');
  await application.act({
    do: 'chooseFiles',
    selector: 'input[type=file]',
    paths: [join(root, 'tools', 'ferry.jpg')],
  });
  await application.until(`document.querySelector('.letter-text img')?.naturalWidth > 0`);
  await application.goTo('Reconnect to enable sending');
  await application.press('Enter');
  await application.untilShown('The consent page opened in your browser.');
  // The right is read from the provider's own record of the mailbox, not from the page, so this
  // waits for the consent itself.
  await until('its owner has agreed', () => mailbox.rights.send);
  // Stands for the return from the browser to the program; after it the request to reconnect has
  // to disappear.
  await application.evaluate(`window.dispatchEvent(new Event('focus'))`);
  await application.until(`!document.body.innerText.includes('Reconnect to enable sending')`);
  await application.send();
  await application.untilFocusOn('Done');
  await application.press('Enter');
  const [letter] = sent('Harbour');
  const { html = '' } = await PostalMime.parse(letter!.data);
  // The whole file is compared in base64, so a picture that was scaled or encoded again on the way
  // would fail here.
  assert.ok(html.includes(`src="data:image/jpeg;base64,${PICTURE.toString('base64')}"`));
});

test('a letter over which the program dies says that it may have arrived, and sent once more it arrives once', async () => {
  await application.writeLetter('Tides');
  // Listening starts before the send, because an exit that came before the listener was there
  // would be missed and the wait would not end.
  const ended = once(application.process, 'exit');
  // When all is done, and before anybody hears of it.
  providers.cloud.faults[SEND] = ['none', { says: () => application.process.kill('SIGKILL') }];
  await application.send();
  await ended;
  // The letter has arrived although the program died without learning of it.
  assert.equal(sent('Tides').length, 1);

  await open();
  await application.untilShown('we can’t confirm whether it went out');
  await application.evaluate(`document.querySelector('[aria-label^="Outbox"]').click()`);
  await application.untilShown('May already have been sent');
  // Sending again is offered after the user has said that they looked into Sent, so this step
  // cannot be left out.
  await application.goTo('I checked Sent');
  await application.press('Enter');
  await application.untilFocusOn('Send again');
  await application.press('Enter');
  await application.untilAsked(/Send this queued message now\?/);
  await application.act({ do: 'answerDialog', button: 'Send' });
  await application.until('tavren.live.outboxList().then((items) => items.length === 0)');
  // The second send empties the Outbox, yet the count stays at one: the cloud did not pass the
  // same letter on twice.
  assert.equal(sent('Tides').length, 1);
});

test('a letter that waits for an unlinked mailbox says so, and leaves once the same address is linked again', async () => {
  const outbox = `document.querySelector('[aria-label^="Outbox"]').click()`;
  // Waits until the program itself knows of the change: with one account `(1 > 0) === true` holds
  // for `listed(true)`, with none `(0 > 0) === false` holds for `listed(false)`.
  const listed = (isListed: boolean) =>
    application.until(`tavren.accounts.list().then(({ accounts }) => (accounts.length > 0) === ${isListed})`);
  // A refusal for the time being, with a wait far longer than the test, keeps the letter in the
  // Outbox.
  providers.cloud.faults[SEND] = { status: 429, retryAfter: '600' };
  await application.writeLetter('Moorings');
  await application.send();
  await application.untilShown('Saved to your Outbox');
  await application.press('Escape');
  // Lifted before the restart, so that the missing mailbox alone holds the letter back from here
  // on.
  providers.cloud.faults[SEND] = 'none';
  await providers.cloud.mailboxes.unlink(mailbox.id);
  await application.quit();
  await open();
  await listed(false);
  await application.evaluate(outbox);
  await application.goTo('Retry');
  await application.press('Enter');
  await application.untilShown('Link the same address again to send it');

  // Linking makes a new record, so the variable is replaced, and the right to send is set on the
  // new one.
  mailbox = await providers.cloud.mailboxes.link(ANN, 'google', 'alice@gmail.com');
  mailbox.rights.send = true;
  await listed(true);
  await application.goTo('Retry');
  await application.press('Enter');
  await application.untilAsked(/Send this queued message now\?/);
  await application.act({ do: 'answerDialog', button: 'Send' });
  await application.until('tavren.live.outboxList().then((items) => items.length === 0)');
  assert.equal(sent('Moorings').length, 1);
  // The letter must not survive as a draft either, or it would be offered again after it was sent.
  const { drafts } = await application.evaluate<{ drafts: unknown[] }>('tavren.compose.keptDrafts()');
  assert.deepEqual(drafts, []);
});
