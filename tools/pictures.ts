/**
 * `node tools/pictures.ts` draws the pictures in `docs/` anew: how a mailbox is added and looked after, and
 * mail is read and sorted, each in both themes, with three mailboxes on a throw-away mail server.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Application } from './application.ts';
import { buildApplication } from './build.ts';
import { fillInMailbox } from './mailboxForm.ts';
import { startSampleMailboxes } from './sampleMailboxes.ts';
import { root } from './steps.ts';

/** Until colours have changed and nothing moves any more. */
const REST_MS = 500;

const folder = join(root, 'docs');
mkdirSync(folder, { recursive: true });
/**
 * A fresh profile for each run, so the window starts without a mailbox, which is what
 * fillInMailbox waits for.
 */
const userData = mkdtempSync(join(tmpdir(), 'tavren-mail-pictures-'));
/**
 * Neither needs the other, so both run at once, but the application opens only when the build is
 * done.
 */
const [{ server, accounts }] = await Promise.all([
  startSampleMailboxes(mkdtempSync(join(tmpdir(), 'tavren-mail-server-'))),
  buildApplication({ isPackaged: false }),
]);
/**
 * Reassigned after the restart below, so that `finally` quits whichever one runs by then.
 */
let application = await Application.open({ userData });

/**
 * Saves what is on show twice: 'mailbox' gives mailbox-dark.png and mailbox-light.png. The light
 * theme stays on afterwards, and the pause keeps half-changed colours out of the picture.
 */
async function draw(name: string): Promise<void> {
  for (const theme of ['dark', 'light']) {
    await application.evaluate(`tavren.setThemePreference('${theme}')`);
    await sleep(REST_MS);
    writeFileSync(join(folder, `${name}-${theme}.png`), await application.picture());
  }
}

async function openConversation(subject: string): Promise<void> {
  // Quoted twice on the way to the page: here the subject becomes a CSS string, and below the
  // whole selector becomes a JavaScript string. `*=` finds the subject anywhere in the row's
  // label.
  const row = `[role=option][aria-label*=${JSON.stringify(subject)}]`;
  await application.until(`!!document.querySelector(${JSON.stringify(row)})`, { withinMs: 60_000 });
  await application.act({ do: 'click', selector: row });
  // The click alone proves nothing, since the conversation opened before may still be on show; its
  // label tells them apart.
  await application.until(
    `document.querySelector('article')?.ariaLabel === ${JSON.stringify(`Conversation: ${subject}`)}`,
  );
  // The marks of the keyboard would stand in the picture.
  await application.act({ do: 'click', selector: '.reading-subject' });
}

try {
  const [first, ...others] = accounts;
  if (!first) throw new Error('there is no sample mailbox');
  // The wrong password is deliberate, for the picture of the refusal further down. The form is
  // filled in but not sent, so it can be drawn first.
  await fillInMailbox(application, server, { email: first.email, password: 'mistyped' });
  await draw('add-mailbox');
  await application.press('Enter');
  await application.untilShown('Confirm the server certificate');
  await draw('confirm-certificate');
  await application.press('Space');
  await application.goTo('Trust this certificate');
  await application.press('Enter', 'Enter');
  await application.untilShown('doesn’t accept this username and password');
  await draw('wrong-password');
  // No goTo comes before this, so it counts on the keyboard being in the password field after the
  // refusal.
  await application.type(first.imap.password);
  await application.press('Enter');
  await application.until(`!!document.querySelector('.mail')`, { withinMs: 60_000 });
  for (const account of others) await application.evaluate(`tavren.accounts.add(${JSON.stringify(account)})`);
  // Makes the two arguments of the call, such as "id","Name", each quoted as JSON.
  const name = [first.account_id, first.display_name].map((text) => JSON.stringify(text)).join();
  await application.evaluate(`tavren.accounts.setDisplayName(${name})`);
  // A page reads the names when it starts.
  await application.quit();
  // The same profile again, so the mailboxes added above are still there.
  application = await Application.open({ userData });

  await openConversation('Who has the boat house key?');
  await openConversation('Offer for the winter timetable boards');
  await application.settled();
  await draw('mailbox');
  await openConversation('Tidewater Letter, October');
  await application.untilShown('1 tracker blocked');
  await draw('conversation');
  // openConversation ended with a click on the subject, so the list needs the focus back before it
  // can get the keys below.
  await application.evaluate(`document.querySelector('[aria-label="Message list"] [role=listbox]').focus()`);
  // Home goes to the first row, `j` one down and `x` selects: rows 1, 2 and 4 end up selected, row
  // 3 not.
  await application.press('Home', 'x', 'j', 'x', 'j', 'j', 'x');
  await draw('selection');
  await application.press('Escape', 'Ctrl+K');
  await application.type('timetable');
  await draw('command-bar');
  await application.press('Escape', 'Ctrl+,');
  await application.act({ do: 'click', selector: '[role=dialog] h2' });
  await draw('settings');
  await application.press('Escape');

  await application.act({ do: 'click', selector: '.tavren-account-trigger' });
  await application.goTo('Manage mailboxes', 'ArrowDown');
  await application.press('Enter');
  await application.untilShown('Connected');
  await draw('mailboxes');
  // Pictures that need a connection must come before this, as the server does not start again.
  await server.stop();
  await application.goTo('Open mail');
  await application.press('Enter');
  await application.untilShown('Working offline', { withinMs: 60_000 });
  await draw('working-offline');
  console.log(`Saved the pictures in ${folder}.`);
} finally {
  // Runs after a failure too. The program ends before its profile is deleted, as it would still be
  // using the files.
  await application.quit();
  await server.remove();
  rmSync(userData, { recursive: true, force: true });
}
