/** Letters from the first key press to the other side's mailbox, with the keyboard alone; another program reads them there. */
import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTransport } from 'nodemailer';
import PostalMime, { type Email } from 'postal-mime';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer, type SentMail } from '../tools/mailServer.ts';
import { processesOf } from '../tools/processes.ts';
import { startProxy, type TestProxy } from '../tools/proxy.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { root } from '../tools/steps.ts';
import { until } from '../tools/until.ts';

const PASSWORD = 'lantern-4471-quay';
const WORK = 'nora.feldt@harbourline.example';
const HOME = 'nora@feldt.example';
/** As they stand in the list of senders. */
const OWNERS = { [WORK]: 'Nora Feldt', [HOME]: 'Nora' };
const JOERG = 'joerg@two.example';
const ZOE = 'zoe@three.example';
/**
 * Each has a mailbox on the test server, and what is sent to one of them is delivered there.
 */
const READERS = [WORK, HOME, JOERG, ZOE];
const PICTURE = join(root, 'tools', 'ferry.jpg');
const PROXY_LOGIN = { username: 'nora', password: 'barge' };

let server: MailServer;
/** Between the mailbox at home and its server. */
let network: TestProxy;
let folder: string;
let userData: string;
/**
 * Replaced whenever a test opens the program again; the profile in `userData` stays, and with it
 * the mailboxes and letters.
 */
let application: Application;
/** What the receiving side says to a letter: nothing, or why it refuses it. */
let onArrival: (mail: SentMail) => string | undefined;

const file = (name: string, content: string | Buffer) => {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
};
const digestOf = (bytes: string | Uint8Array) => createHash('sha256').update(bytes).digest('hex');

/**
 * The receiving side has no entry in OWNERS, so its name is null. The cast merely quiets the
 * index; the address may be one that is not there.
 */
const accountOf = (email: string) =>
  accountOn(server, { email, name: OWNERS[email as typeof HOME] ?? null, password: PASSWORD });

/** What another program finds in a folder, once it is what is looked for. */
async function untilIn<Found>(owner: string, path: string, find: (letters: Email[]) => Found | false | undefined) {
  // A connection of its own, so that what is found comes from the server and not from what the
  // program believes.
  const client = await connectImap(accountOf(owner));
  try {
    let found: Found | false | undefined;
    // Opens the folder again in each round to get a fresh count. `find` has to give something
    // truthy once it is satisfied; with false or undefined the waiting goes on.
    await until(`it is so in ${path} of ${owner}`, async () => {
      const { exists } = await client.mailboxOpen(path);
      // In an empty folder `1:*` names no message and a server may refuse it, so nothing is
      // fetched then.
      const messages = exists > 0 ? await client.fetchAll('1:*', { source: true }) : [];
      found = find(await Promise.all(messages.map(({ source }) => PostalMime.parse(source!))));
      return found;
    });
    return found as Found;
  } finally {
    // Also reached when the waiting fails, so that no connection stays open.
    client.close();
  }
}
/**
 * Takes the first letter with this subject, so a test needs a subject of its own. Where two
 * letters share one, as in "Trotzdem", `untilIn` is used directly.
 */
const letterIn = (owner: string, subject: string, path = 'INBOX') =>
  untilIn(owner, path, (letters) => letters.find((letter) => letter.subject === subject));

/**
 * The same shape as `filesOf` gives, so files on disk and files in a letter can be compared
 * directly, whatever their order. Two files with the same name would fall together into one entry.
 */
const digestsOf = (paths: string[]) =>
  Object.fromEntries(paths.map((path) => [basename(path), digestOf(readFileSync(path))]));
/** By name, each with the digest of its bytes. */
const filesOf = ({ attachments }: Email) =>
  Object.fromEntries(
    attachments.map(({ filename, content }) => [filename, digestOf(new Uint8Array(content as ArrayBuffer))]),
  );
const addressesOf = (people: Email['to']) => people?.map(({ address }) => address) ?? [];

/**
 * Ends with the list in focus, which the single-letter shortcuts need: typed into a field, "c"
 * would be a letter and not a command. `before` takes keys that first lead elsewhere, as "g", "i"
 * do for the inbox.
 */
