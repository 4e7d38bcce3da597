/** Many mails answered one after another, by keyboard alone and faster than letters leave. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import PostalMime from 'postal-mime';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer, type SentMail } from '../tools/mailServer.ts';
import { fillMaildir } from '../tools/sampleMail.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

const OWNER = { email: 'nora@feldt.example', name: 'Nora', password: 'lantern-4471-quay' };
/** Who has written, the latest first, as the list has them. */
const WRITERS = 'anna bela cleo dora emil finn greta hugo ida jonas kurt lena milo nele otto petra'.split(' ');

/**
 * These three turn a writer's name into what the mails, the list and the letters sent must
 * contain, so that one name is enough to find any of them.
 */
const subjectFrom = (writer: string) => `Boats for ${writer}`;
/**
 * Plain letters and spaces, because each character is pressed as a key. Some are also commands in
 * the list, such as `e`, which archives. A key that misses the letter would therefore do visible
 * harm.
 */
const wordsFor = (writer: string) => `yes ${writer} take a boat`;
const idFrom = (writer: string) => `<boats.${writer}@two.example>`;

/**
 * One mailbox and one profile serve all tests, which run in order. Drafts of earlier tests stay,
 * so later ones look for their own subjects and don't count all that is there. `application` is
 * replaced whenever a test closes the window and opens it again.
 */
let server: MailServer;
let folder: string;
let application: Application;
/** Why the mail server refuses a letter, if it does. */
let refusalOf: (mail: SentMail) => string | undefined;

/**
 * Stringified twice: the inner call makes the JSON that is stored, the outer one a quoted literal
 * for the code in the page. 30 seconds are stored as 30000.
 */
const setUndoSeconds = (seconds: number) =>
  application.evaluate(
    `localStorage.setItem('tavren.compose.preferences', ${JSON.stringify(JSON.stringify({ undoSendDelayMs: seconds * 1000 }))})`,
  );

/**
 * Also opens the program again on the same profile after a test has closed it. The delay is then
 * back at 30 seconds, so a test that wants a shorter one sets it afterwards.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData: join(folder, 'profile') });
  await application.ready();
  await setUndoSeconds(30);
}

/** As fast as the window takes the keys. */
const typeKeys = (text: string) =>
  Promise.all(Array.from(text, (key) => application.press(key === ' ' ? 'Space' : key)));

/** Whoever answers brings the conversation to the top of the list. */
async function toMailFrom(writer: string): Promise<void> {
  // These keys bring the focus to the list from wherever the last step left it, and `Home` puts
  // the cursor on the first row.
  await application.press('g', 'i', '/', 'Escape');
  await untilInList();
  await application.press('Home');
  // The list itself keeps the focus and names the row under the cursor by its id, so the row's
  // label is read through that id.
  const row = `document.getElementById(document.activeElement.getAttribute('aria-activedescendant'))?.ariaLabel`;
  // A row that was out of sight is drawn a moment later.
  for (let presses = 0; !(await application.until<string>(row)).includes(subjectFrom(writer)); presses++) {
    // More presses than there are writers can't lead to a new row, so the search ends with a clear
    // message and not with a timeout.
    if (presses > WRITERS.length) throw new Error(`the list has no mail from ${writer}`);
    await application.press('j');
  }
}

/**
 * The keys for mail work from the list, so most steps wait for this before they press the next
 * one.
 */
const untilInList = () => application.until(`document.activeElement.matches('[role=listbox]')`);

/** Somebody sees the review and reads the question, and waits for nothing else. */
async function send(writer: string): Promise<void> {
  // `Ctrl+Enter` opens the review, whose focus starts on the way back. One `Tab` leads on to
  // sending, and the question has to name this very writer before it gets a yes. Afterwards the
  // focus is back in the list, and the letter counts down.
  await application.press('Ctrl+Enter');
  await application.untilFocusOn('Back to editing');
  await application.press('Tab', 'Enter');
  await application.untilAsked(new RegExp(`To: ${writer}@two\\.example`));
  await application.act({ do: 'answerDialog', button: 'Send' });
  await untilInList();
}

