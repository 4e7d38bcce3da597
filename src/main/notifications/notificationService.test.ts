import assert from 'node:assert/strict';
import { mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import type { EngineEvent, EventOf } from '../../engine/events.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import type { NotificationOptions } from '../../runtime/desktop.ts';
import { MemoryStore } from '../settings/persistentStore.ts';
import { createViewPrefs } from '../settings/viewPrefs.ts';
import { NotificationPrefsStore } from './notificationPrefs.ts';
import { NotificationService, type NotificationServicePorts } from './notificationService.ts';
import { untilMutesAreKnown } from './untilMutesAreKnown.ts';
import { createFileWatermarkStore, WATERMARK_FILE_NAME } from './watermarkStore.ts';

// Bursts and the wait for mutes depend on time, which tests move on by hand.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const at = (hour: number, minute = 0) => new Date(Date.UTC(2030, 0, 7, hour, minute)).toISOString();

const thread = (thread_id: string, change: Partial<ThreadHeader> = {}) =>
  ({
    thread_id,
    account_id: 'a',
    subject: thread_id,
    snippet: null,
    participants: [],
    unread_count: 1,
    labels: ['inbox'],
    last_message_at: at(12),
    importance: 'normal',
    ...change,
  }) as ThreadHeader;

/**
 * Without `arrived`, everything added or updated counts as news. A test that means otherwise
 * passes the list, if need be an empty one.
 */
const delta = (change: Partial<EventOf<'delta'>>): EventOf<'delta'> => ({
  event: 'delta',
  account_id: 'a',
  added: [],
  updated: [],
  removed: [],
  ...change,
});

/**
 * Ports that a test passes replace the defaults, as they are spread last.
 */
function startService(ports: Partial<NotificationServicePorts> = {}) {
  const banners: NotificationOptions[] = [];
  const opened: string[] = [];
  let count = 0;
  const prefs = new NotificationPrefsStore(new MemoryStore());
  const service = new NotificationService({
    getPrefs: () => prefs.getAll(),
    notification: { isSupported: () => true, show: (banner) => void banners.push(banner) },
    badge: { setBadgeCount: (next) => void (count = next) },
    navigateFn: (threadId, accountId) => void opened.push(`${threadId} of ${accountId}`),
    openWindow: () => void opened.push('window'),
    ...ports,
  });
  const listeners = new Set<(event: EngineEvent) => void>();
  const engine = {
    onEvent(listener: (event: EngineEvent) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  return {
    service,
    prefs,
    banners,
    opened,
    engine,
    // Reaches only who listens by then, so attach the service first.
    say: (change: Partial<EventOf<'delta'>>) => listeners.forEach((listener) => listener(delta(change))),
    // A function, since the number itself would be copied as it stood at the start.
    count: () => count,
  };
}

test('a reminder is a banner as for new mail, and nobody is reminded who wants quiet', async () => {
  const { service, prefs, banners } = startService({ nowHour: () => 12 });
  const reminder = { title: 'Crane\ninspection', body: '10:00–11:00 · Office 3' };
  // Not awaited yet: the promise is settled by the click two lines below, and waiting here would
  // never end.
  const following = service.remind(reminder);
  assert.partialDeepStrictEqual(banners, [{ title: 'Crane inspection', body: reminder.body }]);
  banners[0]!.onClick?.();
  assert.equal(await following, true);
  // Preferences last from one round to the next, so the second patch turns `dndEnabled` off again.
  // Otherwise it would hide whether `notificationsEnabled` alone is enough.
  for (const quiet of [{ dndEnabled: true }, { dndEnabled: false, notificationsEnabled: false }]) {
    prefs.set(quiet);
    assert.equal(await service.remind(reminder), false);
  }
  assert.equal(banners.length, 1);
});

test('a burst shows three banners and one that counts the rest, and is heard once', () => {
  const { service, engine, say, banners, opened, count } = startService();
  service.attach(engine);
  const threads = Array.from({ length: 8 }, (_, index) => thread(`t${index}`));
  say({ added: threads.slice(0, 2) });
  // Two and six conversations in two events are still one burst: three banners, and 8 − 3 = 5 in
  // the one that counts.
  say({ added: threads.slice(2) });
  vi.advanceTimersByTime(5000);
  assert.deepEqual(
    banners.map(({ title, silent }) => [title, silent]),
    [
      ['t0', false],
      ['t1', true],
      ['t2', true],
      ['5 more new conversations', true],
    ],
  );
  // Clicks on the third banner and on the one that counts. The first leads to its conversation,
  // the other only to the window. The badge holds all eight, whether or not they had a banner of
  // their own.
  for (const { onClick } of banners.slice(2)) onClick?.();
  assert.deepEqual([opened, count()], [['t2 of a', 'window'], 8]);

  // The five seconds above have ended the burst, so this one gets its own banner and is heard
  // again.
  say({ added: [thread('later')] });
  assert.deepEqual([banners.at(-1)?.title, banners.at(-1)?.silent], ['later', false]);
});

test('mail that never stops coming is counted in between', () => {
  const { service, engine, say, banners } = startService();
  service.attach(engine);
  // One conversation a second for a minute must bring exactly two banners that count.
  for (let second = 0; second < 60; second++) {
    say({ added: [thread(`t${second}`)] });
    vi.advanceTimersByTime(1000);
  }
  assert.equal(banners.filter(({ title }) => title.endsWith('more new conversations')).length, 2);
});

test('the badge counts unread conversations that new mail has reached', () => {
  const muted: string[] = [];
  // A new array each time, because the service keeps a set for each array it has seen. If the same
  // array merely grew, the old set would go on answering.
  const { service, engine, say, count } = startService({ getMutedThreadIds: () => [...muted] });
  service.attach(engine);
  const counts: number[] = [];
  const note = (change: Partial<EventOf<'delta'>>) => {
    say(change);
    counts.push(count());
  };
  // 3: both added ones, and the known one that new mail has reached.
  note({ added: [thread('one'), thread('two')], updated: [thread('known')] });
  // Marked as unread, or read for the first time: no news, but one that counts goes on counting.
  note({ added: [thread('old')], updated: [thread('one'), thread('older')], arrived: [] });
  // One is read and one removed, which leaves `known`: 3 − 2 = 1.
  note({ updated: [thread('one', { unread_count: 0 })], removed: ['two'], arrived: [] });
  muted.push('known');
  // Muted by now, so it leaves the count although new mail has reached it.
  note({ updated: [thread('known')], arrived: ['known'] });
  note({ added: [thread('three')] });
  service.resetBadge();
  assert.deepEqual([...counts, count()], [3, 3, 1, 0, 1, 0]);
});

test('news waits for what the first page says of mutes, and no longer than a few seconds', () => {
  const viewPrefs = createViewPrefs();
  const { service, engine, say, banners } = startService({ getMutedThreadIds: viewPrefs.mutedThreadIds });
  service.attach(untilMutesAreKnown(engine, viewPrefs));
  // Empties the list as it reads, so each call gives only the banners since the last.
  const titles = () => banners.splice(0).map(({ title }) => title);
  say({ added: [thread('muted'), thread('heard')] });
  say({ account_id: 'b', added: [thread('of another', { account_id: 'b' })] });
  const before = titles();
  // Frees the news of mailbox `a` alone. Nobody ever speaks for `b`, so its news comes out when
  // the time is up.
  viewPrefs.take({ accountId: 'a', mutedThreadIds: ['muted'] });
  const known = titles();
  vi.advanceTimersByTime(10_000);
  assert.deepEqual([before, known, titles()], [[], ['heard'], ['of another']]);
});

test('of lists that only the cloud reads, what is newer than all before is news, once', () => {
  const folder = mkdtempSync(join(tmpdir(), 'arrivals-'));
  const start = () => {
    // Every start reads the same folder, so a second service finds the marks that the first has
    // left.
    const started = startService({ watermarkStore: createFileWatermarkStore(folder) });
    const list = (accountId: string, ...threads: ThreadHeader[]) => {
      started.service.handleReadThroughArrivals(accountId, threads);
      // Ends the burst, so that banners of one list do not count towards the next.
      vi.advanceTimersByTime(5000);
      return started.banners.splice(0).map(({ title }) => title);
    };
    return { ...started, list };
  };
  const old = thread('old', { last_message_at: at(10) });
  const first = start();
  // The first list of a mailbox only sets its mark, here 10:00. Otherwise all old mail would be
  // announced.
  assert.deepEqual(first.list('cloud', old), []);
  // All but `new` fail for a reason of their own. `sent` has a second label, but that is a mark
  // and no place, so sent mail is all it is.
  const more = [
    thread('new', { last_message_at: at(11), account_id: 'cloud' }),
    thread('older', { last_message_at: at(9) }),
    thread('spam', { last_message_at: at(11), labels: ['spam'] }),
    thread('sent', { last_message_at: at(11), labels: ['sent', { custom: 'IMPORTANT' }] }),
    thread('undated', { last_message_at: 'soon' }),
    thread('read elsewhere', { last_message_at: at(11), unread_count: 0 }),
  ];
  assert.deepEqual(first.list('cloud', old, ...more), ['new']);
  // The mark now stands at 11:00, so the same list brings nothing. For `other` it is a first list.
  assert.deepEqual([first.list('cloud', ...more), first.list('other', ...more), first.count()], [[], [], 1]);
  // An empty first list counts as seen too, so what follows it is news.
  assert.deepEqual([first.list('empty'), first.list('empty', thread('any'))], [[], ['any']]);

  const second = start();
  second.list('cloud', old);
  const later = [thread('10:30', { last_message_at: at(10, 30) }), thread('12:00', { last_message_at: at(12) })];
  // 10:30 is newer than the list just read but older than the stored 11:00. Without the file it
  // would be announced.
  assert.deepEqual(second.list('cloud', ...later), ['12:00']);
});

test('the file of arrivals: damaged entries count for nothing, others are kept, and it belongs to its owner', () => {
  const folder = mkdtempSync(join(tmpdir(), 'watermarks-'));
  const path = join(folder, WATERMARK_FILE_NAME);
  const log: string[] = [];
  const store = createFileWatermarkStore(folder, { log: (line) => void log.push(line) });
  // Readable by others at first, so that the check below shows that saving narrows the rights.
  writeFileSync(path, '{"a": -1, "b": "soon", "c": 7, "": 8}', { mode: 0o644 });
  assert.deepEqual(store.loadAll(), { c: 7 });
  store.save('d', 9);
  // Not a number, so it must leave no entry.
  store.save('e', Number.NaN);
  store.forget('c');
  // The mask drops the bits for the kind of file and leaves the rights.
  assert.deepEqual([store.loadAll(), statSync(path).mode & 0o777], [{ d: 9 }, 0o600]);
  writeFileSync(path, '{"d": 9');
  assert.deepEqual(store.loadAll(), {});
  // The folder would lie below a file and cannot be made. Saving must log that and not throw.
  createFileWatermarkStore(join(path, 'below'), { log: (line) => void log.push(line) }).save('a', 1);
  // Tied to the start of the text, so this failure must also be the first thing logged.
  assert.match(log.join(), /^\[notifications\] could not persist arrival watermark: /);
});

test('preferences: each stored field is judged alone, and a patch changes only what it names', () => {
  const settings = new MemoryStore();
  // `yes` is no boolean and falls back to false, 22.5 is rounded down to 22, 99 is held at 23, and
  // a list is no map of levels.
  settings.set('notifications', { dndEnabled: 'yes', quietStart: 22.5, quietEnd: 99, accountLevels: [] });
  const prefs = new NotificationPrefsStore(settings);
  const stored = {
    notificationsEnabled: true,
    soundEnabled: true,
    dndEnabled: false,
    quietStart: 22,
    quietEnd: 23,
    accountLevels: {},
  };
  assert.deepEqual(prefs.getAll(), stored);
  assert.deepEqual(prefs.set({ soundEnabled: false, other: 1 }), { ...stored, soundEnabled: false });
  prefs.setAccountLevel('a', 'none');
  assert.deepEqual(prefs.setAccountLevel('b', 'important').accountLevels, { a: 'none', b: 'important' });
  // `all` is the usual level, so the entry is removed and not stored.
  assert.deepEqual(prefs.setAccountLevel('a', 'all').accountLevels, { b: 'important' });
  // A patch that is no object names no field, so nothing is written.
  assert.deepEqual(prefs.set(null), { ...stored, soundEnabled: false, accountLevels: { b: 'important' } });
});