async function toList(...before: string[]): Promise<void> {
  await application.press(...before, '/', 'Escape');
  await application.until(`document.activeElement.matches('[role=listbox]')`);
}
const toInbox = () => toList('g', 'i');

interface NewLetter {
  from?: keyof typeof OWNERS;
  to?: string;
  subject: string;
  text: string;
}

/** A new letter, with the cursor in its text. */
async function write({ from = WORK, to = JOERG, subject, text }: NewLetter): Promise<void> {
  await toInbox();
  await application.press('c');
  await application.untilFocusOn('To');
  await application.act({ do: 'type', text: to });
  await application.press('Enter');
  await application.evaluate(`document.querySelector('button.sender-choice').focus()`);
  await application.press('Enter');
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  // The two mailboxes are reached from opposite directions in the menu: upwards for the one at
  // work, downwards for the one at home.
  await application.goTo(`${OWNERS[from]} <${from}>`, from === WORK ? 'ArrowUp' : 'ArrowDown');
  await application.press('Enter');
  // `JSON.stringify` turns the address into a quoted literal for the script. The wait makes sure
  // that the choice has arrived before the writing goes on.
  await application.until(`document.querySelector('.sender-choice')?.innerText.includes(${JSON.stringify(from)})`);
  await application.goTo('Subject');
  await application.act({ do: 'type', text: subject });
  await application.goTo('Message body');
  await application.act({ do: 'type', text });
}

/**
 * Belongs after a successful send: "Done" gets the focus then, and the composer is gone once it
 * was pressed.
 */
async function finish(): Promise<void> {
  await application.untilFocusOn('Done');
  await application.press('Enter');
  await application.until(`!document.querySelector('.composer')`);
}

/**
 * Uses the same profile on each call. `argv` is how a mail link reaches the program at its start.
 */
async function open(argv: string[] = []): Promise<void> {
  application = await Application.open({ userData, argv });
  await application.ready();
  // What is sent leaves at once.
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'compose-journey-'));
  userData = join(folder, 'profile');
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'compose-journey-server-')),
    users: Object.fromEntries(READERS.map((email) => [email, PASSWORD])),
    // A text returned here refuses the letter, undefined accepts it. `mail.to` holds the
    // recipients of the delivery, hidden ones included, which is why Zoë gets her copy though no
    // header names her.
    acceptOutgoing(mail) {
      const refusal = onArrival(mail);
      if (refusal !== undefined) return refusal;
      // Latin-1 turns each character back into one byte, so the letter is delivered byte for byte.
      // Nobody waits for the delivery, so the tests have to poll for it, as `letterIn` does.
      for (const to of mail.to) if (READERS.includes(to)) void server.deliver(to, Buffer.from(mail.data, 'latin1'));
      return undefined;
    },
  });
  // Has to run before the mailbox at home is added, whose settings need its port.
  network = await startProxy(PROXY_LOGIN);
  await open();
  const home = accountOf(HOME);
  const proxy = { kind: 'socks5', host: '127.0.0.1', port: network.port, ...PROXY_LOGIN };
  await application.addMailbox(accountOf(WORK));
  // The rest of `trust` is kept and the proxy added. Cutting the network therefore strikes this
  // mailbox and leaves the one at work connected.
  await application.addMailbox({ ...home, trust: { ...home.trust, proxy } });
  await application.until(`!!document.querySelector('[aria-label="Message list"]')`);
});
afterAll(async () => {
  await application?.quit();
  await network?.close();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});
// A refusal or a cut line set by one test must not reach the next, and the counts of sent letters
// start from zero. Setting the length empties the very array that the server fills; a new array
// would leave it filling the old one.
beforeEach(() => {
  onArrival = () => undefined;
  server.sent.length = 0;
});

