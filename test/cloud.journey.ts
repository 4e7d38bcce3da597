/** Mailboxes that lie in the Tavren cloud, as somebody works with them; what was done is looked up on their mail servers. */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { withMail } from '../tools/cloud/linkedMail.ts';
import type { LinkedMailbox } from '../tools/cloud/mailboxes.ts';
import { openWithKey, profileKey } from '../tools/profileStore.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import { watchForSecrets } from '../tools/secretWatch.ts';
import { until } from '../tools/until.ts';

const ANN = 'ann@tavren.example';
const PASSWORD = 'correct horse';
/**
 * Started once for the whole file. Mail that is delivered to the Google accounts stays there from
 * test to test, which is why each test uses addresses of its own.
 */
let providers: Providers;
let folder: string;
let application: Application;

/**
 * JSON is also valid JavaScript, so values with quotes can be put into a script for the window. It
 * serves to compare two lists as well.
 */
const quoted = (value: unknown) => JSON.stringify(value);
/**
 * Text of an expression, not an element: the list is looked up anew wherever it is used, as the
 * window may have replaced it.
 */
const LIST = `document.querySelector('[aria-label="Message list"] [role=listbox]')`;
/**
 * Passes only if the rows are exactly these, in whatever order: as many as wanted, and each
 * subject among them. With “Ferry” and “Tides” wanted, a third row keeps it waiting. While there
 * is no list at all, it counts as one without rows.
 */
const untilListed = (...subjects: string[]) =>
  application.until(
    `((wanted, rows) => rows.length === wanted.length &&
      wanted.every((subject) => rows.some((row) => row.querySelector('.thread-subject > span').innerText === subject))
    )(${quoted(subjects)}, [...${LIST}?.querySelectorAll('[role=option]') ?? []])`,
  );

/**
 * Counts on through all tests. Each letter is dated a minute after the one before, starting an
 * hour ago, so the order of the mail does not hang on how fast it is delivered. The sixtieth
 * letter would carry the present time.
 */
let minutes = 0;
/** The newest last. */
async function receive(address: string, subject: string, name = subject, answers = ''): Promise<void> {
  const id = (letter: string) => `<${`${letter} ${address}`.replace(/\W/g, '.')}@two.example>`;
  const date = new Date(Date.now() - 3_600_000 + (minutes += 1) * 60_000);
  // The pieces are joined by line breaks, so one that ends in a break leaves the empty line that
  // has to stand between headers and body. Without an earlier letter, the empty text in answers
  // adds no In-Reply-To line.
  const letter = [
    `From: Bo Lind <bo@two.example>\nTo: ${address}\nSubject: ${subject}\nDate: ${date.toUTCString()}`,
    `Message-ID: ${id(name)}${answers && `\nIn-Reply-To: ${id(answers)}`}\nMIME-Version: 1.0`,
    'Content-Type: multipart/mixed; boundary=b\n\n--b\nContent-Type: text/plain\n',
    `All about ${name}.\n--b\nContent-Type: text/plain; name="${name}.txt"\nContent-Disposition: attachment\n`,
    'High at noon\n--b--\n',
  ].join('\n');
  // Proton's mail reaches the cloud by being forwarded in Ann's name, Google's lies in the account
  // named before the @.
  if (isProton(address)) await providers.cloud.forwarding.forward(ANN, address, letter);
  else await providers.google.mail.deliver(address.split('@')[0]!, letter);
}

const isProton = (address: string) => address.endsWith('@proton.me');
/**
 * The exclamation mark is for the types alone. Before an address is linked there is nothing to
 * find, and link() waits for just that to change.
 */
const mailboxOf = (address: string): LinkedMailbox => providers.cloud.mailboxes.find(ANN, address)!;

