/** The mailbox as it is worked with every morning: by keyboard, in three mailboxes of a real server that is asked afterwards. */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { accountIdForEmail } from '../src/engine/accounts.ts';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { enginePid } from '../tools/processes.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * The order counts: tests deal letters out by index, so index 0 goes to Harbour Line, index 1 to
 * Private, index 2 to Rowing club and index 3 to Harbour Line again.
 */
const NAMES = ['Harbour Line', 'Private', 'Rowing club'] as const;
type MailboxName = (typeof NAMES)[number];
const PASSWORD = 'lantern-4471-quay';
const emailOf = (name: MailboxName) => `${name.toLowerCase().replaceAll(' ', '.')}@mail.example`;
const FIRST: MailboxName = 'Harbour Line';

/**
 * The tests share one server, one data folder and one running application, so they have to run one
 * after another. A restart assigns a new application but keeps userData, which is how a test sees
 * what outlives a quit.
 */
let server: MailServer;
let userData: string;
let application: Application;
/** Another program of the same user, signed in to each mailbox. */
const elsewhere = new Map<MailboxName, ImapFlow>();

/**
 * What is left out falls back to the first mailbox, its INBOX and no flags, which means an unread
 * mail. Subjects double as identity in this suite, so they have to differ across all three
 * mailboxes within a test.
 */
interface Letter {
  subject: string;
  mailbox?: MailboxName;
  folder?: string;
  flags?: string[];
  /** The subject of an older letter. */
  answers?: string;
}

/** The newest first, as the list shows them. */
async function put(...letters: Letter[]): Promise<void> {
  // The clock is read once for the whole batch, so the gaps between letters stay exact however
  // long the uploads take.
  const now = Date.now();
  const id = (subject: string) => `<${subject.replace(/\W/g, '.')}@two.example>`;
  for (const [index, { subject, mailbox = FIRST, folder = 'INBOX', flags = [], answers }] of letters.entries()) {
    // Each letter is a minute older than the one before it: the first is dated one minute ago, the
    // third three minutes ago. The same date goes into the header and to the server as date of
    // arrival, so both give one order.
    const date = new Date(now - (index + 1) * 60_000);
    const headers = [
      `From: Bo Lind <bo@two.example>`,
      `To: ${emailOf(mailbox)}`,
      `Subject: ${subject}`,
      `Message-ID: ${id(subject)}`,
      `Date: ${date.toUTCString()}`,
      ...(answers ? [`In-Reply-To: ${id(answers)}`] : []),
    ];
    // The letters are appended straight to the folder over IMAP, one after another, without any
    // sending. The application learns of them as it would of mail from outside, so tests wait with
    // untilListed before they press keys.
    await elsewhere.get(mailbox)!.append(folder, `${headers.join('\r\n')}\r\n\r\nAbout ${subject}.\r\n`, flags, date);
  }
}

type Places = Record<string, string>;

/** Where each message lies on the server, with its flags: { 'Note 1': 'INBOX \\Seen' }. */
async function onServer(): Promise<Places> {
  // The map is keyed by subject across all mailboxes and folders. A message that is gone has no
  // key at all, so comparing the whole map also proves deletions.
  const found: Places = {};
  for (const client of elsewhere.values()) {
    for (const { path } of await client.list()) {
      // Opening tells how many messages there are. An empty folder is passed over, because the
      // range 1:* has nothing to name there.
      const { exists } = await client.mailboxOpen(path);
      if (exists === 0) continue;
      const messages = await client.fetchAll('1:*', { envelope: true, flags: true });
      for (const { envelope, flags = new Set<string>() } of messages) {
        const subject = envelope?.subject ?? '';
        // The server sets \Recent by itself, depending on which session looked first. Left in, it
        // would make the result vary from one look to the next.
        flags.delete('\\Recent');
        // Flags come as a set without a dependable order, so they are sorted by character code.
        // '$' sorts before the backslash, hence 'INBOX $NotJunk \Flagged' in the expectations.
        const place = [path, ...[...flags].toSorted()].join(' ');
        // A second copy is joined on instead of replacing the first: 'INBOX + Archive'. A move
        // that leaves the original behind therefore fails the comparison and does not go
        // unnoticed.
        found[subject] = subject in found ? `${found[subject]} + ${place}` : place;
      }
    }
  }
  return found;
}

/**
 * This polls until the server matches exactly, flags and absent mails included. When time runs
 * out, the last state found is compared once more, so the failure shows which mail lies where. The
 * bare timeout error is thrown if no look was ever completed, or if that last comparison holds
 * after all.
 */
async function untilOnServer(wanted: Places): Promise<void> {
  let found: Places | undefined;
  const isSo = async () => isDeepStrictEqual((found = await onServer()), wanted);
  await until('the server has it so', isSo).catch((error: unknown) => {
    if (found) assert.deepEqual(found, wanted);
    throw error;
  });
}

/**
 * Values go into scripts for the page as JSON, so quotes, backslashes and spaces in subjects or
 * selectors survive the way there.
 */
const quoted = (value: unknown) => JSON.stringify(value);
/**
 * LIST and ROWS are source text and not elements. They are looked up afresh in the page wherever a
 * script contains them, so they still hold after the list is redrawn or the application restarted.
 */
const LIST = `document.querySelector('[aria-label="Message list"] [role=listbox]')`;
const ROWS = `[...${LIST}.querySelectorAll('[role=option]')]`;

/** Whether the list holds these and no others, from top to bottom. Those far below have no elements. */
const areListed = (subjects: string[]) =>
  `((wanted, rows) => Number(rows[0]?.ariaSetSize ?? 0) === wanted.length &&
    rows.every((row, at) => row.querySelector('.thread-subject > span').innerText === wanted[at])
  )(${quoted(subjects)}, ${ROWS})`;
/**
 * Without arguments this waits for an empty list: no first row means a size of 0, which equals the
 * length of no subjects, and there are no rows left to disagree.
 */
const untilListed = (...subjects: string[]) => application.until(areListed(subjects));
/**
 * The focused element itself has to match the selector; an ancestor that matches is not enough.
 */
const untilFocusIn = (selector: string) => application.until(`document.activeElement.matches(${quoted(selector)})`);

