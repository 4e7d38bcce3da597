/** Invitations are answered in the letters that brought them, and each organiser hears one answer that a calendar understands. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import ICAL from 'ical.js';
import PostalMime from 'postal-mime';
import { afterAll, beforeAll, beforeEach, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { Application } from '../tools/application.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { startProxy, type TestProxy } from '../tools/proxy.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

const NORA = { email: 'nora@feldt.example', name: 'Nora Feldt', password: 'lantern-4471-quay' };
const RUTH = { email: 'ruth@two.example', name: 'Ruth', password: 'harbour-9012-mast' };
/**
 * Only Nora's account gets this proxy. answers() connects to the server directly, so Ruth's
 * mailbox can be read even while Nora is offline.
 */
const PROXY_LOGIN = { username: 'nora', password: 'barge' };

/**
 * One invitation for each name is delivered before the program opens. No name may be contained in
 * the title of another invitation, because openInvitation finds its row by a part of the label.
 */
const CREWS = 'Anna Bela Cleo Dora Emil Finn Greta Hugo Ida Jonas'.split(' ');

let server: MailServer;
let network: TestProxy;
let folder: string;
let application: Application;
/** What happens when the organiser's mail server has a whole letter, before it can answer. */
let onArrival: () => void;

/** As calendar programs write them: a text for people, and the same for calendars. */
function invitation(title: string): string {
  // Nora's address stands here in capitals, while the first test expects her in small letters in
  // the reply: she has to be recognised whatever the case. The umlauts and the dash in the summary
  // show whether the text survives base64 on the way in and the reply on the way out.
  const calendar = [
    'BEGIN:VCALENDAR',
    'PRODID:-//two.example//Planner//EN',
    'VERSION:2.0',
    'METHOD:REQUEST',
    'BEGIN:VEVENT',
    `UID:${title}@two.example`,
    'SEQUENCE:2',
    'DTSTAMP:20300101T000000Z',
    'DTSTART:20300107T090000Z',
    'DTEND:20300107T100000Z',
    `SUMMARY:${title} – Größe & Maß`,
    `ORGANIZER;CN=Ruth:mailto:${RUTH.email}`,
    `ATTENDEE;CN=Nora;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:MAILTO:${NORA.email.toUpperCase()}`,
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ];
  return [
    `From: Ruth <${RUTH.email}>`,
    `To: ${NORA.email}`,
    `Subject: Invitation: ${title}`,
    `Message-ID: <${title}@two.example>`,
    `Date: ${new Date().toUTCString()}`,
    'MIME-Version: 1.0',
    'Content-Type: multipart/alternative; boundary=parts',
    '',
    '--parts',
    'Content-Type: text/plain; charset=utf-8',
    '',
    'You are invited.',
    '--parts',
    'Content-Type: text/calendar; charset=utf-8; method=REQUEST',
    'Content-Transfer-Encoding: base64',
    '',
    Buffer.from(calendar.join('\r\n')).toString('base64'),
    '--parts--',
    '',
  ].join('\r\n');
}

/** The letters in the organiser's mailbox. */
async function answers() {
  const client = await connectImap(accountOn(server, RUTH));
  try {
    const { exists } = await client.mailboxOpen('INBOX');
    // In an empty mailbox 1:* names no message, so nothing is fetched. The tests poll this
    // function, and the mailbox is empty until the first answer arrives.
    const found = exists > 0 ? await client.fetchAll('1:*', { source: true }) : [];
    return await Promise.all(found.map(({ source }) => PostalMime.parse(source!)));
  } finally {
    client.close();
  }
}