/** What lies in a folder on the mail server: each subject with the marks that all its letters have. */
const onServer = (address: string, use = 'INBOX') =>
  withMail(mailboxOf(address), async (client) => {
    // Folders are found by path or by special use, so '\\Sent' works whatever the server calls
    // that folder. A use that no folder has makes this throw.
    const path = (await client.list()).find((one) => one.path === use || one.specialUse === use)!.path;
    // Opened for reading only, so that looking does not alter the marks that the tests ask about.
    const { exists } = await client.mailboxOpen(path, { readOnly: true });
    // An empty folder has no first message, so the range may not be asked for there.
    const messages = exists ? await client.fetchAll('1:*', { envelope: true, flags: true }) : [];
    const found: Record<string, Set<string>> = {};
    for (const { envelope, flags } of messages) {
      // Among the answers may be the news that the program has just given a mark.
      if (!envelope) continue;
      const subject = envelope.subject!;
      // Starts with the first letter's marks and keeps those that the next ones share. If one
      // letter is read and starred and the other only read, “read” is left. So a conversation
      // counts as read only when all its letters are.
      found[subject] = flags!.intersection(found[subject] ?? flags!);
    }
    return found;
  });

/**
 * Uses the same profile on each call within a test, so a second call shows what a restart finds.
 */
async function open(): Promise<void> {
  application = await Application.open({ userData: join(folder, 'profile'), among: providers.forkOptions });
  await application.ready();
}

beforeAll(async () => void (providers = await startProviders()));
afterAll(() => providers?.close());
beforeEach(async () => {
  // Tests change how the providers behave, for instance by making the cloud disappear, and the
  // providers outlive them. Without this, a test would inherit what the last one set.
  Object.assign(providers.cloud.behaviour, { conduct: 'well', tokenSeconds: 900 });
  providers.google.identity.behaviour.tokenSeconds = 3600;
  folder = mkdtempSync(join(tmpdir(), 'cloud-journey-'));
  await open();
  // What is sent leaves at once.
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
});
// The program quits before its profile is deleted and before the mailboxes are unlinked, so it
// sees neither happen.
afterEach(async () => {
  await application?.quit();
  rmSync(folder, { recursive: true, force: true });
  const { linked, unlink } = providers.cloud.mailboxes;
  // The first is taken again and again until none is left. This relies on unlink taking the
  // mailbox out of this very array; otherwise the loop would not end.
  while (linked[0]) await unlink(linked[0].id);
});

async function chooseInAccountMenu(item: string): Promise<void> {
  await application.until(`!!document.querySelector('.tavren-account-trigger')`);
  // What an earlier step still leads to may take the focus from a script, and no click from its place.
  await application.act({ do: 'click', selector: '.tavren-account-trigger' });
  // Arrow keys go to whatever has the focus, so they wait until that is inside the menu.
  await application.until(`!!document.activeElement.closest('[role=menu]')`);
  await application.goTo(item, 'ArrowDown');
  await application.press('Enter');
}

/**
 * With the rail on, mail of Google mailboxes is also read to this computer; with it off, it stays
 * in the cloud alone. The settings are in place before the login begins, so the first reading
 * already follows them. The final true has the password remembered, which later sign-outs either
 * keep or forget.
 */
async function signIn(isRailOn: boolean): Promise<void> {
  const { ok } = await application.evaluate<{ ok: boolean }>(
    `tavren.settings.set({ ingestionAutoPopulate: true, engineOAuthRail: ${isRailOn} })
      .then(() => tavren.auth.login(${quoted(ANN)}, ${quoted(PASSWORD)}, true))`,
  );
  assert.ok(ok);
}

/** The engine has read the mailboxes, and answers for them. */
async function untilHere(...addresses: string[]): Promise<void> {
  // The mailboxes must be linked already, as their IDs are part of the account's name. An answer
  // that comes from the cloud has isLocal unset, and the question is put again.
  for (const address of addresses) {
    const list = `tavren.live.platformListThreads({ accountId: 'platform:${mailboxOf(address).id}' })`;
    await application.until(`${list}.then(({ isLocal }) => isLocal)`);
  }
}

