/** The calendar in the real window, by keyboard, against two servers that do much differently, beside another program. */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { accessibilityFaults } from '../tools/accessibility.ts';
import { Application } from '../tools/application.ts';
import { startCalendarServers, type CalendarServers } from '../tools/calendarServers.ts';
import { openOtherCalendarClient, type OtherCalendarClient } from '../tools/otherCalendarClient.ts';
import { enginePid } from '../tools/processes.ts';
import { startSchedulingServer } from '../tools/schedulingServer.ts';
import { until } from '../tools/until.ts';

/**
 * Fixed at 24 hours, which holds because the sums below are done on UTC days; a local day can be
 * 23 or 25 hours long.
 */
const DAY_MS = 86_400_000;
/** In three days, so that it is ahead whenever this runs. */
const DAY = new Date(Date.now() + 3 * DAY_MS).toISOString().slice(0, 10);
/**
 * Gives the iCalendar form of a date: 2030-01-31 becomes 20300131, to which SERIES adds T080000Z
 * for eight o'clock UTC.
 */
const compact = (day: string) => day.replaceAll('-', '');
/**
 * A date without a time is parsed as midnight UTC, so adding whole days and cutting the ISO string
 * gives the right date in whatever zone the tests run. With DAY at 2030-01-31, dayAfter(1) is
 * 2030-02-01.
 */
const dayAfter = (days: number) => new Date(Date.parse(DAY) + days * DAY_MS).toISOString().slice(0, 10);

/**
 * Three meetings of half an hour, at 08:00 UTC on DAY and the two days after it. Alice has not
 * answered yet, so there is a reply to give. The alarm, the URL and X-ROOM-KEY are looked up again
 * once both programs have written the event. The order of the lines matters too: the last test
 * cuts out what stands from DTSTART through RRULE and puts a single meeting in its place.
 */
const SERIES = `BEGIN:VCALENDAR
VERSION:2.0
PRODID:-//harbour.example//Planner//EN
BEGIN:VEVENT
UID:briefing@harbour.example
DTSTAMP:20260101T000000Z
DTSTART:${compact(DAY)}T080000Z
DURATION:PT30M
RRULE:FREQ=DAILY;COUNT=3
SUMMARY:Harbour briefing
URL:https://harbour.example/briefing
X-ROOM-KEY:17
ORGANIZER;CN=Mateusz:mailto:mateusz@harbour.example
ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:alice@harbour.example
ATTENDEE;PARTSTAT=ACCEPTED:mailto:mateusz@harbour.example
BEGIN:VALARM
ACTION:DISPLAY
DESCRIPTION:Briefing
TRIGGER:-PT5M
END:VALARM
END:VEVENT
END:VCALENDAR
`;

/**
 * New for each test, and home to the profile, the servers' data and the other program's data, so
 * that no test meets what another left behind.
 */
let folder: string;
let servers: CalendarServers;
let application: Application;
/**
 * Set by the tests that need a second program; elsewhere() may be called only after that.
 */
let other: OtherCalendarClient;

/**
 * Called again after a quit it finds the same profile, which is how the tests look at what a
 * restart keeps. The servers must have been started before, as their environment is handed on.
 * With UTC as the zone, a time typed in the window is the same time in the other program's list.
 */
async function open(zone = 'UTC'): Promise<void> {
  application = await Application.open({
    userData: join(folder, 'profile'),
    among: { env: { ...servers.environment, TZ: zone, LC_ALL: 'en_GB.UTF-8' } },
  });
  // The program is already held in the variable by now, so afterEach can quit it even if it never
  // becomes ready.
  await application.ready();
}

/**
 * Text of an expression for the window. With a calendar alone there is no mailbox, and so no list
 * of mail to wait for.
 */
const HAS_NO_MAILBOX = `document.body.innerText.includes('No mailbox connected yet')`;

/**
 * The calendar counts as open once its first button can be pressed. While there is no button yet,
 * the comparison is of undefined with false, which fails, and the waiting goes on.
 */
