/** A mail is read and answered by who can't see the window, and no screen of it keeps them out. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { accessibilityFaults } from '../tools/accessibility.ts';
import { Application } from '../tools/application.ts';
import { startSampleMailboxes } from '../tools/sampleMailboxes.ts';

/**
 * One program and one mail server serve both tests: the set-up opens the application on a fresh
 * profile, adds the sample mailboxes and plants a listener in the page that collects announcements
 * in `heard`. The first test goes by keyboard through search, reading, answering and undoing, and
 * compares what has the focus or was announced with the expected words. The second walks through
 * the screens in both themes and gathers their faults. Both work the same window, so the second
 * starts from wherever the first left it.
 */
let folder: string;
let application: Application;
let removeServer: () => Promise<void>;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'without-looking-'));
  const { server, accounts } = await startSampleMailboxes(mkdtempSync(join(tmpdir(), 'without-looking-server-')));
  // Kept before the application opens, so the server can still be removed if opening fails.
  removeServer = () => server.remove();
  application = await Application.open({ userData: join(folder, 'profile') });
  await application.ready();
  for (const account of accounts) await application.addMailbox(account);
  await application.untilShown('Your tickets to Leeds');
  // Only nodes added directly to the status element are noted, and only from here on. The list
  // lives in the page, so a reload would lose it.
  await application.evaluate(`{
    globalThis.heard = [];
    const note = (changes) => changes.forEach(({ addedNodes }) => heard.push(...[...addedNodes].map((one) => one.textContent)));
    new MutationObserver(note).observe(document.querySelector('[role=status]'), { childList: true });
  }`);
});

afterAll(async () => {
  // The question marks matter when the set-up failed halfway. The program quits before its server
  // and its profile folder are taken away.
  await application?.quit();
  await removeServer?.();
  rmSync(folder, { recursive: true, force: true });
});

/** What has the keyboard, the innermost last. */
const spoken = async () => String(await application.act({ do: 'spoken' })).split('\n');
/**
 * `heard` is never emptied, so words that were announced earlier are found at once. Wait for words
 * that only the newest step can bring.
 */
const untilHeard = (words: string) =>
  application.until(`heard.some((text) => text.includes(${JSON.stringify(words)}))`);

test('who can’t see the window looks for a mail, answers it, hears who gets it, and takes it back', async () => {
  await application.press('/');
  await application.type('xyzzyq');
  // Before anybody knows that there is nothing to go to.
  await application.press('Enter');
  await untilHeard('No results for “xyzzyq”');
  // `type` selects the whole field first, so these words replace the fruitless search instead of
  // being added to it.
  await application.type('tickets to Leeds');
  await untilHeard('1 conversation found');
  await application.press('Escape');
  await application.openConversation('Your tickets to Leeds');
  assert.match((await spoken()).at(-1)!, /^.*Brightwell Rail, .*, Your tickets to Leeds, .*, option$/);
  await untilHeard('Your tickets to Leeds, from Brightwell Rail');

  await application.press('Tab');
  assert.equal((await spoken()).at(-1), 'Read Your tickets to Leeds, from Brightwell Rail, button');
  await application.press('Enter');
  assert.equal((await spoken()).at(-1), 'Message from Brightwell Rail, document');

  await application.press('r');
  await application.untilFocusOn('Message body');
  await application.act({ do: 'type', text: 'Thank you.' });
  await application.askToSend();
  const [question, button] = String(await application.act({ do: 'dialogSpoken' })).split('\n');
  assert.match(
    question!,
    /^Send this message\?, alertdialog, .*To: .*Brightwell Rail.* Subject: Re: Your tickets to Leeds/,
  );
  // The second line is the control that has the keyboard when the question appears: Enter pressed
  // without thinking would cancel, not send.
  assert.equal(button, 'Cancel, button');
  await application.act({ do: 'answerDialog', button: 'Send' });
  await untilHeard('W, then Tab, leads to “Undo send”');

  // The keys below count on the focus being back in the list, so this has to come first. They are
  // the very ones that the announcement named.
  await application.untilFocusOn('Inbox — All accounts');
  await application.press('w', 'Tab');
  assert.equal((await spoken()).at(-1), 'Undo send, button');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  await application.press('Escape');
});

test('no screen of the mail keeps out who can’t see it', async () => {
  // Order matters: each row starts on the screen that the row before left open, which is why many
  // begin with Escape. The last entry proves that the screen is there before it is examined.
  const screens: [name: string, keys: string[], isThere: string][] = [
    ['mailbox', ['g', 'i'], '[role=option]'],
    ['selection', ['x'], '.bulk-bar'],
    ['shortcuts', ['Escape', '?'], '.shortcuts'],
    ['command bar', ['Escape', 'Ctrl+K'], '[aria-label="Command bar"]'],
    ['files', ['Escape', 'Ctrl+5'], '.file-row'],
    ['composer', ['Escape', 'c'], '.letter-sheet:not([hidden]) [aria-label="Message body"]'],
    ['settings', ['Ctrl+,'], '[role=dialog] [role=tab]'],
  ];
  // Faults are gathered under names such as `files, dark` and compared once at the end, so one
  // failure shows them for all screens and themes.
  const faults: Record<string, string[]> = {};
  for (const theme of ['dark', 'light']) {
    await application.evaluate(`tavren.setThemePreference('${theme}')`);
    await application.until(`document.documentElement.dataset.theme === '${theme}'`);
    for (const [name, keys, isThere] of screens) {
      await application.press(...keys);
      await application.until(`document.querySelector(${JSON.stringify(isThere)}) !== null`);
      const found = await accessibilityFaults(application);
      if (found.length > 0) faults[`${name}, ${theme}`] = found;
    }
    // Settings was opened without an Escape for the composer, so two are pressed before the next
    // theme begins with `g` and `i`.
    await application.press('Escape', 'Escape');
  }
  assert.deepEqual(faults, {});
});