/** At Google in the browser. At Proton the user forwards the mail to an address that the window shows. */
async function link(address: string, receiveAll: () => Promise<void>): Promise<void> {
  await chooseInAccountMenu('Add account');
  if (isProton(address)) {
    await application.goTo('Proton Mail');
    await application.press('Enter');
    await application.untilShown('ann-7f3k@in.tavren.example');
    // Only now, after the address is shown: with Proton it is the forwarded mail itself that makes
    // the mailbox appear in the cloud.
    await receiveAll();
  } else {
    // The mail is there before the sign-in, so the first reading of the mailbox finds it. Who
    // signs in must also be settled before the browser is sent there.
    await receiveAll();
    providers.google.identity.behaviour.whoSignsIn = address;
    await application.goTo('Google Workspace / Gmail');
    await application.press('Enter');
    await application.goTo('Other options');
    await application.press('Enter');
    await application.goTo('Connect through Tavren');
    await application.press('Enter');
  }
  await until(`${address} is linked`, () => mailboxOf(address));
  await application.goTo('Done');
  await application.press('Enter');
  await application.untilShown(address);
  // The mailbox may be listed while the dialog still reads the list, and that would take the next click.
  await application.until(`!document.querySelector('[role=dialog]')`);
}

/** Up to the yes. The open conversation is answered with a file. */
async function answerWith(fileName: string): Promise<void> {
  // Needs an open conversation. It returns once the letter is handed over, not once it has left:
  // depending on the test, it then leaves at once or waits in the Outbox.
  await application.press('r');
  await application.untilFocusOn('Message body');
  await application.act({ do: 'type', text: 'Here is the plan.' });
  const path = join(folder, fileName);
  writeFileSync(path, 'Noon, at the quay');
  await application.act({ do: 'dropFiles', selector: '.composer', paths: [path] });
  await application.untilShown(fileName);
  await application.send();
}

async function openOutbox(): Promise<void> {
  // The label is matched by its beginning, since it is opened here while a letter waits. A label
  // that reads just “Outbox” is what another test takes as the sign that the letter has left.
  await application.evaluate(`document.querySelector('.tavren-title-bar [aria-label^="Outbox"]').click()`);
  await application.untilFocusOn('Close outbox');
}

/**
 * The same journey twice, with the rail off and on. Each has three addresses of its own, one of
 * them at Proton, as the Google accounts keep their mail between the two.
 */
const cases = [
  { where: 'in the cloud alone', addresses: ['alice@gmail.com', 'carol@gmail.com', 'ann@proton.me'], isRailOn: false },
  {
    where: 'with their mail on this computer',
    addresses: ['dora@gmail.com', 'eric@gmail.com', 'dora@proton.me'],
    isRailOn: true,
  },
];
for (const { where, addresses, isRailOn } of cases) {
  test(`mailboxes are linked in the browser, read, searched, sorted and answered with files, ${where}`, async () => {
    await signIn(isRailOn);
    for (const address of addresses) {
      // Three letters make two conversations: “sailing” answers “rowing” under the same subject,
      // and “Tides” stands alone. Three addresses therefore give six rows.
      await link(address, async () => {
        await receive(address, `Boats ${address}`, 'rowing');
        await receive(address, `Tides ${address}`);
        await receive(address, `Boats ${address}`, 'sailing', 'rowing');
      });
    }
    const all = addresses.flatMap((address) => [`Boats ${address}`, `Tides ${address}`]);
    await untilListed(...all);
    // Proton's mailbox is left out of the waiting; it is not expected to be read to this computer.
    if (isRailOn) await untilHere(...addresses.filter((address) => !isProton(address)));

    await application.press('/');
    await application.type('tides');
    await untilListed(...addresses.map((address) => `Tides ${address}`));
    await application.press('Escape');
    await untilListed(...all);

    for (const address of addresses) {
      // The newest letter of the conversation is “sailing”, so its text is the one to appear. The
      // marks asked for afterwards must be on both letters.
      await application.openConversation(`Boats ${address}`);
      await application.untilShown(`All about sailing.`);
      await until('it is read at the mail server', async () =>
        (await onServer(address))[`Boats ${address}`]?.has('\\Seen'),
      );
      await application.press('s');
      await until('it is starred at the mail server', async () =>
        (await onServer(address))[`Boats ${address}`]?.has('\\Flagged'),
      );

      // The same path serves all three addresses, so the file is removed at the end of this step;
      // otherwise the next wait would end at once on the old one.
      const saved = join(folder, 'sailing.txt');
      await application.act({ do: 'click', selector: '[aria-label="Save sailing.txt"]' });
      await application.untilAsked(/./);
      await application.act({ do: 'chooseInDialog', paths: [saved] });
      await until('the file is saved', () => existsSync(saved));
      assert.match(readFileSync(saved, 'utf8'), /^High at noon\s*$/);
      rmSync(saved);

      await answerWith('plan.txt');
      const { sent } = mailboxOf(address).mail.server;
      const isAnswer = ({ data }: { data: string }) => data.includes(`Subject: Re: Boats ${address}`);
      await until('the answer has left', () => sent.some(isAnswer));
      // Waiting for one answer would not notice a second, so they are counted too.
      assert.equal(sent.filter(isAnswer).length, 1);
      assert.match(
        sent.find(isAnswer)!.data,
        /In-Reply-To: <sailing[^]*filename=plan\.txt[^]*Tm9vbiwgYXQgdGhlIHF1YXk=/,
      );
      await application.untilFocusOn('Done');
      await application.press('Enter');
      // The letter must also lie in the user's own sent mail, beyond having been handed to the
      // mail server.
      assert.ok(`Re: Boats ${address}` in (await onServer(address, '\\Sent')));

      await application.openConversation(`Boats ${address}`);
      await application.press('e');
      await until('it is archived at the mail server', async () => !(`Boats ${address}` in (await onServer(address))));
      // Archiving took both letters of the conversation out of the inbox and left the other
      // conversation alone.
      assert.deepEqual(Object.keys(await onServer(address)), [`Tides ${address}`]);
    }
    await untilListed(...addresses.map((address) => `Tides ${address}`));
  });
}

