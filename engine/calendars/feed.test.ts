/*
 * Checks the feed source against a local https server, whose listener each test sets to serve,
 * change or refuse a feed. Small helpers build the feeds, and a reader plays the store: it lists,
 * drains the changes and keeps mark, state and known versions for its next read. The order of
 * reads therefore matters, as an expectation may rest on what earlier reads left behind.
 */
import assert from 'node:assert/strict';
import { afterAll, beforeAll, test } from 'vitest';
import { type SecureSite, startSecureSite } from '../../tools/secureSite.ts';
import { createFeedSource } from './feed.ts';

let site: SecureSite;

beforeAll(async () => {
  site = await startSecureSite();
});
afterAll(() => site.close());

const zone = (id: string) => `BEGIN:VTIMEZONE\nTZID:${id}\nBEGIN:STANDARD\nEND:STANDARD\nEND:VTIMEZONE\n`;
/**
 * Each call writes another DTSTAMP, which must not count as a change. The alarm has a UID of its
 * own behind that of the event, so the first UID has to name the file.
 */
const event = (uid: string, lines = '') =>
  `BEGIN:VEVENT\nDTSTAMP:${performance.now()}\n${lines}UID:${uid}\nBEGIN:VALARM\nUID:alarm\nEND:VALARM\nEND:VEVENT\n`;
const feedOf = (...parts: string[]) =>
  `BEGIN:VCALENDAR\nVERSION:2.0\n${parts.join('')}END:VCALENDAR\n`.replaceAll('\n', '\r\n');

/** Reads as the store does it, and answers what that changed. */
function createReader(address = site.url, credential = { username: '', password: '', auth_header: 'Bearer key' }) {
  const source = createFeedSource({ address, credential });
  const known = new Map<string, string>();
  const files = new Map<string, string>();
  let mark: string | null = null;
  let since: string | null = null;
  return {
    files,
    async read(): Promise<string[]> {
      const [calendar] = await source.list();
      if (calendar!.mark !== null && calendar!.mark === mark) return [];
      const told: string[] = [];
      const changes = source.changes(calendar!, since, known);
      // Stepped by hand because for await would drop the return value, which the next call has to
      // pass on as since.
      for (;;) {
        const { done, value } = await changes.next();
        if (done) {
          [mark, since] = [calendar!.mark, value];
          return told;
        }
        for (const { url, etag, ics } of value.changed) {
          told.push(`+${url}`);
          known.set(url, etag);
          files.set(url, ics);
        }
        for (const url of value.gone) {
          told.push(`-${url}`);
          known.delete(url);
        }
      }
    },
  };
}

test('a feed becomes one file for each event, and only what changes in it is told again', async () => {
  const meetings =
    event(
      'meet\n ing@x',
      'DTSTART;TZID=Europe/Berlin:20270105T080000\nRRULE:FREQ=DAILY\nSUMMARY:\u2028BEGIN:VEVENT\n',
    ) + event('meeting@x', 'RECURRENCE-ID;TZID="Europe/Berlin":20270106T080000\n');
  const all = () => feedOf(zone('Asia/Tokyo'), zone('Europe/Berlin'), meetings, event('b', 'SUMMARY:b\n'), event('c'));
  let feed = all();
  const asked: unknown[] = [];
  site.listener = ({ headers }, response) => {
    asked.push([headers.authorization, headers['if-none-match']]);
    if (headers['if-none-match'] === `"${feed.length}"`) response.writeHead(304).end();
    else response.writeHead(200, { etag: `"${feed.length}"` }).end(feed);
  };
  const { read, files } = createReader();
  assert.deepEqual(await read(), ['+feed:meeting%40x', '+feed:b', '+feed:c']);
  const series = files.get('feed:meeting%40x')!;
  // VEVENT shows up three times for two meetings: with the m flag, ^ also matches after U+2028, so
  // this pattern finds the one inside the summary, while the feed is split at line feeds alone.
  // Tokyo is missing because no time in this file names it.
  assert.equal(
    series.match(/(?<=^BEGIN:)V\w+|TZID:.*|RRULE|RECURRENCE-ID/gm)!.join(' '),
    'VCALENDAR VTIMEZONE TZID:Europe/Berlin VEVENT RRULE VEVENT VALARM VEVENT RECURRENCE-ID VALARM',
  );
  assert.deepEqual(await read(), []);
  assert.deepEqual(asked, [
    ['Bearer key', undefined],
    ['Bearer key', `"${feed.length}"`],
  ]);

  // The meetings only move, so their version stays. The listener takes the length of the feed for
  // its etag, so this feed must differ in length to be sent at all.
  feed = feedOf(zone('Europe/Berlin'), event('b', 'SUMMARY:new\n'), meetings);
  assert.deepEqual(await read(), ['+feed:b', '-feed:c']);
});

test('a long time zone that each of many events needs does not fill the memory', async () => {
  const long = zone('Long').replace('END:VTIMEZONE', `X-HISTORY:${'x'.repeat(1e6)}\nEND:VTIMEZONE`);
  // With the zone copied into each, all files together would have about five billion characters.
  // They are made one by one, and the first already exceeds the size of a part, so the first step
  // yields a single event.
  const events = Array.from({ length: 5000 }, (_, index) => event(`${index}`, 'DTSTART;TZID=Long:20270105T080000\n'));
  site.listener = (_, response) => void response.end(feedOf(long, ...events));
  const source = createFeedSource({ address: site.url, credential: { username: '', password: 'key' } });
  const [calendar] = await source.list();
  const { value } = await source.changes(calendar!, null, new Map()).next();
  assert.ok(typeof value === 'object' && value?.changed[0]?.ics.includes('X-HISTORY'));
});

test('what is no calendar, or not all of one, deletes nothing, and an empty one only when it stays empty', async () => {
  const whole = feedOf(event('a'), event('b'));
  let [status, feed] = [200, whole];
  site.listener = (_, response) => void response.writeHead(status).end(feed);
  const { read } = createReader();
  assert.equal((await read()).length, 2);
  const cut = [whole.slice(0, whole.indexOf('UID:b')), whole.slice(0, whole.indexOf('END:VCALENDAR')), ''];
  for (feed of [...cut, '<!doctype html><title>Sign in</title>']) await assert.rejects(read(), { kind: 'busy' }, feed);
  status = 401;
  await assert.rejects(read(), { kind: 'auth_required' });

  // An empty feed has a null mark, so the reader cannot skip it. The first empty look only returns
  // the state 'empty'; the whole feed then resets that to null, so it takes two more empty looks
  // until a and b go.
  [status, feed] = [200, feedOf()];
  assert.deepEqual(await read(), []);
  feed = whole;
  assert.deepEqual(await read(), []);
  feed = feedOf();
  assert.deepEqual(await read(), []);
  assert.deepEqual(await read(), ['-feed:a', '-feed:b']);
});

test('a public feed is asked for without a credential, and no failure tells its link', async () => {
  const asked: unknown[] = [];
  site.listener = ({ headers, url }, response) => {
    asked.push([headers.authorization, url]);
    response.writeHead(404).end();
  };
  // The reader still passes its key, but the mark in the address keeps it from being sent.
  // Fragments never go to a server, so the path arrives without it.
  const { read } = createReader(`${site.url}secret?key=1#tavren-public`);
  await assert.rejects(read(), (error: Error) => !/secret|key/.test(error.message));
  assert.deepEqual(asked, [[undefined, '/secret?key=1']]);
});
