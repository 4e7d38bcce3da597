/** What servers may do, and the two that can be had do not. */
import assert from 'node:assert/strict';
import type { RequestListener } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, test } from 'vitest';
import { type SecureSite, startSecureSite } from '../../tools/secureSite.ts';
import { isStrangeAnswer } from '../server/failures.ts';
import { createCalendarReader } from './caldavReader.ts';
import { openSite } from './site.ts';

/**
 * One site serves all tests, and each sets its own listener before it reads, so they can't run at
 * the same time.
 */
let site: SecureSite;

beforeAll(async () => {
  site = await startSecureSite();
});
afterAll(() => site.close());

const status = (code: number) => `<status>HTTP/1.1 ${code} So</status>`;
/**
 * An empty name stands for the calendar's own folder. With status 507 that is the sign of a list
 * cut short.
 */
const file = (name: string, content: string) => `<response><href>/calendar/${name}</href>${content}</response>`;
const version = (name: string, more = '') =>
  file(name, `<propstat><prop><getetag>"1"</getetag>${more}</prop>${status(200)}</propstat>`);
const event = (name: string) =>
  version(name, `<calendar-data><![CDATA[BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:${name}\n]]></calendar-data>`);

/** Answers each report, and a question for a folder, with the files that it tells. */
const answering =
  (tell: (question: string) => string | number | Promise<string>): RequestListener =>
  (request, response) =>
    void text(request).then(async (question) => {
      const answer = await tell(question);
      if (typeof answer === 'number') response.writeHead(answer).end();
      else response.writeHead(207).end(`<multistatus xmlns="DAV:">${answer}</multistatus>`);
    });
const askedFor = (question: string) => [...question.matchAll(/<href>\/calendar\/([^<]*)/g)].map(([, name]) => name!);

/**
 * Known files have the etag "0" while `version` gives "1", so each one that is told counts as
 * changed. A failure is returned along with what was handed on before it.
 */
async function read(since: string | null, known: string[] = []) {
  const calendar = `${site.url}calendar/`;
  const reader = createCalendarReader(openSite({ address: site.url }));
  const changes = reader.changes(calendar, since, new Map(known.map((name) => [calendar + name, '"0"'])));
  const changed: string[] = [];
  const gone: string[] = [];
  const nameOf = (url: string) => url.slice(calendar.length);
  try {
    for (;;) {
      const { done, value } = await changes.next();
      if (done) return { changed, gone, since: value };
      changed.push(...value.changed.map(({ url }) => nameOf(url)));
      gone.push(...value.gone.map(nameOf));
    }
  } catch (failure) {
    return { changed, gone, since: null, failure };
  }
}

test('changes that come in several answers are complete, and a file that fails now is asked for again', async () => {
  let isRepaired = false;
  site.listener = answering((question) => {
    // The 507 makes the reader go on with token 2. The next answer is not cut, so it stops there
    // and fetches `a`, `broken` and `b`. As `broken` fails, its url is kept below token 3 in the
    // returned `since`.
    if (question.includes('<sync-token>1<')) {
      return `${version('a')}${file('', status(507))}<sync-token>2</sync-token>`;
    }
    if (question.includes('<sync-token>2<')) {
      return `${version('broken')}${version('b')}${file('c', status(404))}<sync-token>3</sync-token>`;
    }
    if (question.includes('<sync-token>3<')) return '<sync-token>3</sync-token>';
    const give = (name: string) => (name === 'broken' && !isRepaired ? file(name, status(500)) : event(name));
    return askedFor(question).map(give).join('');
  });
  const first = await read('1', ['a', 'c']);
  assert.deepEqual([first.changed, first.gone], [['a', 'b'], ['c']]);
  isRepaired = true;
  // The server tells of no change since 3, so `broken` is asked for only because it was left over.
  const second = await read(first.since);
  assert.deepEqual([second.changed, second.since], [['broken'], '3']);
});

test('a server that lists only some events, or gives no texts along, is read in parts, two at a time', async () => {
  const names = Array.from({ length: 450 }, (_, index) => `event-${index}`);
  for (const refusal of [403, file('', status(507)), names.map((name) => version(name)).join('')]) {
    let running = 0;
    let most = 0;
    site.listener = answering(async (question) => {
      // The first two refusals send the reader on to the folder's list. The third, versions
      // without texts, already tells it what to fetch. Despite the cast, 403 stays a number and
      // becomes the status.
      if (question.includes('calendar-query')) return refusal as string;
      if (question.includes('propfind')) return names.map((name) => version(name)).join('');
      // 450 files make five parts, four of 100 and one of 50. The pause lets requests overlap, so
      // that `most` shows how many run at once.
      most = Math.max(most, ++running);
      await sleep(20);
      running--;
      return askedFor(question).map(event).join('');
    });
    const { changed, gone } = await read(null);
    assert.deepEqual([changed, gone, most], [names, [], 2]);
  }
});

test('a list that breaks off, or would fill the memory, deletes nothing', async () => {
  const attributes = Array.from({ length: 1000 }, (_, index) => `a${index}=""`).join(' ');
  const end = '</multistatus>';
  const deep = '<a>'.repeat(50_000) + '</a>'.repeat(50_000);
  // Each list names `a` but not `b`. The first lacks its end tag; the others have one but are too
  // deep or too full. Only a list read to its end may prove that `b` is gone.
  for (const more of ['', `${deep}${end}`, `<a ${attributes}/>${end}`, `${'&;'.repeat(200_000)}${end}`]) {
    site.listener = (_, response) =>
      void response.writeHead(207).end(`<multistatus xmlns="DAV:">${version('a')}${more}`);
    const { gone, failure } = await read(null, ['a', 'b']);
    assert.deepEqual([gone, isStrangeAnswer(failure)], [[], true], more.slice(0, 9));
  }
});

test('a server that always has more changes to tell is asked for all there is', async () => {
  let token = 1;
  // Each answer is cut and brings a new token, but names only `a`. The second adds nothing to the
  // one file counted so far, so the reader gives up on tokens and compares the whole list, which
  // has `b` and lacks `c`.
  site.listener = answering((question) =>
    question.includes('sync-collection')
      ? `${version('a')}${file('', status(507))}<sync-token>${++token}</sync-token>`
      : event('a') + event('b'),
  );
  const { changed, gone } = await read('1', ['a', 'c']);
  assert.deepEqual([changed, gone], [['a', 'b'], ['c']]);
});
