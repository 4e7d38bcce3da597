/** Stands before a calendar server, and does with requests what lines and servers do at times. */
import { createServer, request as ask } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer, text } from 'node:stream/consumers';
import type { CalendarServer, CalendarServers } from './calendarServers.ts';

/** A number is answered in the place of the server. What a function does happens before the server's answer arrives. */
export type CalendarFault =
  | 'loses the request'
  | 'loses the answer'
  | 'stops near the end'
  | 'names no file'
  | number
  | (() => Promise<unknown>);

export interface CalendarDoor {
  /** The calendar behind it. */
  calendarUrl: string;
  /** What came, such as "PUT meeting.ics". */
  requests: string[];
  /** What they asked for. */
  bodies: string[];
  /** Asked for each request, by the same name. */
  fault: (request: string) => CalendarFault | undefined;
  close(): void;
}

export async function openCalendarDoor(
  { certificates: { key, cert } }: CalendarServers,
  { url, calendarUrl }: CalendarServer,
): Promise<CalendarDoor> {
  const server = createServer({ key, cert }, (request, response) => {
    const { method, url: path = '', headers } = request;
    const name = `${method} ${decodeURIComponent(path.split('/').at(-1)!)}`;
    door.requests.push(name);
    const fault = door.fault(name);
    if (fault === 'loses the request') return void response.destroy();
    if (fault === 'names no file') return void response.writeHead(207).end('<multistatus xmlns="DAV:"/>');
    if (typeof fault === 'number') return void response.writeHead(fault).end();
    const behind = ask(new URL(path, url), { method, headers, rejectUnauthorized: false }, (answer) => {
      if (fault === 'loses the answer') return void answer.resume().once('end', () => response.destroy());
      response.writeHead(answer.statusCode!, answer.headers);
      if (fault === 'stops near the end') {
        void buffer(answer).then((whole) => response.write(whole.subarray(0, whole.length * 0.9)));
      } else if (typeof fault === 'function') {
        void buffer(answer).then(async (whole) => (await fault(), response.end(whole)));
      } else answer.pipe(response);
    });
    behind.on('error', () => response.destroy());
    request.pipe(behind);
    void text(request).then((body) => door.bodies.push(body));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  const door: CalendarDoor = {
    calendarUrl: calendarUrl.replace(url, `https://localhost:${port}/`),
    requests: [],
    bodies: [],
    fault: () => undefined,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  return door;
}
