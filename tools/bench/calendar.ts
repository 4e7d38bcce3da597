/** The calendar by keyboard in the real window, with 10,000 events. 300 of them are daily series that began ten years ago. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { sampleAccount, startSampleMailbox } from '../sampleMailbox.ts';
import { startSecureSite } from '../secureSite.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, type Figure } from './figure.ts';
import { buildHost } from './starts.ts';

const EVENTS = 10_000;
const SERIES = 300;
const YEARS = 10;
const MESSAGES = 1000;
const TIMES = 15;
/** As long as somebody looks before the next key. */
const LOOK_MS = 1000;

const HOUR_MS = 3_600_000;
const YEAR_MS = 365 * 24 * HOUR_MS;
const stamp = (ms: number) => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '');

/** Single events over twenty years, and meetings that take place each day. */
function calendarFile(): string {
  const firstMs = Date.now() - YEARS * YEAR_MS;
  const events = Array.from({ length: EVENTS }, (_, number) => {
    const isSeries = number < SERIES;
    const startMs = isSeries
      ? Math.floor(firstMs / (24 * HOUR_MS)) * 24 * HOUR_MS + (7 + (number % 24) / 2) * HOUR_MS
      : firstMs + ((number - SERIES) * 2 * YEARS * YEAR_MS) / EVENTS;
    return `BEGIN:VEVENT
UID:event-${number}@harbour.example
DTSTAMP:20250101T000000Z
DTSTART:${stamp(startMs)}
DTEND:${stamp(startMs + HOUR_MS / 2)}
SUMMARY:${isSeries ? 'Briefing' : 'Crossing'} ${number}
LOCATION:Pier ${number % 9}
${isSeries ? 'RRULE:FREQ=DAILY\n' : ''}END:VEVENT`;
  });
  return `BEGIN:VCALENDAR\nVERSION:2.0\nPRODID:-//Harbour//Bench//EN\n${events.join('\n')}\nEND:VCALENDAR\n`;
}

export async function benchCalendar(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const [mail, userData] = ['server', 'profile'].map((name) => mkdtempSync(join(tmpdir(), `tavren-calendar-${name}-`)));
  const [server, site] = await Promise.all([startSampleMailbox(mail!, MESSAGES), startSecureSite()]);
  const file = calendarFile();
  site.listener = (_, response) => void response.writeHead(200, { 'content-type': 'text/calendar' }).end(file);
  const authority = join(userData!, 'authority.pem');
  writeFileSync(authority, site.certificate);
  const among = { env: { ...process.env, NODE_EXTRA_CA_CERTS: authority } };
  const application = await Application.open({ userData: userData!, among }, host);
  try {
    await application.ready();
    await application.evaluate(`tavren.accounts.add(${JSON.stringify(sampleAccount(server))})`);
    const feed = { provider: 'proton', calendarUrl: `${site.url}#tavren-public`, email: 'ada@harbour.example' };
    const added = await application.evaluate<{ ok: boolean }>(
      `tavren.calendar.addAccount(${JSON.stringify({ ...feed, credential: 'public' })})`,
    );
    if (!added.ok) throw new Error(`the calendar was not added: ${JSON.stringify(added)}`);
    await application.settled();
    return await measure(new BenchedWindow(application));
  } finally {
    await application.quit();
    site.close();
    await server.remove();
    rmSync(userData!, { recursive: true, force: true });
  }
}

async function measure(window: BenchedWindow): Promise<Figure[]> {
  const { application } = window;
  await window.prepare();
  const times = { 'the agenda': [], 'a week': [], 'the next week': [], 'a month': [] } as Record<string, number[]>;
  const look = async (name: string, days: number, ...keys: string[]) => {
    const ms = await window.time('keydown', 'events', () => application.press(...keys), String(days));
    times[name]!.push(ms);
    await sleep(LOOK_MS);
  };
  for (let time = 0; time < TIMES; time++) {
    await look('the agenda', 1, 'Ctrl+4');
    await application.goTo('Agenda', 'Shift+Tab');
    await application.press('ArrowRight');
    await sleep(LOOK_MS);
    await look('a week', 7, 'ArrowRight');
    await application.goTo('Next', 'Shift+Tab');
    await look('the next week', 7, 'Enter');
    await application.goTo('Week');
    await look('a month', 28, 'ArrowRight');
    await application.press('Escape');
    await sleep(LOOK_MS);
  }
  return Object.entries(times).map(([name, ms]) =>
    figure(`from the key press to ${name} with 10,000 events (median of ${TIMES})`, percentile(ms, 0.5), 'ms', 50),
  );
}