test('a letter arrives with its files and its picture, and nobody reads of its hidden recipient', async () => {
  const subject = 'Grüße vom Kai, und ein Plan für die Fähre';
  // Random bytes make a change anywhere in the file show in its digest, and the umlauts and the
  // dash in its name have to be encoded on the way.
  const plan = file('Übersicht – Größe.pdf', Buffer.concat([Buffer.from('%PDF-1.4\n'), randomBytes(100_000)]));
  const table = file('Fähre.csv', 'boat;first\r\nMarigold;06:40\r\n');
  // The comma stands inside quotes, so this is one recipient and not two.
  await write({ to: '"Müller, Jörg" <joerg@two.example>', subject, text: 'Schöne Grüße. ' });
  await application.act({ do: 'chooseFiles', selector: 'input[type=file]', paths: [PICTURE] });
  await application.until(`document.querySelector('.letter-text img')?.naturalWidth > 0`);
  await application.goTo('Bcc', 'Shift+Tab');
  await application.press('Enter');
  await application.untilFocusOn('Bcc');
  await application.act({ do: 'type', text: ZOE });
  await application.goTo('Message body');
  // The cursor goes behind the picture, so that what is typed next ends the letter.
  await application.press('Ctrl+End');
  await application.act({ do: 'click', selector: '[aria-label="Attach a file"]' });
  await application.untilAsked(/./);
  await application.act({ do: 'chooseInDialog', paths: [plan] });
  await application.untilShown('Übersicht – Größe.pdf');
  // Whoever has clicked goes on writing.
  await application.press('b', 'i', 's');
  await application.act({ do: 'dropFiles', selector: '.composer', paths: [table] });
  await application.untilShown('Fähre.csv');

  const asked = await application.askToSend();
  // The picture stands in the text and is not counted as an attachment. The other two have 100,009
  // and 28 bytes, together 100,037, which divided by 1024 is 97.7 and shown as 98 KB.
  assert.deepEqual(asked.split('\n').filter(Boolean), [
    'Send this message?',
    `From: ${WORK} (Nora Feldt)`,
    `Send as: ${WORK}`,
    `To: ${JOERG} (Müller, Jörg)`,
    `Bcc (1, hidden from other recipients): ${ZOE}`,
    `Subject: ${subject}`,
    'Attachments (2, 98 KB): Übersicht – Größe.pdf, Fähre.csv',
    'Choose Send only if this is the message you meant to send.',
    'Send',
    'Cancel',
  ]);
  await application.act({ do: 'answerDialog', button: 'Cancel' });
  // The program has to come to rest after the "no" before the count of sent letters says anything.
  await application.until(`!document.querySelector('[aria-busy]')`);
  assert.equal(server.sent.length, 0);
  await application.press('Enter', 'Enter');
  // Word for word the same question as before, so cancelling has changed neither recipients nor
  // files.
  assert.equal(await application.untilAsked(/Send this message\?/), asked);
  await application.act({ do: 'answerDialog', button: 'Send' });
  await finish();

  const files = digestsOf([PICTURE, plan, table]);
  for (const reader of [JOERG, ZOE]) {
    const letter = await letterIn(reader, subject);
    // Both readers get the same letter. The hidden recipient is missing even from her own copy, so
    // nothing tells her from the others but the delivery.
    assert.deepEqual(
      [letter.from, letter.to, letter.bcc, letter.text?.trim().split(/\s+/), filesOf(letter)],
      [
        { name: 'Nora Feldt', address: WORK },
        [{ name: 'Müller, Jörg', address: JOERG }],
        undefined,
        ['Schöne', 'Grüße.', 'bis'],
        files,
      ],
    );
    // The header writes the identifier in angle brackets and the link in the text goes without
    // them, so the first and last characters are cut off. The picture is the first part among the
    // files.
    const shown = `src="cid:${letter.attachments[0]!.contentId!.slice(1, -1)}" width="`;
    assert.ok(letter.html!.includes(shown), 'it is as large as its writer saw it');
  }
  // The writer's own copy does keep the hidden recipient, so they can look up later whom they
  // wrote to.
  const copy = await letterIn(WORK, subject, 'Sent');
  assert.deepEqual([addressesOf(copy.bcc), filesOf(copy)], [[ZOE], files]);
  // Two recipients, but one handing over to the server.
  assert.equal(server.sent.length, 1);
});

/**
 * Sends nothing: `sendMail` gives back the finished letter as a buffer, with the line ends that
 * mail needs, and `receive` puts it into the mailbox itself.
 */
