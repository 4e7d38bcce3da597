/** A mailbox at Google: its folders are labels, with a copy of a message in each, and beside them it has marks. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { Application } from '../tools/application.ts';
import type { Arrival, GoogleMailbox } from '../tools/gmail/googleMailbox.ts';
import { startGmailServer, type GmailServer } from '../tools/gmail/gmailServer.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

const ADDRESS = 'ada@gmail.com';
const PASSWORD = 'lantern-4471-quay';

let server: GmailServer;
/**
 * The mailbox as the server holds it. Changes made here reach the program like those of another
 * client, and the checks read here what the program has done.
 */
let elsewhere: GoogleMailbox;
let userData: string;
let application: Application;

const deliver = (name: string, arrival?: Arrival) =>
  server.deliver(
    'ada',
    `From: bo@two.example\nTo: ${ADDRESS}\nSubject: ${name}\nMessage-ID: <${name}@two.example>\n\nText\n`,
    arrival,
  );

beforeAll(async () => {
  server = await startGmailServer({
    folder: mkdtempSync(join(tmpdir(), 'labels-journey-server-')),
    users: { [ADDRESS]: PASSWORD },
  });
  elsewhere = server.mailbox('ada');
  // Mast has a label but not \Inbox, so the Inbox never lists it. Hull has both, and Keel and
  // Offer, delivered without labels, lie in the Inbox alone.
  await deliver('Mast', { labels: ['Clients'], isImportant: true });
  await deliver('Offer', { category: 'promotions' });
  await deliver('Hull', { labels: ['\\Inbox', 'Clients'] });
  await deliver('Keel');
  userData = mkdtempSync(join(tmpdir(), 'labels-journey-'));
  application = await Application.open({ userData });
  await application.ready();
  await application.addMailbox(accountOn(server, { email: ADDRESS, name: 'Ada', password: PASSWORD }));
  await application.untilShown('Keel');
});
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  rmSync(userData, { recursive: true, force: true });
});

/**
 * The stored source is expected to have \r\n at the ends of lines, although deliver writes \n.
 * That ending also keeps a subject from matching a longer one that begins alike.
 */
const messageOf = (subject: string) =>
  [...elsewhere.messages].find(({ source }) => source.includes(`Subject: ${subject}\r\n`))!;
/**
 * The result keeps the alphabetical order of this array, whatever the order on the server, so
 * callers can compare it with a fixed list such as Hull,Mast.
 */
const subjectsIn = (path: string) =>
  ['Hull', 'Keel', 'Mast', 'Offer'].filter((subject) =>
    [...messageOf(subject).copies.keys()].some((folder) => folder.path === path),
  );

/**
 * Gives the text of an expression and not an element, so that each evaluation looks for the row
 * anew, also after the sidebar was drawn again. The name goes between single quotes and must not
 * contain one.
 */
const sidebarRow = (name: string) =>
  `[...document.querySelectorAll('.folders li .folder')].find((one) => one.innerText.startsWith('${name}'))`;

/** Opens a list by its row in the sidebar, and waits until it holds these and no others. */
async function openList(name: string, ...subjects: string[]): Promise<void> {
  await application.until(`!!${sidebarRow(name)}`);
  await application.evaluate(`${sidebarRow(name)}.focus()`);
  await application.press('Enter');
  await untilListed(subjects);
}

/**
 * Only these four subjects are looked at, and they have to be passed in alphabetical order,
 * because the two joined texts are compared. An empty array waits until none of the four is
 * listed.
 */
const untilListed = (subjects: string[]) =>
  application.until(
    `['Hull', 'Keel', 'Mast', 'Offer'].filter((subject) => [...document.querySelectorAll('[role=option]')].some((row) =>
      row.innerText.includes(subject))).join() === '${subjects.join()}'`,
  );

const focusList = () =>
  application.evaluate(`document.querySelector('[aria-label="Message list"] [role=listbox]').focus()`);

test('Important and the tabs of the Inbox are lists that follow what is done elsewhere, and no places', async () => {
  await application.until(`!!${sidebarRow('More')}`);
  await application.evaluate(`${sidebarRow('More')}.focus()`);
  await application.press('Enter');
  await openList('Promotions', 'Offer');
  // Offer leaves the open list and Keel enters another one, both by changes on the server alone.
  elsewhere.setCategory(messageOf('Offer'), 'social');
  elsewhere.addLabels(messageOf('Keel'), ['\\Important']);
  await untilListed([]);
  await openList('Important', 'Keel', 'Mast');

  await application.openConversation('Mast');
  await application.press('#');
  await untilListed(['Keel']);
  await until('it lies in the bin alone', () => subjectsIn('[Gmail]/Trash').join() === 'Mast');
  // Mast had this label too, and loses it by going to the bin. Undoing has to restore the label
  // and not just take the message out of the bin.
  await openList('Clients', 'Hull');
  await application.press('z');
  await untilListed(['Hull', 'Mast']);
  await until('the server has it back', () => subjectsIn('Clients').join() === 'Hull,Mast');
  // Mast is back, but not here, where it never was.
  await openList('Inbox', 'Hull', 'Keel', 'Offer');
});