/** From the first row to the last, as somebody who scrolls through them sees them. */
async function readThrough(): Promise<string[]> {
  // The list may hold rows only for what is in view, so this scrolls and collects. It climbs from
  // the list to the first element that overflows, then goes down half a window at a time, so that
  // two looks overlap and no row falls between them. It ends after ten looks without movement,
  // half a second, which gives the next page time to arrive; any movement starts that count again.
  const seen = await application.evaluate<string[]>(`(async () => {
    const list = ${LIST};
    const seen = new Set();
    const isScroller = (element) => element.scrollHeight > element.clientHeight + 1;
    let scroller = list;
    while (!isScroller(scroller) && scroller.parentElement) scroller = scroller.parentElement;
    scroller.scrollTop = 0;
    for (let still = 0; still < 10;) {
      await new Promise((done) => setTimeout(done, 50));
      for (const row of list.querySelectorAll('[role=option] .thread-subject > span')) seen.add(row.innerText);
      const before = scroller.scrollTop;
      scroller.scrollTop += scroller.clientHeight / 2;
      still = scroller.scrollTop === before ? still + 1 : 0;
    }
    scroller.scrollTop = 0;
    return [...seen];
  })()`);
  // Sorted like the list from the servers, so that the two can be compared as text.
  return seen.sort();
}

test('no letter of two long mailboxes in the cloud stays hidden, whoever sorts others away and whichever page fails', async () => {
  const { cloud, google } = providers;
  // Enough letters that the list has to be fetched in several pages. Subjects such as “kim 0” are
  // unique, so one subject stands for one letter.
  const counts = { 'kim@gmail.com': 330, 'lea@gmail.com': 60 };
  for (const [address, count] of Object.entries(counts)) {
    // Spreads both mailboxes over the same 330 hours: kim has a letter every hour, lea one every
    // five and a half. The two are therefore mixed all the way down the list, and not one after
    // the other.
    const everyMs = (330 / count) * 3_600_000;
    for (let nth = 0; nth < count; nth += 1) {
      const [name] = address.split('@');
      const date = new Date(Date.now() - (nth + 1) * everyMs).toUTCString();
      const head = `From: bo@two.example\nTo: ${address}\nSubject: ${name} ${nth}\nDate: ${date}\nMessage-ID: <${name}.${nth}@two.example>`;
      await google.mail.deliver(name!, `${head}\n\nHi\n`);
    }
    await cloud.mailboxes.link(ANN, 'google', address);
  }
  const inInboxes = async () =>
    (await Promise.all(Object.keys(counts).map(async (address) => Object.keys(await onServer(address))))).flat().sort();
  // Older pages of the listing fail at first. Once the limit is lifted, the notice has to vanish
  // without the user doing anything.
  cloud.messages.listing.lastOffset = 100;
  await signIn(false);
  await application.untilShown('Couldn’t load older mail of');
  cloud.messages.listing.lastOffset = Infinity;
  await application.until(`!document.body.innerText.includes('Couldn’t load older mail of')`);

  await application.openConversation('kim 0');
  for (let nth = 1; nth <= 8; nth += 1) {
    await application.press('e');
    // Each press waits until the servers show its effect. After the first, 389 of the 390 letters
    // are left, after the eighth 382.
    await until('it is archived', async () => (await inInboxes()).length === 390 - nth);
  }
  await withMail(mailboxOf('kim@gmail.com'), async (phone) => {
    await phone.mailboxOpen('INBOX');
    // Another program takes 41 letters out of the middle of kim's inbox, numbers 100 through 140.
    // With the eight archived before, 341 are left in both inboxes, and the pages already fetched
    // no longer fit what the server has.
    await phone.messageMove('100:140', '[Gmail]/All Mail');
  });
  const left = await inInboxes();
  // As for somebody who comes back to the window.
  await application.evaluate(`window.dispatchEvent(new Event('focus'))`);
  await until('all of them are listed', async () => quoted(await readThrough()) === quoted(left));
});

