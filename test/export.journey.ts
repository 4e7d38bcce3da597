/** Mail leaves the program as files that others can read, from the real window and a real server. */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { connectImap, inMailbox } from '../engine/server/imapClient.ts';
import { Application } from '../tools/application.ts';
import { designedLetter } from '../tools/letters.ts';
import type { MailServer } from '../tools/mailServer.ts';
import { SAMPLE_OWNER } from '../tools/sampleMail.ts';
import { sampleAccount, startSampleMailbox } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * The sample mailbox is made with this many messages, before the two letters of this test are
 * delivered on top.
 */
const OLDER_MESSAGES = 300;
/** Nobody may write there, whoever runs the test. */
const CLOSED_FOLDER = '/sys/kernel';

let server: MailServer;
let outside: Server;
/**
 * Every address that is asked of the outside server ends up here. It is filled over the whole run,
 * so it also shows what merely opening a message has fetched.
 */
const requests: string[] = [];
let folder: string;
let application: Application;

/** Two files of one name, eight-bit text, a line that begins like a separator, and pictures that would call home. */
function trickyLetter(): Buffer {
  // The system chooses the port, so it is known only once the server listens. The letter can't be
  // built earlier.
  const home = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  // Both attachments get the same file name and differ only in their text, which later tells which
  // of them was saved under which name.
  const file = (text: string) =>
    `--b\r\nContent-Type: text/plain\r\nContent-Disposition: attachment; filename="tide.txt"\r\n\r\n${text}\r\n`;
  // In latin1 each character becomes one byte, so the ó is the single byte F3, as the part's
  // charset and its 8bit encoding promise. The default, UTF-8, would write two bytes. The
  // paragraph breaks its line before "From the quay" so that this line starts with "From ", the
  // mark by which an mbox file separates messages.
  return Buffer.from(
    `From: Ines Carvalho <ines@harbourline.example>\r\nTo: ${SAMPLE_OWNER.email}\r\nSubject: Tides: March/April\r\n` +
      `Date: ${new Date().toUTCString()}\r\nMessage-ID: <tides@harbourline.example>\r\nMIME-Version: 1.0\r\n` +
      'Content-Type: multipart/mixed; boundary=b\r\n\r\n' +
      '--b\r\nContent-Type: text/html; charset=latin1\r\nContent-Transfer-Encoding: 8bit\r\n\r\n' +
      `<style>@import "${home}/style.css"; p { background: url(${home}/behind.png) }</style>\r\n` +
      `<p>\r\nFrom the quay: the b\u00f3veda is dry.</p><img src="${home}/open.gif" width="80" height="80">\r\n` +
      `${file('high at nine')}${file('low at three')}--b--\r\n`,
    'latin1',
  );
}

beforeAll(async () => {
  // Each request is noted before it gets an empty answer, so a picture that was fetched leaves a
  // trace even though nothing can be shown.
  outside = createServer((request, response) => {
    requests.push(request.url!);
    response.end();
  });
  await new Promise<void>((listening) => outside.listen(0, '127.0.0.1', listening));
  server = await startSampleMailbox(mkdtempSync(join(tmpdir(), 'export-journey-server-')), OLDER_MESSAGES);
  // Both letters are delivered before the application starts, so they are among the mail that it
  // finds on its first look.
  for (const letter of [designedLetter(), trickyLetter()]) await server.deliver(SAMPLE_OWNER.email, letter);
  folder = mkdtempSync(join(tmpdir(), 'export-journey-'));
  application = await Application.open({ userData: join(folder, 'profile') });
  await application.ready();
  await application.evaluate(`tavren.accounts.add(${JSON.stringify(sampleAccount(server))})`);
  await application.settled();
});
afterAll(async () => {
  await application?.quit();
  outside?.close();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});

async function open(subject: string): Promise<void> {
  // The inner JSON.stringify quotes the subject as an attribute value: [aria-label*="Tides:
  // March/April"]. The outer one, a line further, turns the whole selector into a string literal
  // for the page. The match is for a part of the label, which may say more than the subject.
  const row = `[role=option][aria-label*=${JSON.stringify(subject)}]`;
  await application.until(`!!document.querySelector(${JSON.stringify(row)})`);
  await application.act({ do: 'click', selector: row });
  await application.until(
    `document.querySelector('article')?.ariaLabel === ${JSON.stringify(`Conversation: ${subject}`)}`,
  );
  // The article has its label before its frame need have any text. An empty text is falsy, so the
  // wait goes on until the letter's words are there and an export has something to work on.
  await application.until(`document.querySelector('article iframe')?.contentDocument?.body.innerText.trim()`);
}