test('a label is put on a conversation, which stays where it is', async () => {
  // The tests build on each other: the Inbox is still open from the one before, and its first row
  // is Keel, which was delivered last.
  await focusList();
  await application.press('Home', 'L');
  await application.untilShown('Apply label');
  await application.goTo('Clients', 'ArrowDown');
  await application.press('Enter');
  await until('the server has it', () => subjectsIn('Clients').includes('Keel'));
  assert.deepEqual(subjectsIn('INBOX'), ['Hull', 'Keel', 'Offer']);
});

test('what is archived keeps its labels, and its place in their lists', async () => {
  // Keel is here because of the label that the test before has put on it.
  await openList('Clients', 'Hull', 'Keel', 'Mast');
  await application.openConversation('Hull');
  await application.press('e');
  await until('the server has it archived', () => !subjectsIn('INBOX').includes('Hull'));
  assert.deepEqual(subjectsIn('Clients'), ['Hull', 'Keel', 'Mast']);
  await untilListed(['Hull', 'Keel', 'Mast']);
  await application.press('z');
  await until('it is back', () => subjectsIn('INBOX').includes('Hull'));
  await untilListed(['Hull', 'Keel', 'Mast']);
});

test('the question before a label is deleted says that its mail stays, and it does', async () => {
  const row = sidebarRow('Clients');
  await application.until(`!!${row}`);
  await application.evaluate(`${row}.focus()`);
  await application.press('Shift+F10');
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  await application.goTo('Delete…', 'ArrowDown');
  await application.press('Enter');
  await application.untilShown('Its conversations keep their place and lose only this label.');
  await application.goTo('Delete label');
  await application.press('Enter');
  await until('the label is gone', () => !elsewhere.folders.has('Clients'));
  const counts = ['INBOX', '[Gmail]/All Mail', '[Gmail]/Trash'].map((path) => subjectsIn(path).length);
  // Hull, Keel and Offer are in the Inbox, all four in All Mail and none in the bin, so deleting
  // the label has thrown nothing away.
  assert.deepEqual(counts, [3, 4, 0]);
  await application.until(`!${row}`);
  assert.match(await application.text(), /Hull/);
});

test('where Google hides All Mail, the lists that lack its mail say how to bring it here', async () => {
  const hint = 'Turn on “Show in IMAP” for All Mail there.';
  const { hidden } = elsewhere.settings;
  const look = () => application.evaluate(`tavren.accounts.syncNow('acc:${ADDRESS}')`);
  hidden.add('[Gmail]/All Mail');
  await look();
  // With its only label deleted, Mast lies in All Mail alone. While that folder is hidden the
  // program cannot see Mast, and the list shows the three that it knows from the Inbox.
  await openList('All Mail', 'Hull', 'Keel', 'Offer');
  await application.untilShown(hint);
  await openList('Inbox', 'Hull', 'Keel', 'Offer');
  // The Inbox lacks nothing, so the hint has to go away there.
  await application.until(`!document.body.innerText.includes(${JSON.stringify(hint)})`);
  await application.openConversation('Keel');
  await application.press('e');
  // Keel was archived while All Mail was hidden, and the list of archived mail still has to show
  // it.
  await openList('Archive', 'Keel');
  await application.untilShown(hint);
  await openList('Inbox', 'Hull', 'Offer');
  await application.press('/');
  await application.type('mast');
  await application.untilShown(hint);
  hidden.clear();
  await look();
  await application.until(`!document.body.innerText.includes(${JSON.stringify(hint)})`);
  // The search for mast is still open and now finds it, without being typed again.
  await untilListed(['Mast']);
});

test('what only Google can find is found there, with operators', async () => {
  // The sentence has 14 characters with its space, so 630,000 of them stand before the one word
  // that is searched for.
  const page = `<p>${'Oar and tide. '.repeat(45_000)}Anchorage</p>`;
  const fields = 'From: bo@two.example\nSubject: Rudder\nMessage-ID: <rudder@two.example>\nContent-Type: text/html';
  await server.deliver('ada', `${fields}\n\n${page}\n`);
  await application.press('Escape');
  await application.untilShown('Rudder');
  await application.press('/');
  await application.type('subject:rudder -is:starred anchorage');
  const rows = `[...document.querySelectorAll('[role=option]')]`;
  // Exactly one row may be left, so the operators must narrow the search and not be taken as
  // words.
  await application.until(`${rows}.length === 1 && ${rows}[0].innerText.includes('Rudder')`);
});
