/**
 * Stands before a calendar server that invites nobody, and does so in its place, as RFC 6638 has it: only who calls a meeting in
 * their own calendar has its guests invited.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer, request as ask } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import type { CalendarServer, CalendarServers } from './calendarServers.ts';

export interface SchedulingServer {
  calendarUrl: string;
  /** Who was invited so far, such as "bob@two.example to Lunch". */
  invited: string[];
  close(): void;
}

/** Of one line after another, however long they were. */
const valuesOf = (ics: string, name: string): string[] =>
  [...ics.matchAll(new RegExp(`^${name}(?:;[^:\\r\\n]*)?:(?:mailto:)?(.*?)\\r?$`, 'gim'))].map(([, value]) => value!);

/** `addresses` are those of the user whose calendars lie there, the usual one last. */
export async function startSchedulingServer(
  { certificates: { key, cert } }: CalendarServers,
  { url, calendarUrl }: CalendarServer,
  addresses: readonly string[],
): Promise<SchedulingServer> {
  /** Null for what such a server does not take. */
  function schedule(ics: string): string | null {
    const whole = ics.replaceAll(/\r?\n[ \t]/g, '');
    const organizers = new Set(valuesOf(whole, 'ORGANIZER'));
    if (organizers.size > 1) return null;
    const [organizer] = organizers;
    if (organizer === undefined || !addresses.includes(organizer)) return ics;
    const guests = new Set(valuesOf(whole, 'ATTENDEE'));
    for (const guest of guests) own.invited.push(`${guest} to ${valuesOf(whole, 'SUMMARY')[0]}`);
    // What became of it stands in the event, which so is another one than was sent.
    return whole.replaceAll(/^ATTENDEE/gm, 'ATTENDEE;SCHEDULE-STATUS=1.1');
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url: path = '', headers } = request;
    const sent = await text(request);
    const about = { dav: '1, 3, calendar-access, calendar-auto-schedule' };
    if (method === 'PROPFIND' && sent.includes('calendar-user-address-set')) {
      const links = addresses.map((address, at) => {
        const mark = at === addresses.length - 1 ? ' preferred="1"' : '';
        return `<href${mark}>mailto:${address}</href>`;
      });
      const set = `<C:calendar-user-address-set><href>${path}</href>${links.join('')}</C:calendar-user-address-set>`;
      const found = `<propstat><prop>${set}</prop><status>HTTP/1.1 200 OK</status></propstat>`;
      const all = `<multistatus xmlns="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav"><response><href>${path}</href>${found}</response></multistatus>`;
      return void response.writeHead(207, { ...about, 'content-type': 'text/xml' }).end(all);
    }
    const body = method === 'PUT' ? schedule(sent) : sent;
    if (body === null) return void response.writeHead(403).end();
    const { 'content-length': _, 'transfer-encoding': __, ...rest } = headers;
    const length = { 'content-length': String(Buffer.byteLength(body)) };
    const options = { method, headers: { ...rest, ...length }, rejectUnauthorized: false };
    const behind = ask(new URL(path, url), options, (heard) => {
      const { etag, ...told } = heard.headers;
      response.writeHead(heard.statusCode!, { ...told, ...(method !== 'PUT' && etag ? { etag } : {}), ...about });
      heard.pipe(response);
    });
    behind.on('error', () => response.destroy());
    behind.end(body);
  }
  const server = createServer({ key, cert }, (request, response) => void answer(request, response));
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  const own: SchedulingServer = {
    calendarUrl: calendarUrl.replace(url, `https://localhost:${port}/`),
    invited: [],
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  return own;
}