test('people whom only the cloud knows, and the user’s signature, are found there', async () => {
  const { cloud } = providers;
  const nora = await cloud.mailboxes.link(ANN, 'google', 'nora@gmail.com');
  await withMail(nora, async (client) => {
    for (const subject of ['Nets', 'Oars', 'Buoys']) {
      // The lines passed last are the remaining headers, an empty line and the body, joined with
      // the line breaks that mail uses.
      const write = (path: string, from: string, to: string, ...lines: string[]) =>
        client.append(path, [`From: ${from}`, `To: ${to}`, `Subject: ${subject}`, ...lines, ''].join('\r\n'));
      const id = `<${subject}@two.example>`;
      await write('INBOX', 'bo@two.example', nora.address, `Message-ID: ${id}`, '', 'Now?');
      const answer = ['', `Yes, ${subject}.`, '', 'Nora Marlowe', '+49 30 1234567'];
      // The three sent answers differ in their first line and share the last two. Those shared
      // lines are the signature that has to be found.
      await write('[Gmail]/Sent Mail', nora.address, 'bo@two.example', `In-Reply-To: ${id}`, ...answer);
    }
  });
  await signIn(false);
  await untilListed('Nets', 'Oars', 'Buoys');

  const asked = 'GET /api/v1/recipients';
  const offered = `document.querySelector('.recipient-suggestions')?.innerText ?? ''`;
  cloud.recipients.people[ANN] = [{ name: 'Priya Rao', email: 'priya@two.example' }];
  // The first two questions go badly, one answered after a second and a half and one not at all.
  // After that the cloud behaves.
  cloud.faults[asked] = [{ slowMs: 1500 }, 'silent'];
  await application.press('c');
  await application.untilFocusOn('To');
  await application.act({ do: 'type', text: 'pri' });
  await until('the cloud is asked', () => cloud.asked(asked).length === 1);
  // Longer than the slow answer takes, and still nothing may be offered. The next letter typed
  // must bring the person all the same.
  await sleep(2500);
  assert.equal(await application.evaluate(offered), '');
  await application.act({ do: 'type', text: 'y' });
  // The parentheses are needed: without them, includes would apply to the empty text after ??
  // alone, and the condition would be wrong.
  await application.until(`(${offered}).includes('Priya Rao')`);
  await application.press('Enter');
  await application.untilShown('Priya Rao');
  await application.press('Escape');

  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('General', 'ArrowDown');
  const suggest = async () => {
    await application.goTo('Suggest from my sent mail');
    await application.press('Enter');
  };
  // A cloud that cannot be read has to be reported as such, and not as sent mail without a
  // signature. The same button then works once the fault is lifted.
  cloud.faults['GET /api/v1/messages/:id'] = { status: 503 };
  await suggest();
  await application.untilShown('this mailbox can’t be read at the moment');
  cloud.faults['GET /api/v1/messages/:id'] = 'none';
  await suggest();
  await application.untilShown('Found in your sent mail');
  const found = `document.querySelector('.tavren-signature-preview').innerText`;
  assert.equal(await application.evaluate(found), 'Nora Marlowe\n+49 30 1234567');
});

