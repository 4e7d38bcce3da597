/*
 * Checks how events are spread over days, set side by side within the hours, and stacked in the
 * cells of a week. Platform records become display events, groupEventsByDay sorts them into days,
 * and those days go on to blocksOfDay, cellsOfWeek or bandsOf. Results are reduced to titles,
 * hours and counts, so that whole lists can be compared.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { bandsOf, blocksOfDay, groupEventsByDay } from './arrangement.ts';
import { platformToDisplayEvent } from './calendarData.ts';
import { weekDayKeys } from './calendarModel.ts';
import { cellsOfWeek } from './monthCells.ts';
import type { DisplayEvent } from './types.ts';

/**
 * A start without a clock time means whole days, and then the end is the first date not covered:
 * 2026-11-04 to 2026-11-05 is one day.
 */
const event = (title: string, startTime: string, endTime: string): DisplayEvent =>
  platformToDisplayEvent({
    eventId: title,
    account: 'a',
    provider: 'caldav',
    title,
    location: null,
    organizer: null,
    startTime,
    endTime,
    isAllDay: !startTime.includes('T'),
  });
/** On Wednesday, 4 November 2026 */
const at = (title: string, from: string, until: string) =>
  event(title, `2026-11-04T${from}:00Z`, `2026-11-04T${until}:00Z`);
const WEEK = weekDayKeys('2026-11-04');

test('every event stands on each day that it touches, and whole days are the same dates in every zone', () => {
  const events = [
    event('late', '2026-11-04T22:30:00Z', '2026-11-05T01:00:00Z'),
    event('to midnight', '2026-11-03T20:00:00Z', '2026-11-04T00:00:00Z'),
    event('ten years', '2020-01-01', '2030-01-01'),
    event('a day', '2026-11-04', '2026-11-05'),
    event('no time', '2026-11-04T09:00:00Z', '2026-11-04T09:00:00Z'),
    event('ends before it begins', '2026-11-04T10:00:00Z', '2026-11-03T10:00:00Z'),
    event('never', 'soon', 'later'),
  ];
  const shown = (zone: string) =>
    groupEventsByDay(events, ['2026-11-03', '2026-11-04', '2026-11-05'], zone).map(({ events: ofDay }) =>
      ofDay.map(({ event: { title } }) => title).join(', '),
    );
  // What ends at 00:00 on the 4th stays on the 3rd, since ceil(1) - 1 gives index 0. 'never' has
  // no readable time and is dropped.
  assert.deepEqual(shown('UTC'), [
    'ten years, to midnight',
    'ten years, a day, no time, ends before it begins, late',
    'ten years, late',
  ]);
  // Nine hours on, 'to midnight' runs from 05:00 to 09:00 on the 4th.
  assert.deepEqual(shown('Asia/Tokyo'), [
    'ten years',
    'ten years, a day, to midnight, no time, ends before it begins',
    'ten years, late',
  ]);
});

const LIMITS = { most: 3, crowded: 2 };

test('what overlaps shares the width, and what finds no room is counted', () => {
  const day = (...events: DisplayEvent[]) => groupEventsByDay(events, ['2026-11-04'], 'UTC')[0]!;
  const shown = (blocks: ReturnType<typeof blocksOfDay>) =>
    blocks.map(({ placed, count, fromHour, hours, lane, width, lanes }) => [
      placed?.event.title ?? `+${count}`,
      `${fromHour}+${hours}`,
      `${lane}-${lane + width}/${lanes}`,
    ]);
  // d takes lane 1, free since b ended at 9:30, and widens over lane 2 because c is drawn only
  // until 9:30. e begins just as the group ends at 12, so it opens a new one with a single lane.
  assert.deepEqual(
    shown(
      blocksOfDay(
        day(
          at('a', '09:00', '11:00'),
          at('b', '09:00', '09:30'),
          at('c', '09:00', '09:05'),
          at('d', '10:00', '12:00'),
          at('e', '12:00', '12:00'),
        ),
        LIMITS,
      ),
    ),
    [
      ['a', '9+2', '0-1/3'],
      ['b', '9+0.5', '1-2/3'],
      ['c', '9+0.5', '2-3/3'],
      ['d', '10+2', '1-3/3'],
      ['e', '12+0.5', '0-1/1'],
    ],
  );
  const meetings = Array.from({ length: 300 }, (_, number) => at(`m${number}`, '09:00', '10:00'));
  // 300 lanes exceed `most`, so two are drawn: one for m0, one to count the other 299. 'last' is
  // moved back to 23:30, so that its half hour ends within the day.
  assert.deepEqual(shown(blocksOfDay(day(...meetings, at('last', '23:59', '23:59')), LIMITS)), [
    ['m0', '9+1', '0-1/2'],
    ['+299', '9+1', '1-2/2'],
    ['last', '23.5+0.5', '0-1/1'],
  ]);
});

test('a month keeps what lasts several days in one row, and counts what has no room', () => {
  const days = groupEventsByDay(
    [
      event('Leeds', '2026-11-03', '2026-11-05'),
      event('fair', '2026-11-04', '2026-11-06'),
      at('one', '09:00', '10:00'),
      at('two', '10:00', '11:00'),
      at('three', '11:00', '12:00'),
      event('alone', '2026-11-05T09:00:00Z', '2026-11-05T10:00:00Z'),
      ...Array.from({ length: 40 }, (_, number) => event(`whole ${number}`, '2026-11-07', '2026-11-08')),
    ],
    WEEK,
    'UTC',
  );
  // Wednesday's five events become three chips and a count of two. On Thursday 'alone' fills the
  // row that Leeds has left, while fair keeps its second row.
  assert.deepEqual(
    cellsOfWeek(days, 4).map(({ rows, moreCount }) => [
      rows.map((chip) => chip && `${chip.placed.event.title} ${chip.nameDays}`).join(', '),
      moreCount,
    ]),
    [
      ['', 0],
      ['Leeds 2', 0],
      ['Leeds 0, fair 2, one 1', 2],
      ['alone 1, fair 0', 0],
      ['', 0],
      ['whole 0 1, whole 1 1, whole 2 1', 37],
      ['', 0],
    ],
  );
  // Leeds and fair are over by Saturday, so all nine rows are free for its 40 whole days: 2 + 9.
  assert.deepEqual(bandsOf(days, 9).length, 11);
});

test('the selected event is seen where others are only counted', () => {
  const names = ['one', 'two', 'three', 'four', 'five'];
  const events = names.map((name) => at(name, '10:00', '11:00'));
  const days = groupEventsByDay(events, WEEK);
  const [, , wednesday] = days;
  const selected = events[4]!;
  const shown = blocksOfDay(wednesday!, { most: 3, crowded: 2 }, selected).map(({ placed, count }) =>
    placed ? placed.event.title : `+${count}`,
  );
  // Lanes 1 to 4 fold into '+4', which still counts the selected event; its own block comes after
  // that, in the same lane.
  assert.deepEqual(shown, ['one', '+4', 'five']);
  const { rows, moreCount } = cellsOfWeek(days, 4, selected)[2]!;
  // Here the count leaves the selected one out: five events less three chips.
  assert.deepEqual([rows.map((chip) => chip?.placed.event.title), moreCount], [['one', 'two', 'five'], 2]);
});
