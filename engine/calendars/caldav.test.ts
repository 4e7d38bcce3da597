/*
 * Runs the CalDAV source against two servers, Radicale and Xandikos, and in the last test against
 * a site with scripted answers. Changes by another program go through `ask`, past the source,
 * which must then tell of exactly those. The two servers are started once and shared, so what one
 * test leaves in a calendar is still there for the next. Requests are counted at the server, since
 * asking too often would not show in the results.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { type CalendarServer, type CalendarServers, startCalendarServers } from '../../tools/calendarServers.ts';
import { startSecureSite } from '../../tools/secureSite.ts';
import { type CaldavPlace, createCaldavSource } from './caldav.ts';
import type { ServedCalendar } from '../store/calendarTypes.ts';
import type { WritableSource } from './types.ts';

let servers: CalendarServers;

beforeAll(async () => {
  servers = await startCalendarServers(mkdtempSync(join(tmpdir(), 'caldav-')));
  servers.trustHere();
});
afterAll(() => servers.remove());

const both = (): [string, CalendarServer][] => [
  ['Radicale', servers.radicale],
  ['Xandikos', servers.xandikos],
];

const LOGIN = { logins: ['alice'], password: 'pw1' };
const sourceAt = (address: string) => createCaldavSource({ address, ...LOGIN });

/**
 * The ampersand and angle brackets in the summary have to survive the XML around them. Lines end
 * in CRLF, as iCalendar wants it.
 */
const fileOf = (uid: string, kind = 'VEVENT', more = '') =>
  `BEGIN:VCALENDAR
VERSION:2.0
PRODID:test
BEGIN:${kind}
UID:${uid}
DTSTAMP:20270101T000000Z
DTSTART:20270105T080000Z
SUMMARY:About ${uid} & <more>${more}
END:${kind}
END:VCALENDAR
`.replaceAll('\n', '\r\n');

/** What a source tells of a calendar, taken over into `known` as the store does it. */
async function changesOf(
  source: WritableSource,
  calendar: ServedCalendar,
  since: string | null,
  known: Map<string, string>,
) {
  const changed: string[] = [];
  const gone: string[] = [];
  const changes = source.changes(calendar, since, known);
  // Stepped by hand, because `for await` would drop what the generator returns, and that is the
  // `since` for the next reading.
  for (;;) {
    const { done, value } = await changes.next();
    if (done) return { changed: changed.sort(), gone: gone.sort(), since: value };
    for (const { url, etag, ics } of value.changed) {
      // The reader looks at this map again at the end of its list to find what is gone. A file
      // added here was in that list, so it is not taken for a deleted one.
      known.set(url, etag);
      changed.push(/SUMMARY:About (.*)/.exec(ics)![1]!);
    }
    for (const url of value.gone) {
      known.delete(url);
      gone.push(decodeURIComponent(url.split('/').at(-1)!));
    }
  }
}

/** Asks as any other program would. */
async function ask(method: string, url: string, body?: string, more: Record<string, string> = {}): Promise<number> {
  const headers = { authorization: `Basic ${btoa('alice:pw1')}`, 'content-type': 'text/calendar', ...more };
  const { status, body: answer } = await fetch(url, { method, headers, ...(body === undefined ? {} : { body }) });
  // An answer that is not read could hold on to its connection.
  await answer?.cancel();
  return status;
}