test('who may only read a mailbox gives the permission to send in the browser, and the letter that was begun leaves', async () => {
  const { cloud, google } = providers;
  await receive('irma@gmail.com', 'Ferry');
  const irma = await cloud.mailboxes.link(ANN, 'google', 'irma@gmail.com');
  // Changed on the object that the cloud itself works with, and before the sign-in, so the window
  // learns of a mailbox that may only be read. The same object shows later that the permission was
  // given.
  irma.rights.send = false;
  await signIn(true);
  await application.openConversation('Ferry');
  await application.press('r');
  await application.untilFocusOn('Message body');
  await application.act({ do: 'type', text: 'I come along.' });
  google.identity.behaviour.whoSignsIn = 'irma@gmail.com';
  await application.goTo('Reconnect to enable sending');
  await application.press('Enter');
  await until('the permission is given', () => irma.rights.send);
  // As the window gets it from whoever comes back from the browser. The cloud may just be renewing the sign-in.
  await until('the window knows it', async () => {
    await application.evaluate(`window.dispatchEvent(new Event('focus'))`);
    return application.evaluate<boolean>(`!document.body.innerText.includes('Reconnect to enable sending')`);
  });
  // The text was typed before the trip to the browser and is not typed again, so the draft has to
  // have survived it.
  await application.send();
  await until('the answer has left', () => google.mail.sent.some(({ data }) => data.includes('I come along.')));
});

test('a grant that was taken back at Google is given again in the browser, and mail comes again', async () => {
  const { cloud, google } = providers;
  await receive('jana@gmail.com', 'Ferry');
  await cloud.mailboxes.link(ANN, 'google', 'jana@gmail.com');
  await signIn(true);
  await untilHere('jana@gmail.com');
  google.identity.revokeAccess('jana@gmail.com');
  // The tokens already handed out are ended as well. They are set to last an hour, and the engine
  // might otherwise carry on with one and never notice the withdrawal during the test.
  google.endTokens();
  await application.untilShown('New mail for jana@gmail.com waits until you sign in again.');
  google.identity.behaviour.whoSignsIn = 'jana@gmail.com';
  await application.act({ do: 'click', selector: '[aria-label="Sign in again for jana@gmail.com"]' });
  // Delivered after the grant was lost, so its arrival proves that reading has begun again, and
  // not just that old mail is still listed.
  await receive('jana@gmail.com', 'Tides');
  await untilListed('Ferry', 'Tides');
  await application.until(`!document.body.innerText.includes('waits until you sign in again')`);
});

test('while the cloud is gone nothing vanishes, and a letter waits and then arrives once', async () => {
  const { cloud, google } = providers;
  const addresses = ['fred@gmail.com', 'fred@proton.me'];
  for (const address of addresses) await receive(address, `Ferry ${address}`);
  await cloud.mailboxes.link(ANN, 'google', 'fred@gmail.com');
  // Set before the sign-in, so that the session gets this short life. The pause of twenty seconds
  // below then outlasts it.
  cloud.behaviour.tokenSeconds = 15;
  await signIn(true);
  const subjects = addresses.map((address) => `Ferry ${address}`);
  await untilListed(...subjects);
  await untilHere('fred@gmail.com');
  await application.openConversation('Ferry fred@gmail.com');

  cloud.behaviour.conduct = 'gone';
  // Longer than the session lasts.
  await sleep(20_000);
  await answerWith('plan.txt');
  await application.untilShown('Saved to your Outbox');
  await application.press('Escape');
  // Both conversations have to stay listed, the one from Proton too, though the cloud that holds
  // it is gone.
  await untilListed(...subjects);
  cloud.behaviour.conduct = 'well';
  const answers = () => google.mail.sent.filter(({ data }) => data.includes('Subject: Re: Ferry fred'));
  await until('the letter has left', () => answers().length > 0);
  // Waits for the label without any addition, the sign that nothing is left waiting.
  await application.until(`!!document.querySelector('[aria-label="Outbox"]')`);
  await untilListed(...subjects);

  cloud.behaviour.conduct = 'gone';
  await application.quit();
  await open();
  // After a start without the cloud, only the mailbox that was read to this computer can be shown.
  // The one from Proton comes back with the cloud.
  await untilListed('Ferry fred@gmail.com');
  cloud.behaviour.conduct = 'well';
  await untilListed(...subjects);
  // Counted again after the restart, as a letter that was still remembered as waiting would have
  // been sent a second time.
  assert.equal(answers().length, 1);
});

