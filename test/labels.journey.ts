/** A mailbox whose server lays its folders out as Google does: they are labels, with a copy of a message in each. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { Application } from '../tools/application.ts';
import { GOOGLE_FOLDERS, startMailServer, type MailServer } from '../tools/mailServer.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

const ADDRESS = 'ada@harbour.example';
const PASSWORD = 'lantern-4471-quay';
const ALL_MAIL = '[Gmail]/All Mail';

let server: MailServer;
let userData: string;
let application: Application;
let elsewhere: ImapFlow;

beforeAll(async () => {
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'labels-journey-server-')),
    users: { [ADDRESS]: PASSWORD },
    specialFolders: GOOGLE_FOLDERS,
  });
  const account = accountOn(server, { email: ADDRESS, name: 'Ada', password: PASSWORD });
  elsewhere = await connectImap(account);
  await elsewhere.mailboxCreate('Clients');
  await elsewhere.mailboxSubscribe('Clients');
  const letter = (name: string) =>
    `From: bo@two.example\r\nTo: ${ADDRESS}\r\nSubject: ${name}\r\nMessage-ID: <${name}@two.example>\r\n\r\nText\r\n`;
  for (const path of ['INBOX', ALL_MAIL, 'Clients']) await elsewhere.append(path, letter('Hull'));
  for (const path of ['INBOX', ALL_MAIL]) await elsewhere.append(path, letter('Keel'));
  userData = mkdtempSync(join(tmpdir(), 'labels-journey-'));
  application = await Application.open({ userData });
  await application.ready();
  await application.addMailbox(account);
  await application.untilShown('Keel');
});
afterAll(async () => {
  await application?.quit();
  elsewhere?.close();
  await server?.remove();
  rmSync(userData, { recursive: true, force: true });
});

async function subjectsIn(path: string): Promise<string[]> {
  await elsewhere.mailboxOpen(path);
  return (await elsewhere.fetchAll('1:*', { envelope: true })).map(({ envelope }) => envelope?.subject ?? '').sort();
}

test('a label is put on a conversation, which stays where it is', async () => {
  await application.evaluate(`document.querySelector('[aria-label="Message list"] [role=listbox]').focus()`);
  await application.press('Home', 'L');
  await application.untilShown('Apply label');
  await application.goTo('Clients', 'ArrowDown');
  await application.press('Enter');
  await until('the server has it', async () => (await subjectsIn('Clients')).includes('Keel'));
  assert.deepEqual(await subjectsIn('INBOX'), ['Hull', 'Keel']);
});

test('the question before a label is deleted says that its mail stays, and it does', async () => {
  const row = `[...document.querySelectorAll('.folders-own li .folder')].find((one) => one.innerText.includes('Clients'))`;
  await application.until(`!!${row}`);
  await application.evaluate(`${row}.focus()`);
  await application.press('Shift+F10');
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  await application.goTo('Delete…', 'ArrowDown');
  await application.press('Enter');
  await application.untilShown('Its conversations keep their place and lose only this label.');
  await application.goTo('Delete label');
  await application.press('Enter');
  await until('the label is gone', async () => !(await elsewhere.list()).some(({ path }) => path === 'Clients'));
  const counts: number[] = [];
  for (const path of ['INBOX', ALL_MAIL, '[Gmail]/Trash']) counts.push((await elsewhere.mailboxOpen(path)).exists);
  assert.deepEqual(counts, [2, 2, 0]);
  await application.until(`!${row}`);
  assert.match(await application.text(), /Hull/);
});
