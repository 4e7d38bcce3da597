/**
 * `node tools/pictures.ts` draws the pictures in `docs/` anew: how a mailbox is added and looked after, and
 * mail is read, each in both themes, on a throw-away mail server.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Application } from './application.ts';
import { buildApplication } from './build.ts';
import { designedLetter } from './letters.ts';
import { fillInMailbox } from './mailboxForm.ts';
import { SAMPLE_OWNER } from './sampleMail.ts';
import { sampleAccount, startSampleMailbox } from './sampleMailbox.ts';
import { root } from './steps.ts';

const MESSAGES = 1500;
/** Until colours have changed and nothing moves any more. */
const REST_MS = 500;

const folder = join(root, 'docs');
mkdirSync(folder, { recursive: true });
const userData = mkdtempSync(join(tmpdir(), 'tavren-mail-pictures-'));
const [server] = await Promise.all([
  startSampleMailbox(mkdtempSync(join(tmpdir(), 'tavren-mail-server-')), MESSAGES),
  buildApplication({ isPackaged: false }),
]);
const application = await Application.open({ userData });

async function draw(name: string): Promise<void> {
  for (const theme of ['dark', 'light']) {
    await application.evaluate(`tavren.setThemePreference('${theme}')`);
    await sleep(REST_MS);
    writeFileSync(join(folder, `${name}-${theme}.png`), await application.picture());
  }
}

try {
  const { password } = sampleAccount(server).imap;
  await fillInMailbox(application, server, { email: SAMPLE_OWNER.email, password: 'mistyped' });
  await draw('add-mailbox');
  await application.press('Enter');
  await application.untilShown('Confirm the server certificate');
  await draw('confirm-certificate');
  await application.press('Space');
  await application.goTo('Trust this certificate');
  await application.press('Enter', 'Enter');
  await application.untilShown('authentication failed');
  await draw('wrong-password');
  await application.type(password);
  await application.press('Enter');
  await server.deliver(SAMPLE_OWNER.email, designedLetter());
  await application.untilShown('Tidewater Letter', { withinMs: 60_000 });
  await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
  await application.press('Home', 'Enter');
  await application.untilShown('1 tracker blocked');
  // The marks of the keyboard would stand in the picture.
  await application.act({ do: 'click', selector: '.reading-subject' });
  await draw('conversation');
  await application.act({ do: 'click', selector: '.tavren-account-trigger' });
  await application.goTo('Manage mailboxes', 'ArrowDown');
  await application.press('Enter');
  await application.untilShown('Connected');
  await draw('mailboxes');
  await server.stop();
  await application.untilShown('Working offline', { withinMs: 60_000 });
  await draw('working-offline');
  console.log(`Saved the pictures in ${folder}.`);
} finally {
  await application.quit();
  await server.remove();
  rmSync(userData, { recursive: true, force: true });
}
