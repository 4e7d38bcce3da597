/** Letters between "Send" and their arrival, while networks, servers and the program itself fail: each arrives once or not at all. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { startProxy, type TestProxy } from '../tools/proxy.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

const PASSWORD = 'lantern-4471-quay';
const NORA = 'nora@feldt.example';
const PROXY_LOGIN = { username: 'nora', password: 'barge' };

let server: MailServer;
let network: TestProxy;
let folder: string;
let userData: string;
let application: Application;
/** What happens when a mail server has a whole letter, before it can answer. */
let onArrival: () => void;

/**
 * The line end belongs to the pattern, so only the whole subject counts: "Subject: Fog" followed
 * by more words would not be taken for "Fog".
 */
const timesSent = (subject: string) =>
  server.sent.filter(({ data }) => data.includes(`Subject: ${subject}\r\n`)).length;
const arrived = (subject: string) => until(`"${subject}" arrives`, () => timesSent(subject) > 0, 120_000);

/**
 * Every start uses the same profile, so drafts, outbox and schedule carry over. The message list
 * must be in the page before keys or clicks can reach it.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData });
  await application.ready();
  await application.until(`!!document.querySelector('[aria-label="Message list"]')`);
}

/**
 * The inner `JSON.stringify` makes the stored text, the outer one a string literal for the
 * evaluated script. One second is stored as {"undoSendDelayMs":1000}.
 */
const setUndoSeconds = (seconds: number) =>
  application.evaluate(
    `localStorage.setItem('tavren.compose.preferences', ${JSON.stringify(JSON.stringify({ undoSendDelayMs: seconds * 1000 }))})`,
  );

/** Up to the moment in which the user has said yes. */
async function send(subject: string): Promise<void> {
  await application.writeLetter(subject);
  await application.send();
}

/** It can be taken back, and the keyboard is free for the mail. */
async function untilHeld(): Promise<void> {
  await application.untilShown('Sending in');
  // The keys pressed next go to whatever has the focus, so the message list must have it before a
  // test goes on.
  await application.until(`document.activeElement.matches('[role=listbox]')`);
}

async function closeAs(outcome: string, button: string): Promise<void> {
  await application.untilShown(outcome);
  // Enter presses whichever button has the focus, so waiting for the right one keeps it from
  // choosing another.
  await application.untilFocusOn(button);
  await application.press('Enter');
}

async function closeComposer(): Promise<void> {
  await application.until(`!document.querySelector('[role=dialog]')`);
  // The composer may have closed by itself, and then there is nothing to click. The wait after it
  // holds in both cases.
  await application.evaluate(`document.querySelector('[aria-label="Close composer"]')?.click()`);
  await application.until(`!document.querySelector('.composer')`);
}

/** Finds the letter among the drafts, and answers its row. */
async function findDraft(subject: string): Promise<string> {
  await application.untilShown('Drafts');
  // The pattern is tied only to the start, because a count can follow the name, as in "Drafts 1".
  await application.evaluate(
    `[...document.querySelectorAll('nav button, nav a, [role=treeitem]')].find(({ innerText }) => /^Drafts/.test(innerText)).click()`,
  );
  const row = `[role=option][aria-label*="${subject}"]`;
  // The selector contains quotes of its own, so `JSON.stringify` turns it into a literal for the
  // script. The row can come later than the folder, hence the wait before the click.
  await application.until(`!!document.querySelector(${JSON.stringify(row)})`);
  await application.act({ do: 'click', selector: row });
  return row;
}

async function throwAway(subject: string): Promise<void> {
  const row = await findDraft(subject);
  // The key acts on the row that `findDraft` has just clicked. Waiting until the row is gone keeps
  // the next step from running ahead of the removal.
  await application.press('#');
  await application.until(`!document.querySelector(${JSON.stringify(row)})`);
}

async function openOutbox(): Promise<void> {
  // Matches the start of the label, which is "Outbox" when nothing waits and, for example, "Outbox
  // (3 waiting to send)" otherwise.
  await application.evaluate(`document.querySelector('.tavren-title-bar [aria-label^="Outbox"]').click()`);
  await application.untilFocusOn('Close outbox');
}
/**
 * Waits until the button can be used, since a click on a disabled one does nothing and the step
 * would be lost silently. Of several buttons with this label the first is taken.
 */
