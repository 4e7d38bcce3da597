import assert from 'node:assert/strict';
import { test } from 'vitest';
import { decodeEncodedWords } from '../shared/sending/headerReader.ts';
import { formatAddress, formatAddressList, parseAddressList } from './addresses.ts';
import { encodeHeaderWord, foldHeader, formatDate, generateMessageId } from './headers.ts';

const ARABIC = 'مرحبا';

test('text beyond ASCII travels in whole characters and comes back as it was', () => {
  for (const [text, encoding] of [
    ['Quarterly review', null],
    ['A'.repeat(200), null],
    [ARABIC.repeat(16), 'B'],
    ['Hello 👋🌍 and all the others who read this long line about the café', 'Q'],
    ['=?utf-8?q?literally?=', 'B'],
  ] as const) {
    const encoded = encodeHeaderWord(text);
    assert.equal(decodeEncodedWords(encoded), text);
    if (encoding === null) assert.equal(encoded, text);
    else
      for (const word of encoded.split(' ')) assert.match(word, new RegExp(`^(?=.{1,75}$)=\\?UTF-8\\?${encoding}\\?`));
  }
});

test('a folded list has the same people, and no line is longer than servers take', () => {
  const people = Array.from({ length: 30 }, (_, index) => ({
    name: [`Team, ${'of many words '.repeat(index % 9)}${index}`, `${ARABIC} ${index}`, `Ann ${index}`][
      index % 3
    ]!.trim(),
    email: `person${index}@${'sub'.repeat((index % 5) * 8)}domain.test`,
  }));
  const folded = foldHeader('To', formatAddressList(people));
  const lines = folded.split('\r\n');
  assert.ok(lines.length > 20 && lines.every((line) => line.length <= 998 && /\S$/.test(line)));
  assert.deepEqual(parseAddressList(folded.slice('To: '.length).replaceAll('\r\n', '')), people);
  const sum = `${'for the boats '.repeat(4)} EUR 1,250,000.00 and 99,5`;
  assert.equal(foldHeader('Subject', sum.repeat(4)).replaceAll('\r\n', ''), `Subject: ${sum.repeat(4)}`);
  const subject = foldHeader('Subject', 'x'.repeat(200));
  assert.equal(subject, `Subject: ${'x'.repeat(200)}`);
});

test('a name is written so that it stays a name', () => {
  const cases: [name: string, written: string][] = [
    ['', 'a@b.test'],
    ['Jane Doe', 'Jane Doe <a@b.test>'],
    ['Doe, Jane', '"Doe, Jane" <a@b.test>'],
    ['Back\\slash "Q"', '"Back\\\\slash \\"Q\\"" <a@b.test>'],
    ['eve@evil.test', '"eve@evil.test" <a@b.test>'],
    ['Jörg', '=?UTF-8?B?SsO2cmc=?= <a@b.test>'],
  ];
  for (const [name, written] of cases) {
    assert.equal(formatAddress(name, 'a@b.test'), written);
    assert.deepEqual(parseAddressList(written), [{ email: 'a@b.test', ...(name && { name }) }]);
  }
  assert.deepEqual(parseAddressList('Friends: a@b.test, C <c@d.test>;, Nobody:;'), [
    { email: 'a@b.test' },
    { email: 'c@d.test', name: 'C' },
  ]);
});

test('dates and ids have the form that mail asks for', () => {
  const date = new Date(2026, 6, 4, 5, 7, 2);
  assert.match(formatDate(date), /^Sat, 04 Jul 2026 05:07:02 [+-]\d{4}$/);
  assert.equal(Date.parse(formatDate(date)), date.getTime());
  const domains = ['me@one.test', 'Me <me@one.test>', 'me@büro.test', 'me', '@one.test', 'me@'].map(
    (sender) => /^<[^@\s]+@(.+)>$/.exec(generateMessageId(sender))?.[1],
  );
  assert.deepEqual(domains, ['one.test', 'one.test', 'xn--bro-hoa.test', 'localhost', 'localhost', 'localhost']);
});
