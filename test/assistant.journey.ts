/** The assistant in the Tavren cloud and an agent on this computer work with the mail here, as far as the user agrees. */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { connectImap } from '../engine/server/imapClient.ts';
import { callAgentPort } from '../src/main/agents/trialAgent.ts';
import { Application } from '../tools/application.ts';
import { startCalendarServers, type CalendarServers } from '../tools/calendarServers.ts';
import { createStandInCloud, type StandInCloud } from '../tools/cloud/cloud.ts';
import { startMailServer, type MailServer } from '../tools/mailServer.ts';
import { startProxy, type TestProxy } from '../tools/proxy.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * The server's user list, the mailbox added to the application and the tests' own IMAP sessions
 * take their values from this record. Deliveries name the user by the literal 'nora', and the
 * first test spells the address out in its pattern, so those two have to follow a change by hand.
 */
const NORA = { email: 'nora@feldt.example', name: 'Nora', password: 'lantern-4471-quay' };
const PROXY_LOGIN = { username: 'nora', password: 'barge' };
/**
 * Nothing hands this id to the tests, as the result of adding the mailbox is not read. It has to
 * equal the id the application itself forms for the mailbox.
 */
const ACCOUNT = `acc:${NORA.email}`;

/**
 * Set up once and shared by the tests, which run in the order written and lean on one another: the
 * audit log check looks for the archiving and the send of earlier tests, and the last test needs
 * “Ropes” still in the inbox.
 */
let cloud: StandInCloud;
let cloudServer: Server;
let server: MailServer;
let calendars: CalendarServers;
/**
 * The mailbox reaches its server through this proxy, while the cloud and the tests' own IMAP
 * sessions do not. Taking it offline therefore cuts the application's mail, yet a tool call can
 * still report its error.
 */
let network: TestProxy;
/** What happens when the mail server has a whole letter, before it can answer. */
let onArrival = () => {};
let folder: string;
/**
 * The agent test kills the process and open() puts a new one here, so read this variable at the
 * moment of use instead of keeping a copy.
 */
let application: Application;

/**
 * The subject also makes the Message-ID, so two letters with one subject would share an id. The
 * blank line before the body matters as well: the invitation test cuts the letter there.
 */
const letter = (subject: string) =>
  `From: Bo Lind <bo@two.example>\nTo: ${NORA.email}\nSubject: ${subject}\nDate: ${new Date().toUTCString()}\nMessage-ID: <${subject}@two.example>\n\nAll about ${subject}.\n`;

interface Said {
  success: boolean;
  error?: string;
  output: Record<string, any>;
}

/**
 * Asks as the cloud does. The mailbox is the default account, and because args are spread after
 * it, the calendar test can put its own account_id in its place.
 */
async function ask(tool: string, args: object = {}): Promise<Said> {
  const { success, error, output } = await cloud.surfaces.ask(tool, { account_id: ACCOUNT, ...args });
  // The output arrives as JSON text, also when the call fails, and a text that is not JSON would
  // throw here. An empty error is left out of the result.
  return { success, ...(error && { error }), output: JSON.parse(output) as Said['output'] };
}
const answer = (button: string) => application.act({ do: 'answerDialog', button });

/** The id of the newest message with this subject. */
async function messageOf(subject: string, folder = 'inbox'): Promise<string> {
  let id: string | undefined;
  // Looks again from the start until both steps succeed. A failed call has no threads, and the
  // optional chaining turns that into another round instead of an exception. The subject needs
  // only to be contained, so the first listed thread that contains it is taken.
  await until(`"${subject}" is here`, async () => {
    const { output } = await ask('mail_list_threads', { folder });
    const thread = output['threads']?.find((one: { subject: string }) => one.subject.includes(subject));
    if (!thread) return false;
    const read = await ask('mail_get_thread', { thread_id: thread.thread_id });
    id = read.output['messages']?.[0]?.message_id;
    return id !== undefined;
  });
  // The wait ends with success only when id is set, which is what the assertion relies on.
  return id!;
}