const choose = async (label: string) => {
  await application.until(
    `[...document.querySelectorAll('.outbox button')].some((one) => one.innerText === ${JSON.stringify(label)} && !one.disabled)`,
  );
  await application.evaluate(
    `[...document.querySelectorAll('.outbox button')].find((one) => one.innerText === ${JSON.stringify(label)}).click()`,
  );
};

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'outbox-journey-'));
  userData = join(folder, 'profile');
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'outbox-journey-server-')),
    users: { [NORA]: PASSWORD },
    acceptOutgoing() {
      // The variable is read at each arrival, so a test can replace the function while the server
      // is running.
      onArrival();
      return undefined;
    },
  });
  network = await startProxy(PROXY_LOGIN);
  application = await Application.open({ userData });
  await application.ready();
  const account = accountOn(server, { email: NORA, name: 'Nora', password: PASSWORD });
  // The mailbox reaches its server through this proxy, so `network.setOnline(false)` cuts off the
  // program while the test itself can still talk to the server directly.
  const proxy = { kind: 'socks5', host: '127.0.0.1', port: network.port, ...PROXY_LOGIN };
  await application.addMailbox({ ...account, trust: { ...account.trust, proxy } });
  await application.until(`!!document.querySelector('[aria-label="Message list"]')`);
  // Before anything is cut off, the mailbox has to know its folders.
  await application.untilShown('Drafts');
});
afterAll(async () => {
  await application?.quit();
  await network?.close();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});
// Undoes what a test may have left behind: a cut network, an own `onArrival`, another undo time.
// The last step is evaluated in the program, so each test has to end with one running.
beforeEach(async () => {
  onArrival = () => {};
  // Empties the array in place, so the server and the tests keep looking at the same one.
  server.sent.length = 0;
  network.setOnline(true);
  await setUndoSeconds(0);
});

test('letters written without a network leave once each when it returns', async () => {
  const subjects = ['Boats', 'Oars', 'Ropes'];
  network.setOnline(false);
  for (const subject of subjects) {
    await send(subject);
    await closeAs('Saved to your Outbox', 'Close');
    await application.untilShown('Saved to Outbox — it’ll send when you’re back online.');
    await closeComposer();
  }
  await application.until(`!!document.querySelector('[aria-label="Outbox (3 waiting to send)"]')`);
  network.setOnline(true);
  for (const subject of subjects) await arrived(subject);
  await application.until(`!!document.querySelector('[aria-label="Outbox"]')`);
  // Counted only after the outbox shows nothing waiting, so a second copy sent while it was being
  // emptied would show as 2.
  assert.deepEqual(subjects.map(timesSent), [1, 1, 1]);
});

test('a letter whose time to undo is over without a network says that it waits, and goes', async () => {
  await setUndoSeconds(1);
  network.setOnline(false);
  await send('Fender');
  await application.untilShown('Saved to your Outbox');
  await application.until(`!document.querySelector('.letters > *')`);
  await openOutbox();
  await choose('Discard');
  await application.untilShown('Outbox is empty');
  await application.press('Escape');
  // Discarding in the outbox ends only the sending. The draft is still there and has to be thrown
  // away separately.
  await throwAway('Fender');
});

test('a waiting letter that somebody only looks at, also in a window of its own, leaves all the same', async () => {
  network.setOnline(false);
  for (const subject of ['Buoy', 'Beacon']) {
    await send(subject);
    await closeAs('Saved to your Outbox', 'Close');
    await closeComposer();
  }
  await findDraft('Buoy');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  await application.evaluate(`document.querySelector('[aria-label="Pop out"]').click()`);
  // Turning to window 1 fails as long as it does not exist. The failure becomes false, so `until`
  // simply tries again.
  await until('its own window shows it', async () => {
    const turned = application.act({ do: 'turnTo', window: 1 });
    return turned.then(() => true).catch(() => false);
  });
  await application.untilShown('All of Buoy');
  // The commands that follow are meant for the main window, which holds the drafts and the outbox.
  await application.act({ do: 'turnTo', window: 0 });
  await findDraft('Beacon');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  // Once in vain, and once with success.
  for (const isOnline of [false, true]) {
    // The first round has to fail and keep both letters waiting. The second sends them while one
    // is open in its own window and the other in the main one.
    network.setOnline(isOnline);
    await openOutbox();
    await choose('Send all now');
    await application.untilShown(isOnline ? 'Outbox is empty' : 'You were offline');
    await application.press('Escape');
  }
  assert.deepEqual(['Buoy', 'Beacon'].map(timesSent), [1, 1]);
});

test('a waiting letter does not leave once its draft was thrown away', async () => {
  network.setOnline(false);
  await send('Anchor');
  await closeAs('Saved to your Outbox', 'Close');
  await closeComposer();
  await throwAway('Anchor');
  network.setOnline(true);
  await openOutbox();
  await application.untilShown('Not sent — its draft was changed');
  // Checked after the outbox has given its verdict. Earlier, a count of 0 could just mean that the
  // letter had not been tried yet.
  assert.equal(timesSent('Anchor'), 0);
  await choose('Discard');
  await application.untilShown('Outbox is empty');
  await application.press('Escape');
});

