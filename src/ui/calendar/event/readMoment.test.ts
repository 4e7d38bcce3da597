/*
 * Checks the reading of typed days and times in two ways: by a table of texts with the moment each
 * must give, and by a round trip in which a language writes a moment and `readMoment` has to get
 * the same one back. Both lay their settings over one shared field and build the language from a
 * locale tag. `now` comes in through that field and not from the clock, so "tomorrow" stays 9
 * October.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createMomentLanguage } from './momentLanguage.ts';
import { readMoment, type MomentContext } from './readMoment.ts';

/** A Wednesday. The event is planned for Friday. */
const NOW = '2025-10-08T11:20';
/**
 * Supplies whatever a text leaves out: "today" keeps 13:00, and "14" keeps 10 October. As `from`
 * is 11:20 on a Wednesday, "wed 15" is still that day, while "wed 9" has passed and goes on to the
 * 15th.
 */
const FIELD: MomentContext = { value: '2025-10-10T13:00', isWholeDay: false, now: NOW, from: NOW };

/**
 * Null means refused. "9.10" in en-GB could be 9 October at 13:00 or 09:10 on the 10th, so neither
 * is taken; "5.11 9.30" in Danish passes because only the date reading leaves room for a second
 * time. The fourth entry overrides parts of `FIELD`. With `isEnd`, "14" after a start at 22:00
 * falls on the next day, but "16" keeps the 12th, since that end already lies more than a day
 * after its start.
 */
const typed: [locale: string, text: string, moment: string | null, context?: Partial<MomentContext>][] = [
  ['en-GB', '14', '2025-10-10T14:00'],
  ['en-GB', '14:30', '2025-10-10T14:30'],
  ['en-GB', '930', '2025-10-10T09:30'],
  ['en-GB', '14.30', '2025-10-10T14:30'],
  ['en-US', '2:30 pm', '2025-10-10T14:30'],
  ['en-US', '12am', '2025-10-10T00:00'],
  ['en-GB', '24:00', '2025-10-11T00:00'],
  ['en-GB', 'tomorrow 9', '2025-10-09T09:00'],
  ['en-GB', 'today', '2025-10-08T13:00'],
  ['en-GB', '10.12. 14:00', '2025-12-10T14:00'],
  ['en-US', '10.12.', '2025-12-10T13:00'],
  ['en-US', '10/12 9', '2025-10-12T09:00'],
  ['en-GB', '10/12 9', '2025-12-10T09:00'],
  ['en-GB', '5/1/26', '2026-01-05T13:00'],
  ['en-GB', '10 oct', '2025-10-10T13:00'],
  ['en-GB', 'Sept 3', '2026-09-03T13:00'],
  ['en-GB', '7 oct', '2026-10-07T13:00'],
  ['en-GB', '29 feb 8:15', '2028-02-29T08:15'],
  ['en-GB', '3rd november 2026 16h', '2026-11-03T16:00'],
  ['en-GB', '2026-11-03 7:05', '2026-11-03T07:05'],
  ['en-GB', 'fri', '2025-10-10T13:00'],
  ['en-GB', 'wed 9', '2025-10-15T09:00'],
  ['en-GB', 'wed 15', '2025-10-08T15:00'],
  ['en-GB', '20th 10:00', '2025-10-20T10:00'],
  ['en-GB', 'Sat, 10 Oct 2025, 13:00', '2025-10-11T13:00'],
  ['en-GB', 'Fri, 17 Oct 2025, 13:00', '2025-10-17T13:00'],
  ['de', 'morgen 9 Uhr', '2025-10-09T09:00'],
  ['de', 'Di um 8', '2025-10-14T08:00'],
  ['de', '3. März 14:00', '2026-03-03T14:00'],
  ['de', '03.11. 9', '2025-11-03T09:00'],
  ['fr', 'après-demain 9h30', '2025-10-10T09:30'],
  ['fr', '25/02/2027 9:00', '2027-02-25T09:00'],
  ['nl', '20.2.2027', '2027-02-20T13:00'],
  ['sv', '2027-02-10 9:00', '2027-02-10T09:00'],
  ['tr', '3 nov 9:00', '2025-11-03T09:00'],
  ['es', 'mañana 9', '2025-10-09T09:00'],
  ['es', 'pasado mañana', null],
  ['es', 'mar 9', '2025-10-14T09:00'],
  ['es', '10 de mar 9:00', '2026-03-10T09:00'],
  ['nl', '9-10', '2025-10-09T13:00'],
  ['sv', 'i morgon 9', '2025-10-09T09:00'],
  ['pl', '3 listopada', '2025-11-03T13:00'],
  ['hu', '2025. 11. 3. 9:00', '2025-11-03T09:00'],
  ['hu', 'október 20. 8', '2025-10-20T08:00'],
  ['de', 'Dienstag 9.30 Uhr', '2025-10-14T09:30'],
  ['de', 'morgen 9.10', '2025-10-09T09:10'],
  ['de', 'heute Morgen 9', null],
  ['de', '9.11', '2025-11-09T13:00'],
  ['da', '5.11 9.30', '2025-11-05T09:30'],
  ['fi', 'klo 9.10', '2025-10-10T09:10'],
  ['ja', '11月5日 10時', '2025-11-05T10:00'],
  ['vi', 'thứ 3', '2025-10-14T13:00'],
  ['sk', 'st 9', '2025-10-15T09:00'],

  ['en-GB', '31 feb', null],
  ['en-GB', '25:00', null],
  ['en-GB', '10:75', null],
  ['en-GB', '13pm', null],
  ['en-GB', 'oct', null],
  ['en-GB', 'soon', null],
  ['en-GB', '9 10 11', null],
  ['en-GB', '9-10', null],
  ['en-GB', '9.10', null],
  ['en-GB', 'tue 15 oct', null],

  ['en-GB', '14', '2025-10-11T14:00', { isEnd: true, from: '2025-10-10T22:00' }],
  ['en-GB', '23', '2025-10-10T23:00', { isEnd: true, from: '2025-10-10T22:00' }],
  ['en-GB', '23:45', '2025-10-10T23:45', { isEnd: true, from: '2025-10-10T23:00', value: '2025-10-11T00:00' }],
  ['en-GB', 'sun 12', '2025-11-02T12:00', { isEnd: true, from: '2025-10-31T22:00' }],
  ['en-GB', '30.10. 9', '2025-10-30T09:00', { isEnd: true, from: '2025-10-31T22:00' }],
  ['en-GB', '30th 9', '2025-10-30T09:00', { isEnd: true, from: '2025-10-31T22:00' }],
  ['en-GB', '31.12. 9', '2025-12-31T09:00', { isEnd: true, from: '2025-01-01T08:00' }],
  ['en-GB', '2.1. 9', '2026-01-02T09:00', { isEnd: true, from: '2025-12-28T22:00' }],
  ['en-GB', '29 feb', null, { isEnd: true, from: '2026-12-28T22:00' }],
  ['en-GB', '16', '2025-10-12T16:00', { isEnd: true, from: '2025-10-10T22:00', value: '2025-10-12T10:00' }],
  ['en-GB', '14', '2025-10-14', { isWholeDay: true, value: '2025-10-10' }],
  ['en-GB', 'mon', '2025-10-13', { isWholeDay: true, value: '2025-10-10' }],
  ['de', 'Dienstag 15', null, { isWholeDay: true, value: '2025-10-10' }],
  ['de', 'Mittwoch 15 Uhr', null, { isWholeDay: true, value: '2025-10-10' }],
  ['en-GB', '14:00', null, { isWholeDay: true, value: '2025-10-10' }],
  ['en-GB', 'fri', '2025-10-10T09:00', { value: '' }],
];

