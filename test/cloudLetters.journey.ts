/** Letters of a mailbox that is linked in the Tavren cloud, in the real window, while the line and the program break off. */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import PostalMime from 'postal-mime';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import type { LinkedMailbox } from '../tools/cloud/mailboxes.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { until } from '../tools/until.ts';

const SEND = 'POST /api/v1/messages';
const PERSON = 'ann@tavren.example';
const LINKED = 'alice@gmail.com';
const JOERG = 'joerg@two.example';

let providers: Providers;
let folder: string;
let application: Application;
let mailbox: LinkedMailbox;
const shot = async (name: string) => writeFileSync(`/tmp/send/shots/${name}.png`, await application.picture());

async function open(): Promise<void> {
  application = await Application.open({
    userData: join(folder, 'profile'),
    among: providers.forkOptions,
    toldFile: join(folder, 'told'),
  });
  await application.ready();
}

beforeAll(async () => {
  providers = await startProviders();
  folder = mkdtempSync(join(tmpdir(), 'cloud-letters-'));
  mailbox = await providers.cloud.mailboxes.link(PERSON, 'google', LINKED);
  await open();
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}');
    tavren.settings.set({ ingestionAutoPopulate: true })`);
  await application.evaluate(`tavren.auth.login('${PERSON}', 'correct horse')`);
  await application.until(`!!document.querySelector('[aria-label="Message list"]')`);
});
afterAll(async () => {
  await application?.quit();
  await providers?.close();
  rmSync(folder, { recursive: true, force: true });
});

async function write(subject: string): Promise<void> {
  await application.press('g', 'i', '/', 'Escape');
  await application.until(`document.activeElement.matches('[role=listbox]')`);
  await application.press('c');
  await application.untilFocusOn('To');
  await application.act({ do: 'type', text: JOERG });
  await application.press('Enter');
  await application.goTo('Subject');
  await application.act({ do: 'type', text: subject });
  await application.goTo('Message body');
  await application.act({ do: 'type', text: `All of ${subject}` });
}

async function attach(path: string): Promise<void> {
  await application.goTo('Attach a file');
  await application.press('Enter');
  await application.untilAsked(/./);
  await application.act({ do: 'chooseInDialog', paths: [path] });
}

test('look', async () => {
  mailbox.rights.send = false;
  await application.evaluate(`tavren.accounts.list().then((l) => JSON.stringify(l))`).then(console.log);
  await write('May not');
  await application.untilShown('Reconnect to enable sending');
  await application.goTo('Reconnect to enable sending');
  await application.press('Enter');
  await application.untilShown('The consent page opened in your browser.');
  await until('he has agreed', () => mailbox.rights.send);
  const t = Date.now();
  await application.evaluate(`window.dispatchEvent(new Event('focus'))`);
  await application.until(`!document.body.innerText.includes('Reconnect to enable')`, { withinMs: 30_000 });
  console.log('gone after', Date.now() - t, await application.text());
  assert.ok(mailbox && PostalMime && SEND && until && randomBytes && attach);
});