const composed = createTransport({ streamTransport: true, buffer: true, newline: 'windows' });

/** Delivers a letter to the mailbox at home, and opens it. */
async function receive(subject: string, files: Record<string, string>): Promise<void> {
  // What is no ASCII letter, digit or underscore becomes a dot: "Masse" stays as it is, "Pläne"
  // becomes "Pl.ne".
  const id = subject.replace(/\W/g, '.');
  const { message } = await composed.sendMail({
    from: { name: 'Jörg Müller', address: JOERG },
    to: [HOME, WORK],
    cc: [{ name: 'Zoë', address: ZOE }],
    subject,
    messageId: `<${id}@two.example>`,
    inReplyTo: `<before.${id}@two.example>`,
    references: [`<before.${id}@two.example>`],
    text: 'Passt das so?',
    html: '<p>Passt das <b>so</b>?</p>',
    attachments: Object.entries(files).map(([filename, content]) => ({ filename, content })),
  });
  // Goes to the mailbox at home alone, though the mailbox at work is also named as a recipient. An
  // answer must follow the mailbox, not the list of addresses.
  await server.deliver(HOME, message as Buffer);
  await application.untilShown(subject);
  await toInbox();
  await application.openConversation(subject);
  await application.until(`!!document.querySelector('[aria-label="Reply (r)"]')`);
}

test('answers leave from the mailbox that the letter came to, and a forwarded letter takes its files along', async () => {
  await receive('Masse', {});
  await application.press('a');
  await application.untilFocusOn('Message body');
  await application.act({ do: 'type', text: 'Ja, so passt es.' });
  await application.send();
  await finish();
  for (const reader of [JOERG, ZOE]) {
    const answer = await letterIn(reader, 'Re: Masse');
    // Jörg as the sender moves to To and Zoë stays in Cc, while the writer's other address is left
    // out although it stood in To. The references are those of the letter received, followed by
    // its own identifier.
    assert.deepEqual(
      [answer.from?.address, addressesOf(answer.to), addressesOf(answer.cc), answer.inReplyTo, answer.references],
      [HOME, [JOERG], [ZOE], '<Masse@two.example>', '<before.Masse@two.example> <Masse@two.example>'],
    );
    // `[^]*` also runs across line breaks. The answer has to stand before the quotation, and the
    // quotation keeps its bold word.
    assert.match(answer.html!, /Ja, so passt es\.[^]*<blockquote[^]*Passt das <b>so<\/b>/);
  }

  // The colon and the semicolon are characters that a careless header or file name would break at,
  // so both names have to come through unchanged.
  const files = { 'Anhänge: Maße.txt': 'Länge 42 m\r\n', 'Rechnung; neu.pdf': '%PDF-1.4 invoice' };
  await receive('Pläne', files);
  await application.press('f');
  await application.untilFocusOn('To');
  await application.act({ do: 'type', text: ZOE });
  await application.press('Enter');
  // Sending waits until both files are shown with the new letter, otherwise it could leave without
  // them.
  await application.until(`document.querySelectorAll('.composer-file').length === 2`);
  await application.send();
  await finish();
  const forwarded = await letterIn(ZOE, 'Fwd: Pläne');
  assert.match(forwarded.html!, /Passt das <b>so<\/b>/);
  assert.deepEqual(
    filesOf(forwarded),
    Object.fromEntries(Object.entries(files).map(([name, text]) => [name, digestOf(text)])),
  );
});

/**
 * Decides which window the following steps speak to. It stays so until the next call, so a test
 * that goes to the second window has to come back.
 */
const turnTo = (window: number) => application.act({ do: 'turnTo', window });
const untilWritten = (words: string) =>
  application.until(`document.querySelector('.letter-text')?.innerText.includes(${JSON.stringify(words)})`);

/**
 * Leaves the second window as the one addressed, with the letter open in it.
 */
async function popOut(): Promise<void> {
  await application.goTo('Pop out', 'Shift+Tab');
  await application.press('Enter');
  await application.untilShown('Opened in a new window');
  await turnTo(1);
  await application.until(`!!document.querySelector('.composer')`);
}