/**
 * Starts on the same profile folder each time, so a second call finds what the run before it has
 * stored. The cloud server must be listening already, because its port is chosen by the system and
 * read here.
 */
async function open(): Promise<void> {
  const TAVREN_API_URL = `http://127.0.0.1:${(cloudServer.address() as AddressInfo).port}`;
  const env = { ...calendars.environment, TAVREN_API_URL };
  application = await Application.open({ userData: join(folder, 'profile'), among: { env } });
  await application.ready();
}

/**
 * The tools answer through a line that a signed-in application holds to the cloud; the last test
 * sees the count of lines fall to zero after a sign-out. A restart by kill is therefore followed
 * by another call of this.
 */
const signIn = () => application.evaluate(`tavren.auth.login('ann@tavren.example', 'correct horse', false)`);

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'assistant-journey-'));
  cloud = createStandInCloud('https://cloud.test', { google: {}, m365: {} } as never);
  cloudServer = createServer(cloud.listener);
  await new Promise<void>((done) => cloudServer.listen(0, '127.0.0.1', done));
  server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'assistant-journey-server-')),
    users: { [NORA.email]: NORA.password },
    // Looks up onArrival anew for each letter, so a test can exchange it at any time. Cutting the
    // network in it yields a letter that the server has and of which the application gets no
    // confirmation.
    acceptOutgoing() {
      onArrival();
      return undefined;
    },
  });
  for (const subject of ['Harbour', 'Oars', 'Ropes']) await server.deliver('nora', letter(subject));
  calendars = await startCalendarServers(join(folder, 'calendars'));
  network = await startProxy(PROXY_LOGIN);
  await open();
  const account = accountOn(server, NORA);
  const proxy = { kind: 'socks5', host: '127.0.0.1', port: network.port, ...PROXY_LOGIN };
  // The proxy is added to the trust settings that accountOn supplies. Spreading them first keeps
  // the others, which a bare object with the proxy would drop.
  await application.addMailbox({ ...account, trust: { ...account.trust, proxy } });
  await application.untilShown('Drafts');
  await signIn();
});
// The optional chaining lets the clean-up run when the set-up failed half way. The application
// goes first, while its servers still answer.
afterAll(async () => {
  await application?.quit();
  // Closing the server alone stops new connections but waits for active ones to end, so these are
  // cut first.
  cloudServer?.closeAllConnections();
  cloudServer?.close();
  await network?.close();
  await server?.remove();
  await calendars?.remove();
  rmSync(folder, { recursive: true, force: true });
});

/** The subjects in a folder on the mail server. */
async function onServer(path: string): Promise<string[]> {
  // Connects without the proxy and reads the server itself, so the result does not depend on what
  // the application shows or on whether its network is up. The finally below also logs out when
  // the folder cannot be opened.
  const client = await connectImap(accountOn(server, NORA));
  try {
    const { exists } = await client.mailboxOpen(path, { readOnly: true });
    // In an empty folder the range 1:* has no message to name, so the answer is an empty list
    // without a fetch.
    return exists ? (await client.fetchAll('1:*', { envelope: true })).map(({ envelope }) => envelope!.subject!) : [];
  } finally {
    await client.logout();
  }
}