async function openCalendar(): Promise<void> {
  // No key leads there before the window knows its mailboxes.
  await application.until(`!!document.querySelector('[role=listbox]') || ${HAS_NO_MAILBOX}`);
  await application.press('Ctrl+4');
  await application.until(`document.querySelector('.calendar button')?.disabled === false`);
}

// The order counts: the servers keep their data in the folder, and open() reads their environment.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'calendar-journey-'));
  servers = await startCalendarServers(join(folder, 'servers'));
  await open();
});
// The program goes first, since its profile lies in the folder that is deleted last. The question
// marks cover a set-up that failed before there was a program or a server.
afterEach(async () => {
  await application?.quit();
  await servers?.remove();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Expects the window to be open with no dialog in the way, and leaves it with the settings closed.
 * Escape waits for “Synced”, so callers start with a calendar that has been read once.
 */
async function connect(address: string): Promise<void> {
  await application.press('Ctrl+,');
  await application.untilFocusOn('Appearance');
  await application.goTo('Accounts', 'ArrowDown');
  await application.goTo('Add a calendar');
  await application.press('Enter');
  await application.goTo('Email');
  await application.type('alice@harbour.example');
  await application.goTo('CalDAV server');
  await application.type(address);
  await application.goTo('App password / bearer');
  await application.type('pw1');
  await application.goTo('Allow changes to this calendar');
  // Switches the permission on; the tests that follow create, change and delete events through
  // this account.
  await application.press('Space');
  await application.goTo('Add calendar');
  await application.press('Enter');
  await application.untilShown('Synced');
  await application.press('Escape');
}

/**
 * The pattern keeps a question that was not expected from being answered by mistake. The text of
 * the question is returned, so that a caller can also check what the user was told before
 * agreeing.
 */
async function say(question: RegExp, button: string): Promise<string> {
  const asked = await application.untilAsked(question);
  await application.act({ do: 'answerDialog', button });
  return asked;
}

/** What the other program sees of these days. */
async function elsewhere(days = 14): Promise<string[]> {
  // Without this the list could show the state of an earlier sync, and a change that never reached
  // the server would go unnoticed, or one that did would seem lost.
  await other.sync();
  return other.list(DAY, days);
}

// Both tests run once against each server; the name in the title tells which of them failed.
for (const name of ['radicale', 'xandikos'] as const) {
  test(`${name}: an event is entered, changed and deleted by keyboard, another program sees each, and all outlives a kill without a network`, async () => {
    const server = servers[name];
    other = await openOtherCalendarClient(join(folder, 'other'), servers, server);
    await connect(server.url);

    // A scroll may be over before anybody looks, so it leaves a mark in the window's title, which
    // is read further down. The void keeps the function itself from becoming the result of the
    // expression.
    await application.evaluate(`void (document.querySelector('#root').onscroll = () => (document.title = 'jumped'))`);
    // In a hurry: nothing of the calendar is read yet.
    await application.press('Ctrl+4', 'n');
    await application.untilFocusOn('Event title');
    // Semicolon and comma have a meaning of their own in iCalendar text and must be escaped there,
    // and the umlaut and ß need more than ASCII. The other program has to list the title just as
    // it is typed here.
    await application.type('Crane; inspection, Größe');
    await application.goTo('Starts');
    // No end is entered. The list below expects 11:00, so an event lasts an hour unless told
    // otherwise.
    await application.type(`${DAY} 10:00`);
    await application.press('Enter');
    const asked = await say(/Create this event\?/, 'Create');
    // In this pattern [^] stands for any character, line breaks too, so title and time may be on
    // different lines of the question.
    assert.match(asked, /Crane; inspection, Größe[^]*10:00/);
    await application.until(`!!document.querySelector('[aria-label^="Event detail: Crane"]')`);
    // The focus has to land on the new event in the agenda, or the keyboard user would have to
    // look for it before going on.
    await application.until(`document.activeElement.matches('.agenda-event[aria-label^="Crane"]')`);
    assert.notEqual(
      await application.evaluate(`document.title`),
      'jumped',
      'the page stays where it is as a view opens',
    );
    // The whole list is compared, so an event that was written twice would fail here as well.
    assert.deepEqual(await elsewhere(), [`${DAY} 10:00 - ${DAY} 11:00 Crane; inspection, Größe`]);

    await application.goTo('Edit');
    await application.press('Enter');
    await application.untilFocusOn('Event title');
    await application.goTo('Starts');
    // Two presses take the start from 10:00 to 10:30, a quarter of an hour each. The end moves
    // along, from 11:00 to 11:30, so the length stays.
    await application.press('ArrowUp', 'ArrowUp', 'Enter');
    await say(/Update this event\?/, 'Update');
    await application.until(`document.querySelector('.event-detail')?.innerText.includes('10:30')`);
    assert.deepEqual(await elsewhere(), [`${DAY} 10:30 - ${DAY} 11:30 Crane; inspection, Größe`]);

    // The program dies, the network goes: what was read is there.
    process.kill(enginePid(join(folder, 'profile'))!, 'SIGKILL');
    // The engine has been killed with a signal that no process can catch, so it could write
    // nothing on its way out; this ends the rest of the program.
    await application.quit();
    // Both servers are down before the next start, so the title that is awaited then can come only
    // from the profile.
    await servers.stop();
    await open();
    await openCalendar();
    await application.untilShown('Crane; inspection');
    // Needed again before the deletion, which has to reach the server for the other program to see
    // it.
    await servers.start();

    await application.press('Enter');
    await application.until(`!!document.querySelector('.event-detail')`);
    await application.goTo('Delete');
    await application.press('Enter');
    await application.untilShown('This cannot be undone from Tavren.');
    // The second of three steps: the button in the event's detail leads to a warning in the
    // window, the button there to a question in a dialog, and only that answer deletes.
    await application.goTo('Delete');
    await application.press('Enter');
    await say(/Delete this event\?/, 'Delete');
    await application.untilShown('Nothing scheduled.');
    assert.deepEqual(await elsewhere(), []);
  });

  test(`${name}: of a series one meeting is moved and one declined, while another program changes it too: nothing of either is lost`, async () => {
    const server = servers[name];
    other = await openOtherCalendarClient(join(folder, 'other'), servers, server);
    await other.sync();
    // The series arrives through the other program and is synced before the account is connected,
    // so the first reading of the calendar already finds it.
    other.write('series.ics', SERIES);
    await other.sync();
    await connect(server.url);
    await openCalendar();
    await application.untilShown('Harbour briefing');

    // The first meeting has the keyboard's cursor.
    await application.until(`document.activeElement.innerText.includes('Harbour briefing')`);
    await application.press('Enter');
    await application.until(`!!document.querySelector('.event-detail')`);
    // The reply and the move further down are both made on the meeting that has the focus, the
    // first one.
    await application.goTo('Decline');
    await application.press('Enter');
    await say(/Reply “decline” to this invitation\?/, 'Reply');
    await application.until(`document.querySelector('.event-detail')?.innerText.includes('declined')`);

    await application.goTo('Edit');
    await application.press('Enter');
    await application.untilFocusOn('Event title');
    await application.goTo('Starts');
    // The start now stands at 08:30 but is not saved. The other program writes its change while
    // the form is still open, so that the save has to run into it.
    await application.press('ArrowUp', 'ArrowUp');
    await other.sync();
    const [file, text] = Object.entries(other.files())[0]!;
    // iCalendar breaks long lines and starts the continuation with a space or a tab. The pieces
    // are joined before the search, as the break may fall in the middle of PARTSTAT=DECLINED.
    assert.match(text.replace(/\r?\n[ \t]/g, ''), /PARTSTAT=DECLINED/);
    other.write(file, text.replace('SUMMARY:Harbour briefing', 'SUMMARY:Harbour briefing in Office 3'));
    await other.sync();

    await application.press('Enter');
    await say(/Update this event\?/, 'Update');
    // The save does not write over the other program's change. The form stays open with the new
    // title, which nobody had touched here, and with the start that was moved here. A second save
    // then writes both.
    await application.untilShown('Somebody else has changed this event');
    assert.equal(
      await application.evaluate(`document.querySelector('[aria-label="Event title"]').value`),
      'Harbour briefing in Office 3',
    );
    await application.goTo('Save');
    await application.press('Enter');
    await say(/Update this event\?/, 'Update');
    await application.until(`!document.querySelector('.event-composer')`);

    const title = 'Harbour briefing in Office 3';
    // Only the first meeting moves to 08:30; those of the next two days stay at 08:00. The new
    // title holds for all three.
    assert.deepEqual(await elsewhere(), [
      `${DAY} 08:30 - ${DAY} 09:00 ${title}`,
      ...[1, 2].map((days) => `${dayAfter(days)} 08:00 - ${dayAfter(days)} 08:30 ${title}`),
    ]);
    const [kept] = Object.values(other.files());
    // These lines came from the other program and have to survive being written back by this one.
    for (const line of ['BEGIN:VALARM', 'X-ROOM-KEY:17', 'URL:https://harbour.example/briefing'])
      assert.ok(kept!.includes(line));
  });
}

test('the next week is planned by keyboard, and no view keeps out who can’t see it', async () => {
  await connect(servers.radicale.url);
  await openCalendar();
  await application.goTo('Agenda');
  // The views stand in the order Agenda, Day, Week, Month, so two steps to the right lead from the
  // agenda to the week.
  await application.press('ArrowRight', 'ArrowRight');
  await application.goTo('Next');
  await application.press('Enter');
  // Kept as text, so that the same expression can be evaluated anew after each event is created.
  const period = `document.querySelector('.calendar-period').innerText`;
  const nextWeek = await application.evaluate<string>(period);
  // The user's system is British, whatever languages its browser brings.
  assert.match(nextWeek, /^\d/);
  for (const title of ['Crane', 'Choir', 'Regatta']) {
    await application.press('n');
    await application.untilFocusOn('Event title');
    await application.type(title);
    await application.press('Enter');
    await say(/Create this event\?/, 'Create');
    await application.until(`!!document.querySelector('.hours-of-day [data-selected][aria-label^="${title}"]')`);
    // Creating an event must not lead back to the current week: the period shown is still the next
    // one.
    assert.equal(await application.evaluate(period), nextWeek);
  }
  await application.press('Escape');
  for (const name of ['Agenda', 'Day', 'Week', 'Month']) {
    await application.evaluate(
      `[...document.querySelectorAll('.calendar [role=tab]')].find(({ innerText }) => innerText === '${name}').click()`,
    );
    // Wait for an event, or the check might run on a view that has not been filled yet and find no
    // fault in it.
    await application.until(`!!document.querySelector('.calendar [data-event]')`);
    assert.deepEqual(await accessibilityFaults(application), [], name);
  }
});

test('an event waits while a mail link is followed, and its guests are invited by the owner of the calendar', async () => {
  const [usual, office] = ['alice@harbour.example', 'alice@office.example'];
  // The office address is handed over first, yet the organizer has to be the usual one at the end,
  // which is the address that connect() types.
  const scheduling = await startSchedulingServer(servers, servers.radicale, [office, usual]);
  await connect(scheduling.calendarUrl);
  await application.press('Ctrl+4', 'n');
  await application.untilFocusOn('Event title');
  await application.type('Regatta');
  await application.goTo('Attendees');
  await application.type('bob@two.example');

  // The program that is open already takes it over.
  const among = { env: servers.environment };
  const argv = ['mailto:cid@two.example'];
  // A second start with the same profile hands its mail link to the running program and ends with
  // code 0. The helper reports a program that ended as an error, so the rejection is what is
  // expected here.
  await assert.rejects(Application.open({ userData: join(folder, 'profile'), argv, among }), /ended \(0\)/);
  await application.until(`!document.querySelector('.calendar')`);
  await application.press('Ctrl+Q');
  // The event under way is named before quitting, and “Cancel” keeps the program open with it.
  await say(/“Regatta” has not been saved/, 'Cancel');
  await openCalendar();
  await application.act({ do: 'click', selector: '[aria-label="Unsaved events"] button' });
  await application.untilFocusOn('Event title');
  await application.press('Enter');
  const asked = await say(/Create this event\?/, 'Create');
  assert.match(asked, /Regatta[^]*Invitations go to \(1\): bob@two.example/);
  // Waits until the detail has text, and returns that text for the checks below.
  const details = await application.until<string>(`document.querySelector('.event-detail')?.innerText`);
  assert.match(details, /alice@harbour\.example\s*Organizer/);
  // The user's own event must not offer the user a reply to it.
  assert.doesNotMatch(details, /Accept/);
  assert.deepEqual(scheduling.invited, ['bob@two.example to Regatta']);
  // This goes as far as the warning about the guests; the deletion is not confirmed.
  await application.goTo('Delete');
  await application.press('Enter');
  await application.untilShown('Its guests will be told.');
  scheduling.close();
});

test('a meeting in two accounts is announced once, again after a restart, and follows its organiser; its links open', async () => {
  other = await openOtherCalendarClient(join(folder, 'other'), servers, servers.radicale);
  const meeting = (minutesAhead: number) => {
    // Strips dashes, colons and fractions of a second: 2030-01-02T03:04:05.678Z becomes
    // 20300102T030405Z.
    const start = new Date(Date.now() + minutesAhead * 60_000).toISOString().replace(/[-:]|\.\d+/g, '');
    const [first, last] = SERIES.split(/DTSTART[^]*RRULE.*\n/) as [string, string];
    // What stands before the @ in a URL is a user name, so the second link leads to evil.example,
    // however much it looks like the harbour's.
    const links = 'LOCATION:https://meet.example/17\nDESCRIPTION:https://harbour.example@evil.example/ first\n';
    return `${first}DTSTART:${start}\nDURATION:PT30M\n${links}${last}`;
  };
  await other.sync();
  other.write('meeting.ics', meeting(9));
  await other.sync();
  const { url, calendarUrl } = servers.radicale;
  // Both entries mean the same calendar, but the second spells the address with %61 for the letter
  // a and signs in with another user name. Comparing the texts alone would take them for two
  // calendars and announce the meeting twice.
  for (const [address, username] of [
    [url, 'alice'],
    [calendarUrl.replace('alice', '%61lice'), 'alice@harbour.example'],
  ]) {
    const account = { provider: 'caldav', calendarUrl: address, username, password: 'pw1' };
    const added = `tavren.calendar.addAccount(${JSON.stringify({ ...account, email: 'alice@harbour.example' })})`;
    assert.partialDeepStrictEqual(await application.evaluate(added), { ok: true });
  }
  const opened = join(folder, 'opened');
  mkdirSync(join(folder, 'bin'));
  // Linux desktops open links with xdg-open. This one comes first in the PATH and writes down what
  // it is asked to open.
  writeFileSync(join(folder, 'bin', 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 });
  // Takes effect with the next start, as the program gets its environment when it is opened; the
  // loop below restarts it.
  servers.environment['PATH'] = `${join(folder, 'bin')}:${process.env['PATH']}`;
  const reminders = `[...document.querySelectorAll('.tavren-toast')].filter(({ innerText }) => innerText.includes('briefing'))`;
  for (const _ of ['first', 'second']) {
    await application.quit();
    await open();
    await application.untilShown('Harbour briefing');
    assert.equal(await application.evaluate(`${reminders}.length`), 1);
  }

  // It is put off, and nobody here has heard of that yet.
  other.write('meeting.ics', meeting(3 * 24 * 60));
  await other.sync();
  await application.act({ do: 'click', selector: '.tavren-toast button' });
  const weekday = new Date(Date.parse(DAY)).toLocaleDateString('en-GB', { weekday: 'long', timeZone: 'UTC' });
  await application.until(`document.querySelector('.event-detail')?.innerText.includes('${weekday}')`);
  // The meeting is now three days ahead, so the old announcement has to go.
  assert.equal(await application.evaluate(`${reminders}.length`), 0);

  await application.goTo('https://harbour.example@evil.example/');
  await application.untilShown('URL hides the real host');
  // Takes the first link of the detail, the place of the meeting. The file must then hold this one
  // line: the link that was merely reached by keyboard has not been opened.
  await application.act({ do: 'click', selector: '.event-detail dd a' });
  await until('the browser has it', () => existsSync(opened));
  assert.equal(readFileSync(opened, 'utf8'), 'https://meet.example/17\n');
});