test('a letter in two windows is one letter, and has ended in both once it was sent', async () => {
  await write({ subject: 'Zwei Fenster', text: 'Hier' });
  await application.goTo('Pop out', 'Shift+Tab');
  // Nobody waits for the other window before they write on.
  await application.press('Enter', 'Space', 'u', 'n', 'd');
  // Stands for the first window losing the focus, as it does when the other one opens.
  await application.evaluate(`window.dispatchEvent(new Event('blur'))`);
  await turnTo(1);
  await application.until(`!!document.querySelector('.composer-window')`);
  // No field is focused first: the new window must already have its cursor in the text, behind
  // what was written in the other one.
  await application.press('Space', 'd', 'o', 'r', 't');
  await untilWritten('Hier und dort');
  await turnTo(0);
  await application.untilShown('Opened in a new window');
  await untilWritten('Hier und dort');
  // Whoever still types here has not meant the mail: only after a pause the keys are for it.
  await sleep(2000);
  // Neither key may end up in the letter; the comparison of the whole text at the end would show
  // it.
  await application.press('w', 'Enter');
  await application.untilFocusOn('Message body');
  // Nor does anybody wait before they go on in the next one.
  await application.press('End', 'Space', 'n', 'u', 'n');
  await application.evaluate(`window.dispatchEvent(new Event('blur'))`);
  await turnTo(1);
  await application.evaluate(`document.querySelector('[aria-label="Message body"]').focus()`);
  await application.press('End', 'Space', 'a', 'b');
  await untilWritten('Hier und dort nun ab');
  await turnTo(0);
  await untilWritten('Hier und dort nun ab');
  await application.goTo('Subject', 'Shift+Tab');
  await application.type('Ein Brief');
  await turnTo(1);
  // The whole value is compared, so the new subject has to replace "Zwei Fenster" and not be added
  // to it.
  await application.until(`document.querySelector('.composer-subject').value === 'Ein Brief'`);
  await application.send();
  await application.untilFocusOn('Done');
  await turnTo(0);
  await application.untilShown('“Ein Brief” has been sent.');
  // The first window reports the sending done in the second and has closed its own composer, so
  // the letter cannot be sent again from there.
  assert.equal(await application.evaluate(`!document.querySelector('.composer')`), true);
  await turnTo(1);
  await application.press('Enter');
  // A script can no longer run in a window that is gone, so here the failure is the sign of
  // success.
  await until('its window has closed', () =>
    application.evaluate('true').then(
      () => false,
      () => true,
    ),
  );
  // Back to the window that is left, or the tests that follow would speak to a closed one.
  await turnTo(0);
  assert.equal((await letterIn(JOERG, 'Ein Brief')).text?.trim(), 'Hier und dort nun ab');
});

test('a send that fails says what is certain, and the letter stays', async () => {
  // Written from the mailbox at home, because its connection runs through the proxy that is cut
  // below.
  await write({ from: HOME, subject: 'Trotzdem', text: 'Jedes Wort' });
  const backToLetter = async () => {
    await application.untilFocusOn('Back to editing');
    await application.press('Enter');
    await untilWritten('Jedes Wort');
  };
  // A refusal with a clear answer: the program knows that nothing went out and may say so.
  onArrival = () => '5.7.1 No letters about ferries';
  await application.send();
  await application.untilShown('The mail server refused this message for good, so nothing was sent.');
  await application.untilShown('5.7.1 No letters about ferries');
  await backToLetter();

  // The line breaks when the letter has reached the server but before the answer goes back.
  // Undefined still accepts it, so it is delivered while the program cannot know.
  onArrival = () => {
    network.setOnline(false);
    return undefined;
  };
  await application.send();
  await application.untilShown('Tavren Mail cannot confirm this sent');
  // The one counted is the letter whose answer was lost; the refused one before it does not count.
  assert.equal(server.sent.length, 1);
  network.setOnline(true);
  onArrival = () => undefined;
  await application.goTo('Send as a new message');
  await application.press('Enter');
  await application.untilShown('This is now a new message — nothing has been sent');
  // Making a new message of it sends nothing by itself; that takes another send.
  assert.equal(server.sent.length, 1);
  await application.send();
  await finish();
  // Waits for both letters: while one has arrived the expression is false and the search goes on.
  const ids = await untilIn(JOERG, 'INBOX', (letters) => {
    const both = letters.filter(({ subject }) => subject === 'Trotzdem');
    return both.length === 2 && both.map(({ messageId }) => messageId);
  });
  // Two identifiers, since the user chose a new message and not a repetition of the first.
  assert.notEqual(ids[0], ids[1]);
});