// The context belongs in the title because the same text and locale recur, such as "14" in en-GB,
// with different results. A row without one spreads `undefined`, which changes nothing.
for (const [locale, text, moment, context] of typed) {
  test(`"${text}" is ${moment ?? 'refused'} in ${locale}${context ? ` with ${JSON.stringify(context)}` : ''}`, () => {
    assert.equal(readMoment(text, { ...FIELD, ...context }, createMomentLanguage(locale)), moment);
  });
}

/**
 * Split at single spaces, so a doubled space would yield an empty tag.
 */
const LOCALES =
  'ar-EG bg ca cs da de el en-AU en-GB en-US es es-MX et fa fi fr he hi hr hu id it ja ko lt lv nb nl pl pt ro ru sk sl sv ta th tr uk vi zh zh-TW';

// 4 March would come back as 3 April if day and month were swapped, and it lies before `NOW`, so
// the written year has to be read too. The whole-day pass needs text without an hour, which
// `readMoment` refuses there. One test covers all locales and stops at the first failure, hence
// the message with locale and text.
test('what a field shows can be typed, and so can another time in the same words, in every language', () => {
  for (const locale of LOCALES.split(' ')) {
    const language = createMomentLanguage(locale);
    for (const moment of ['2025-03-04T08:05', '2026-01-28T08:05', '2026-05-31T23:45', '2027-12-12T00:00']) {
      assert.equal(readMoment(language.write(moment), FIELD, language), moment, `${locale}: ${language.write(moment)}`);
      const date = moment.slice(0, 10);
      const wholeDay = { ...FIELD, value: '2025-10-10', isWholeDay: true };
      assert.equal(readMoment(language.write(date), wholeDay, language), date, `${locale}: ${language.write(date)}`);
    }
  }
});
