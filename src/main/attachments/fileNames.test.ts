/*
 * Checks that names from senders come out as one plain file name, and that a file put into a
 * folder gets a path nobody has taken. The first part runs a table of pairs, one test for each,
 * with the same fallback throughout; the second plays the folder with a list of taken paths.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { sanitizeExportFilename, uniquePathInDir } from './fileNames.ts';

/**
 * A long name keeps a short extension: 180 less the 4 of ".pdf" leaves 176 letters. An extension
 * over 12 characters is cut like the rest: 170, the dot and 9 more make 180.
 */
const names: [given: string | null, name: string][] = [
  ['CON.txt', '_CON.txt'],
  ['lpt9', '_lpt9'],
  ['~/ .bash_profile', '_.bash_profile'],
  ['=?utf-8?q?=2Eprofile?=', '_.profile'],
  ['../../etc/passwd', 'passwd'],
  ['C:\\mail\\plan.pdf', 'plan.pdf'],
  ['a..b...c.txt. ', 'a.b.c.txt'],
  ['why? 10:30.pdf', 'why_ 10_30.pdf'],
  ["utf-8'en'Q1%20report.pdf", 'Q1 report.pdf'],
  ["rock'n'roll.pdf", "rock'n'roll.pdf"],
  ['=?utf-8?B?cmVwb3J0?= =?UTF-8?q?_=C3=A9t=C3=A9.pdf?=', 'report été.pdf'],
  ['..%2F..%2Fpasswd', 'passwd'],
  [`photo\u{202e}gpj.exe`, 'photogpj.exe'],
  [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(176)}.pdf`],
  [`${'a'.repeat(170)}.${'b'.repeat(30)}`, `${'a'.repeat(170)}.${'b'.repeat(9)}`],
  ['Q: why', 'Q_ why'],
  ['/../..', 'part-2_a'],
  [null, 'part-2_a'],
];
for (const [given, name] of names) {
  test(`${given?.slice(0, 60)} leaves as ${name.slice(0, 60)}`, () => {
    assert.equal(sanitizeExportFilename(given, 'part-2/a'), name);
  });
}

test('a file finds its place beside those that are there', () => {
  const place = (base: string, taken: string[]) => uniquePathInDir('/safe/', base, (path) => taken.includes(path)).path;
  assert.equal(place('../report.pdf', []), '/safe/report.pdf');
  assert.equal(place('report.pdf', ['/safe/report.pdf', '/safe/report (2).pdf']), '/safe/report (3).pdf');
  assert.equal(place('LICENSE', ['/safe/LICENSE']), '/safe/LICENSE (2)');
  // Every path without a hyphen counts as taken, which uses up the numbers to 9999 and forces the
  // name with the time in milliseconds.
  assert.match(uniquePathInDir('/safe', 'a.pdf', (path) => !path.includes('-')).filename, /^a-\d{13}\.pdf$/);
});