/**
 * The question opens with the focus on "Keep editing", so a second Enter in haste keeps the
 * letter. Discarding takes a deliberate step to the other button.
 */
async function discard(): Promise<void> {
  await application.goTo('Discard draft');
  await application.press('Enter');
  await application.untilFocusOn('Keep editing');
  await application.goTo('Discard');
  await application.press('Enter');
  await application.until(`!document.querySelector('.composer')`);
}

test('what cannot be sent is named, and no word of it is lost', async () => {
  const sized = (name: string, megabytes: number) => {
    const path = file(name, '');
    // Stretches the empty file to its size without writing the content; with zero megabytes it
    // stays empty.
    truncateSync(path, megabytes * 1024 * 1024);
    return path;
  };
  await write({ to: 'niemand', subject: 'Zu viel', text: 'Ein Wort' });
  // One file for each rule: nothing in it, 20 MB against a limit of 18.8 for one file, and two of
  // 15 MB that are each allowed but make 30 together. The first of the two stays, the second is
  // left out.
  const paths = [sized('leer.txt', 0), sized('film.mp4', 20), sized('eins.zip', 15), sized('zwei.zip', 15)];
  await application.act({ do: 'dropFiles', selector: '.composer', paths });
  await application.untilShown('"zwei.zip" was not attached (over total attachment budget).');
  // Undo is for the field in which it is asked for.
  await application.goTo('Subject', 'Shift+Tab');
  await application.press('Ctrl+Z');
  // Tries to send with a recipient that is no address. The letter must stay open, name the trouble
  // and ask nothing.
  await application.press('Ctrl+Enter');
  const shown = await application.text();
  for (const words of [
    '"leer.txt" is empty and was not attached.',
    '"film.mp4" is too large (max 18.8 MB).',
    'eins.zip',
    '“niemand” is no e-mail address',
    'Ein Wort',
  ]) {
    assert.ok(shown.includes(words), `${words} is missing in ${shown}`);
  }
  assert.equal(await application.evaluate(`!document.querySelector('[role=dialog]')`), true);
  await discard();
});

test('who wants no motion can close a menu of the letter as often as they open it', async () => {
  await application.evaluate(`tavren.settings.appearance.setMotionPreference('reduced')`);
  await application.until(`document.documentElement.dataset.reducedMotion === 'true'`);
  await write({ subject: 'Ohne Bewegung', text: 'Ruhig' });
  await application.goTo('Insert template');
  // Repeated, because a menu that closes once may still fail the next time. Each round waits until
  // the menu has left the document, not merely until its button has the focus again.
  for (let times = 0; times < 3; times++) {
    await application.press('Enter');
    await application.until(`document.activeElement.innerText === 'No saved templates'`);
    await application.press('Escape');
    await application.untilFocusOn('Insert template');
    await application.until(`!document.querySelector('[role=menu]')`);
  }
  // Put back, so that the tests after this one run with the usual motion.
  await application.evaluate(`tavren.settings.appearance.setMotionPreference('system')`);
  await discard();
});