test('everything is read once, then only what changed, and nothing as long as nothing does', async () => {
  for (const [name, server] of both()) {
    // Names of files are up to whoever made them, and not everything in a calendar is an event.
    const names = {
      plain: 'plain.ics',
      odd: 'a@b+c&d %ü.ics',
      task: 'task.ics',
      ...(name === 'Radicale' ? { bare: 'bare' } : {}),
    };
    for (const [uid, file] of Object.entries(names)) {
      const kind = uid === 'task' ? 'VTODO' : 'VEVENT';
      const status = await ask('PUT', server.calendarUrl + encodeURIComponent(file), fileOf(uid, kind));
      assert.equal(status, 201, `${name} ${file}`);
    }
    const source = sourceAt(server.url);
    const [calendar] = await source.list();
    const known = new Map<string, string>();
    // With no token and nothing known, all events are asked for with their texts. The token
    // returned was noted by `list`, which therefore has to come first.
    const first = await changesOf(source, calendar!, null, known);
    const events = Object.keys(names).filter((uid) => uid !== 'task');
    assert.deepEqual(first.changed, events.map((uid) => `${uid} & <more>`).sort(), name);

    let before = server.requests().length;
    const [unchanged] = await source.list();
    // The home, its addresses and the word on invitations are known from the first listing, so a
    // second one costs a single request.
    assert.deepEqual([unchanged!.mark, server.requests().length - before], [calendar!.mark, 1], name);

    await ask('PUT', `${server.calendarUrl}plain.ics`, fileOf('plain', 'VEVENT', ' or less'));
    await ask('PUT', `${server.calendarUrl}new.ics`, fileOf('new'));
    await ask('DELETE', server.calendarUrl + encodeURIComponent(names.odd));
    const [later] = await source.list();
    assert.notEqual(later!.mark, calendar!.mark);
    before = server.requests().length;
    const news = await changesOf(source, later!, first.since, known);
    assert.deepEqual(news.changed, ['new & <more>', 'plain & <more> or less'], name);
    assert.deepEqual(news.gone, [names.odd], name);
    // One report names all three changes since the token, and one fetches the two files that still
    // exist. The deleted one needs no text.
    assert.equal(server.requests().length - before, 2, name);

    // A server forgets tokens, and one from before its last repair means nothing to it.
    await ask('DELETE', `${server.calendarUrl}new.ics`);
    // This token gets no changes, so the reader compares the server's versions with `known`. The
    // etags there are current, so nothing counts as changed and only the file just deleted is
    // missing.
    const compared = await changesOf(source, later!, 'http://radicale.org/ns/sync/none', known);
    assert.deepEqual([compared.changed, compared.gone], [[], ['new.ics']], name);
  }
});

test('a change is written over the version that it was made from, and over no other', async () => {
  for (const [name, server] of both()) {
    const source = sourceAt(server.calendarUrl);
    const url = `${server.calendarUrl}meeting.ics`;
    assert.equal(await source.read(url), null);
    // Without an etag the write demands that there is no file yet. The first makes it; the second
    // meets 412, which becomes false and not an error.
    assert.equal(await source.write(url, fileOf('meeting'), null), true);
    assert.equal(await source.write(url, fileOf('meeting'), null), false, name);
    const first = await source.read(url);
    // XML parsing turns CRLF into LF, so this shows that the reader puts the line ends back.
    assert.match(first!.ics, /^BEGIN:VCALENDAR\r\n[^]*SUMMARY:About meeting & <more>\r\n[^]*END:VCALENDAR\r\n$/);
    // This gives the file a new etag. The first one is stale from here on, so the next write and
    // the removal must fail.
    assert.equal(await source.write(url, fileOf('meeting', 'VEVENT', ' 2'), first!.etag), true);
    assert.equal(await source.write(url, fileOf('meeting', 'VEVENT', ' 3'), first!.etag), false);
    assert.equal(await source.remove(url, first!.etag), false);
    const second = await source.read(url);
    assert.match(second!.ics, / 2\r\n/);
    // The same event under another name. One of the servers says no within an answer that looks like a yes.
    const copy = source.write(`${server.calendarUrl}copy.ics`, fileOf('meeting'), null);
    await assert.rejects(copy, { kind: 'refused' }, name);
    assert.equal(await source.remove(url, second!.etag), true);
    // Removing what is already gone counts as done: 404 and 410 are foreseen, and only 412 gives
    // false.
    assert.equal(await source.remove(url, second!.etag), true);
    // For a write the same answers mean false, so that a change does not bring back a deleted
    // event.
    assert.equal(await source.write(url, fileOf('meeting'), second!.etag), false);
  }
});

