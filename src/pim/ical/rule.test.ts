/*
 * Checks rules read from text against fixed lists of days, then the two ways a series ends, then
 * rules that would search too long. Times go in and come out as clock times written as if in UTC,
 * so no time zone plays a part except in the check of UNTIL.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { endOfRule, type Rule, rulesOf, timesByRule } from './rule.ts';

const ruleIn = (text: string): Rule =>
  rulesOf({ name: 'VEVENT', lines: [{ name: 'RRULE', text: `RRULE:${text}` }], parts: [] })[0]!;

const at = (day: string) => Date.parse(`${day}T09:00:00Z`);

/**
 * Leaves out `start` itself, as `timesByRule` does. The break matters for rules without an end,
 * which would otherwise run on to 2100.
 */
function firstTimes(rule: Rule, start: string, from: string, most: number): string[] {
  const days: string[] = [];
  for (const time of timesByRule(rule, at(start), at(from), at('2100-01-01'))) {
    days.push(new Date(time).toISOString().slice(0, 10));
    if (days.length === most) break;
  }
  return days;
}

/** The first five days of each. */
const RULES = {
  'FREQ=DAILY;INTERVAL=3': '2017-01-05 2017-01-08 2017-01-11 2017-01-14 2017-01-17',
  'FREQ=DAILY;BYDAY=MO,TU,WE,TH,FR': '2017-01-05 2017-01-06 2017-01-09 2017-01-10 2017-01-11',
  'FREQ=DAILY;BYMONTHDAY=-1': '2017-01-31 2017-02-28 2017-03-31 2017-04-30 2017-05-31',
  'FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=MO': '2017-01-03 2017-01-08 2017-01-17 2017-01-22 2017-01-31',
  'FREQ=WEEKLY;INTERVAL=2;BYDAY=TU,SU;WKST=SU': '2017-01-03 2017-01-15 2017-01-17 2017-01-29 2017-01-31',
  'FREQ=MONTHLY': '2017-01-31 2017-03-31 2017-05-31 2017-07-31 2017-08-31',
  'FREQ=MONTHLY;BYDAY=-1FR': '2017-01-27 2017-02-24 2017-03-31 2017-04-28 2017-05-26',
  'FREQ=MONTHLY;INTERVAL=2;BYMONTH=1,2,3': '2017-01-05 2017-03-05 2018-01-05 2018-03-05 2019-01-05',
  'FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-2': '2017-01-30 2017-02-27 2017-03-30 2017-04-27 2017-05-30',
  'FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13': '2017-01-13 2017-10-13 2018-04-13 2018-07-13 2019-09-13',
  'FREQ=MONTHLY;BYMONTHDAY=15,-1': '2017-01-15 2017-01-31 2017-02-15 2017-02-28 2017-03-15',
  'FREQ=YEARLY': '2016-02-29 2020-02-29 2024-02-29 2028-02-29 2032-02-29',
  'FREQ=YEARLY;BYMONTH=11;BYDAY=4TH': '2017-11-23 2018-11-22 2019-11-28 2020-11-26 2021-11-25',
  'FREQ=YEARLY;BYDAY=20MO': '2017-05-15 2018-05-14 2019-05-20 2020-05-18 2021-05-17',
  'FREQ=YEARLY;BYWEEKNO=1;BYDAY=MO': '2017-01-02 2018-01-01 2018-12-31 2019-12-30 2021-01-04',
  'FREQ=YEARLY;BYYEARDAY=100,-1': '2017-04-10 2017-12-31 2018-04-10 2018-12-31 2019-04-10',
  'FREQ=HOURLY;INTERVAL=36': '2017-01-05 2017-01-06 2017-01-08 2017-01-09 2017-01-11',
};

test('a rule names its days, from the first on as well as from the middle', () => {
  for (const [text, days] of Object.entries(RULES)) {
    // The first day listed is the start of the series, so only the other four are expected back.
    const [start = '', ...next] = days.split(' ');
    const rule = ruleIn(text);
    assert.deepEqual(firstTimes(rule, start, start, 4), next, text);
    // Counted rules go through all days from the first on.
    const all = firstTimes(ruleIn(`${text};COUNT=5000`), start, start, 40);
    // Without a count the search jumps straight to the unit of `from`. Where the counted list is
    // long enough, beginning at its place 29 must give places 29 to 39 again, which shows that the
    // jump keeps the rhythm of INTERVAL.
    assert.deepEqual(firstTimes(rule, start, all[29]!, 11), all.slice(29), text);
  }
});

test('the first time counts, and the last one is included', () => {
  // 5 January 2027 is a Tuesday that the rule does not name, yet it uses up one of the three,
  // leaving two Wednesdays.
  assert.deepEqual(firstTimes(ruleIn('FREQ=WEEKLY;BYDAY=WE;COUNT=3'), '2027-01-05', '2027-01-05', 9), [
    '2027-01-06',
    '2027-01-13',
  ]);
  const berlin = (moment: number) => moment + 3_600_000;
  // The end is exclusive, so a millisecond is added. 08:00 UTC is 09:00 on this clock, a time
  // without Z is already by the clock, and a bare date lasts until the next midnight.
  const lastTimes = {
    'FREQ=DAILY;UNTIL=20270110T080000Z': '2027-01-10T09:00:00.001Z',
    'FREQ=DAILY;UNTIL=20270110T090000': '2027-01-10T09:00:00.001Z',
    'FREQ=DAILY;UNTIL=20270110': '2027-01-11T00:00:00.000Z',
  };
  for (const [text, end] of Object.entries(lastTimes)) {
    assert.equal(new Date(endOfRule(ruleIn(text), berlin)).toISOString(), end);
  }
});

test('no rule searches for ever', () => {
  const started = performance.now();
  // Most of these fit no day at all. The counted one must start from 2017 and, at two looks a
  // second, gives up after 50,000 seconds, long before 2027. The huge interval leaves the range of
  // dates after its first step.
  for (const text of [
    'FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30',
    'FREQ=SECONDLY;BYMONTH=2;BYMONTHDAY=30',
    'FREQ=SECONDLY;COUNT=1000000000',
    'FREQ=MONTHLY;BYDAY=1MO;BYMONTHDAY=20',
    'FREQ=YEARLY;INTERVAL=1000000000000000',
    'FREQ=YEARLY;BYDAY=SU;BYSETPOS=300',
  ]) {
    assert.deepEqual(firstTimes(ruleIn(text), '2017-01-05', '2027-01-05', 5), [], text);
  }
  assert.ok(performance.now() - started < 2000);
  // An interval of zero is taken as one, so the days still move on.
  assert.equal(firstTimes(ruleIn('FREQ=DAILY;INTERVAL=0'), '2017-01-05', '2027-01-05', 5).length, 5);
});
