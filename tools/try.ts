/**
 * `npm run try`: shows the application with three mailboxes of sample mail on a throw-away mail server. Nothing of it is
 * kept. With `--picture FILE`, or without a display, it runs unseen, saves a picture of the window and ends.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { hasDisplay } from '../src/runtime/chromium/browser.ts';
import { Application } from './application.ts';
import { buildApplication } from './build.ts';
import { startSampleMailboxes } from './sampleMailboxes.ts';

const { values } = parseArgs({ options: { picture: { type: 'string' }, theme: { type: 'string' } } });
const picture = values.picture ?? (hasDisplay(process.platform, process.env) ? undefined : 'tavren-mail.png');

// Two folders, because as root the mail server runs as a user of its own.
const [serverFolder, userData] = ['server', 'profile'].map((name) =>
  mkdtempSync(join(tmpdir(), `tavren-mail-${name}-`)),
);
const [{ server, accounts }] = await Promise.all([
  startSampleMailboxes(serverFolder!),
  buildApplication({ isPackaged: false }),
]);
const application = await Application.open({ userData: userData!, isVisible: picture === undefined });

let ending: Promise<void> | undefined;
async function end(code: number): Promise<never> {
  await (ending ??= application
    .quit()
    .then(() => server.remove())
    .then(() => rmSync(userData!, { recursive: true, force: true })));
  process.exit(code);
}
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void end(0));
application.process.on('exit', () => void end(0));

try {
  await application.ready();
  if (values.theme) await application.evaluate(`tavren.setThemePreference(${JSON.stringify(values.theme)})`);
  for (const account of accounts) await application.addMailbox(account);
  if (picture === undefined) {
    console.log('Tavren Mail is open with sample mail. Close its window, or press Ctrl+C here, to end the try-out.');
  } else {
    await application.settled();
    writeFileSync(picture, await application.picture());
    console.log(`Saved a picture of the window as ${resolve(picture)}.`);
    await end(0);
  }
} catch (error) {
  console.error(`The try-out failed: ${error instanceof Error ? error.message : String(error)}`);
  await end(1);
}