async function openInvitation(title: string): Promise<void> {
  const row = `[role=option][aria-label*="Invitation: ${title}"]`;
  // Stringified twice in effect: the selector holds quotes of its own, and JSON.stringify makes it
  // a literal that the page can read.
  await application.until(`!!document.querySelector(${JSON.stringify(row)})`);
  // What was just answered moves the others down, away from any pointer.
  await application.evaluate(`document.querySelector(${JSON.stringify(row)}).click()`);
  // The heading goes on after the title, as in "Launch – Größe & Maß", so only its beginning is
  // compared. Waiting for it keeps the next key press from reaching the letter that was open
  // before.
  await application.until(`document.querySelector('.invite-card h3')?.innerText.startsWith(${JSON.stringify(title)})`);
  // One that was read before is folded.
  await application.evaluate(`(() => {
    const buttons = [...document.querySelectorAll('.reading-head button')];
    buttons.find(({ innerText }) => innerText.trim() === 'Expand all')?.click();
    document.querySelector('article').focus();
  })()`);
}

/** Up to the moment in which the user has said yes. */
async function answer(label: string, title: string): Promise<void> {
  // The question must name the organiser and the subject before anything is agreed to. The doubled
  // backslash leaves \n in the pattern, so the subject has to stand on the line right after the
  // recipient.
  const before = new RegExp(`To: ${RUTH.email}\\nSubject: .*${title}`);
  await application.goTo(label);
  await application.press('Enter');
  await application.untilAsked(before);
  // Returns as soon as the button is pressed, not when the letter has left. Each test waits for
  // the outcome it expects, which may be the Outbox.
  await application.act({ do: 'answerDialog', button: 'Send' });
}

async function reload(): Promise<void> {
  // Only the page is lost here and the program goes on, so what is shown afterwards was kept
  // outside the page.
  await application.act({ do: 'crashPage' });
  await application.untilAsked(/Reload Tavren Mail\?/);
  await application.act({ do: 'answerDialog', button: 'Reload' });
  await application.untilShown('Drafts');
}

async function open(): Promise<void> {
  application = await Application.open({ userData: join(folder, 'profile') });
  await application.ready();
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'invitations-journey-'));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'invitations-journey-server-')),
    users: { [NORA.email]: NORA.password, [RUTH.email]: RUTH.password },
    acceptOutgoing({ to, data }) {
      // Runs before the server replies, which lets a test cut the network at the one moment when
      // the letter has arrived and the sender cannot know it.
      onArrival();
      // Delivery is not awaited, so a letter can reach Ruth's mailbox a little after the server
      // has accepted it. Latin-1 turns each character of the data back into one byte and leaves
      // the encoding of the letter as it was.
      for (const address of to) void server.deliver(address, Buffer.from(data, 'latin1'));
      return undefined;
    },
  });
  network = await startProxy(PROXY_LOGIN);
  for (const title of ['Launch', 'Regatta', 'Fog', ...CREWS]) await server.deliver(NORA.email, invitation(title));
  await open();
  const account = accountOn(server, NORA);
  const proxy = { kind: 'socks5', host: '127.0.0.1', port: network.port, ...PROXY_LOGIN };
  await application.addMailbox({ ...account, trust: { ...account.trust, proxy } });
  await application.untilShown('Drafts');
});
afterAll(async () => {
  await application?.quit();
  await network?.close();
  await server?.remove();
  rmSync(folder, { recursive: true, force: true });
});
beforeEach(() => {
  onArrival = () => {};
  // The list of sent letters is emptied, but Ruth's mailbox is not. The first test therefore needs
  // to run first to find a single answer there, and the second one picks out its own by their
  // subjects.
  server.sent.length = 0;
});

