/*
 * Checks that typed or pasted text becomes the right chips, and that chips survive being written
 * down and read again. The table compares one short string per chip, so name, address and validity
 * are judged together. The last test goes through recipientText and recipientsFromTexts, where a
 * name full of separators must still yield one person.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { chipOf, parseRecipients, recipientsFromTexts, recipientText } from './recipients.ts';

/** Each chip as "name <address>", with a "?" before what has to be mended. */
const cases: [typed: string, chips: string[]][] = [
  ['', []],
  [' , ;\n', []],
  ['a@x.test, B <b@y.test>; c@z.test\r\nd@z.test', ['a@x.test', 'B <b@y.test>', 'c@z.test', 'd@z.test']],
  ['a@x.test b@y.test', ['a@x.test', 'b@y.test']],
  ['"Doe, Jane" <j@x.test>, bob', ['Doe, Jane <j@x.test>', '?bob']],
  ['Doe, Jane <j@x.test>, k@x.test', ['Doe, Jane <j@x.test>', 'k@x.test']],
  ['Jane Doe\tj@x.test\nBo\tLi\tb@x.test', ['Jane Doe <j@x.test>', 'Bo Li <b@x.test>']],
  ['Doe, Jane\tj@x.test, Bo Li (b@x.test)', ['Doe, Jane <j@x.test>', 'Bo Li <b@x.test>']],
  ['a@x.test\tb@y.test', ['a@x.test', 'b@y.test']],
  ['bob, a@x.test', ['?bob', 'a@x.test']],
  ['Friends: a@x.test, b@y.test;', ['a@x.test', 'b@y.test']],
  ['mailto:a@x.test', ['a@x.test']],
  ['Jane <jane@x.test', ['Jane <jane@x.test>']],
  ['anna@büro.test', ['anna@büro.test']],
  // Nobody may be written to whom the user did not mean, and nobody is left out unseen.
  ['john doe@x.test', ['?john doe@x.test']],
  ['A <a b@x.test>', ['?A <a b@x.test>']],
  ['A <a@x.test> b@y.test', ['?A <a@x.test> b@y.test']],
  ['"never closed, a@x.test', ['?"never closed, a@x.test']],
  // What the confirmation would refuse
  ...[
    'a@x',
    'a@@x.test',
    '@x.test',
    'a@',
    '.a@x.test',
    'jörg@x.test',
    'a@x.test.',
    'a@x..test',
    'a@x\u{ff20}y.test',
  ].map((typed): [string, string[]] => [typed, [`?${typed}`]]),
];

for (const [typed, chips] of cases) {
  test(`reads ${JSON.stringify(typed)}`, () => {
    const read = parseRecipients(typed);
    assert.deepEqual(
      read.map(({ name, email, valid }) => `${valid ? '' : '?'}${name ? `${name} <${email}>` : email}`),
      chips,
    );
  });
}

test('a name never brings another recipient along, and comes back as it was', () => {
  for (const name of ['eve@evil.test, Bob', 'Bob <eve@evil.test>', '"Bob"', 'a\\"b', 'Bob; eve@evil.test', 'Bob']) {
    const chip = chipOf('', 'bob@x.test', name);
    // The address is cut out at the last "<", so brackets within a quoted name do not matter.
    // `raw` becomes the text that was read, hence the override.
    assert.deepEqual(recipientsFromTexts([recipientText(chip)]), [{ ...chip, raw: recipientText(chip) }]);
    // Only the address is compared here, because a name typed in quotes comes back without them.
    const [only, ...others] = recipientsFromTexts([`${name} <bob@x.test>`]);
    assert.deepEqual([only?.email, others], ['bob@x.test', []]);
  }
  // An invalid chip is written as its `raw` and, having no bracket, goes back through
  // parseRecipients.
  assert.deepEqual(recipientsFromTexts([recipientText(chipOf('bob', 'bob'))]), [chipOf('bob', 'bob')]);
});