/** The mail under the cursor, and on to the next one. */
async function answer(writer: string): Promise<void> {
  // `r` and the words go out in one burst, without waiting for the letter to open. The first words
  // have to land in it all the same.
  await typeKeys(`r${wordsFor(writer)}`);
  await send(writer);
  // The next writer in `WRITERS` is the next row, so a loop over neighbours needs `toMailFrom`
  // just once, before the first.
  await application.press('j');
}

/** With `W`, from bar to bar. */
async function toBarOf(writer: string): Promise<void> {
  // Asks whether the focus lies inside a bar that names this subject. The loop looks at once and
  // doesn't wait, since each press of `w` has already moved the focus.
  const isThere = `document.activeElement.matches('.folded-letters *') && document.activeElement.innerText.includes(${JSON.stringify(subjectFrom(writer))})`;
  for (let presses = 0; !(await application.evaluate(isThere)); presses++) {
    if (presses > WRITERS.length) throw new Error(`W never leads to the letter for ${writer}`);
    await application.press('w');
  }
}

async function takeBack(writer: string): Promise<void> {
  await toBarOf(writer);
  await application.press('Tab');
  // Checked before `Enter`, so that a changed order of buttons fails here and doesn't press
  // another one.
  assert.equal(await application.evaluate(`document.activeElement.innerText`), 'Undo send');
  await application.press('Enter');
}

async function foldLetter(): Promise<void> {
  await application.goTo('Fold', 'Shift+Tab');
  await application.press('Enter');
  await untilInList();
}

/** What stands in the open letter above the quoted one. */
const written = () =>
  application.evaluate<string>(
    `document.querySelector('.letter-sheet:not([hidden]) [aria-label="Message body"]')?.innerText.split('\\n')[0]`,
  );
/** What stands in the bars below the mail: how far each letter is, and its subject. */
const bars = () =>
  application.evaluate<string[]>(
    `[...document.querySelectorAll('.folded-letters li')].map(({ innerText }) => innerText.split('\\n').slice(0, 2).join(': '))`,
  );
/** All of the list: those far from where it was scrolled to are drawn last. */
const rows = () =>
  application.until<string[]>(`((all) => all.length === Number(all[0]?.ariaSetSize) && all.map((row) => row.ariaLabel))(
    [...document.querySelectorAll('[role=option]')])`);

/** By subject, as another program finds them. */
async function drafts(): Promise<string[]> {
  // A connection of its own, because what the server holds counts here and not what the program
  // shows. An empty folder is not fetched from. The subjects come sorted, so that tests can
  // compare them as one text.
  const client = await connectImap(accountOn(server, OWNER));
  try {
    const { exists } = await client.mailboxOpen('Drafts');
    const found = exists > 0 ? await client.fetchAll('1:*', { envelope: true }) : [];
    return found.map(({ envelope }) => envelope?.subject ?? '').toSorted();
  } finally {
    client.close();
  }
}

/** Who got which words, in the order of the list. */
async function arrived() {
  // Each letter becomes its recipient, the mail it answers and its first line; the quoted mail
  // below is left out. The writers' names are in alphabetical order, so sorting by address gives
  // the order of the list, whichever letter left first.
  const letters = await Promise.all(
    server.sent.map(async ({ to, data }) => {
      const { text, inReplyTo } = await PostalMime.parse(Buffer.from(data, 'latin1'));
      return [to.join(), inReplyTo, text?.split(/\r?\n/)[0]];
    }),
  );
  return letters.toSorted(([one], [other]) => one!.localeCompare(other!));
}
/**
 * What `arrived` must give if each of these writers got their own words in answer to their own
 * mail. The writers have to be named in the order of the list.
 */
