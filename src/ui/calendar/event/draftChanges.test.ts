/*
 * Checks how composer fields move together when the start or the whole-day switch changes, and how
 * two people's edits are merged. The cases are laid over one evening event that ends at midnight,
 * just before Berlin's clocks go forward.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ComposerDraft } from './composerDraft.ts';
import { laidOverNewest, withAllDay, withStart } from './draftChanges.ts';

const BASE: ComposerDraft = {
  accountId: 'a',
  eventId: 'e',
  title: 'Crane',
  location: 'Quay 4',
  notes: 'Binder',
  startLocal: '2026-03-28T22:00',
  endLocal: '2026-03-29T00:00',
  allDay: false,
  attendeesText: 'Ada <ada@x.example>\nbob@x.example',
  etag: '1',
  zone: 'Europe/Berlin',
};

test('an event keeps its length on the clock when it is moved, also past the change of clocks and after a slip', () => {
  const moves: [start: string, end: string][] = [
    ['2026-03-29T01:30', '2026-03-29T03:30'],
    ['2026-04-02T22:00', '2026-04-03T00:00'],
    ['soon', BASE.endLocal],
  ];
  // From 01:30 to 03:30 only one hour really passes that night, but the clock shows two, and that
  // is what is kept.
  for (const [start, end] of moves) assert.equal(withStart(BASE, start).endLocal, end);
  const afterSlip = withStart(withStart(BASE, 'soon'), '2026-04-02T09:00');
  // The slip leaves the end in March, before the new start, so the event gets one hour.
  assert.equal(afterSlip.endLocal, '2026-04-02T10:00');
  const days = { ...BASE, allDay: true, startLocal: '2026-03-28', endLocal: '2026-03-30' };
  assert.equal(withStart(days, '2026-04-30').endLocal, '2026-05-02');
});

test('an evening until midnight is one whole day, and gets its hours back', () => {
  const wholeDay = withAllDay(BASE, true, BASE);
  assert.deepEqual([wholeDay.startLocal, wholeDay.endLocal], ['2026-03-28', '2026-03-28']);
  // Midnight put back on the 28th would precede 22:00, so the end moves on a day.
  const timed = withAllDay(wholeDay, false, BASE);
  assert.deepEqual([timed.startLocal, timed.endLocal], [BASE.startLocal, BASE.endLocal]);
});

test('what two people have changed is kept of both, and where they meet, each is told', () => {
  const mine = {
    ...BASE,
    title: 'Crane: load test',
    attendeesText: 'ada@x.example, cleo@x.example',
    notes: 'Red binder',
  };
  const newest = {
    ...BASE,
    etag: '2',
    location: 'Quay 5',
    startLocal: '2026-03-28T21:00',
    notes: 'No binder',
    attendeesText: `${BASE.attendeesText}\ndora@x.example`,
  };
  const { draft, disputed } = laidOverNewest(mine, BASE, newest);
  // Bob goes because `mine` dropped him; Dora and Cleo were each added by one side.
  assert.deepEqual(draft, {
    ...newest,
    title: 'Crane: load test',
    notes: 'Red binder',
    attendeesText: 'Ada <ada@x.example>\ndora@x.example\ncleo@x.example',
  });
  assert.deepEqual(disputed, ['notes']);
});