test('a letter that is taken back leaves nothing behind, and a killed program sends nothing by itself', async () => {
  // Long enough to take the letter back, send it again and kill the program before the time is
  // over.
  await setUndoSeconds(30);
  await send('Regret');
  await untilHeld();
  // Leads from the message list to taking the letter back by keyboard alone. The focus in the
  // message body shows that the composer is open again.
  await application.press('w', 'Tab', 'Enter');
  await application.untilFocusOn('Message body');
  await application.send();
  await untilHeld();
  application.process.kill('SIGKILL');
  await open();
  await application.untilShown("A message you sent didn't complete");
  await application.untilShown('so it was NOT sent');
  assert.equal(timesSent('Regret'), 0);
  await application.evaluate(`document.querySelector('.told-sends button').click()`);
  await application.until(`!document.querySelector('.told-sends')`);
});

test('who closes the window or quits while a letter can be taken back is asked about it first', async () => {
  const leaveBy = async (button: string, ended: Promise<unknown>) => {
    // The program may be gone before it can say that it was clicked.
    await application.act({ do: 'answerDialog', button }).catch(() => {});
    await ended;
  };
  // Bound to the process running now and set up before anything can end it. `open` later puts a
  // new program into `application`, so the second half needs a promise of its own.
  const isOver = new Promise((done) => application.process.once('exit', done));
  await setUndoSeconds(30);
  await send('Parting');
  await untilHeld();
  await application.press('Ctrl+W');
  await application.untilAsked(/“Parting” has not been sent yet/);
  await application.act({ do: 'answerDialog', button: 'Cancel' });
  // Asking for the text succeeds while a dialog stands and fails once there is none, so success
  // counts as false here. Otherwise the next question could be mistaken for this one.
  await until('the question is gone', () =>
    application.act({ do: 'dialogText' }).then(
      () => false,
      () => true,
    ),
  );
  await application.press('Ctrl+Q');
  await application.untilAsked(/“Parting” has not been sent yet/);
  await leaveBy('Send now', isOver);
  await open();
  await application.settled();
  // "Send now" must deliver the letter before the program ends, and the restart must not send it a
  // second time.
  assert.equal(timesSent('Parting'), 1);
  assert.doesNotMatch(await application.text(), /didn't complete|unsaved draft/);

  const isClosed = new Promise((done) => application.process.once('exit', done));
  await send('Second thoughts');
  await untilHeld();
  await application.press('Ctrl+W');
  await application.untilAsked(/“Second thoughts” has not been sent yet/);
  await leaveBy('Don’t send', isClosed);
  await open();
  // The unsent letter is still among the drafts after the restart, so finding its row here is part
  // of the test.
  await throwAway('Second thoughts');
  assert.equal(timesSent('Second thoughts'), 0);
});

/** What the user does to the drafts of this letter on a phone; answers how many there were. */
async function onPhone(subject: string, act?: (phone: ImapFlow, uids: string) => Promise<unknown>): Promise<number> {
  const auth = { user: NORA, pass: PASSWORD };
  // Goes straight to the server's port and not through the proxy, so the phone still works while
  // the program is offline.
  const place = { host: '127.0.0.1', port: server.imapPort, secure: false, tls: { rejectUnauthorized: false } };
  const phone = new ImapFlow({ ...place, auth, logger: false });
  // An "error" event without a listener would be thrown and end the test run.
  phone.on('error', () => {});
  await phone.connect();
  try {
    await phone.mailboxOpen('Drafts');
    // The search can give false instead of a list, which then counts as no drafts. It asks for
    // UIDs, and `deleteThere` has to pass the same option, or the numbers would be read as
    // positions in the folder.
    const uids = (await phone.search({ subject }, { uid: true })) || [];
    // UIDs 4 and 7 become "4,7", the form in which IMAP takes a set of messages. With no match
    // `act` is not called.
    if (uids.length > 0) await act?.(phone, uids.join());
    return uids.length;
  } finally {
    phone.close();
  }
}
/**
 * `onPhone` answers with a count, and 0 keeps the wait going.
 */
const untilOnPhone = (subject: string) => until(`"${subject}" is in Drafts`, () => onPhone(subject), 60_000);
const deleteThere = (phone: ImapFlow, uids: string) => phone.messageDelete(uids, { uid: true });

test('a waiting letter does not leave once its draft was deleted on a phone, also after a crash', async () => {
  for (const subject of ['Heron', 'Stork']) {
    network.setOnline(true);
    await application.writeLetter(subject);
    // The draft has to reach the server before the network is cut, or the phone would have nothing
    // to delete.
    await untilOnPhone(subject);
    network.setOnline(false);
    await application.send();
    await closeAs('Saved to your Outbox', 'Close');
    await closeComposer();
    await onPhone(subject, deleteThere);
    // Only the second letter goes through a crash, so the same steps also show that the program
    // still knows after a restart which draft belonged to it.
    if (subject === 'Stork') {
      application.process.kill('SIGKILL');
      await open();
    }
    network.setOnline(true);
    await openOutbox();
    await application.untilShown('Not sent — its draft was deleted, changed or sent on another device');
    await choose('Discard');
    await application.untilShown('Outbox is empty');
    await application.press('Escape');
    // After "Discard" the letter is back among the drafts on the server, although the phone had
    // deleted it there. So the text is not lost.
    await untilOnPhone(subject);
    assert.equal(timesSent(subject), 0);
    await throwAway(subject);
  }
});

test('a lost answer is told as one, and only the user says what becomes of the letter', async () => {
  // Cuts the network when the server already has the whole letter but has not answered, so the
  // program cannot know whether it was delivered.
  onArrival = () => network.setOnline(false);
  for (const subject of ['Fog', 'Mist']) {
    network.setOnline(true);
    await send(subject);
    await closeAs('Send not completed', 'Back to editing');
    await closeComposer();
  }
  // Must be reset before the letter is sent again, or that answer would be lost as well.
  onArrival = () => {};
  network.setOnline(true);
  await openOutbox();
  await application.until(`document.querySelectorAll('.outbox-list > li').length === 2`);
  await choose('It arrived');
  await application.until(`document.querySelectorAll('.outbox-list > li').length === 1`);
  await choose('I checked Sent');
  await choose('Send again');
  // The buttons were chosen by label and not by row, so the test learns only from this question
  // which of the two letters is sent again.
  const question = await application.untilAsked(/never learned whether this message was delivered/);
  await application.act({ do: 'answerDialog', button: 'Send again' });
  await application.untilShown('No sends are waiting on a delivery answer.');
  const [again] = /Fog|Mist/.exec(question)!;
  await until('it is sent again', () => timesSent(again) === 2);
  // One arrival each for Fog and Mist, and one more for the letter sent again: 1 + 1 + 1. The one
  // marked as arrived has not left a second time.
  assert.equal(server.sent.length, 3);
  await application.press('Escape');
  // Neither can be sent by mistake once more.
  await application.until(`/Drafts\\s+1\\s/.test(document.body.innerText)`);
});

test('a scheduled letter outlives the program, and leaves at its time', async () => {
  const schedule = async (subject: string, hasOwnTime = false) => {
    await application.writeLetter(subject);
    await application.goTo('Send later');
    await application.press('Enter');
    await application.untilShown('In an hour');
    if (hasOwnTime) {
      await application.goTo('Choose a time…', 'ArrowDown');
      await application.press('Enter');
      await application.untilFocusOn('Send at');
    }
    await application.press('Enter');
    await application.untilFocusOn('Back to editing');
    await application.goTo('Send…');
    await application.press('Enter');
    await application.untilAsked(/send later\?/);
    await application.act({ do: 'answerDialog', button: 'Schedule' });
    await closeAs('Scheduled', 'Done');
    await application.until(`!document.querySelector('.composer')`);
  };
  await schedule('Tide');
  await schedule('Never', true);
  await application.quit();
  await open();
  await openOutbox();
  await application.until(`document.querySelectorAll('.outbox-list > li').length === 2`);
  // Picks the row by its text and then its second button, which takes "Never" off the schedule.
  // Only "Tide" is left for `choose` to find.
  await application.evaluate(
    `[...document.querySelectorAll('.outbox-list > li')].find((row) => row.innerText.includes('Never')).querySelectorAll('button')[1].click()`,
  );
  await application.until(`document.querySelectorAll('.outbox-list > li').length === 1`);
  // Its time is a whole minute, which must not come before the letter is on the schedule.
  await until('the next minute is not near', () => new Date().getSeconds() < 30);
  await choose('Change time');
  await application.untilFocusOn('New send time for Tide');
  // The field wants local time, but `toISOString` gives UTC, so the offset is taken off first: at
  // UTC+2 it is -120 minutes, which adds two hours. Cutting to 16 characters drops the seconds:
  // 12:00:20 gives 12:01, 40 seconds ahead. The setter comes from the prototype, so one placed on
  // the element itself is passed by, and the event then tells the page of the change.
  await application.evaluate(`(() => {
    const soon = new Date(Date.now() + 60_000 - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
    const field = document.activeElement;
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, soon);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  })()`);
  await choose('Review');
  await application.untilAsked(/./);
  await application.act({ do: 'answerDialog', button: 'Schedule' });
  await arrived('Tide');
  await application.untilShown('Nothing is scheduled.');
  // "Never" is checked only after "Tide" has arrived and the schedule is empty, so nothing is left
  // that could still send it.
  assert.deepEqual([timesSent('Tide'), timesSent('Never')], [1, 0]);
});