const answersTo = (...writers: string[]) =>
  writers.map((writer) => [`${writer}@two.example`, idFrom(writer), wordsFor(writer)]);

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'answering-journey-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'answering-journey-server-')),
    users: { [OWNER.email]: OWNER.password },
    // Wrapped in a function, so that each letter meets the rule that is set at that moment.
    // Handing over `refusalOf` itself would fix its value before the tests set theirs.
    acceptOutgoing: (mail) => refusalOf(mail),
  });
  const now = Date.now();
  fillMaildir(
    server,
    'nora',
    WRITERS.map((writer, index) => {
      // One minute between neighbours: anna's mail is one minute old, petra's sixteen. That makes
      // the order of the list certain.
      const receivedMs = now - (index + 1) * 60_000;
      const head = `From: ${writer}@two.example\r\nTo: ${OWNER.email}\r\nSubject: ${subjectFrom(writer)}\r\nMessage-ID: ${idFrom(writer)}`;
      const source = `${head}\r\nDate: ${new Date(receivedMs).toUTCString()}\r\n\r\nMay I take a boat?\r\n`;
      return { folder: 'INBOX', isRead: true, isStarred: false, isAnswered: false, receivedMs, source };
    }),
  );
  await open();
  const added = await application.evaluate(`tavren.accounts.add(${JSON.stringify(accountOn(server, OWNER))})`);
  assert.ok((added as { ok: boolean }).ok, JSON.stringify(added));
  // All sixteen rows have to be there before the first test walks through them.
  await application.until(`document.querySelectorAll('[role=option]').length === ${WRITERS.length}`);
  await application.settled();
});
afterAll(async () => {
  await application?.quit();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});
// The list of sent letters is emptied in place because it belongs to the server, which goes on
// adding to the same one.
beforeEach(() => {
  refusalOf = () => undefined;
  server.sent.length = 0;
});

/** The one question about all letters that count down. */
async function closeWindow(button: string): Promise<string[]> {
  await application.press('Ctrl+W');
  const question = await application.untilAsked(/about to be sent/);
  // The program may be gone before it can say that it was clicked.
  await application.act({ do: 'answerDialog', button }).catch(() => {});
  // The letters leave while the program closes, so the process has to be gone before anybody
  // counts them.
  await until('the window has closed', () => application.process.exitCode !== null);
  // Takes the writer out of each subject that the question quotes: “Re: Boats for nele” gives
  // `nele`. The order is that of the question, and without a match the list is empty.
  return question.match(/(?<=“Re: Boats for )\w+/g) ?? [];
}