test('any address on the server leads to all its calendars, that of a calendar to this one', async () => {
  for (const [name, server] of both()) {
    const home = new URL('..', server.calendarUrl).href;
    // Xandikos makes no calendars for tasks alone.
    for (const calendar of name === 'Radicale' ? ['team', 'tasks'] : ['team']) {
      const kind = calendar === 'team' ? 'VEVENT' : 'VTODO';
      const kinds = `<C:supported-calendar-component-set><C:comp name="${kind}"/></C:supported-calendar-component-set>`;
      const body = `<C:mkcalendar xmlns="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav"><set><prop>${kinds}</prop></set></C:mkcalendar>`;
      assert.equal(await ask('MKCALENDAR', `${home}${calendar}/`, body, { 'content-type': 'application/xml' }), 201);
    }
    const found: CaldavPlace[] = [];
    // The last address is a calendar itself, so it is listed alone, without the `team` beside it.
    for (const address of [server.url, `${server.url}alice`, `${server.url}alice/`, home, server.calendarUrl]) {
      // The first name does not open the server, so the source has to go on to the second, and
      // only that one may reach `onFound`.
      const source = createCaldavSource({
        address,
        logins: ['alice@localhost', 'alice'],
        password: 'pw1',
        onFound: (place) => void found.push(place),
      });
      const listed = new Map((await source.list()).map(({ url, isDefault }) => [url, isDefault]));
      const expected = new Map([[server.calendarUrl, true]]);
      if (address !== server.calendarUrl) expected.set(`${home}team/`, false);
      assert.deepEqual(listed, expected, `${name} ${address}`);
      assert.equal(source.sendsInvitations(), false);
    }
    assert.deepEqual(new Set(found.map(({ login }) => login)), new Set(['alice']));

    const before = server.requests().length;
    // With a place handed in, the search is skipped and only the home is listed. Other methods are
    // filtered out, because a new source may still ask with OPTIONS about invitations.
    await createCaldavSource({ address: server.url, ...LOGIN, place: found[0] }).list();
    const asked = server.requests().slice(before);
    assert.deepEqual(
      asked.filter((request) => request.startsWith('PROPFIND')),
      [`PROPFIND ${new URL(home).pathname}`],
    );
  }
});

test('what a server says of its calendars is heard: rights, the usual one, and who tells guests', async () => {
  const site = await startSecureSite();
  const status = '<status>HTTP/1.1 200 OK</status>';
  const folder = (path: string, properties: string) =>
    `<D:response><D:href>${path}</D:href><D:propstat><D:prop>${properties}</D:prop>${status}</D:propstat></D:response>`;
  const rights = (...names: string[]) =>
    `<D:current-user-privilege-set>${names.map((name) => `<D:privilege><D:${name}/></D:privilege>`).join('')}</D:current-user-privilege-set>`;
  const calendar = '<D:resourcetype><D:collection/><C:calendar/></D:resourcetype>';
  // It stands behind another server that speaks TLS for it, and does not know that.
  const own = site.url.replace('https', 'http');
  // The way leads from `/dav/` to the user's folder, then to the home with its calendars. Two of
  // the links on it lack the slash that these keys end in, so the source has to add it.
  const folders: Record<string, string> = {
    '/dav/': folder('/dav/', '<D:current-user-principal><D:href>/dav/me</D:href></D:current-user-principal>'),
    '/dav/me/': folder('/dav/me/', `<C:calendar-home-set><D:href>${own}home</D:href></C:calendar-home-set>`),
    '/home/': [
      folder(
        '/home/inbox/',
        '<C:schedule-default-calendar-URL><D:href>/home/team</D:href></C:schedule-default-calendar-URL>',
      ),
      folder('/home/default', calendar + rights('read', 'write')),
      folder('/home/holidays/', calendar + rights('read')),
      folder(`${own}home/team/`, calendar + rights('all') + '<S:getctag>7</S:getctag>'),
    ].join(''),
  };
  site.listener = (request, response) => {
    const answer = folders[request.url!];
    // The root answers with a page for people, so the search has to go on at the well-known
    // address and follow it to `/dav/`.
    if (request.url === '/.well-known/caldav') response.writeHead(301, { location: '/dav/' }).end();
    else if (!answer) response.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Welcome');
    else {
      response.writeHead(207, { dav: '1, calendar-access, calendar-auto-schedule' });
      // The namespace of `getctag` is made up, yet its 7 becomes the mark: properties are found by
      // their local names.
      response.end(
        `<D:multistatus xmlns:D="DAV:" xmlns:C="urn:ietf:params:xml:ns:caldav" xmlns:S="s">${answer}</D:multistatus>`,
      );
    }
  };
  const source = sourceAt(site.url);
  // Links that said http come back as https. The inbox is no calendar, but its link makes `team`
  // the usual one, ahead of the one merely named `default`. Without `getctag` or `sync-token` the
  // mark is null.
  assert.deepEqual(await source.list(), [
    { url: `${site.url}home/default/`, isDefault: false, isReadOnly: false, mark: null },
    { url: `${site.url}home/holidays/`, isDefault: false, isReadOnly: true, mark: null },
    { url: `${site.url}home/team/`, isDefault: true, isReadOnly: false, mark: '7' },
  ]);
  assert.equal(source.sendsInvitations(), true);
  site.close();
});