test('a sign-out leaves nothing here of the mailboxes in the cloud, and the others as they were', async () => {
  const { cloud, google } = providers;
  // Begins to watch before the sign-in, so that it covers all that the program does with the
  // secrets in this test.
  const secretWatch = watchForSecrets();
  const linked = ['gina@gmail.com', 'gina@proton.me'];
  for (const address of ['hans@gmail.com', ...linked]) await receive(address, `Ferry ${address}`);
  google.identity.behaviour.whoSignsIn = 'hans@gmail.com';
  // Connects hans without the cloud. His mailbox is the one that the sign-out must leave alone.
  const connected = `tavren.accounts.connectStandalone({ provider: 'google', email: 'hans@gmail.com' })`;
  assert.ok((await application.evaluate<{ ok: boolean }>(connected)).ok);
  await cloud.mailboxes.link(ANN, 'google', 'gina@gmail.com');
  await signIn(true);
  await untilHere('gina@gmail.com');
  await untilListed('Ferry hans@gmail.com', ...linked.map((address) => `Ferry ${address}`));

  // With true, the sign-out forgets the remembered password as well; with false, as in the last
  // test, it stays.
  await application.evaluate('tavren.auth.logout(true)');
  await untilListed('Ferry hans@gmail.com');
  const userData = join(folder, 'profile');
  const db = openWithKey(join(userData, 'tavren-mail-store.sqlite'), await profileKey(userData));
  // pluck makes each row just its subject, so the length of the result is the number of letters in
  // the store. One is left, the one to hans.
  const subjects = db.prepare('SELECT subject FROM message').pluck();
  await until('their mail is gone', () => subjects.all().length === 1);
  db.close();
  // Also where the engine had no time to say so.
  await application.quit();
  // The list must also be right after a fresh start, which reads the profile instead of going on
  // from memory.
  await open();
  await untilListed('Ferry hans@gmail.com');
  const railMap = join(userData, 'tavren-mail-rail-map.json');
  await until('nobody remembers them', () => !readFileSync(railMap, 'utf8').includes('gina'));
  const secrets = [...cloud.secrets, ...google.identity.secrets];
  assert.deepEqual(secretWatch.findIn([folder], secrets), []);
  secretWatch.stop();
});