test('ten mails are answered in a row, three answers taken back, and the others leave as the window closes', async () => {
  const ten = WRITERS.slice(0, 10);
  await toMailFrom(ten[0]!);
  // All ten answers have to be written within the 30 seconds of the first. One that has left
  // already would be missing from the question at the end.
  for (const writer of ten) await answer(writer);

  await application.press('w');
  // The first `w` leads to the letter that was sent last.
  assert.match(await application.evaluate(`document.activeElement.innerText`), new RegExp(subjectFrom(ten.at(-1)!)));
  await takeBack('hugo');
  // No other letter is open, so the one taken back opens with its text. It is then folded, and the
  // next two come back without opening.
  await application.untilFocusOn('Message body');
  assert.equal(await written(), wordsFor('hugo'));
  await foldLetter();
  for (const writer of ['bela', 'emil']) {
    await takeBack(writer);
    // Another letter is being written.
    await untilInList();
  }

  // Ten answers less the three taken back: seven must be named in the question, arrive, and have
  // no draft afterwards.
  const left = ten.filter((writer) => !['bela', 'emil', 'hugo'].includes(writer));
  assert.deepEqual(await closeWindow('Send now'), left);
  assert.deepEqual(await arrived(), answersTo(...left));
  await open();
  const takenBack = ['Re: Boats for bela', 'Re: Boats for emil', 'Re: Boats for hugo'];
  // The sent ones have to lose their drafts, which may take a moment after the start.
  await until('only what was taken back is a draft', async () => (await drafts()).join() === takenBack.join());
  await application.settled();
  assert.doesNotMatch(await application.text(), /didn't complete|unsaved draft/);
  // Opening the program again must not send anything a second time.
  assert.equal(server.sent.length, left.length);
});

test('a refused letter turns its bar red, and leaves whoever writes the next one alone', async () => {
  // Only the letter to kurt is refused, and the text is what the user has to read later on.
  refusalOf = ({ to }) => (to.includes('kurt@two.example') ? '5.7.1 No letters about boats' : undefined);
  // Three seconds, so that the refusal comes while the next letter is being written.
  await setUndoSeconds(3);
  await toMailFrom('kurt');
  await answer('kurt');
  // `answer` has already moved on to lena's mail. Her letter is left half written until the bar of
  // the other one turns red, and the rest is typed after that. If the refusal took the focus away,
  // the words would be torn apart.
  await typeKeys('ryes lena ');
  await application.until(`!!document.querySelector('.folded-letters [data-fault]')`);
  // The open letter has no bar, so the refused one stands there alone.
  assert.deepEqual(await bars(), ['Send not completed: Re: Boats for kurt']);
  await typeKeys('take a boat');
  assert.equal(await written(), wordsFor('lena'));
  await send('lena');
  await until('the other one arrives', () => server.sent.length > 0);
  assert.deepEqual(await arrived(), answersTo('lena'));

  await toBarOf('kurt');
  await application.press('Enter');
  // The server's own words have to be shown with the letter, whose text is still complete.
  await application.untilShown('5.7.1 No letters about boats');
  assert.equal(await written(), wordsFor('kurt'));
  await application.press('Escape');
  await untilInList();
});

test('whoever looks up a mail in the middle of a letter goes on where they were, and no key meant for a letter acts on a mail', async () => {
  await toMailFrom('milo');
  // The rows as they were, to prove at the end that no stray key has archived or marked anything.
  const before = await rows();
  await typeKeys('ryes milo ');
  await application.untilFocusOn('Message body');
  await foldLetter();
  await application.press('Ctrl+K');
  await application.until(`!!document.activeElement.closest('[aria-label="Command bar"]')`);
  await application.act({ do: 'type', text: subjectFrom('nele') });
  await application.untilShown(subjectFrom('nele'));
  await application.press('Enter');
  // The second letter starts from a mail that was found by search, so the conversation has to be
  // open before `r` is pressed.
  await application.until(`document.querySelector('article')?.ariaLabel === 'Conversation: ${subjectFrom('nele')}'`);

  // The first letter is unfinished, and stays in its bar.
  await typeKeys('rplease use e or s and l');
  await application.untilFocusOn('Message body');
  await foldLetter();
  await toBarOf('milo');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  await typeKeys('take ');
  // Whoever only has a look goes on in the text, also after a click.
  await application.act({ do: 'click', selector: '.tavren-title-bar [aria-label^="Calendar"]' });
  await application.until(`!!document.activeElement.closest('.tavren-peek')`);
  await application.press('Escape');
  await application.until(`!document.querySelector('.tavren-peek')`);
  // Typed without a click into the text: closing the peek has to give the place in the letter
  // back.
  await typeKeys('a ');
  // None of these three clicks may take the keys away from the letter.
  for (const selector of ['.reading-head-chips button', '.folders-own h3 button', '.reading-subject']) {
    await application.act({ do: 'click', selector });
  }
  await typeKeys('boat');
  // The words were typed in four pieces, with a fold, a peek and three clicks between them. They
  // must read as if they had been typed at once.
  assert.equal(await written(), wordsFor('milo'));
  await application.press('Escape');
  await untilInList();
  await toBarOf('nele');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  await typeKeys(' too');
  // Opened again from its bar, the letter goes on at the end of what was written.
  assert.equal(await written(), 'please use e or s and l too');

  // Whoever asks for the next letter has it, also if they look up the address first.
  await application.act({ do: 'click', selector: '.compose-button' });
  // Time for anything that might still move the focus. What is typed after it has to stand in
  // `To`.
  await sleep(2000);
  await typeKeys('ease');
  assert.deepEqual(await application.evaluate(`[document.activeElement.ariaLabel, document.activeElement.value]`), [
    'To',
    'ease',
  ]);
  // Saved answers count in their conversations, and those that have left take them to the top.
  const asMarked = (all: string[]) => all.map((row) => row.replace(/\d+ messages, /, '')).toSorted();
  // Answering changes how many messages a row counts and where it stands. Both are taken out of
  // the comparison, and everything else in the labels must be as before.
  assert.deepEqual(asMarked(await rows()), asMarked(before));
  await application.press('Escape');
  await untilInList();
  await toBarOf('nele');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  await application.press('Escape');
  await untilInList();
});

test('what is typed into a search as a letter is closed comes into no other letter', async () => {
  await toMailFrom('milo');
  await typeKeys('rfirst');
  await application.until(
    `document.querySelector('.letter-sheet:not([hidden]) [aria-label="Message body"]')?.innerText.startsWith('first')`,
  );
  // A new letter is opened over the one to milo, which has to go into a bar as the new one closes.
  await application.press('Ctrl+2', 'c');
  await application.untilFocusOn('To');
  const words = 'elm archive';
  // The click closes the new letter, and the words go into the search while that is still under
  // way. Should the program then bring milo's letter or its focus back, they would end up there.
  await application.act({ do: 'click', selector: '.letter-sheet:not([hidden]) [aria-label="Close composer"]' });
  await application.act({ do: 'click', selector: '[aria-label="Message list"] .pane-bar input' });
  await typeKeys(words);
  await application.until(`document.querySelector('.folded-letters li')?.innerText.includes('${subjectFrom('milo')}')`);
  // Typed once more when the bar is there, so the time after the closing is covered too. The field
  // must hold both, one after the other.
  await typeKeys(words);
  assert.equal(await application.evaluate(`document.activeElement.value`), words + words);
  await application.press('Escape');
  await application.act({ do: 'click', selector: '.folded-letters [aria-label="Close composer"]' });
});

test('letters that are stopped as the window closes all stay drafts', async () => {
  await setUndoSeconds(30);
  // Neighbours in the list, as `answer` moves on by one row each time.
  const stopped = ['nele', 'otto', 'petra'];
  await toMailFrom(stopped[0]!);
  for (const writer of stopped) await answer(writer);
  assert.deepEqual(await closeWindow('Don’t send'), stopped);
  await open();
  await until('each is a draft', async () => {
    const found = await drafts();
    // Looks for these three among whatever drafts the earlier tests have left.
    return stopped.every((writer) => found.includes(`Re: ${subjectFrom(writer)}`));
  });
  assert.equal(server.sent.length, 0);
});

test('a double click on "Undo send" takes back one letter, and what is typed next stands in that', async () => {
  await toMailFrom('anna');
  await typeKeys(`r${wordsFor('anna')}`);
  // A folded letter that mustn't be touched. The second click of the pair could fall on it once
  // the bar of the first has gone.
  await foldLetter();
  await toMailFrom('cleo');
  await typeKeys(`r${wordsFor('cleo')}`);
  let words = wordsFor('cleo');
  // As quick as a hand can be, and as slow as a desktop allows.
  for (const pauseMs of [60, 250, 450]) {
    await send('cleo');
    // The button has no mark of its own, so it is found by its text and given an id for the click.
    await application.evaluate(
      `[...document.querySelectorAll('.folded-letters button')].find(({ innerText }) => innerText === 'Undo send').id = 'undo'`,
    );
    await application.act({ do: 'clickTwice', selector: '#undo', pauseMs });
    await typeKeys(' now');
    await application.until(`document.querySelector('.letter-sheet:not([hidden])') !== null`);
    await application.untilFocusOn('Message body');
    // The same letter is sent and taken back three times, and `words` grows with it. After the
    // last round it has to end in ` now now now`.
    assert.equal(await written(), (words += ' now'), `after ${pauseMs} ms`);
  }
  await foldLetter();
});

test('"Edit draft" of an answer that is just leaving leads beside "Undo send", and from there back into its text', async () => {
  await setUndoSeconds(30);
  await toMailFrom('dora');
  await answer('dora');
  await application.openConversation(subjectFrom('dora'));
  await application.goTo('Edit draft');
  await application.press('Enter');
  // The letter is still counting down, so it can't be edited yet. The focus goes to a notice
  // beside the button that takes it back.
  await application.untilFocusOn('Not sent yet');
  await typeKeys('to change ');
  await application.untilShown('what you type isn’t in it');
  await application.press('Tab');
  await application.untilFocusOn('Undo send');
  await application.press('Enter');
  await application.untilFocusOn('Message body');
  await typeKeys(' now');
  // `to change ` was typed while the notice had the focus, and none of it may turn up in the
  // letter. What came after “Undo send” stands at the end.
  assert.equal(await written(), `${wordsFor('dora')} now`);

  // Now the cursor is put into the quoted mail. After folding and opening again it has to be at
  // the same place there, so that the two halves meet as `betweenlines`.
  await application.act({ do: 'click', selector: '.letter-sheet:not([hidden]) .letter-island' });
  await typeKeys('between');
  await application.act({ do: 'click', selector: '.letter-sheet:not([hidden]) [aria-label="Fold"]' });
  await untilInList();
  await toBarOf('dora');
  await application.press('Enter');
  await typeKeys('lines');
  // The quote lives in a shadow root, which the text of the page around it doesn't include.
  const quote = `document.querySelector('.letter-sheet:not([hidden]) .letter-island').shadowRoot.textContent`;
  assert.match(await application.evaluate<string>(quote), /betweenlines/);
  await foldLetter();
});

test('Z takes back what was done last: a letter that counts down, or mail that was archived since', async () => {
  await setUndoSeconds(30);
  const subjects = async () => (await rows()).join('\n');
  const isListed = (writer: string) =>
    until(`${writer} is listed`, async () => (await subjects()).includes(subjectFrom(writer)));
  const barOfGreta = async () => (await bars()).find((bar) => bar.includes(subjectFrom('greta')));
  const archive = async (writer: string) => {
    await toMailFrom(writer);
    await application.press('e');
    // Waits until the row is gone. The next step walks the list and would otherwise meet rows that
    // are still moving.
    await until(`${writer} is archived`, async () => !(await subjects()).includes(subjectFrom(writer)));
  };
  await archive('finn');
  await toMailFrom('greta');
  await answer('greta');
  await archive('ida');
  // Mail and letters share one order of undoing. The first `z` brings ida's mail back, the latest
  // thing done, and the letter to greta goes on counting down.
  await application.press('z');
  await isListed('ida');
  assert.match((await barOfGreta())!, /^Sending in/);
  await application.press('z');
  await application.untilShown(`“Re: ${subjectFrom('greta')}” wasn’t sent.`);
  // The second `z` stops the letter. It stays folded in its bar as a reply, and the focus stays in
  // the list.
  assert.match((await barOfGreta())!, /^Reply/);
  assert.ok(await application.evaluate(`document.activeElement.matches('[role=listbox]')`));
  // Two presses undo two steps, so what was done before them, finn's archiving, still holds.
  assert.ok(!(await subjects()).includes(subjectFrom('finn')));
  assert.equal(server.sent.length, 0);
});

/**
 * All of these letters have the subject `Oars` and are joined into one conversation by naming the
 * writer they answer. With an empty `answers` there is no `In-Reply-To`, which starts the
 * conversation.
 */
const letter = (from: string, text: string, answers = '', type = 'text/plain') =>
  server.deliver(
    OWNER.email,
    [
      `From: ${from} <${from}@two.example>\nTo: ${OWNER.email}\nSubject: Oars\nDate: ${new Date().toUTCString()}`,
      `Message-ID: <oars.${from}@two.example>${answers && `\nIn-Reply-To: <oars.${answers}@two.example>`}`,
      `Content-Type: ${type}\n\n${text}`,
    ].join('\n'),
  );
const rowOfOars = async () => (await rows()).find((name) => name.includes('Oars'));

test('whoever reads a long letter answers that, and what comes below it out of sight stays unread', async () => {
  // Two hundred paragraphs, so that the next letter ends up far below what the window shows.
  await letter('rosa', 'One more line.\n\n'.repeat(200));
  await application.openConversation('Oars');
  await letter('sven', 'Short.', 'rosa');
  await application.until(`document.querySelectorAll('[data-message-id]').length === 2`);
  // Longer than it takes to count as read.
  await sleep(2500);
  // The conversation is open, but its second mail was never in sight, so the row still has to say
  // that it is unread.
  assert.match((await rowOfOars())!, /^Unread/);
  const answered = async () => {
    await application.press('r');
    await application.untilFocusOn('Message body');
    return application.evaluate<string>(
      `document.querySelector('.letter-sheet:not([hidden]) [data-kind=to]').innerText`,
    );
  };
  // `r` answers the mail that is being read. After scrolling down it is the other one, and the
  // address in the letter shows which was chosen.
  assert.match(await answered(), /rosa/);
  await application.press('Escape');
  // Far more than the height of the text; the browser stops at the end.
  await application.evaluate(`document.querySelector('article').scrollTop = 1e6`);
  await until('it is read once it is seen', async () => !(await rowOfOars())!.startsWith('Unread'));
  assert.match(await answered(), /sven/);
  await application.press('Escape');
});

test('a letter that is open from the start counts as read once it is answered', async () => {
  await letter('tilo', 'Ash or spruce?', 'sven');
  await until('it is there', async () => (await rowOfOars())?.startsWith('Unread'));
  // The program starts again with this conversation unread, and it opens without anybody asking
  // for it.
  await application.quit();
  await open();
  await application.until(`document.querySelector('article')?.ariaLabel === 'Conversation: Oars'`);
  await sleep(1500);
  // Merely being open after a start doesn't make it read. Pressing `r` shows that somebody is
  // there, and then it does.
  assert.match((await rowOfOars())!, /^Unread/);
  await application.press('r');
  await application.untilFocusOn('Message body');
  await until('it is read', async () => !(await rowOfOars())!.startsWith('Unread'));
  await application.press('Escape');
});

test('a wide window shows the mail beside the letter that is written, and the line that is read stays in its place', async () => {
  // Sixty paragraphs of HTML. They are shown in a frame, and they wrap into many more lines when
  // the column becomes narrow.
  await letter('ulla', `<p>${'Oak, elm and pine. '.repeat(20)}</p>`.repeat(60), 'tilo', 'text/html');
  await application.openConversation('Oars');
  await application.until(
    `!!document.querySelector('[data-message-id]:last-child iframe')?.contentDocument.body.innerText`,
  );
  // Folders and list are made narrow, so that the mail alone is wide enough to share its place
  // with a letter.
  await application.evaluate(
    `document.querySelector('.mail').style.cssText = '--classic-nav-w: 0; --classic-list-w: 200px'`,
  );
  /** How wide the mail is, whether any of it is covered, and where a line of it stands. */
  const view = () =>
    application.evaluate<{ widthPx: number; isFree: boolean; scrollTop: number; linePx: number }>(`(() => {
      const article = document.querySelector('article');
      const frame = document.querySelector('[data-message-id]:last-child iframe');
      const { right, width } = document.querySelector('.reading-messages').getBoundingClientRect();
      const sheet = document.querySelector('.letter-sheet:not([hidden])')?.getBoundingClientRect();
      const line = frame.contentDocument.querySelectorAll('p')[30].getBoundingClientRect();
      return {
        widthPx: width,
        isFree: right < (sheet?.left ?? innerWidth),
        scrollTop: article.scrollTop,
        linePx: frame.getBoundingClientRect().top + line.top,
      };
    })()`);
  await application.until(`document.querySelector('.reading-messages').clientWidth > 800`);
  const { linePx } = await view();
  // Brings the thirty-first paragraph to 160 pixels below the top of the window. A line at 1000,
  // for example, is scrolled by 840.
  await application.evaluate(`document.querySelector('article').scrollTop += ${linePx - 160}`);
  const before = await view();
  await application.press('r');
  await application.untilFocusOn('Message body');
  const beside = await view();
  // The letter covers nothing of the mail, which has made room by shrinking to less than half its
  // width.
  assert.ok(beside.isFree && beside.widthPx < before.widthPx / 2);
  // In a narrower column the text above the line grows taller, so the scroll position must change
  // for the line to stay. Up to 60 pixels of difference pass.
  assert.ok(Math.abs(beside.linePx - before.linePx) < 60, `${before.linePx} ${beside.linePx}`);
  await application.press('Escape');
  await untilInList();
  // Once the letter is closed, width, scroll position and line must be exactly what they were.
  assert.deepEqual(await view(), before);

  // One that was not open yet doesn't wait for a pause of whoever answers it.
  await application.press('j', 'r');
  await until('the mail is there to be read', async () => {
    // Each try presses a key as well, so the typing never pauses. The mail has to appear beside
    // the letter nevertheless.
    await application.press('y');
    return application.evaluate<boolean>(`document.querySelector('article') !== null`);
  });
  await application.press('Escape');
  await untilInList();
});