/** Chooses an export of the open message, and where it goes. */
async function exportAs(name: string, path: string): Promise<void> {
  // The menu is opened and walked by keyboard, with the arrow key as the one that moves between
  // its entries. The dialog that follows is answered with the given path.
  await application.goTo('More actions');
  await application.press('Enter');
  await application.goTo(name, 'ArrowDown');
  await application.press('Enter');
  await chooseInDialog(path);
}

/**
 * Answers whichever file dialog comes up, then waits until it is gone. Asking for a dialog's text
 * is fulfilled while there is one and rejected when there is none, so the two handlers turn this
 * into false and true.
 */
async function chooseInDialog(path: string): Promise<void> {
  // The pattern fits any text of at least one character, as the words of a file dialog don't
  // matter here.
  await application.untilAsked(/./);
  await application.act({ do: 'chooseInDialog', paths: [path] });
  // The next dialog must not be taken for this one.
  await until('the dialog is gone', () =>
    application.act({ do: 'dialogText' }).then(
      () => false,
      () => true,
    ),
  );
}

/** What the server has of each message, by its name. */
async function onServer(): Promise<Map<string, Buffer>> {
  const found = new Map<string, Buffer>();
  // This is a connection of its own to the server, so what it finds doesn't depend on what the
  // application has fetched or shows.
  const client = await connectImap(sampleAccount(server));
  for (const { path, flags } of await client.list()) {
    // A folder with this flag only holds other folders. It can't be selected, and trying to would
    // fail.
    if (flags.has('\\Noselect')) continue;
    await inMailbox(client, path, async () => {
      // In an empty mailbox the range 1:* names no message, so there is nothing to fetch.
      if (!client.mailbox || client.mailbox.exists === 0) return;
      for (const { envelope, source } of await client.fetchAll('1:*', { envelope: true, source: true })) {
        // The server also tells of flags that the application sets at this moment.
        if (envelope && source) found.set(envelope.messageId!, source);
      }
    });
  }
  // The map is keyed by Message-ID, so a message that lies in two folders is counted once.
  client.close();
  return found;
}

test('a saved message is byte for byte what the server has', async () => {
  await open('Tides: March/April');
  const path = join(folder, 'tides.eml');
  await exportAs('Save message as eml', path);
  await application.untilShown('Saved tides.eml');
  // Read as latin1, each byte is one character, so equal strings mean equal bytes. As UTF-8,
  // different invalid bytes would turn into the same replacement character and a difference could
  // be hidden.
  assert.equal(readFileSync(path, 'latin1'), (await onServer()).get('<tides@harbourline.example>')?.toString('latin1'));
});

test('a PDF shows the message with its own pictures, and calls nobody', async () => {
  const path = join(folder, 'letter.pdf');
  await open('Tidewater Letter, October');
  await exportAs('Print to PDF', path);
  await application.untilShown('Saved letter.pdf');
  const pictures = execFileSync('pdfimages', ['-list', path], { encoding: 'utf8' });
  // The list gives the width and then the height of each picture, so this asks for one of 1200 by
  // 400 pixels in the file.
  assert.match(pictures, /\b1200 +400\b/);
  const text = execFileSync('pdftotext', ['-layout', path, '-'], { encoding: 'utf8' });
  // The class [^] also takes in line breaks, so the three passages may be lines apart but must
  // come in this order.
  assert.match(text, /Ines Carvalho[^]*The Marigold sails again[^]*Winter timetable/);

  await open('Tides: March/April');
  await exportAs('Print to PDF', join(folder, 'tides.pdf'));
  await until('it is saved', () => readdirSync(folder).includes('tides.pdf'));
  assert.match(
    execFileSync('pdftotext', [join(folder, 'tides.pdf'), '-'], { encoding: 'utf8' }),
    /From the quay: the bóveda is dry/,
  );
  // By now both letters were displayed and printed. The one with outside addresses in its styles
  // and its picture has been opened twice, and still nothing may have asked for them.
  assert.deepEqual(requests, []);
});

