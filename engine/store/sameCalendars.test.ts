/*
 * Checks when the events of two calendars are listed once and when both stay. Each test opens a
 * store of its own in a temporary folder, fills it through `put` and reads it back through
 * `listed`, which gives sorted lines such as "own: crane". Which calendar shows depends on the
 * paths, event versions, write permission and read times given to `put`. Some tests depend on the
 * order of their calls, because the store gives earlier calendars lower ids and remembers the
 * pairs it has once found to be the same.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import { createCalendarStore } from './calendars.ts';
import { packTimes } from './calendarTimes.ts';
import { openStore } from './storeFile.ts';

const NOON = Date.UTC(2030, 0, 7, 12);
const HOUR_MS = 3_600_000;

/**
 * Does nothing until a store is open, so the hook below can run even if a test fails before that.
 * It holds one cleanup alone, so a test that opened two stores would leave the first one behind.
 */
let clean = () => {};
afterEach(() => clean());

function openCalendars() {
  const folder = mkdtempSync(join(tmpdir(), 'same-calendars-'));
  const { db } = openStore(join(folder, 'mail.db'), 'ab'.repeat(32));
  // The database is closed before its folder goes, because some systems refuse to delete a file
  // that is still open.
  clean = () => (db.close(), rmSync(folder, { recursive: true }));
  const store = createCalendarStore(db);
  /** Each event is told as its name and its version. */
  function put(accountId: string, path: string, events: string[], { mayWrite = true, readMs = NOON } = {}): void {
    const account = { account_id: accountId, provider: 'caldav' as const, email: null, display_name: null };
    store.accounts.save({ ...account, write_enabled: mayWrite }, '{}', null);
    // Accounts are read at the same moment unless a test says otherwise, so that neither is stale
    // and write permission alone decides between them.
    store.accounts.noteRead(accountId, readMs);
    // The host is the same for all accounts, so calendars differ by their path alone.
    const url = `https://cal.example/${path}/`;
    const [calendar] = store.saveCalendars(accountId, [{ url, isDefault: true, isReadOnly: false, mark: null }]);
    // One hour from noon for each event, so that the narrow window in `listed` meets all of them.
    const time = { content: 0, recurrence: '', startMs: NOON, endMs: NOON + HOUR_MS };
    const objects = events.map((event) => {
      // "crane 2" becomes the uid "crane" with the etag "2". Two copies count as the same event
      // only if both parts agree.
      const [uid, etag] = event.split(' ') as [string, string];
      const contentsJson = JSON.stringify([{ subject: uid, attendees: [] }]);
      const file = { uid, isSeries: false, zone: null, contentsJson, times: packTimes([time]) };
      // The address follows from the uid, so putting "crane 2" after "crane 1" into one calendar
      // is a new version of the same file and not a second event.
      return { calendar: calendar!, url: `${url}${uid}.ics`, etag, ics: '', file };
    });
    // The loop is there for its effect alone: it takes what `save` gives through to its end and
    // ignores the values.
    for (const _ of store.save(objects));
  }
  // Without an account it asks for all of them, which is where copies can be hidden. The window is
  // a single millisecond at noon, and sorting makes the result independent of the order in which
  // the store tells events that begin together.
  const listed = (accountId: string | null = null) =>
    store
      .list(accountId, NOON, NOON + 1, 100)
      .map(({ account_id, event_id }) => `${account_id}: ${event_id}`)
      .sort();
  return { store, put, listed };
}

test('a calendar that two accounts have is told once, by the one that can be changed and is up to date', () => {
  const { store, put, listed } = openCalendars();
  // Decoded, in lower case and cut at the "@", this path and the one of "own" both come to
  // dav/alice/work, so the two are compared. Only one of the names has a domain, so they may
  // belong to one user.
  put('whole', 'dav/alice%40x.example/work', ['crane 1', 'lunch 1'], { mayWrite: false });
  put('own', 'dav/Alice/work', ['crane 1', 'lunch 1']);
  // Both accounts are up to date, which counts 2, and "own" may be changed, which adds 1. So 3
  // stands against 2 and "whole" is left out. This call also makes the store remember the pair,
  // which the next steps need.
  assert.deepEqual(listed(), ['own: crane', 'own: lunch']);
  // Asked for by itself, an account still tells its own events: there is no other calendar beside
  // it that could show them.
  assert.deepEqual(listed('whole'), ['whole: crane', 'whole: lunch']);
  // Whichever hears first of a change.
  put('own', 'dav/Alice/work', ['crane 2', 'lunch 2']);
  // The versions now differ, 2 against 1, so a new comparison would find nothing in common. The
  // pair stays together because the first listing has already found it to be the same.
  assert.deepEqual(listed(), ['own: crane', 'own: lunch']);
  // An empty list of events removes nothing here. It only moves the read time of "whole" two hours
  // ahead, more than the one hour after which the other account counts as stale.
  put('whole', 'dav/alice%40x.example/work', [], { mayWrite: false, readMs: NOON + 2 * HOUR_MS });
  // Being up to date outweighs being writable: "whole" has 2, and "own" has only the 1 for its
  // write permission.
  assert.deepEqual(listed(), ['whole: crane', 'whole: lunch']);
  store.giveUpCalendars('whole');
  // "own" is as stale as before, but being stale hides a calendar only while a copy of it is there
  // to show instead.
  assert.deepEqual(listed(), ['own: crane', 'own: lunch']);
});

// The first pair differs in its paths and is never compared. The second has the same address, so
// only the events can keep it apart.
for (const { name, first, second } of [
  { name: 'those of two people', first: 'dav/alice/work', second: 'dav/bob/work' },
  { name: 'those that have one address for all users', first: 'caldav/31', second: 'caldav/31' },
]) {
  test(`other calendars stay apart, though the same meeting lies in both: ${name}`, () => {
    const { put, listed } = openCalendars();
    put('one', first, ['shared 1', 'dentist 1']);
    // The meeting has version 2 here and version 1 in the other calendar, so the two have no event
    // in common.
    put('two', second, ['shared 2', 'piano 1']);
    assert.equal(listed().length, 4);
  });
}

// The first pair is kept apart by its two different domains. In the second, one name has no domain
// and may be the same user, so the share of common events decides.
for (const { name, first, second } of [
  { name: 'of two addresses with one beginning', first: 'dav/info%40quay.example', second: 'dav/info@pier.example' },
  { name: 'that holds much more', first: 'dav/info', second: 'dav/info@pier.example' },
]) {
  test(`a meeting that lies in a new calendar too hides nothing of one ${name}`, () => {
    const { put, listed } = openCalendars();
    // This calendar has to come first. With equal merit the lower id is shown, and the later
    // calendar is measured against it: 1 of the 3 events of "old" is common, which is less than
    // half. The other way round it would be 1 of 1, and "new" would be hidden.
    put('new', first, ['shared 1']);
    put('old', second, ['shared 1', 'dentist 1', 'piano 1']);
    assert.deepEqual(listed(), ['new: shared', 'old: dentist', 'old: piano', 'old: shared']);
  });
}
