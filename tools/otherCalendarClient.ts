/** The calendar of another program, `khal` with `vdirsyncer`: what somebody else sees on a calendar server, and changes there. */
import { execFile } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { CalendarServer, CalendarServers } from './calendarServers.ts';

const run = promisify(execFile);

export interface OtherCalendarClient {
  /** Takes what changed on the server, and brings it what changed here. */
  sync(): Promise<void>;
  /**
   * The events of these days in the order and the words of `khal`, such as "2027-01-05 08:00 - 2027-01-05 09:00 Meeting".
   * Times are in UTC.
   */
  list(from: string, days: number): Promise<string[]>;
  /** The files as they came from the server, by their names. */
  files(): Record<string, string>;
  /** Adds or changes a file here; `sync` brings it to the server. */
  write(name: string, ics: string): void;
  delete(name: string): void;
}

/** It is alice, and keeps the calendar that the server has from its start. */
export async function openOtherCalendarClient(
  folder: string,
  { certificates }: CalendarServers,
  { url }: CalendarServer,
): Promise<OtherCalendarClient> {
  const events = join(folder, 'events', 'calendar');
  mkdirSync(events, { recursive: true });
  const vdirsyncer = join(folder, 'vdirsyncer');
  const khal = join(folder, 'khal');
  writeFileSync(
    vdirsyncer,
    `[general]
status_path = "${join(folder, 'status')}"
[pair calendar]
a = "here"
b = "server"
collections = [["calendar", "calendar", "calendar"]]
conflict_resolution = "b wins"
[storage here]
type = "filesystem"
path = "${join(folder, 'events')}"
fileext = ".ics"
[storage server]
type = "caldav"
url = "${url}"
username = "alice"
password = "pw1"
verify = "${certificates.authorityFile}"
`,
  );
  writeFileSync(
    khal,
    `[calendars]
[[calendar]]
path = ${events}
[sqlite]
path = ${join(folder, 'khal.db')}
[locale]
local_timezone = UTC
default_timezone = UTC
timeformat = %H:%M
dateformat = %Y-%m-%d
longdateformat = %Y-%m-%d
datetimeformat = %Y-%m-%d %H:%M
longdatetimeformat = %Y-%m-%d %H:%M
[default]
default_calendar = calendar
`,
  );
  const env = { ...process.env, HOME: folder, LC_ALL: 'C.UTF-8' };
  await run('vdirsyncer', ['-c', vdirsyncer, 'discover', '--no-list'], { env });
  const files = () => readdirSync(events).filter((name) => name.endsWith('.ics'));
  return {
    async sync() {
      // Else it refuses to delete the last event.
      await run('vdirsyncer', ['-c', vdirsyncer, 'sync', '--force-delete', 'calendar/calendar'], { env });
    },
    async list(from, days) {
      const words = ['--format', '{start} - {end} {title}', '--day-format', ''];
      const { stdout } = await run('khal', ['-c', khal, 'list', ...words, from, `${days}d`], { env });
      return stdout.split('\n').filter(Boolean);
    },
    files: () => Object.fromEntries(files().map((name) => [name, readFileSync(join(events, name), 'utf8')])),
    write: (name, ics) => writeFileSync(join(events, name), ics),
    delete: (name) => rmSync(join(events, name)),
  };
}