test('all files of a message are saved, also two of one name; where nobody may write, that is said', async () => {
  await open('Tides: March/April');
  const files = join(folder, 'files');
  // Without recursive this fails if the folder exists, so the listing below can only show files of
  // this export.
  mkdirSync(files);
  await exportAs('Save all attachments', files);
  await application.untilShown('Saved 2 files in files.');
  // The first attachment keeps its name and the second gets a number before the extension. The
  // numbered one is listed first because a space sorts before a dot.
  assert.deepEqual(
    readdirSync(files).map((name) => [name, readFileSync(join(files, name), 'utf8').trim()]),
    [
      ['tide (2).txt', 'low at three'],
      ['tide.txt', 'high at nine'],
    ],
  );
  await exportAs('Save all attachments', CLOSED_FOLDER);
  await application.untilShown('2 files not saved. You may not write there.');
  await exportAs('Save message as eml', join(CLOSED_FOLDER, 'tides.eml'));
  await application.untilShown('Couldn’t save “Tides: March/April” as .eml. You may not write there.');
});

test('keys act on the message to which a file or the command bar has led, never on the one before', async () => {
  const read = `document.querySelector('article')?.ariaLabel`;
  const isListed = `!!document.querySelector('[role=option][aria-label*="Tides: March/April"]')`;
  // Each way opens another conversation without a click in the message list, once from the list of
  // files and once from the command bar.
  const ways = [
    async () => {
      await application.press('Ctrl+5');
      await application.until(`!!document.querySelector('.tavren-peek [role=option]')`);
      await application.press('End', 'Enter');
      await application.until(`!!document.querySelector('.tavren-peek [title="Open source message"]')`);
      await application.evaluate(`document.querySelector('.tavren-peek [title="Open source message"]').click()`);
    },
    async () => {
      await application.press('Ctrl+K');
      await application.type('order');
      await application.until(`!!document.querySelector('.command-bar [cmdk-item][data-value*="thread"]')`);
      await application.evaluate(`document.querySelector('.command-bar [cmdk-item][data-value*="thread"]').click()`);
    },
  ];
  for (const lead of ways) {
    await open('Tides: March/April');
    await lead();
    // The expression stays falsy while the letter about the tides is open, and also while no
    // article is there, since the label is then undefined. It ends with the new conversation's
    // label, which is kept for the checks below.
    const opened = await application.until<string>(`!${read}?.includes('Tides') && ${read}`);
    // The key is pressed only when the focus has followed to the new conversation. Otherwise it
    // could still strike what was open before.
    await application.untilFocusOn(opened);
    await application.press('Delete');
    await application.untilShown('Moved to Trash');
    await application.until(`${read} !== ${JSON.stringify(opened)}`);
    // The letter about the tides must still be listed, which shows that the deletion hit the other
    // one. The next round and its open() need it too.
    assert.ok(await application.evaluate(isListed));
  }
});

test('a whole mailbox becomes a file in which other programs find every message', async () => {
  const path = join(folder, 'everything.mbox');
  await application.press('Ctrl+,');
  await application.until(`!!document.querySelector('[role=dialog]')`);
  await application.evaluate(
    `[...document.querySelectorAll('[role=dialog] nav button, [role=dialog] [role=tab]')].find(({ innerText }) => innerText.trim() === 'Export').click()`,
  );
  await application.untilShown('Mailbox to export');
  await application.evaluate(
    `[...document.querySelectorAll('[role=dialog] button')].find(({ innerText }) => innerText.trim() === 'Export mailbox').click()`,
  );
  await chooseInDialog(path);
  // Asked of the server after the deletions above. Every folder that can be selected is read, so
  // what has been moved to Trash belongs to the expected messages.
  const expected = await onServer();
  await application.untilShown(`Exported ${expected.size} messages.`);
  // Python's reader begins a new message at each line that starts with "From ". If the line "From
  // the quay" were written unchanged, it would be taken for one more message, without an ID, and
  // the lists would differ.
  const script = `import mailbox, sys
for message in mailbox.mbox(sys.argv[1]): print(message['Message-ID'])`;
  const read = spawnSync('python3', ['-c', script, path], { encoding: 'utf8' });
  // Both lists are sorted because the order in the file doesn't matter. What Python wrote as
  // errors is shown when they differ.
  assert.deepEqual(read.stdout.trim().split('\n').sort(), [...expected.keys()].sort(), read.stderr);
});