test('mail is archived only with a yes, and while one question is open no other is asked', async () => {
  const message_id = await messageOf('Harbour');
  const oars = { message_id: await messageOf('Oars') };
  // Not awaited, since the call settles after the question is answered. The tests repeat this
  // pattern: start the call, wait for the question, answer it, then await the call. Awaiting at
  // once would wait for an answer that nobody gives.
  const refused = ask('mail_archive', { message_id, note: 'Only tidying' });
  const question = await application.untilAsked(/Archive this message\?/);
  assert.match(question, /Account: nora@feldt\.example\nMessage: Harbour\nFrom: Bo Lind bo@two\.example\nDate: /);
  // The note came with the call. The question is made from the message, and the caller's own
  // wording must not appear in it.
  assert.doesNotMatch(question, /tidying/);
  // A second call is turned away at once instead of waiting its turn, and the first question stays
  // open to be answered next.
  assert.match(String((await ask('mail_archive', oars)).error), /another question is open/);
  await answer('Cancel');
  assert.match(String((await refused).error), /explicit user confirmation required/);
  assert.deepEqual(await onServer('Archive'), []);

  const once = ask('mail_archive', { message_id });
  await application.untilAsked(/Message: Harbour/);
  // This consent covers the action and the target folder, not one message: the next call names
  // another message and passes with nobody answering a question.
  await answer('Allow archiving to “Archive” for this chat (10 min)');
  assert.deepEqual((await once).output['ok'], true);
  // For a while the same needs no question.
  assert.deepEqual((await ask('mail_archive', oars)).output['ok'], true);
  await until('both lie in the archive', async () => (await onServer('Archive')).length === 2);
});

/**
 * As more is spread first, it can add fields such as bcc but cannot replace the recipient, subject
 * or body that the tests look for later.
 */
async function compose(subject: string, more: object = {}): Promise<string> {
  const letter = { ...more, to: ['bo@two.example'], subject, body_text: `All of ${subject}` };
  const { output } = await ask('mail_compose_draft', letter);
  assert.ok(output['ok'], JSON.stringify(output));
  return output['draft_id'] as string;
}
/**
 * Counts what the server accepted. The line end closes the subject, so “Tides” would not count a
 * letter called “Tides again”.
 */
const timesSent = (subject: string) =>
  server.sent.filter(({ data }) => data.includes(`Subject: ${subject}\r\n`)).length;

test('a letter of the assistant’s leaves as it is shown, once', async () => {
  const draft_id = await compose('Tides');
  // The recipient given here must have no effect. The question still names the one from the draft,
  // because a send takes the letter as it was composed.
  const sent = ask('mail_send_draft', { draft_id, to: 'else@two.example' });
  const question = await application.untilAsked(/The assistant started this send/);
  assert.match(question, /To: bo@two\.example\nSubject: Tides\n/);
  await answer('Send');
  const { output } = await sent;
  assert.deepEqual([output['sent'], output['draft_id']], [true, draft_id], JSON.stringify(output));
  await until('it has arrived', () => timesSent('Tides') === 1);
  // Whoever reads the record afterwards knows the letter by it.
  const { from, sha256 } = output['envelope'] as Record<string, string>;
  const { data } = server.sent.find(({ data }) => data.includes('Subject: Tides'))!;
  // The digest covers the text from MIME-Version onwards without trailing white space. Headers
  // ahead of that one stay out of it, so moving a header across this point changes the result.
  const letter = data.slice(data.indexOf('MIME-Version')).trimEnd();
  assert.deepEqual([from, sha256], [NORA.email, createHash('sha256').update(letter).digest('hex')]);
  // Nobody answers a question here, so the repeated send has to fail by itself, and the count
  // below stays at one.
  assert.equal((await ask('mail_send_draft', { draft_id })).success, false);
  assert.equal(timesSent('Tides'), 1);
});