test('twelve scans that are dropped and sent in one breath leave with their letter, or not at all', async () => {
  const subject = 'Belege für Mai';
  // Twelve times 1,400,000 bytes are 16.8 million, about 16 MB, which is less than even a single
  // file may have. Size is therefore no reason to leave one out.
  const scans = Array.from({ length: 12 }, (_, at) => file(`Beleg ${at + 1}.pdf`, randomBytes(1_400_000)));
  await write({ subject, text: 'Anbei alle zwölf.' });
  await application.act({ do: 'dropFiles', selector: '.composer', paths: scans });
  await application.press('Ctrl+Enter', 'Tab', 'Enter');
  await application.until(`document.querySelectorAll('.composer-file').length === 12`);
  // Keys that are faster than the browser tells of the files lead to a question without them, and a yes to that sends nothing.
  // On a busy machine they lead to the review alone, or back to the letter.
  const isAsked = async () => !!(await application.act({ do: 'dialogText' }).catch(() => null));
  const isIn = (selector: string) => application.evaluate<boolean>(`!!document.querySelector('${selector}')`);
  // Ends in one of three states: a question is open, a dialog has stopped working, or there is no
  // dialog. The wait does not tell which, so the state is asked for again below.
  await until('it asks, or rests', async () => (await isAsked()) || !(await isIn('[role=dialog] [aria-busy]')));
  if (await isAsked()) {
    // The question was put before the files were there, so a yes to it covers another letter than
    // the one now open and must be turned down.
    await application.act({ do: 'answerDialog', button: 'Send' });
    await application.untilShown('This message has changed, and was not sent.');
  } else if (await isIn('[role=dialog]')) {
    await application.press('Escape');
  }
  // Holds whichever way the keys went: no letter has left without its scans. The send after it has
  // to take all twelve.
  assert.equal(server.sent.length, 0);
  await application.send();
  await finish();
  assert.deepEqual(filesOf(await letterIn(JOERG, subject)), digestsOf(scans));
  assert.equal(server.sent.length, 1);
});

test('a crash in the middle of a word costs no word, no file and no choice', async () => {
  const plan = file('Kran.txt', 'Kran 7\r\n');
  // The sender is the choice that must survive: it is checked after the restart along with the
  // text and both files.
  await write({ from: HOME, subject: 'Kran am Kai', text: 'Der Kran ' });
  await application.act({ do: 'chooseFiles', selector: 'input[type=file]', paths: [PICTURE] });
  await application.act({ do: 'dropFiles', selector: '.composer', paths: [plan] });
  await application.untilShown('Kran.txt');
  // What its mailbox has is older than what is written now.
  await application.press('Ctrl+Enter');
  await application.untilShown('Draft saved');
  await application.untilFocusOn('Back to editing');
  await application.press('Escape');
  await application.untilFocusOn('Message body');
  await application.press('H', 'e', 'b');
  // The process may be killed only after this, since the last keys are not in the copy that the
  // mailbox has.
  await application.untilShown('Saved on this device');
  // Each line begins with the number of a process, and `parseInt` stops reading where the digits
  // end. Killing them all leaves none that could still save something on its way out.
  for (const line of processesOf(userData)) process.kill(Number.parseInt(line, 10), 'SIGKILL');
  // Stays null until the process has ended through a signal.
  await until('the program is gone', () => application.process.signalCode);

  await open();
  await toInbox();
  await application.press('c');
  await application.untilShown('There is an unsaved draft from a previous session: “Kran am Kai”.');
  await application.goTo('Restore it', 'Shift+Tab');
  await application.press('Enter');
  await application.until(`document.querySelector('.letter-text img')?.naturalWidth > 0`);
  // Goes on at the end of the restored text, so the last letter completes the word in which the
  // crash came.
  await application.press('Ctrl+End', 't');
  await application.send();
  await finish();
  const letter = await letterIn(JOERG, 'Kran am Kai');
  assert.deepEqual(
    [letter.from, letter.text?.trim(), filesOf(letter)],
    [{ name: 'Nora', address: HOME }, 'Der Kran hebt', digestsOf([PICTURE, plan])],
  );
});