test('an invitation is accepted by keyboard, and the letter says so ever after', async () => {
  await openInvitation('Launch');
  await answer('Accept', 'Launch');
  await application.untilShown('You accepted.');
  await until('the organiser hears of it', async () => (await answers()).length > 0);
  const [letter, ...others] = await answers();
  // A second letter to the organiser would be as wrong as none.
  assert.deepEqual(others, []);
  const { from, subject, inReplyTo, attachments } = letter!;
  assert.deepEqual(
    [from?.address, subject, inReplyTo],
    [NORA.email, 'Accepted: Launch – Größe & Maß', '<Launch@two.example>'],
  );
  assert.equal(attachments[0]?.mimeType, 'text/calendar');
  const text = new TextDecoder().decode(attachments[0].content as ArrayBuffer);
  const calendar = new ICAL.Component(ICAL.parse(text) as unknown[]);
  const event = calendar.getFirstSubcomponent('vevent')!;
  const guest = event.getFirstProperty('attendee')!;
  assert.deepEqual(
    [
      calendar.getFirstPropertyValue('method'),
      event.getFirstPropertyValue('uid'),
      event.getFirstPropertyValue('summary'),
      guest.getFirstValue(),
      guest.getFirstParameter('partstat'),
    ],
    ['REPLY', 'Launch@two.example', 'Launch – Größe & Maß', `mailto:${NORA.email}`, 'ACCEPTED'],
  );

  await application.quit();
  await open();
  await openInvitation('Launch');
  await application.evaluate(
    `[...document.querySelectorAll('button')].find((one) => one.innerText === 'Expand all').click()`,
  );
  await application.until(`document.querySelector('.invite-card [role=status]')?.innerText === 'You accepted.'`);
});

test('ten are answered in a hurry, each with a double click, and each organiser hears one answer', async () => {
  for (const title of CREWS) {
    await openInvitation(title);
    // Both clicks happen in one run of the page's script, so nothing asynchronous can finish
    // between them and the second meets the card as the first left it.
    await application.evaluate(`(() => {
      const button = [...document.querySelectorAll('.invite-card button')].find((one) => one.innerText === 'Decline');
      button.click();
      button.click();
    })()`);
    await application.untilAsked(new RegExp(`Subject: Declined: ${title}`));
    await application.act({ do: 'answerDialog', button: 'Send' });
  }
  // The wait ends at ten or more. A surplus answer does not hold it up but fails the comparison
  // below, after settled() has given late ones time to arrive.
  await until('all have left', () => server.sent.length >= CREWS.length);
  await application.settled();
  const subjects = (await answers())
    .map(({ subject = '' }) => subject)
    .filter((subject) => subject.startsWith('Declined'));
  // Both sides are sorted, because the order in which the answers arrive does not matter.
  assert.deepEqual(subjects.toSorted(), CREWS.map((title) => `Declined: ${title} – Größe & Maß`).toSorted());
});

test('without a network an answer waits, and who changes it sends only the last one', async () => {
  await openInvitation('Regatta');
  // Cut only after the letter is open, so that nothing but the reply has to do without the
  // network.
  network.setOnline(false);
  await answer('Accept', 'Regatta');
  await application.untilShown('You accepted. The reply could not leave at once. It went to the Outbox');
  await reload();
  await openInvitation('Regatta');
  await answer('Decline', 'Regatta');
  await application.untilShown('You declined. The reply could not leave at once. It went to the Outbox');
  // Two answers were given and one letter waits, so the second has taken the place of the first,
  // even though the page was reloaded in between.
  await application.until(`!!document.querySelector('[aria-label="Outbox (1 waiting to send)"]')`);
  network.setOnline(true);
  await until('it leaves', () => server.sent.length > 0, 120_000);
  await application.settled();
  assert.deepEqual(
    server.sent.map(({ data }) => /PARTSTAT=(\w+)/.exec(data)?.[1]),
    ['DECLINED'],
  );
});

test('while nobody knows whether an answer arrived, no other one follows it', async () => {
  await openInvitation('Fog');
  // The server has the whole letter, but its reply can no longer come through the proxy. For the
  // program the letter may or may not have arrived.
  onArrival = () => network.setOnline(false);
  await answer('Accept', 'Fog');
  await application.untilShown('check Sent before retrying');
  network.setOnline(true);
  await application.settled();
  await application.goTo('Decline');
  await application.press('Enter');
  await application.untilShown('Nobody knows yet whether your earlier reply arrived.');
  // Back online, the program has neither repeated the first answer by itself nor sent the second,
  // so the one letter from before is still the only one.
  assert.equal(server.sent.length, 1);
});