test('a session that ended by itself makes no day look free, and a letter that waits tells nobody else whom it goes to', async () => {
  const { cloud } = providers;
  const address = 'ida@gmail.com';
  await receive(address, `Ferry ${address}`);
  await cloud.mailboxes.link(ANN, 'google', address);
  const [start_time, end_time] = [2, 3].map((hours) => new Date(Date.now() + hours * 3_600_000).toISOString());
  const event = { event_id: 'e1', account: 'work@gmail.com', provider: 'google', title: 'Harbour inspection' };
  cloud.calendars.events[ANN] = [{ ...event, start_time: start_time!, end_time: end_time! }];
  await signIn(true);
  await untilListed(`Ferry ${address}`);
  await application.press('Ctrl+4');
  await application.untilShown('Harbour inspection');
  // From here on the mail lies in the cloud alone. The next line waits until the map no longer
  // names the address, so that the rest of the test starts from that state.
  await application.evaluate('tavren.settings.set({ engineOAuthRail: false })');
  const railMap = join(folder, 'profile', 'tavren-mail-rail-map.json');
  await until('the cloud alone has its mail', () => !readFileSync(railMap, 'utf8').includes(address));

  // Its user ends it elsewhere, with another password.
  const password = cloud.signIn.accounts[ANN]!;
  cloud.signIn.accounts[ANN] = 'another';
  // The password was changed first. With the sessions ended, the program would otherwise sign in
  // again with the one it remembers, and the ended session would not show.
  cloud.signIn.revokeSessions();
  await application.untilShown('Cloud calendar unavailable — showing saved events', { withinMs: 60_000 });
  // An empty day would be a wrong answer here: the cloud knows of an inspection, and the window
  // cannot ask it.
  assert.doesNotMatch(await application.text(), /Nothing scheduled/);
  await application.goTo('Sign in to Tavren');
  await application.press('Enter');
  await application.untilFocusOn('Email');
  await application.press('Escape');
  // Whoever leaves the form is told as before.
  await application.untilShown('Cloud calendar unavailable');
  await application.press('Ctrl+1');
  await application.untilShown('The cloud’s calendars can’t be reached, and no event of today is saved here.');
  // Also after a start, where nothing of its mailbox is here.
  await application.quit();
  await open();
  await application.untilShown('Signed out of Tavren');
  await application.press('Ctrl+4');
  // Nothing is saved after this start, and the window says so. That differs from “Nothing
  // scheduled.”, which would claim that the day is free.
  await application.untilShown('No saved events.');
  await application.goTo('Sign in to Tavren');
  // Until its user wants no more of it.
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('Tavren', 'ArrowDown');
  await application.goTo('Sign out');
  await application.press('Enter');
  await application.untilShown('Your mail works without a Tavren account too.');
  await application.press('Escape');
  // Once the user has signed out on purpose, no cloud calendar is left to ask, so an empty
  // calendar may be called empty.
  await application.untilShown('Nothing scheduled.');
  // signIn() uses the usual password, so it has to be valid again before the next step.
  cloud.signIn.accounts[ANN] = password;

  // A letter that waits.
  await application.press('Escape');
  await signIn(true);
  await untilListed(`Ferry ${address}`);
  await application.openConversation(`Ferry ${address}`);
  // The cloud asks for a pause of 600 seconds, so the letter is still waiting in all the steps
  // that follow.
  cloud.faults['POST /api/v1/messages'] = { status: 429, retryAfter: '600' };
  await answerWith('plan.txt');
  await application.untilShown('Saved to your Outbox');
  await application.press('Escape');
  await openOutbox();
  await application.untilShown(`Re: Ferry ${address}`);
  // A remembered password would sign in again as soon as the assistant is needed.
  await application.evaluate('tavren.auth.logout(true)');
  // The letter stays in the Outbox, but while nobody is signed in neither its subject nor whom it
  // goes to may be read in the window. After the next sign-in the subject is back.
  await application.untilShown('Message from a Tavren mailbox');
  // What a screen reader is told stays a few seconds.
  await application.until(`!/Ferry|two\\.example/.test(document.body.innerText)`);
  await signIn(true);
  await application.untilShown(`Re: Ferry ${address}`);
  cloud.faults['POST /api/v1/messages'] = 'none';

  // Somebody else links this computer, and is signed out elsewhere.
  await application.evaluate('tavren.auth.logout(false)');
  const isRemembered = () => application.evaluate('tavren.auth.rememberState().then(({ remembered }) => remembered)');
  assert.equal(await isRemembered(), true);
  // A key that is set again keeps its place in an object, so Ann's is deleted first. Ben's account
  // then comes before hers.
  delete cloud.signIn.accounts[ANN];
  Object.assign(cloud.signIn.accounts, { 'ben@tavren.example': 'battery staple', [ANN]: password });
  const linked = await application.evaluate(`tavren.auth.linkBegin().then(async ({ link }) => {
    await tavren.openExternal(link.verificationUriComplete);
    return tavren.auth.linkAwait();
  })`);
  // Linking as somebody else has to drop the password that was remembered for Ann, or the program
  // could later sign in as her.
  assert.deepEqual([linked, await isRemembered()], [{ ok: true }, false]);
  cloud.signIn.revokeSessions();
  const signIns = cloud.asked('POST /api/v1/auth/login').length;
  await application.quit();
  await open();
  await sleep(5000);
  // Five seconds after a start with the session ended, no login has been tried: there is no
  // password left to try it with.
  assert.equal(cloud.asked('POST /api/v1/auth/login').length, signIns);
  // The accounts belong to the providers, which outlive this test, so the added one is taken out
  // again.
  delete cloud.signIn.accounts['ben@tavren.example'];
});