/** From wherever the keyboard is to the top of the Inbox of all mailboxes. */
async function toInbox(): Promise<void> {
  // 'g' and 'i' lead to the Inbox, then '/' goes into the search field and Escape leaves it for
  // the list. Home is sent once the focus has arrived there, since it would otherwise go to
  // whatever held the keyboard before.
  await application.press('g', 'i', '/', 'Escape');
  await untilFocusIn('[role=listbox]');
  await application.press('Home');
}

/**
 * For starting again after a quit, on the same data folder. The accounts are already there, so the
 * list can be awaited at once; the very first start in beforeAll has none yet and waits for
 * readiness instead.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData });
  await application.until(`!!${LIST}`);
}

/**
 * A function, since the server exists only after beforeAll has started it. The application and the
 * other program sign in with the same data.
 */
const accountOf = (name: MailboxName) => accountOn(server, { email: emailOf(name), name, password: PASSWORD });

/**
 * This overwrites the clients in the map, so it can be called again after the server was stopped,
 * when the old connections are of no use. Code that took a client out of the map earlier has to
 * fetch it anew.
 */
async function signInElsewhere(): Promise<void> {
  for (const name of NAMES) elsewhere.set(name, await connectImap(accountOf(name)));
}

// The order matters: the server has to run before anyone signs in, and the other program has to be
// signed in before it can make folders. The list is awaited at the end, after the accounts have
// been added.
beforeAll(async () => {
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'mailbox-journey-server-')),
    users: Object.fromEntries(NAMES.map((name) => [emailOf(name), PASSWORD])),
  });
  userData = mkdtempSync(join(tmpdir(), 'mailbox-journey-'));
  application = await Application.open({ userData });
  await application.ready();
  await signInElsewhere();
  for (const name of NAMES) {
    const account = accountOf(name);
    const client = elsewhere.get(name)!;
    // Projects is made before the account is added to the application, so the folder is there from
    // its first look at the mailbox. Tests rely on it as the one folder that is not a standard
    // one.
    await client.mailboxCreate('Projects');
    await client.mailboxSubscribe('Projects');
    const added = await application.evaluate(`tavren.accounts.add(${quoted(account)}).then(({ ok }) => ok)`);
    assert.equal(added, true);
  }
  await application.until(`!!${LIST}`);
});
afterAll(async () => {
  // The application quits before the server goes and before its data folder is deleted, so nothing
  // is still writing there. The question mark covers a beforeAll that broke off before the
  // application was open.
  await application?.quit();
  for (const client of elsewhere.values()) client.close();
  await server?.remove();
  rmSync(userData, { recursive: true, force: true });
});
// Mails are removed from each folder, Trash and Archive included, while the folders themselves
// stay. The sync then tells the application, and the empty list is awaited, so that a leftover row
// cannot be mistaken for one of the next test.
beforeEach(async () => {
  for (const [name, client] of elsewhere) {
    for (const { path } of await client.list()) {
      const { exists } = await client.mailboxOpen(path);
      if (exists > 0) await client.messageDelete('1:*');
    }
    await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(name)))})`);
  }
  await toInbox();
  await untilListed();
});

// Three mailboxes and seven ways have no common divisor, so any 21 letters in a row cover all
// pairings. Note 1 is archived in Harbour Line, and Note 8, with the same key, in Private.
test('fifty mails of three mailboxes are sorted with the keyboard alone', async () => {
  // Each way ends with the cursor on the next letter. Filing takes the row away and the next one
  // moves up; starring and marking leave it in place, so these need a 'j' of their own.
  const ways: { keys: string[]; becomes: string; flags?: string[] }[] = [
    { keys: ['e'], becomes: 'Archive' },
    { keys: ['#'], becomes: 'Trash' },
    { keys: ['!'], becomes: 'Junk $Junk' },
    { keys: ['v', 'p', 'r', 'o', 'j', 'Enter'], becomes: 'Projects' },
    // One of them stays open, and would be read after a moment.
    { keys: ['s', 'j'], becomes: 'INBOX \\Flagged \\Seen', flags: ['\\Seen'] },
    { keys: ['Shift+I', 'j'], becomes: 'INBOX \\Seen' },
    { keys: ['Shift+U', 'j'], becomes: 'INBOX', flags: ['\\Seen'] },
  ];
  const letters = Array.from({ length: 50 }, (_, index) => ({
    subject: `Note ${index + 1}`,
    mailbox: NAMES[index % NAMES.length]!,
    way: ways[index % ways.length]!,
  }));
  await put(...letters.map(({ way: { flags = [] }, ...letter }) => ({ ...letter, flags })));
  await untilListed(...letters.map(({ subject }) => subject));

  // In these mailboxes the label key has nothing to offer but a notice. It is tried here because
  // it must not disturb the run of keys that follows.
  await application.press('l');
  await application.untilShown('This mailbox has folders, not labels — use Move.');
  // The cursor is where it was when the first of them came.
  await application.press('Escape', 'Escape', 'Home');

  // Nothing waits for the server between the letters. The keys run ahead of it as a quick user's
  // do, and one comparison at the end shows whether each action reached its own mail.
  for (const { way } of letters) await application.press(...way.keys);
  await untilOnServer(Object.fromEntries(letters.map(({ subject, way }) => [subject, way.becomes])));
  await application.press('Home');
  // The last three ways leave a letter in the Inbox. Of 50 letters each way gets seven and the
  // first way one more, so 21 rows should remain, in their old order.
  const stay = letters.filter(({ way }) => way.becomes.startsWith('INBOX'));
  await untilListed(...stay.map(({ subject }) => subject));
});

test('what offers to be taken back leaves the server as it was', async () => {
  // The first three letters form one conversation through their In-Reply-To headers, spread over
  // INBOX, Sent and Projects. That is why five mails make three rows, the first named after its
  // newest message.
  await put(
    { subject: 'AW: Quay wall', answers: 'Re: Quay wall', flags: ['\\Flagged'] },
    { subject: 'Re: Quay wall', answers: 'Quay wall', folder: 'Sent', flags: ['\\Seen'] },
    { subject: 'Quay wall', folder: 'Projects', flags: ['\\Seen'] },
    { subject: 'Sail', mailbox: 'Private', flags: ['\\Seen'] },
    { subject: 'Oars', mailbox: 'Rowing club' },
  );
  const all = ['AW: Quay wall', 'Sail', 'Oars'];
  await untilListed(...all);
  const before = await onServer();
  // The places after the keys belong to the rows in the order of 'all'. A case with one place acts
  // on the first row alone; with Ctrl+A there are three, for example 'Archive \Flagged' for the
  // conversation, 'Archive \Seen' for Sail and 'Archive' for Oars.
  const cases: [keys: string[], ...becomes: string[]][] = [
    [['e'], 'Archive \\Flagged'],
    [['#'], 'Trash \\Flagged'],
    [['v', 'p', 'r', 'o', 'j', 'Enter'], 'Projects \\Flagged'],
    [['Ctrl+A', 'e'], 'Archive \\Flagged', 'Archive \\Seen', 'Archive'],
    [['Ctrl+A', 'v', 'a', 'r', 'c', 'Enter'], 'Archive \\Flagged', 'Archive \\Seen', 'Archive'],
    [['Ctrl+A', '#'], 'Trash \\Flagged', 'Trash \\Seen', 'Trash'],
    [['Ctrl+A', 's'], 'INBOX \\Flagged', 'INBOX \\Flagged \\Seen', 'INBOX \\Flagged'],
    [['Ctrl+A', 'Shift+I'], 'INBOX \\Flagged \\Seen', 'INBOX \\Seen', 'INBOX \\Seen'],
    [['Ctrl+A', 'Shift+U'], 'INBOX \\Flagged', 'INBOX', 'INBOX'],
  ];
  for (const [keys, ...becomes] of cases) {
    await toInbox();
    await application.press(...keys);
    // The expectation is the old state with the acted-on Inbox mails replaced. The parts of the
    // conversation in Sent and Projects are thereby required to stay where they were, with the
    // flags they had.
    await untilOnServer({ ...before, ...Object.fromEntries(becomes.map((place, index) => [all[index], place])) });
    await application.press('z');
    // The server has to be back at the start before the next case, since each case is compared
    // against the same 'before'.
    await untilOnServer(before);
    await untilListed(...all);
  }
  // Junk stands outside the loop and comes last because taking it back does not restore 'before':
  // the mail returns to the INBOX but now carries $NotJunk.
  await application.press('!');
  await untilOnServer({ ...before, [all[0]!]: 'Junk $Junk \\Flagged' });
  await application.press('z');
  // The server's filter has learned from it, and has to unlearn it.
  await untilOnServer({ ...before, [all[0]!]: 'INBOX $NotJunk \\Flagged' });
  await untilListed(...all);
});

/** How the page finds a row of the sidebar, once it is there. Folders stand below the name of their mailbox. */
async function sidebarRow(label: string, mailbox: MailboxName | '' = ''): Promise<string> {
  // The label alone is ambiguous, as each mailbox has its own Projects, so the heading above the
  // row has to fit too. Rows without a heading are found with the empty default, such as a saved
  // search. Polling goes on until the row has a key, which is then returned.
  const key = await application.until<string>(`[...document.querySelectorAll('.folders .folder-line')].find((line) =>
    line.querySelector('.folder-name')?.innerText === ${quoted(label)} &&
    (line.closest('ul').parentElement.querySelector('h4')?.innerText ?? '') === ${quoted(mailbox)})?.dataset.row`);
  return `[data-row=${quoted(key)}] .folder`;
}

test('a conversation is dragged onto a folder of its mailbox, and onto no other', async () => {
  await put({ subject: 'Mooring' }, { subject: 'Buoy' });
  await untilListed('Mooring', 'Buoy');
  // The selector names a place and not a conversation: whatever stands first is meant. It is
  // Mooring for both drags, because the refused one must leave the list as it was.
  const row = '[role=option][aria-posinset="1"]';
  await application.act({ do: 'click', selector: row });
  await application.act({ do: 'drag', from: row, to: await sidebarRow('Projects', 'Private') });
  await application.untilShown('Drag between mailboxes isn’t supported yet.');
  await application.act({ do: 'drag', from: row, to: await sidebarRow('Projects', FIRST) });
  await untilListed('Buoy');
  await application.untilShown('Moved to Projects');
  // The open conversation was the one dragged away, so the reading pane has to go on to the one
  // that took its row.
  await application.until(`document.querySelector('article')?.ariaLabel === 'Conversation: Buoy'`);
  await untilOnServer({ Mooring: 'Projects', Buoy: 'INBOX' });
});

test('new mail moves nothing under the pointer, and a click in the list means what was pointed at', async () => {
  // One of the same second would have no place of its own among these.
  const old = ['Anchor', 'Buoy', 'Chart', 'Dinghy'];
  // Aft takes the youngest minute but lies in Projects, out of sight. Anchor is therefore two
  // minutes old, and Ebb, put later and dated one minute back, is at least a minute newer and
  // belongs clearly on top.
  await put({ subject: 'Aft', folder: 'Projects' }, ...old.map((subject) => ({ subject })));
  await untilListed(...old);
  // The same selector is used throughout and hits whichever conversation is second at the time:
  // first Buoy, then Chart, and after the undo Chart again. Had Ebb slipped in on top, the second
  // row would be Anchor and the expected lists would not come about.
  const archiveSecond = '[role=option][aria-posinset="2"] [aria-label^="Archive"]';
  // The system's own pointer is elsewhere, and now and then the browser hears of that.
  await application.evaluate(
    `addEventListener('mouseout', (event) => event.relatedTarget ?? event.stopImmediatePropagation(), true)`,
  );
  // The list keeps still for a hand that moves, however long a busy computer takes.
  const untilSeen = (isSo: string) =>
    until(isSo, async () => {
      await application.act({ do: 'pointAt', selector: archiveSecond });
      return application.evaluate(isSo);
    });
  await application.act({ do: 'click', selector: archiveSecond });
  await untilSeen(areListed(['Anchor', 'Chart', 'Dinghy']));
  await put({ subject: 'Ebb' });
  await untilSeen(`document.querySelector('.list-news')?.innerText === '1 new'`);
  await application.act({ do: 'click', selector: archiveSecond });
  await untilSeen(areListed(['Anchor', 'Dinghy']));
  // Back under the pointer, with the new one still waiting
  await application.press('z');
  await untilSeen(areListed(['Anchor', 'Chart', 'Dinghy']));
  await application.act({ do: 'click', selector: archiveSecond });
  await untilSeen(areListed(['Anchor', 'Dinghy']));
  // This click takes the pointer off the rows, and now the waiting mail may enter the list at its
  // proper place.
  await application.act({ do: 'click', selector: '.list-head' });
  await untilListed('Ebb', 'Anchor', 'Dinghy');
  const [inbox, archive] = ['INBOX', 'Archive'];
  await untilOnServer({ Aft: 'Projects', Anchor: inbox, Buoy: archive, Chart: archive, Dinghy: inbox, Ebb: inbox });
});

test('new mail out of sight is counted at the top of the list, and the open folder chosen again leads there', async () => {
  const old = Array.from({ length: 40 }, (_, index) => ({ subject: `Crate ${index + 1}`, flags: ['\\Seen'] }));
  await put(...old);
  await untilListed(...old.map(({ subject }) => subject));
  // A missing badge is turned into null, so news(null) waits for it to vanish, while news('1 new')
  // waits for exactly that text.
  const news = (text: string | null) =>
    application.until(`(document.querySelector('.list-news')?.innerText.trim() ?? null) === ${quoted(text)}`);
  const scrollAway = () => application.evaluate(`void (${LIST}.scrollTop = 1000)`);
  // Being at the top means two things here: the list is scrolled to its start and has the keyboard
  // itself, so that the next key works on it.
  const atTop = `${LIST}.scrollTop === 0 && document.activeElement === ${LIST}`;
  // The list keeps the focus and names its current row by id. The row is looked up through that id
  // and has to be number one.
  const isCursorFirst = `document.getElementById(${LIST}.getAttribute('aria-activedescendant'))?.ariaPosInSet === '1'`;
  // It points out the first row, or stays there.
  const clickOn = async (selector: string) => {
    await application.act({ do: 'click', selector });
    await application.press('k');
  };
  // They mark the first row, also where the last row was clicked.
  const byKeysAfterClick = async (...keys: string[]) => {
    await application.act({ do: 'click', selector: `[role=option][aria-posinset="20"]` });
    await application.press(...keys);
  };
  const ways: [subject: string, go: () => Promise<unknown>][] = [
    ['Anchor', () => clickOn('.list-news')],
    ['Bell', () => clickOn('.folders .folder')],
    ['Chain', () => byKeysAfterClick('g', 'i')],
    ['Davit', () => application.press('Ctrl+2')],
  ];
  // Each round scrolls away before its mail arrives, since the badge is for mail that comes in out
  // of sight. The badge has to be gone at the end of a round, which is why the next one can expect
  // '1 new' again and not '2 new'.
  for (const [subject, go] of ways) {
    await scrollAway();
    await put({ subject });
    await news('1 new');
    await go();
    await application.until(atTop);
    await news(null);
    await application.until(isCursorFirst);
  }
});

test('the name of a label that a mailbox cannot have is not taken for keys of the open conversation', async () => {
  await put({ subject: 'Keel' });
  await untilListed('Keel');
  await toInbox();
  await application.press('Enter');
  await application.until(`!!document.querySelector('article')`);
  await application.evaluate(`document.querySelector('article').focus()`);
  // The mail is marked as read a moment after it is opened. Waiting for that first keeps a late
  // \Seen from overriding the Shift+U at the end.
  await untilOnServer({ Keel: 'INBOX \\Seen' });
  // After 'l' come the letters of a label name, and among them are keys that would star, archive
  // or delete the open conversation. The last comparison wants Keel in the INBOX without a flag,
  // so none of them may have acted.
  await application.press('l', 's', 'h', 'e', '#', 'e');
  await application.untilShown('This mailbox has folders, not labels — use Move.');
  await application.press('Escape', 'Shift+U');
  await untilOnServer({ Keel: 'INBOX' });
});

test('a question that is left has changed nothing, and the next key means what is open', async () => {
  const subjects = ['Anchor', 'Bell', 'Chain', 'Davit'];
  await put(...subjects.map((subject) => ({ subject, flags: ['\\Seen'] })));
  await untilListed(...subjects);
  const clickRow = (place: number) =>
    application.act({ do: 'click', selector: `[role=option][aria-posinset="${place}"]` });
  // The picker must have the focus before a test goes on; otherwise the next keys could still
  // reach the list.
  const ask = async () => {
    await application.press('v');
    await untilFocusIn('.folder-picker-input');
  };
  await clickRow(2);
  await ask();
  await application.press('Escape');
  await untilFocusIn('[role=listbox]');
  await clickRow(3);
  await application.press('e');
  await untilListed('Anchor', 'Bell', 'Davit');

  // This time the question is left by clicking another row instead of with Escape. The third row
  // is Davit by now, since Chain has gone, and 'e' has to file Davit and not Bell, for which the
  // question was asked.
  await clickRow(2);
  await ask();
  await clickRow(3);
  await application.press('e');
  await untilListed('Anchor', 'Bell');
  const [inbox, archive] = ['INBOX \\Seen', 'Archive \\Seen'];
  await untilOnServer({ Anchor: inbox, Bell: inbox, Chain: archive, Davit: archive });

  // Anchor stays open while another program moves it to the Archive, and the list then shows Bell
  // alone. The move that follows has to take Anchor from its new place to Projects and leave Bell
  // untouched.
  await clickRow(1);
  const client = elsewhere.get(FIRST)!;
  await client.mailboxOpen('INBOX');
  await client.messageMove({ subject: 'Anchor' }, 'Archive');
  await untilListed('Bell');
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  await ask();
  await application.press('p', 'r', 'o', 'j', 'Enter');
  await untilOnServer({ Anchor: 'Projects \\Seen', Bell: inbox, Chain: archive, Davit: archive });

  await application.evaluate(
    `[...document.querySelectorAll('nav .folder')].find(({ innerText }) => innerText.trim() === 'Archive').click()`,
  );
  await untilListed('Chain', 'Davit');
  await clickRow(1);
  // Chain already lies in the Archive, so archiving has nothing to do. It has to say so and keep
  // Chain open instead of going on to Davit.
  await application.press('e');
  await application.untilShown('There is nothing to archive: this mail isn’t in the Inbox.');
  assert.equal(await application.evaluate(`document.querySelector('article')?.ariaLabel`), 'Conversation: Chain');
});

/** The first one in the Inbox. */
async function snooze(until: string): Promise<void> {
  // The parameter is the menu entry for the time and hides the imported helper of the same name in
  // here. The function ends by waiting for Tide alone, so the caller must have exactly one
  // conversation above Tide in the Inbox.
  await toInbox();
  await application.press('Enter');
  await application.goTo('Snooze');
  await application.press('Enter');
  await application.goTo(until, 'ArrowDown');
  await application.press('Enter');
  await untilListed('Tide');
}

test('what one mailbox has snoozed says when it comes back, and the others stay in sight', async () => {
  await put({ subject: 'Dredger' }, { subject: 'Tide' });
  await untilListed('Dredger', 'Tide');
  await snooze('Tomorrow');
  for (const view of ['More', 'Snoozed']) {
    const row = `[...document.querySelectorAll('nav button')].find((one) => one.innerText.trim() === ${quoted(view)})`;
    // Finding and clicking happen in one script that yields true after the click. The polling
    // stops there, so the button is clicked once, as soon as it exists. 'More' has to come first,
    // because it brings 'Snoozed' into the sidebar.
    await application.until(`${row} && (${row}.click(), true)`);
  }
  await untilListed('Dredger');
  await application.untilShown('Snoozed — All accounts');
  // The weekday depends on when the test runs, so any three letters will do; the hour is fixed at
  // eight in the morning.
  assert.match(await application.evaluate(`${ROWS}[0].querySelector('time').innerText`), /^\w{3} 08:00$/);
});

test('a snoozed conversation comes back when its time has come, after a restart too, unless the phone has filed it', async () => {
  // Read already: whoever takes long to snooze it has read it.
  await put({ subject: 'Dredger', flags: ['\\Seen'] }, { subject: 'Tide', flags: ['\\Seen'] });
  await untilListed('Dredger', 'Tide');
  await snooze('Tomorrow');
  // Taken back first, so that the same conversation can be snoozed again below from an unchanged
  // Inbox.
  await application.press('z');
  await untilListed('Dredger', 'Tide');

  // The page's clock is put back by 10,800,000 − 6,000 = 10,794,000 ms. Three hours after that is
  // six seconds from the real present, so a snooze "later today" falls due while the test is
  // running.
  const laterTodayMs = 3 * 60 * 60 * 1000;
  const inSecondsMs = 6000;
  // To the page it is so early that "later today" begins in a few seconds.
  const setClock = () =>
    application.evaluate(`globalThis.Date = class extends Date {
      constructor(...given) { super(...(given.length > 0 ? given : [Date.now() - ${laterTodayMs - inSecondsMs}])); }
    }; 0`);
  // This shifts what new Date() gives without arguments; Date.now() is inherited and stays real.
  // The change lives in the page alone, so it is gone after a restart and has to be made again
  // before the second snooze.
  await setClock();
  await snooze('Later today');
  await application.quit();
  await open();
  await untilListed('Dredger', 'Tide');
  await untilOnServer({ Dredger: 'INBOX \\Seen', Tide: 'INBOX \\Seen' });

  await setClock();
  await snooze('Later today');
  await application.quit();
  const client = elsewhere.get(FIRST)!;
  await client.mailboxOpen('INBOX');
  // A snoozed mail still lies in the INBOX on the server, and from there the other program files
  // it while the application is closed. When the time comes, it must not be brought back.
  await client.messageMove({ subject: 'Dredger' }, 'Trash');
  // Waiting out the whole span with the application closed means that the snooze is already
  // overdue at the next start.
  await sleep(inSecondsMs);
  await open();
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  await untilListed('Tide');
  await untilOnServer({ Dredger: 'Trash \\Seen', Tide: 'INBOX \\Seen' });
});

test('what was done without a connection undoes nothing that was done on the phone since', async () => {
  await put({ subject: 'Binned' }, { subject: 'Sorted' }, { subject: 'Starred' }, { subject: 'Unseen' });
  await untilListed('Binned', 'Sorted', 'Starred', 'Unseen');
  await toInbox();
  await server.stop();
  // From then on the engine knows it.
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  // The keys run down the list: Binned goes to the Trash, Sorted to the Archive, Starred gets its
  // star, 'j' steps on, and Unseen is archived. None of it can reach the server yet.
  await application.press('#', 'e', 's', 'j', 'e');
  await untilListed('Starred');
  // The list shows it before the engine has heard of it.
  const inbox = quoted({ accountId: accountIdForEmail(emailOf(FIRST)), folder: 'inbox', limit: 10, offset: 0 });
  await application.until(`tavren.live.listThreads(${inbox}).then((threads) => threads.length === 1)`);
  // The engine is a process of its own and is frozen while the server comes back. It can therefore
  // not send its waiting actions before the other program has made its changes.
  const engine = enginePid(userData)!;
  process.kill(engine, 'SIGSTOP');
  try {
    await server.start();
    await signInElsewhere();
    const client = elsewhere.get(FIRST)!;
    await client.mailboxOpen('INBOX');
    await client.messageMove({ subject: 'Binned' }, 'Projects');
    await client.messageMove({ subject: 'Sorted' }, 'Trash');
    await client.messageMove({ subject: 'Starred' }, 'Projects');
  } finally {
    // In a finally block, so that a failing step does not leave a frozen engine behind for the
    // cleanup and the tests that follow.
    process.kill(engine, 'SIGCONT');
  }
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  // Where both moved a mail, the phone's move stands: Binned stays in Projects and Sorted in the
  // Trash. The star does not conflict with a move and follows Starred to Projects. Unseen was
  // touched by no one else, so its archiving is carried out.
  await untilOnServer({ Binned: 'Projects', Sorted: 'Trash', Starred: 'Projects \\Flagged', Unseen: 'Archive' });
  await untilListed();
  await application.act({ do: 'click', selector: await sidebarRow('Projects', FIRST) });
  await untilListed('Binned', 'Starred');
});

test('folders are made, renamed and deleted, and their mail is in the Trash then', async () => {
  const choose = async (entry: string) => {
    await application.until(`!!document.activeElement.closest('[role=menu]')`);
    await application.goTo(entry, 'ArrowDown');
    await application.press('Enter');
  };
  const name = async (text: string) => {
    await untilFocusIn('[role=dialog] input');
    await application.type(text);
    await application.press('Enter');
  };
  // The list is fetched from the server at each call, so it shows what was really made and not
  // what the sidebar says.
  const folders = async () => (await elsewhere.get('Private')!.list()).map(({ path }) => path);
  await application.evaluate(`document.querySelector('.folders-own h3 button').focus()`);
  await application.goTo('New folder');
  await application.press('Enter');
  await choose('New folder in Private…');
  // A name with a slash is refused, and the input then takes another try, so 'Boats' follows
  // without opening the menu again.
  await name('Boats/old');
  await application.untilShown('This can’t be the name of a folder');
  await name('Boats');
  const made = await sidebarRow('Boats', 'Private');
  assert.ok((await folders()).includes('Boats'));

  await application.evaluate(`document.querySelector(${quoted(made)}).focus()`);
  await application.press('Shift+F10');
  await choose('Rename…');
  await name('Ships');
  const renamed = await sidebarRow('Ships', 'Private');
  // In the place of the one before.
  await application.untilFocusOn('Projects');
  // Nothing waits for the application to notice Hull before the folder is deleted. The mail has to
  // end up in the Trash all the same.
  await put({ subject: 'Hull', mailbox: 'Private', folder: 'Ships' });

  await application.evaluate(`document.querySelector(${quoted(renamed)}).focus()`);
  await application.press('Shift+F10');
  await choose('Delete…');
  await application.goTo('Delete folder');
  await application.press('Enter');
  // Both names are looked for, so a rename that had left the old folder behind would show up here
  // as well.
  await until('the folder is gone', async () => !(await folders()).some((path) => /Boats|Ships/.test(path)));
  await untilOnServer({ Hull: 'Trash' });
});

test('the command bar empties the Trash of the mailbox that it names', async () => {
  await put(...NAMES.map((mailbox) => ({ subject: `Rope of ${mailbox}`, mailbox, folder: 'Trash' })));
  // What has not come here yet would stay.
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  await application.press('Ctrl+K');
  await untilFocusIn('[aria-label="Command bar"] input');
  await application.type('empty trash');
  await application.press('Enter');
  await application.untilShown(`Mailbox: ${FIRST}`);
  await application.goTo('Empty trash');
  await application.press('Enter');
  // Harbour Line's mail is missing from the wanted state, so it has to be gone for good, while the
  // other two must still lie in their own Trash.
  await untilOnServer({ 'Rope of Private': 'Trash', 'Rope of Rowing club': 'Trash' });
});

test('the command bar pins and mutes what is open, and points out its sender', async () => {
  await put({ subject: 'Anchor' }, { subject: 'Buoy' });
  await untilListed('Anchor', 'Buoy');
  await application.act({ do: 'click', selector: '[role=option][aria-posinset="2"]' });
  await application.until(`document.querySelector('article')?.ariaLabel === 'Conversation: Buoy'`);
  // Enter waits until the command is on offer, since the typed words differ from its name: 'make
  // this a VIP' has to find 'Mark this sender as VIP'.
  const ask = async (request: string, offered: string) => {
    await application.press('Ctrl+K');
    await untilFocusIn('[aria-label="Command bar"] input');
    await application.type(request);
    await application.untilShown(offered);
    await application.press('Enter');
  };
  await ask('pin this', 'Pin this conversation');
  await untilListed('Buoy', 'Anchor');
  await ask('mute this', 'Mute this conversation');
  await ask('make this a VIP', 'Mark this sender as VIP');
  // Pinning has lifted Buoy to the first row, so its marks are read there. After unpinning it
  // falls back behind Anchor, and the last check looks at the second row.
  await application.until(`/VIP sender.*Pinned, Muted/.test(${ROWS}[0].ariaLabel)`);
  await ask('unpin this', 'Unpin this conversation');
  await untilListed('Anchor', 'Buoy');
  await ask('remove this one from the VIPs', 'Remove this sender from VIPs');
  await application.until(`!/VIP sender/.test(${ROWS}[1].ariaLabel)`);
});

test('a search that was given a name is there after a restart, in a narrow window too', async () => {
  await put({ subject: 'Lantern, copper' }, { subject: 'Lantern, brass', mailbox: 'Private' }, { subject: 'Rope' });
  await untilListed('Lantern, copper', 'Lantern, brass', 'Rope');
  await application.press('/');
  await application.type('lantern');
  await untilListed('Lantern, copper', 'Lantern, brass');
  await application.goTo('Save search…');
  await application.press('Enter');
  await application.untilFocusOn('Name');
  await application.type('Lamps');
  await application.press('Enter');
  // The row is awaited so that the search has been saved before the application quits.
  await sidebarRow('Lamps');
  await application.quit();

  // The window size is changed in the settings file between quitting and opening, with everything
  // else in it kept. 'window.bounds' is one flat key with a dot in its name.
  const settings = join(userData, 'tavren-mail-appearance.json');
  const kept = JSON.parse(readFileSync(settings, 'utf8')) as object;
  const bounds = { x: 0, y: 0, width: 960, height: 600 };
  writeFileSync(settings, JSON.stringify({ ...kept, 'window.bounds': bounds }));
  await open();
  await untilListed('Lantern, copper', 'Lantern, brass', 'Rope');
  await application.act({ do: 'click', selector: '[aria-label="Show mailboxes"]' });
  // Opening the sidebar puts the keyboard on its closing button, and Escape gives it back to the
  // opening one. Enter can therefore open the sidebar again without another click.
  await untilFocusIn('[aria-label="Hide mailboxes"]');
  await application.press('Escape');
  await untilFocusIn('[aria-label="Show mailboxes"]');
  await application.press('Enter');
  await application.act({ do: 'click', selector: await sidebarRow('Lamps') });
  await untilListed('Lantern, copper', 'Lantern, brass');
  await application.until(`document.querySelector('nav').hidden`);
  await untilFocusIn('[role=listbox]');
  await application.act({ do: 'click', selector: '[role=option][aria-posinset="2"]' });
  await application.until(`document.querySelector('article')?.ariaLabel === 'Conversation: Lantern, brass'`);
  // Both panes have to be more than 300 pixels wide and lie wholly within the window, so neither
  // is squeezed or pushed out at 960 pixels.
  const isInView = `[...document.querySelectorAll('.thread-pane, .reading-pane')].every((pane) => {
    const { left, right, width } = pane.getBoundingClientRect();
    return width > 300 && left >= 0 && right <= innerWidth;
  })`;
  assert.equal(await application.evaluate(isInView), true);
});

test('an engine that is killed in the middle of an action loses nothing of it', async () => {
  const subjects = Array.from({ length: 200 }, (_, index) => `Crate ${index + 1}`);
  await put(...subjects.map((subject) => ({ subject })));
  await untilListed(...subjects);
  await application.press('Ctrl+A', 'e');
  // The kill follows the keys at once, so how many of the 200 were archived is left open. The test
  // does not expect a number, it expects that list and server agree on it.
  process.kill(enginePid(userData)!, 'SIGKILL');
  // The server is asked first, and the list is then compared with what it still has in the INBOX.
  // Both are looked at anew in each attempt, because either may still be changing.
  const areOneMind = async () => {
    const places = await onServer();
    return application.evaluate(areListed(subjects.filter((subject) => places[subject] === 'INBOX')));
  };
  // What the engine had not taken is given up after half a minute.
  await until('the list shows what was not archived', areOneMind);
  await application.until(`tavren.accounts.list().then(({ engineRead }) => engineRead === 'ok')`);
  await toInbox();
  // Doing it again must finish the rest. The comparison would also show a mail archived twice, as
  // 'Archive + Archive'.
  await application.press('Ctrl+A', 'e');
  await untilOnServer(Object.fromEntries(subjects.map((subject) => [subject, 'Archive'])));
  await untilListed();
});

test('what another program has just changed is not undone by what the user does to it', async () => {
  await put({ subject: 'Deleted' }, { subject: 'Filed' }, { subject: 'Starred' });
  await untilListed('Deleted', 'Filed', 'Starred');
  await toInbox();
  const engine = enginePid(userData)!;
  // With the engine frozen, the page goes on showing the old list, and the user's keys meet mails
  // that have already changed on the server.
  process.kill(engine, 'SIGSTOP');
  const client = elsewhere.get(FIRST)!;
  await client.mailboxOpen('INBOX');
  await client.messageDelete({ subject: 'Deleted' });
  await client.messageMove({ subject: 'Filed' }, 'Projects');
  await client.messageFlagsAdd({ subject: 'Starred' }, ['\\Flagged']);
  await application.press('s', 'j', 'Shift+I', 'j', 'e');
  process.kill(engine, 'SIGCONT');
  await untilOnServer({ Filed: 'Projects \\Seen', Starred: 'Archive \\Flagged' });
  await untilListed();
});

test('a click and a key mean what was seen, though the list has changed meanwhile', async () => {
  const subjects = ['Anchor', 'Bell', 'Chain'];
  await put(...subjects.map((subject) => ({ subject, flags: ['\\Seen'] })));
  await untilListed(...subjects);
  const isOpen = (subject: string) =>
    application.until(`document.querySelector('article')?.ariaLabel === ${quoted(`Conversation: ${subject}`)}`);
  // As by a bar that comes while the button is down.
  const shift = `${LIST}.style.transform = 'translateY(56px)'`;
  // The list slides 56 pixels down as soon as the button is pressed, so the release happens over
  // something else. The row under the pointer at the press has to count. The listener removes
  // itself after one use.
  await application.evaluate(`addEventListener('pointerdown', () => (${shift}), { once: true })`);
  await application.act({ do: 'click', selector: '[role=option][aria-posinset="2"]' });
  await isOpen('Bell');
  await application.evaluate(`${LIST}.style.transform = ''`);

  const client = elsewhere.get(FIRST)!;
  await client.mailboxOpen('INBOX');
  await client.messageMove({ subject: 'Bell' }, 'Projects');
  await untilListed('Anchor', 'Chain');
  // Bell was open and has left the list, so '#' has no conversation there that the user meant. It
  // must not delete Bell in Projects or the neighbour that moved up; Chain is merely opened.
  await application.press('#');
  await untilOnServer({ Anchor: 'INBOX \\Seen', Bell: 'Projects \\Seen', Chain: 'INBOX \\Seen' });
  await isOpen('Chain');
});

test('the circle of an unread conversation selects it, and it stays unread', async () => {
  await put({ subject: 'Bell' });
  await untilListed('Bell');
  const circle = '[aria-label="Select Bell"]';
  // Once the pointer is there, the circle takes the place of the dot.
  await application.act({ do: 'clickTwice', selector: circle, pauseMs: 250 });
  await application.act({ do: 'click', selector: circle });
  await application.untilShown('1 selected');
  await application.press('Escape');
  await untilOnServer({ Bell: 'INBOX' });
});

test('a double click files one conversation, and whoever clicks again after a look files the next', async () => {
  const subjects = ['Anchor', 'Bell', 'Chain', 'Davit', 'Ebb', 'Fender', 'Gaff', 'Halyard'];
  await put(...subjects.map((subject) => ({ subject, flags: ['\\Seen'] })));
  await untilListed(...subjects);
  const inRow = '[role=option][aria-posinset="2"] [aria-label^="Archive"]';
  // 60 ms between clicks is a double click and files Bell alone, although Chain has moved under
  // the pointer by the second one.
  await application.act({ do: 'clickTwice', selector: inRow, pauseMs: 60 });
  await untilListed('Anchor', ...subjects.slice(2));
  const openSecond = async (subject: string) => {
    await application.act({ do: 'click', selector: '[role=option][aria-posinset="2"]' });
    await application.until(`document.querySelector('article')?.ariaLabel === ${quoted(`Conversation: ${subject}`)}`);
  };
  await openSecond('Chain');
  const inToolbar = '.reading-toolbar [aria-label^="Archive"]';
  await application.act({ do: 'clickTwice', selector: inToolbar, pauseMs: 60 });
  await untilListed('Anchor', ...subjects.slice(3));
  await openSecond('Davit');
  // 250 ms is long enough for a look, so each click counts: Davit goes, then Ebb, which was opened
  // in its place. The same pause in the row files Fender and Gaff, leaving Anchor and Halyard.
  await application.act({ do: 'clickTwice', selector: inToolbar, pauseMs: 250 });
  await untilListed('Anchor', ...subjects.slice(5));
  await application.act({ do: 'clickTwice', selector: inRow, pauseMs: 250 });
  await untilListed('Anchor', 'Halyard');
  const [inbox, archive] = ['INBOX \\Seen', 'Archive \\Seen'];
  const filed = Object.fromEntries(subjects.slice(1, -1).map((subject) => [subject, archive]));
  await untilOnServer({ Anchor: inbox, ...filed, Halyard: inbox });
});

test('the words of an answer act on no mail, whatever has become of the list', async () => {
  const seen = { flags: ['\\Seen'] };
  const [inbox, projects] = [
    ['Anchor', 'Bell', 'Chain'],
    ['Davit', 'Eyelet'],
  ];
  await put(
    ...inbox.map((subject) => ({ subject, ...seen })),
    ...projects.map((subject) => ({ subject, folder: 'Projects', ...seen })),
    { subject: 'Re: Bell', folder: 'Drafts', answers: 'Bell', flags: ['\\Draft', '\\Seen'] },
  );
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  // By its newest message
  await untilListed('Anchor', 'Re: Bell', 'Chain');
  // Drafts and other answers are left out, since writing a reply may change them. What remains are
  // the mails that the typed words must not touch.
  const places = async () => {
    const found = Object.entries(await onServer());
    return found.flatMap(([subject, place]) => (subject.startsWith('Re: ') ? [] : [`${subject}: ${place}`])).toSorted();
  };
  const clickRow = (place: number) =>
    application.act({ do: 'click', selector: `[role=option][aria-posinset="${place}"]` });
  const answer = async (subject: string) => {
    const before = await places();
    // 'r' begins the answer, and the text follows at once, without waiting for the letter to open.
    // Its 's' and 'e' would star and archive if they fell through to the list.
    for (const key of 'rsee you then') await application.press(key === ' ' ? 'Space' : key);
    // The text is in 'value' if the body is a form field and in 'innerText' if it is an editable
    // element, so both are tried.
    const body = `document.querySelector('.letter-sheet:not([hidden]) [aria-label="Message body"]')`;
    await application.until(`/see you then/.test(${body}?.value ?? ${body}?.innerText)`);
    await application.until(`document.querySelector('article')?.ariaLabel === ${quoted(`Conversation: ${subject}`)}`);
    assert.deepEqual(await places(), before);
    await application.press('Escape');
    await untilFocusIn('[role=listbox]');
  };

  await clickRow(1);
  await application.evaluate(
    `[...document.querySelectorAll('nav .folder')].find(({ innerText }) => innerText.trim() === 'Projects').click()`,
  );
  await untilListed(...projects);
  await answer('Davit');

  await toInbox();
  // The conversation of Bell is opened, and then its mail is archived elsewhere, so its row
  // vanishes. The answer must still go to the open conversation and not to Anchor or Chain.
  await clickRow(2);
  const client = elsewhere.get(FIRST)!;
  await client.mailboxOpen('INBOX');
  await client.messageMove({ subject: 'Bell' }, 'Archive');
  await untilListed('Anchor', 'Chain');
  await answer('Re: Bell');
});

test('in Sent, everything to one person is selected, under whatever address it was written', async () => {
  const client = elsewhere.get(FIRST)!;
  const now = Date.now();
  // Two letters go to the same address of Carl, one of them written from an alias, and Ropes goes
  // to another address under the same name. The name is thus no reason to be selected, and the
  // sender no reason to be left out.
  const letters = [
    ['Sails', 'Carl <carl@one.example>', emailOf(FIRST)],
    ['Ropes', 'Carl <carl@two.example>', emailOf(FIRST)],
    ['Masts', 'Carl <carl@one.example>', 'Us <us@alias.example>'],
  ] as const;
  for (const [index, [subject, to, from]] of letters.entries()) {
    const headers = `From: ${from}\r\nTo: ${to}\r\nSubject: ${subject}\r\nMessage-ID: <${subject}@x.example>`;
    // Written by hand because put has a fixed sender. There is no Date header here, so the date
    // given to the server is what puts Sails before Ropes before Masts.
    await client.append('Sent', `${headers}\r\n\r\nText\r\n`, ['\\Seen'], new Date(now - index * 60_000));
  }
  await application.evaluate(`tavren.accounts.syncNow(${quoted(accountIdForEmail(emailOf(FIRST)))})`);
  const sent = `[...document.querySelectorAll('.folders .folder')].find((row) => row.innerText.trim() === 'Sent')`;
  await application.evaluate(`${sent}.click()`);
  await untilListed('Sails', 'Ropes', 'Masts');
  await application.act({ do: 'click', selector: '[role=option][aria-posinset="1"]' });
  await application.press('x');
  await application.untilShown('Select all sent to Carl');
  await application.evaluate(
    `[...document.querySelectorAll('button')].find((one) => one.innerText === 'Select all sent to Carl').click()`,
  );
  await application.untilShown('2 selected');
  const chosen = `${ROWS}.filter((row) => row.ariaSelected === 'true').map((row) => row.innerText.match(/Sails|Ropes|Masts/)[0])`;
  assert.deepEqual(await application.evaluate(chosen), ['Sails', 'Masts']);
  // The whole folder is searched for them in the same words.
  const request = { accountId: accountIdForEmail(emailOf(FIRST)), folder: 'sent', kind: 'sender' };
  const found = `tavren.live.threadIdsMatching(${quoted({ ...request, key: 'to carl@one.example' })})`;
  assert.equal((await application.evaluate<{ total: number }>(found)).total, 2);
  await application.press('Escape');
});