test('closing the main window loses nothing of a letter beside it, and a mail link opens one at the next start', async () => {
  // 22 characters repeated 50,000 times make 1.1 million, so a letter with this signature is far
  // larger than its few words. As JSON it can stand in the script as a literal.
  const signature = JSON.stringify({ html: `<p>${'Harbour Line, Quay 4. '.repeat(50_000)}</p>`, text: '' });
  // The other signatures are read and written back along with the new one. The final 0 keeps the
  // settings, with their huge text, from being returned to the test.
  await application.evaluate(`tavren.settings.getAll().then(({ signatures }) => tavren.settings.set(
    { signatures: { ...signatures, accounts: { 'acc:${WORK}': ${signature} } } })).then(() => 0)`);
  await write({ subject: 'Später', text: 'Noch' });
  await popOut();
  await turnTo(0);
  await application.act({ do: 'closeWindow' });
  // With the main window closed, the window of the letter is the first one, and the main window
  // comes back below as the second.
  await application.until(`!!document.querySelector('.composer-window')`);
  await application.press('Ctrl+N');
  // Turning to a window that does not exist yet fails, which counts as "not yet" and not as an
  // error.
  await until('the main window is back', () =>
    turnTo(1).then(
      () => true,
      () => false,
    ),
  );
  await application.untilFocusOn('To');
  await application.act({ do: 'closeWindow' });
  await turnTo(0);
  await application.until(`!!document.querySelector('.composer-window')`);
  await application.untilFocusOn('Message body');
  await application.press('End');
  await application.act({ do: 'type', text: ' nicht fertig' });
  await application.press('Escape');
  // Set when the program ends by itself; after a kill by a signal it would remain null.
  await until('the last window has closed', () => application.process.exitCode !== null);

  // The link carries a thousand guests in Cc, each behind a field of no meaning: the first is
  // `x-0=1&cc=guest0%40two.example`. That is far beyond the 25 that fit.
  const guests = Array.from({ length: 1000 }, (_, index) => `x-${index}=1&cc=guest${index}%40two.example`).join('&');
  const link = `mailto:${JOERG}?subject=Gr%C3%BC%C3%9Fe&body=Hallo%0D%0AJ%C3%B6rg&from=mallory%40evil.example&${guests}`;
  await open([link]);
  await untilWritten('Hallo\nJörg');
  // What was closed properly is nothing to be restored.
  assert.deepEqual(await application.evaluate(`tavren.compose.keptDrafts()`), { ok: true, drafts: [], unreadable: 0 });
  await application.press('Ctrl+Enter');
  await application.untilShown('Up to 25 recipients fit in each of To, Cc and Bcc');
  assert.equal(await application.evaluate(`!document.querySelector('[role=dialog]')`), true);
  await application.press('Escape');
  await application.until(`!document.querySelector('.composer')`);

  await write({ subject: 'Unterschrift', text: 'Hallo' });
  await application.send();
  await finish();
  // The huge signature does leave with the letter, below the text.
  assert.match((await letterIn(JOERG, 'Unterschrift')).text!, /^Hallo\s+Harbour Line, Quay 4\./);

  const draft = await letterIn(WORK, 'Später', 'Drafts');
  // Holds the word written before the window was moved and those written after the main window had
  // closed.
  assert.equal(draft.text?.trim(), 'Noch nicht fertig');
  await application.evaluate(
    `[...document.querySelectorAll('nav .folder')].find((one) => one.innerText.startsWith('Drafts')).focus()`,
  );
  await application.press('Enter');
  await application.untilShown('Später');
  await toList();
  // Takes the topmost entry of the folder, which has to be "Später".
  await application.press('Home', 'Enter');
  await untilWritten('Noch nicht fertig');
  await application.send();
  await finish();
  await letterIn(JOERG, 'Später');
  // Sending removes the draft. The folder has to become empty altogether, so a draft left by an
  // earlier test would fail this one.
  await untilIn(WORK, 'Drafts', (drafts) => drafts.length === 0);
});

test('a letter that was begun a moment before the end is in Drafts, and nothing is left to restore', async () => {
  // Two ways to end, keyed by the subject used for each: quitting the program, and closing its
  // window. The window may vanish while the keys are still being pressed, so that error is
  // swallowed.
  const ends = { Eben: () => application.quit(), Gerade: () => application.press('Ctrl+W').catch(() => {}) };
  for (const [subject, end] of Object.entries(ends)) {
    await write({ subject, text: 'Halb' });
    await end();
    await until('the program has ended', () => application.process.exitCode !== null);
    await open();
    // Compares just the beginning, because the signature set in the test before follows the text.
    assert.equal((await letterIn(WORK, subject, 'Drafts')).text?.trim().startsWith('Halb'), true);
    // The page must have been drawn first; on an empty one the missing notice would prove nothing.
    await application.until(`!!document.querySelector('[aria-label="Message list"]')`);
    assert.doesNotMatch(await application.text(), /unsaved draft/);
  }
});