test('an agent on this computer sends what the assistant has composed, and nobody repeats a send of unknown outcome', async () => {
  const { token } = await application.evaluate<{ token: string }>('tavren.settings.agentAccess.enable()');
  // Asks for the port at each call, so it also works after the restart further down. The token is
  // not fetched again: the one from before the kill has to remain valid.
  const call = async (path: string, args: object) => {
    // The usual one may be taken.
    const port = await application.until<number>(
      'tavren.settings.agentAccess.getStatus().then(({ listeningPort }) => listeningPort)',
    );
    return callAgentPort(port, `POST /mail/${path}`, { token, body: { account_id: ACCOUNT, ...args } });
  };
  const send = (draft_id: string) => call('send_draft', { draft_id });
  const buoy = await compose('Buoy', { bcc: ['asa@two.example'] });
  const sent = send(buoy);
  const question = await application.untilAsked(/Subject: Buoy/);
  assert.match(question, /To: bo@two\.example\nBcc \(1, hidden from other recipients\): asa@two\.example\n/);
  await answer('Send');
  assert.equal((await sent).body['ok'], true);
  assert.equal(timesSent('Buoy'), 1);
  const { to, data } = server.sent.find(({ data }) => data.includes('Subject: Buoy'))!;
  // The hidden recipient belongs to the envelope, which lists two addresses, but must not occur
  // anywhere in the text that the other recipient gets. The log entry checked next counts the same
  // two.
  assert.deepEqual([to, /asa@/.test(data)], [['bo@two.example', 'asa@two.example'], false]);
  const log = await application.evaluate<{ entries: object[] }>('tavren.settings.agentAccess.getAuditLog({})');
  assert.match(JSON.stringify(log.entries), /"kind":"envelope".*"recipients":2/);
  const isAssistant = (entry: object) => 'scope' in entry && entry.scope === 'assistant';
  // The agent's log also holds the assistant's calls. These entries stem from the two tests before
  // this one, and the pattern needs the archiving to come ahead of the send.
  assert.match(JSON.stringify(log.entries.filter(isAssistant)), /"mail_archive".*"mail_send_draft".*"outcome":"ok"/);
  const timeline = await call('timeline', { message_id: await messageOf('Buoy', 'sent') });
  assert.match(String(timeline.body['output']), /"receipts":\[\{"outcome":"started",.*\{"outcome":"sent",/);

  const anchor = await compose('Anchor');
  // The connection breaks when the server has the letter but has not yet confirmed it. That is why
  // the final count for “Anchor” is one and not zero, although the send reports an error.
  onArrival = () => network.setOnline(false);
  const lost = send(anchor);
  await application.untilAsked(/Subject: Anchor/);
  await answer('Send');
  assert.match(String((await lost).body['error']), /send outcome unknown/);
  // Reset before the network returns, or the next letter to arrive would cut it again.
  onArrival = () => {};
  network.setOnline(true);
  assert.equal((await send(anchor)).body['error'], 'outcome_unknown');
  // The assistant hears the same, and the user is not asked again.
  assert.match(String((await ask('mail_send_draft', { draft_id: anchor })).error), /send outcome unknown/);
  // Composing anew under the same id is refused too; otherwise altered words could follow a letter
  // that is perhaps already with its recipient.
  assert.match(String((await ask('mail_compose_draft', { draft_id: anchor })).error), /may have left/);
  // SIGKILL leaves no time for an orderly end, so the unknown outcome must be on the disk by now
  // for the new process to refuse the send as well.
  application.process.kill('SIGKILL');
  await open();
  assert.equal((await send(anchor)).body['error'], 'outcome_unknown');
  assert.equal(timesSent('Anchor'), 1);
  await application.untilShown('Drafts');
  await signIn();
});

test('whoever writes on the assistant’s draft has it alone', async () => {
  const draft_id = await compose('Fender');
  await application.evaluate(
    `[...document.querySelectorAll('nav button, nav a, [role=treeitem]')].find(({ innerText }) => /^Drafts/.test(innerText)).click()`,
  );
  await application.until(`!!document.querySelector('[role=option][aria-label*="Fender"]')`);
  // The notice about the lost letter moves the list, which then takes no click for a moment.
  await application.settled();
  await application.act({ do: 'click', selector: '[role=option][aria-label*="Fender"]' });
  await application.until(`!!document.querySelector('article')`);
  await application.goTo('Edit draft');
  await application.press('Enter');
  await application.until(`!!document.querySelector('.composer')`);
  await application.goTo('Message body');
  await application.act({ do: 'type', text: 'By hand ' });
  // Waits until the application has kept the typed text under this draft's id. Asking earlier
  // would race with the saving, and the refusals below depend on it.
  await application.until(
    `tavren.compose.keptDrafts().then(({ drafts }) => drafts.some(({ draftId }) => draftId === '${draft_id}'))`,
  );
  for (const [tool, more] of [
    ['mail_compose_draft', { subject: 'Mine' }],
    ['mail_send_draft', {}],
  ] as const) {
    assert.match(String((await ask(tool, { draft_id, ...more })).error), /written on it/);
  }

  // A question comes only once they pause.
  const asked = ask('mail_quarantine', { message_id: await messageOf('Ropes') });
  // Twenty-five keys at 100 ms make at least 2.5 seconds of steady typing. The quarantine call is
  // pending all that time, and still no question may have come up when the loop ends.
  for (let keys = 0; keys < 25; keys++) {
    await application.act({ do: 'type', text: 'o' });
    await sleep(100);
  }
  assert.equal(await application.act({ do: 'dialogText' }), null);
  await application.untilAsked(/Message: Ropes/);
  await answer('Cancel');
  assert.equal((await asked).success, false);
  // All 25 letters are in the text, so the waiting question has taken no key from the writer.
  assert.match(await application.evaluate(`document.activeElement.value`), /By hand o{25}/);
});

/** Another mail program writes on a draft, as such programs do: a new message, and the old one goes. */
async function correctElsewhere(subject: string): Promise<void> {
  const client = await connectImap(accountOn(server, NORA));
  try {
    await client.mailboxOpen('Drafts');
    const before = await client.search({ subject }, { uid: true });
    // Exactly one match is required, so the deletion below cannot hit another draft, and a wait
    // for the draft to reach the server has to come before this function.
    assert.ok(before && before.length === 1);
    await client.append('Drafts', `From: ${NORA.email}\r\nSubject: ${subject}\r\n\r\nNew words\r\n`, ['\\Draft']);
    // Deletes by the UIDs found before the append. The new message has the same subject but a UID
    // of its own, so it stays; a search made now would find both.
    await client.messageDelete(before, { uid: true });
  } finally {
    await client.logout();
  }
}

test('what somebody corrects on the phone does not leave in the assistant’s old words, also after a yes', async () => {
  const [early, late] = [await compose('Winch'), await compose('Capstan')];
  await until('the server has both', async () => {
    const drafts = await onServer('Drafts');
    return drafts.includes('Winch') && drafts.includes('Capstan');
  });
  await correctElsewhere('Winch');
  // Fails with nobody answering a question, so the change on the server is noticed before the user
  // would be asked.
  assert.match(String((await ask('mail_send_draft', { draft_id: early })).error), /no longer as it was composed/);

  const asked = ask('mail_send_draft', { draft_id: late });
  await application.untilAsked(/Subject: Capstan/);
  // The draft changes while its question is open. The yes was given to the words shown, so they
  // must be compared with the server again after the answer.
  await correctElsewhere('Capstan');
  await answer('Send');
  assert.match(String((await asked).error), /no longer as it was composed/);
  assert.deepEqual([timesSent('Winch'), timesSent('Capstan')], [0, 0]);
});

test('an answer to an invitation that may have left is not given twice', async () => {
  const event = ['UID:gala', 'SUMMARY:Gala', 'DTSTART:20300120T080000Z', 'ORGANIZER:mailto:bo@two.example'];
  const guest = `ATTENDEE;RSVP=TRUE:mailto:${NORA.email}`;
  const lines = ['VERSION:2.0', 'PRODID:x', 'METHOD:REQUEST', 'BEGIN:VEVENT', ...event, guest, 'END:VEVENT'];
  const type = 'MIME-Version: 1.0\nContent-Type: text/calendar; method=REQUEST; charset=utf-8\n\n';
  const invitation = `${type}BEGIN:VCALENDAR\n${lines.join('\n')}\nEND:VCALENDAR\n`;
  // Cuts the plain letter at its first blank line and keeps the headers above it. The invitation
  // begins with MIME headers and brings its own blank line, so both parts form one header block.
  await server.deliver('nora', letter('Gala').replace(/\n\n[^]*/, `\n${invitation}`));
  const reply = { message_id: await messageOf('Gala'), response: 'accept' };
  onArrival = () => network.setOnline(false);
  const lost = ask('mail_rsvp', reply);
  await application.untilAsked(/Accepted: Gala/);
  await answer('Send');
  assert.match(String((await lost).error), /send outcome unknown/);
  onArrival = () => {};
  network.setOnline(true);
  // The network is back and nobody answers a question, yet the second answer is refused, because
  // the first may have arrived. The server's count of one confirms that it did.
  assert.match(String((await ask('mail_rsvp', reply)).error), /an earlier answer may have left/);
  assert.equal(timesSent('Accepted: Gala'), 1);
});

test('an event is asked for as it will be, and the calendar has just that', async () => {
  const { url: calendarUrl } = calendars.radicale;
  const wanted = { provider: 'caldav', email: 'alice@harbour.example', calendarUrl, password: 'pw1' };
  const added = await application.evaluate<{ ok: boolean; account: { accountId: string } }>(
    `tavren.calendar.addAccount(${JSON.stringify({ ...wanted, writeEnabled: true })})`,
  );
  assert.ok(added.ok, JSON.stringify(added));
  const { accountId: account_id } = added.account;
  const event = {
    subject: 'Crane inspection',
    start: '2030-01-07T09:00:00Z',
    end: '2030-01-07T10:00:00Z',
    attendees: [{ email: 'bo@two.example' }],
  };
  // Takes one calendar change through question and consent and returns the resulting event. The
  // wait matches just the title; the full text is then held against the stricter pattern, so a
  // wrong detail fails at once and shows the text.
  const decide = async (tool: string, args: object, question: RegExp) => {
    const done = ask(tool, { account_id, ...args });
    assert.match(await application.untilAsked(/Crane inspection/), question);
    await answer('Confirm');
    const { success, error, output } = await done;
    assert.ok(success, error);
    return output['event'];
  };
  const { event_id } = await decide('cal_create_event', { event }, /\(1\):\n {2}• bo@two\.example\n/);
  // Sends nothing but the new place. The question must still list the guest, so it has to show the
  // stored event with the change applied, not the change alone.
  const moved = { event_id, event: { location: 'Pier 4' } };
  await decide('cal_update_event', moved, /Where: Pier 4\n[^]*\(1\):\n {2}• bo@two\.example\n/);
  const read = await ask('cal_get_event', { account_id, event_id });
  assert.match(JSON.stringify(read.output), /Pier 4.*bo@two\.example/);
  // Differs from the first event by its repeat rule alone, and is refused without a question to
  // answer.
  const repeated = await ask('cal_create_event', { account_id, event: { ...event, rrule: 'FREQ=DAILY' } });
  assert.match(String(repeated.error), /repeating events/);
  await decide('cal_delete_event', { event_id }, /Delete this event\?[^]*Where: Pier 4\n/);
  assert.equal((await ask('cal_get_event', { account_id, event_id })).success, false);
});

test('the kill switch and a sign-out end what is asked at this moment', async () => {
  const message_id = await messageOf('Ropes');
  const stopped = ask('mail_quarantine', { message_id });
  await application.untilAsked(/Message: Ropes/);
  const killSwitch = join(folder, 'profile', 'agent-kill-switch');
  // The mere presence of the file counts; it stays empty. It appears while the question is open,
  // so the Confirm that follows comes too late and the call must fail.
  writeFileSync(killSwitch, '');
  await answer('Confirm');
  assert.match(String((await stopped).error), /kill switch was turned on/);
  // Left in place, it would also stop the next call, which is meant to be ended by the sign-out.
  rmSync(killSwitch);

  void ask('mail_quarantine', { message_id });
  await application.untilAsked(/Message: Ropes/);
  await application.evaluate('tavren.auth.logout(false)');
  await until('the question is gone', () =>
    application.act({ do: 'dialogText' }).then(
      () => false,
      () => true,
    ),
  );
  await until('no line is open', () => cloud.surfaces.lineCount() === 0);
  // Neither call has moved the message, although the first one was confirmed.
  assert.ok((await onServer('INBOX')).includes('Ropes'));
});
